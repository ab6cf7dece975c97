// The camera that the user moves, or that keeps the boat in the middle with north up. The other modes fall back to it.
import type { Map as MapRenderer } from "maplibre-gl";
import { distanceM, type LatLon, metresPerPx } from "../../../src/geo.ts";
import type { FollowMode, FollowModeName } from "../../model/followMode.ts";
import type { Insets } from "../../model/insets.ts";

/** After the user moved the camera it is left alone for so long. */
const HOLD_MS = 1000;
const SAME_PADDING_PX = 1;
/** No screen shows a smaller move. */
const LEAST_PX = 0.25;

const SIDES = ["top", "right", "bottom", "left"] as const;

export interface NorthUpOptions {
  readonly map: MapRenderer;
  /** The chart that panels leave open, from the window's edges. */
  readonly openChart: () => Insets;
  readonly onMode: (mode: FollowModeName) => void;
}

export class NorthUp implements FollowMode {
  private readonly map: MapRenderer;
  private readonly openChart: () => Insets;
  private readonly onMode: (mode: FollowModeName) => void;
  private now: FollowModeName = "free";
  private heldUntilMs = 0;
  /** It was freed by a task, and not by the user. */
  private isLent = false;
  isTaken = false;

  constructor({ map, openChart, onMode }: NorthUpOptions) {
    this.map = map;
    this.openChart = openChart;
    this.onMode = onMode;
    const hold = () => {
      this.heldUntilMs = performance.now() + HOLD_MS;
    };
    map.on("dragstart", () => {
      hold();
      this.setMode("free");
      this.isLent = false;
      this.isTaken = true;
    });
    // Movements that the page makes by itself have no such event.
    map.on("zoomstart", ({ originalEvent }) => {
      if (originalEvent) this.isTaken = true;
    });
    map.on("wheel", hold);
    map.on("mousedown", hold);
    map.on("touchstart", hold);
  }

  get mode(): FollowModeName {
    return this.now;
  }

  setMode(mode: FollowModeName): void {
    const next = mode === "free" ? "free" : "north";
    if (next === this.now) return;
    this.now = next;
    this.isLent = next === "free";
    if (next !== "free") this.heldUntilMs = 0;
    this.onMode(next);
  }

  cycle(boat: LatLon | null): void {
    this.setMode(this.now === "free" ? "north" : "free");
    this.isLent = false;
    this.isTaken = true;
    if (this.now === "north") this.frame(boat, null, null);
  }

  resume(): void {
    this.setMode("north");
  }

  giveBack(): void {
    if (this.isLent) this.resume();
  }

  frame(boat: LatLon | null, _cog: number | null, _me: LatLon | null): boolean {
    const { map } = this;
    if (!boat || this.now === "free" || performance.now() < this.heldUntilMs || map.isEasing()) return false;
    const padding = this.pad(this.openChart());
    const { lng, lat } = map.getCenter();
    const leastM = LEAST_PX * metresPerPx(lat, map.getZoom());
    const isThere = distanceM({ lon: lng, lat }, boat) < leastM && map.getBearing() === 0 && this.hasPadding(padding);
    if (isThere) return false;
    map.jumpTo({ center: [boat.lon, boat.lat], bearing: 0, padding }, { follow: true });
    return true;
  }

  goTo(lon: number, lat: number, zoom: number): void {
    this.setMode("free");
    this.isLent = false;
    this.isTaken = true;
    this.map.jumpTo({ center: [lon, lat], zoom, padding: this.pad(this.openChart()) });
  }

  placed(): void {
    this.isTaken = false;
  }

  userMoved(): void {}

  fitted(): void {
    if (!this.map.isMoving()) this.plainPadding();
  }

  /** From the window's edges to those of the map. */
  pad({ top, right, bottom, left }: Insets): Insets {
    const box = this.map.getContainer().getBoundingClientRect();
    const inside = (inset: number, gap: number) => Math.max(0, Math.round(inset - gap));
    return {
      top: inside(top, box.top),
      right: inside(right, innerWidth - box.right),
      bottom: inside(bottom, innerHeight - box.bottom),
      left: inside(left, box.left),
    };
  }

  /** The chart stays where it is: only what later movements centre in changes. */
  plainPadding(): Insets {
    const padding = this.pad(this.openChart());
    if (!this.hasPadding(padding)) {
      const { clientWidth, clientHeight } = this.map.getCanvas();
      const middle = this.map.unproject([
        (padding.left + clientWidth - padding.right) / 2,
        (padding.top + clientHeight - padding.bottom) / 2,
      ]);
      this.map.jumpTo({ center: middle, padding });
    }
    return padding;
  }

  private hasPadding(padding: Insets): boolean {
    const now = this.map.getPadding();
    return SIDES.every((side) => Math.abs((now[side] ?? 0) - padding[side]) <= SAME_PADDING_PX);
  }
}
