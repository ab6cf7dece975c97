// What the page asks of the worker that makes photos ready, and what it answers.

export interface EncodedPhoto {
  /** The whole picture. */
  readonly f: Blob;
  /** Its thumbnail. */
  readonly t: Blob;
  /** It is no larger than the backend takes. */
  readonly fits: boolean;
  /** The picture that was picked is larger than these. */
  readonly isResized: boolean;
}

/** The part of the upright picture that is wanted, each as a share of its width or height. */
export interface PhotoCrop {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface PhotoRequest {
  readonly id: number;
  readonly file: Blob;
  readonly crop: PhotoCrop | null;
}

export type PhotoAnswer = { readonly id: number } & ({ readonly photo: EncodedPhoto } | { readonly error: string });
