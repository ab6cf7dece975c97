// Bytes sealed to one device's public key, for one use.

/** Each field is base64url. */
export interface SealedBox {
  /** The sender's public key. */
  readonly p: string;
  /** The nonce. */
  readonly n: string;
  /** What is sealed. */
  readonly x: string;
}
