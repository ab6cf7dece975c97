// One frame: who sent it, and the items in it.

export interface FrameHead {
  /** The sender's member id. */
  readonly sender: string;
  /** The tag of the sender's key pair: 16 hexadecimal digits. */
  readonly dev: string;
  /** Grows with each frame of that key pair. */
  readonly seq: number;
  /** When the frame was opened on the sender's wall clock, whole ms. The times in its items count from here. */
  readonly hlc: number;
  /** The one member that it is for; absent: all. */
  readonly to?: string;
}

/** What a frame can hold, as every schema table has it. */
export const WIRE_MAX_ITEMS = 255;
export const FWD_LAG_MAX = 16_777_215;
