// Positions of every source that a device has heard: its own GPS, the boat's, and those of the crew's devices.
import { crc32 } from "../crc32.ts";
import { packChunk } from "./packedChunk.ts";
import { quantizeFix, type RawFix, type TrackFix, validFix } from "./trackFix.ts";
import { readTrackFixChunk, writeTrackFixChunk } from "./trackFixChunk.ts";

export type HistoryFix = TrackFix;

/** "device": a device's own GPS. "boat": the boat's position as a device read it. The id is the device's. */
export interface SourceRef {
  readonly kind: string;
  readonly id: string;
  /** As it was called when it was recorded. */
  readonly name: string;
}

/** The key, not the name, tells sources apart. */
export const sourceKey = ({ kind, id }: Pick<SourceRef, "kind" | "id">): string => `${kind}:${id}`;

/** What devices and the backend compare instead of whole chunks. */
export interface ChunkDigest {
  readonly src: string;
  readonly start: number;
  /** How many fixes. */
  readonly n: number;
  readonly h: number;
}

export interface HistoryChunk extends ChunkDigest, SourceRef {
  /** Packed, unless an older build wrote it. The digest is of what was packed. */
  readonly bytes: Uint8Array<ArrayBuffer>;
}

export function historyChunk(ref: SourceRef, start: number, fixes: readonly HistoryFix[]): HistoryChunk {
  const bytes = writeTrackFixChunk(start, fixes);
  return { src: sourceKey(ref), ...ref, start, n: fixes.length, h: chunkDigest(bytes), bytes: packChunk(bytes) };
}

/** One function for all who compare chunks: devices with each other, and with the account. */
export function chunkDigest(bytes: Uint8Array): number {
  return crc32(bytes);
}

export const historyFixes = ({ bytes }: Pick<HistoryChunk, "bytes">): HistoryFix[] => readTrackFixChunk(bytes);

const isSamePlace = (a: HistoryFix, b: HistoryFix): boolean => a.lat === b.lat && a.lon === b.lon;

/**
 * Joins two lists, the older first. A time has one fix, unless several vessels had the device aboard: a fix that names
 * its vessel beats the same place without, a verdict beats none, and "ashore" beats all.
 */
export function mergeFixes(older: readonly RawFix[], newer: readonly RawFix[]): HistoryFix[] {
  const times = new Map<number, HistoryFix[]>();
  for (const raw of [...older, ...newer]) {
    if (!validFix(raw)) continue;
    const fix = quantizeFix(raw);
    const group = times.get(fix.t);
    if (group) joinGroup(group, fix);
    else times.set(fix.t, [fix]);
  }
  return [...times.values()].flat().sort((a, b) => a.t - b.t);
}

function joinGroup(group: HistoryFix[], fix: HistoryFix): void {
  const [first] = group;
  if (!first) return;
  if (first.vesselId === undefined && fix.vesselId !== undefined && isSamePlace(first, fix)) group[0] = fix;
  else if (fix.aboard === false && first.aboard === true) group.splice(0, group.length, fix);
  else if (fix.aboard !== undefined && first.aboard === undefined) group[0] = fix;
  else if (fix.aboard && first.aboard) {
    const isKnown = group.some((other) => isSamePlace(other, fix) && other.vesselId === fix.vesselId);
    if (!isKnown) group.push(fix);
  }
}
