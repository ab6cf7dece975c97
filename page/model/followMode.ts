// Who moves the camera: the user or the boat.
import type { LatLon } from "../../src/geo.ts";
import type { Insets } from "../model/insets.ts";

/**
 * "free": the user. "north" and "cog": the boat in the middle, north or the course up. "me": this device in the middle.
 * "me-boat": both in view.
 */
export type FollowModeName = "free" | "north" | "cog" | "me" | "me-boat";

export interface FollowMode {
  readonly mode: FollowModeName;
  /** The user has moved the camera since a task placed it. */
  readonly isTaken: boolean;
  setMode(mode: FollowModeName): void;
  /** The next mode, as the button steps through them. */
  cycle(boat: LatLon | null): void;
  /** Back to following the boat. */
  resume(): void;
  /** The task that freed the camera is over: it follows as before, unless the user has taken it since. */
  giveBack(): void;
  /**
   * Moves the camera for a new position of the boat, with her course over ground and where this device is. At rest it
   * leaves alone what nobody would see. Answers whether it moved.
   */
  frame(boat: LatLon | null, cog: number | null, me: LatLon | null, isAtRest?: boolean): boolean;
  /** Jumps to a place and leaves the camera to the user. */
  goTo(lon: number, lat: number, zoom: number): void;
  /** A task placed the camera: nothing that was about to move it may do so. */
  placed(): void;
  /** The user chose the zoom: it is not undone. */
  userMoved(): void;
  /** The layout changed: what the camera centres in follows. */
  fitted(): void;
  /** Page insets as the map's padding. */
  pad(insets: Insets): Insets;
  /** Puts the camera's padding to the open chart, without anything more for a follow mode, and answers it. */
  plainPadding(): Insets;
}
