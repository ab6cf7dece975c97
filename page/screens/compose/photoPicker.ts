// A strip that picks, shows and removes photos.
import type { EncodedPhoto } from "../../model/photos/photoEncoder.ts";

export interface PickedPhoto {
  readonly file: File;
  readonly enc: EncodedPhoto;
  /** It keeps this id when it is queued. */
  readonly id: string;
}

export interface PhotoPickerOptions {
  /** Kept and new ones together. */
  readonly max: number;
  /** Changed in place. */
  readonly items?: PickedPhoto[];
  /** Ids of photos that the backend has already. */
  readonly kept?: readonly string[];
  /** What the viewer calls them. */
  readonly title?: () => string;
  /** A refusal's words, or null when there is none any more. */
  readonly say: (words: string | null) => void;
  readonly changed: () => void;
}

export interface PhotoPicker {
  /** The strip with its button: put it into the form. */
  readonly root: HTMLElement;
  readonly items: readonly PickedPhoto[];
  readonly kept: readonly string[];
  readonly count: number;
  /** A photo is being made ready: nothing can be sent yet. */
  readonly busy: boolean;
  close(): void;
}
