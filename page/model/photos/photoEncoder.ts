// Photos made ready for sending: upright, in two sizes, without what the camera wrote into them.

export interface EncodedPhoto {
  /** The whole picture. */
  readonly f: Blob;
  /** Its thumbnail. */
  readonly t: Blob;
  /** It is no larger than the backend takes. */
  readonly fits: boolean;
}
