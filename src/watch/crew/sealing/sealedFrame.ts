// A crew key with all that is derived from it to seal and open frames.

/** A crew key as the crew's record holds it. */
export interface EpochKey {
  readonly crewId: string;
  readonly epoch: number;
  /** 32 bytes, base64url. */
  readonly key: string;
}

export interface EpochKeys extends EpochKey {
  readonly frameKey: Uint8Array;
  /** Under which its frames travel: 32 hexadecimal digits. It tells one key from every other; the number does not. */
  readonly channel: string;
  /** What the relay admits a device to the channel by. */
  readonly token: string;
  /** What each frame is bound to. */
  readonly ad: Uint8Array;
}

/** The largest sealed frame that is taken, bytes. */
export const MAX_WIRE = 48_000;
