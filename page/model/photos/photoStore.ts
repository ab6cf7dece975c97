// Every photo that the account sends or looks at.
import type { Release } from "../../../storage/listeners.ts";
import type { EncodedPhoto } from "./photoEncoder.ts";
import type { PhotoSize, PhotoState, PhotoTarget, QueueOptions } from "./queuedPhoto.ts";

export interface PhotoStore {
  /** Answers the photo's id once the device keeps it; fails with the words to show. */
  queue(target: PhotoTarget, photo: EncodedPhoto, options?: QueueOptions): Promise<string>;
  /** An address for an image; null when it can't be had now. */
  url(id: string, size: PhotoSize): Promise<string | null>;
  /** The target's photos with those that still wait. */
  merged(target: PhotoTarget, ids: readonly string[]): readonly string[];
  /** Null: the backend has it. */
  state(id: string): PhotoState | null;
  /** Hears of photos that come, go, are sent or could not be loaded. */
  onChange(hear: () => void): Release;
}
