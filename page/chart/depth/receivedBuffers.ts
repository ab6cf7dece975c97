// Buffers that workers handed over. They are large: what nothing holds is freed at once, not when garbage is collected.
import type { ChartPicture } from "../../../src/chart/chartMessages.ts";
import type { SourceMosaic } from "../../../src/chart/depth/officialOverlay.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";

interface DepthSet {
  readonly mosaics: readonly Mosaic[];
  readonly sourceMosaics: readonly SourceMosaic[];
}

/** All that the sets were sent with, those that are not there left out. */
export const depthArrays = (...sets: readonly (DepthSet | null)[]): ArrayBufferView[] =>
  sets.flatMap((set) => (set ? [...set.mosaics, ...set.sourceMosaics] : []));

/** The pixels of a picture, or of the strips that complete a moved one. */
export const pictureArrays = ({ rgba, land, delta }: ChartPicture): ArrayBufferView[] =>
  [rgba, land, ...(delta?.strips.flatMap((strip) => [strip.rgba, strip.land]) ?? [])].filter(
    (array) => array !== undefined,
  );

export const bytesOf = (arrays: readonly ArrayBufferView[]): number =>
  arrays.reduce((sum, { byteLength }) => sum + byteLength, 0);

/** Takes buffers that nothing here holds any more. */
export type FreeBuffers = (buffers: ArrayBuffer[]) => void;

/** What is handed over leaves its old place empty. */
export const dropBuffers: FreeBuffers = (buffers) => structuredClone(null, { transfer: buffers });

export class ReceivedBuffers {
  private readonly received = new Set<ArrayBuffer>();
  private readonly free: FreeBuffers;
  private readonly keepers: (() => readonly ArrayBufferView[])[] = [];

  constructor(free: FreeBuffers) {
    this.free = free;
  }

  /** `kept`: what somebody else keeps for later. */
  alsoKept(kept: () => readonly ArrayBufferView[]): void {
    this.keepers.push(kept);
  }

  take(arrays: Iterable<ArrayBufferView>): void {
    for (const { buffer } of arrays) if (buffer instanceof ArrayBuffer) this.received.add(buffer);
  }

  /** Frees all but what lies under these arrays. */
  letGoUnheld(held: Iterable<ArrayBufferView>): void {
    if (this.received.size === 0) return;
    const kept = new Set([...held, ...this.keepers.flatMap((kept) => kept())].map(({ buffer }) => buffer));
    const free = [...this.received].filter((buffer) => !kept.has(buffer));
    for (const buffer of free) this.received.delete(buffer);
    if (free.length > 0) this.free(free);
  }
}
