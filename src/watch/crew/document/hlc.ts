// Stamps that order the writes of devices whose clocks differ.

export interface Hlc {
  /** Wall ms of the writing device, or of a later write that it had seen. */
  readonly wall: number;
  /** Orders writes of one millisecond. */
  readonly logical: number;
  /** The member id of the writer. */
  readonly actor: string;
}

/** Below 0 when `a` is the earlier stamp, 0 for equal ones. */
export function compareHlc(a: Hlc, b: Hlc): number {
  if (a.wall !== b.wall) return a.wall - b.wall;
  if (a.logical !== b.logical) return a.logical - b.logical;
  if (a.actor === b.actor) return 0;
  return a.actor < b.actor ? -1 : 1;
}
