// Photos that wait on the device until the backend has them.
import type { LogEntryArgs, MapPostArgs } from "../../../src/account/outboxItem.ts";
import type { EncodedPhoto } from "./photoEncoder.ts";

export interface LogEntryPhotos {
  readonly id: string;
  readonly args: Omit<LogEntryArgs, "p_photos">;
  /** All photos of the entry in their order; this one's id stands at `at`. */
  readonly photos: readonly string[];
  readonly at: number;
  /** The id of the write that changes the entry; absent for a new one. */
  readonly edit?: string;
}

/** What a photo belongs to. */
export type PhotoTarget =
  | { readonly kind: "person" }
  | { readonly kind: "boat"; readonly vessel: string }
  | { readonly kind: "ais"; readonly mmsi: number }
  | { readonly kind: "place"; readonly place: string; readonly review?: string }
  | { readonly kind: "log"; readonly entry: LogEntryPhotos }
  | {
      readonly kind: "map_post";
      readonly post: { readonly id: string; readonly args: Omit<MapPostArgs, "p_photo_id"> };
    };

export interface QueueOptions {
  /** The photo that it takes the place of. */
  readonly replaces?: string;
  /** A write of the outbox: the photo goes once the backend has that, and is dropped with it. */
  readonly after?: string;
  /** The target's other photos in their order: the new one comes last. */
  readonly order?: readonly string[];
  /** Under this id; a new one unless it is given. */
  readonly id?: string;
}

export interface QueuedPhoto extends Pick<EncodedPhoto, "f" | "t"> {
  readonly id: string;
  readonly target: PhotoTarget;
  readonly account: string;
  readonly state: "queued" | "failed";
  /** The words of a refusal. */
  readonly message: string;
  /** How far the sending came. */
  readonly begun: boolean;
  readonly sent: readonly PhotoSize[];
  readonly replaced: boolean;
  /** The last try asked for another one. */
  readonly waiting: boolean;
  readonly replaces: string | null;
  readonly after: string | null;
  readonly order: readonly string[] | null;
}

/** The whole picture, or its thumbnail. */
export type PhotoSize = "f" | "t";

/** How a photo that is not sent yet stands; `message` holds the words of a refusal. */
export interface PhotoState {
  readonly state: "sending" | "waiting" | "failed";
  readonly message: string;
}
