// Stamps that order the writes of devices whose clocks differ.
import { isRecord } from "../../../json.ts";

export interface Hlc {
  /** Wall ms of the writing device, or of a later write that it had seen. */
  readonly wall: number;
  /** Orders writes of one millisecond. */
  readonly logical: number;
  /** The member id of the writer. */
  readonly actor: string;
}

/** Below every stamp that a device makes. */
export const FLOOR_HLC: Hlc = { wall: 0, logical: 0, actor: "" };

const AHEAD_MAX_MS = 86_400_000;

/** No crew gets this far. Who took a larger number could soon count no further. */
const COUNT_MAX = 2 ** 52;

export function isHlc(value: unknown): value is Hlc {
  return isRecord(value) && typeof value.actor === "string" && isCount(value.wall) && isCount(value.logical);
}

/** A whole number from 0 that leaves room to count on. */
export const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0 && Number(value) <= COUNT_MAX;

/** The stamp without whatever else came with it. */
export const parseHlc = (value: unknown): Hlc | null =>
  isHlc(value) ? { wall: value.wall, logical: value.logical, actor: value.actor } : null;

/** Below 0 when `a` is the earlier stamp, 0 for equal ones. */
export function compareHlc(a: Hlc, b: Hlc): number {
  if (a.wall !== b.wall) return a.wall - b.wall;
  if (a.logical !== b.logical) return a.logical - b.logical;
  if (a.actor === b.actor) return 0;
  return a.actor < b.actor ? -1 : 1;
}

export const minHlc = (a: Hlc, b: Hlc): Hlc => (compareHlc(a, b) <= 0 ? a : b);

/** A date that was set wrong stays with the crew that has it. Clocks that are merely off are followed into every other one. */
export const isNearHlc = ({ wall }: Hlc, t: number): boolean => wall <= t + AHEAD_MAX_MS;

/** The stamp of a write made here. A clock that was set back never makes an earlier one. */
export function tickHlc(local: Hlc, t: number, actor: string = local.actor): Hlc {
  const wall = Math.max(local.wall, Math.floor(t));
  return stampAfter(wall, wall === local.wall ? local.logical : -1, actor);
}

/** This device's stamp once it has seen another's: after both. */
export function observeHlc(local: Hlc, remote: Hlc, t: number, actor: string = local.actor): Hlc {
  const wall = Math.max(local.wall, remote.wall, Math.floor(t));
  const seen = [local, remote].filter((stamp) => stamp.wall === wall).map(({ logical }) => logical);
  return stampAfter(wall, Math.max(-1, ...seen), actor);
}

/**
 * A counter that another device drove to its end goes over into the next millisecond. After the last of all stamps comes
 * none: it stays, since a crew's record with a larger one could not be read again.
 */
function stampAfter(wall: number, logical: number, actor: string): Hlc {
  if (logical < COUNT_MAX) return { wall, logical: logical + 1, actor };
  return wall < COUNT_MAX ? { wall: wall + 1, logical: 0, actor } : { wall, logical, actor };
}
