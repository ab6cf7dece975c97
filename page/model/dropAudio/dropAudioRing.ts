// The last fifteen minutes of sound, in memory that is taken once.
import type { CaptureRing } from "./ringCapture/webRingCapture.ts";

/** Samples a second: a chain on its roller is well told from a voice. */
export const RING_RATE = 16_000;
export const PEAKS_PER_S = 100;
const SLOTS = 900;
/** A slot holds a second. */
const SLOT_SAMPLES = RING_RATE;
const PEAK_SAMPLES = RING_RATE / PEAKS_PER_S;
const LOUDEST = 32_767;
/** Seconds of one run whose times lie no further apart are one stretch. */
const JOIN_MS = 200;
const NONE = -1;

/** Sound without a gap. Samples are numbered for as long as the ring lives. */
export interface RingSpan {
  readonly start: number;
  readonly n: number;
  /** Wall ms of the first sample. */
  readonly t0: number;
  /** The loudest sample of each hundredth of a second. */
  readonly peaks: Int16Array;
}

/** What is asked of a ring, wherever it is. */
export interface RingSound {
  spans(now: number): readonly RingSpan[];
  /** Up to `n` samples; fewer at the end of a run, and null for what is no longer there. */
  pcm(start: number, n: number): Int16Array<ArrayBuffer> | null;
}

interface RingSlot {
  readonly slot: number;
  readonly run: number;
  readonly wall: number;
  readonly n: number;
  readonly peaks: Int16Array;
}

const msOf = (samples: number): number => (samples * 1000) / RING_RATE;

export class DropAudioRing implements CaptureRing, RingSound {
  readonly rate = RING_RATE;
  private readonly slots: number;
  private readonly samples: Int16Array<ArrayBuffer>;
  private readonly peaks: Int16Array;
  /** Of each place in the ring: which slot it holds, its run, the wall time of its first sample, and how many it has. */
  private readonly slotAt: Float64Array;
  private readonly runAt: Float64Array;
  private readonly wallAt: Float64Array;
  private readonly countAt: Int32Array;
  private nextSlot = 0;
  private nextRun = 0;
  private run = NONE;
  /** The place that is being filled. */
  private open = NONE;

  constructor(slots = SLOTS) {
    this.slots = slots;
    this.samples = new Int16Array(slots * SLOT_SAMPLES);
    this.peaks = new Int16Array(slots * PEAKS_PER_S);
    this.slotAt = new Float64Array(slots).fill(NONE);
    this.runAt = new Float64Array(slots);
    this.wallAt = new Float64Array(slots);
    this.countAt = new Int32Array(slots);
  }

  get bytes(): number {
    return this.samples.byteLength + this.peaks.byteLength;
  }

  beginRun(): void {
    this.run = this.nextRun;
    this.nextRun += 1;
    this.open = NONE;
  }

  endRun(): void {
    this.run = NONE;
    this.open = NONE;
  }

  write(samples: Int16Array, atMs: number): void {
    if (this.run === NONE) this.beginRun();
    for (let from = 0; from < samples.length; ) {
      if (this.open === NONE || this.countAt[this.open] === SLOT_SAMPLES) this.openSlot(atMs + msOf(from));
      from += this.fill(samples, from);
    }
  }

  private openSlot(wall: number): void {
    const at = this.nextSlot % this.slots;
    this.slotAt[at] = this.nextSlot;
    this.runAt[at] = this.run;
    this.wallAt[at] = wall;
    this.countAt[at] = 0;
    this.peaks.fill(0, at * PEAKS_PER_S, (at + 1) * PEAKS_PER_S);
    this.nextSlot += 1;
    this.open = at;
  }

  /** Answers how many samples found room in the open slot. */
  private fill(given: Int16Array, from: number): number {
    const { open, samples, peaks, countAt } = this;
    const filled = countAt[open] as number;
    const n = Math.min(SLOT_SAMPLES - filled, given.length - from);
    const to = open * SLOT_SAMPLES;
    const peakTo = open * PEAKS_PER_S;
    for (let i = 0; i < n; i += 1) {
      const sample = given[from + i] as number;
      samples[to + filled + i] = sample;
      const loud = sample < 0 ? Math.min(LOUDEST, -sample) : sample;
      const peak = peakTo + Math.floor((filled + i) / PEAK_SAMPLES);
      if (loud > (peaks[peak] as number)) peaks[peak] = loud;
    }
    countAt[open] = filled + n;
    return n;
  }

  spans(now: number): readonly RingSpan[] {
    return ringSpans(this.liveSlots(), now, msOf(this.slots * SLOT_SAMPLES));
  }

  private liveSlots(): RingSlot[] {
    const live: RingSlot[] = [];
    for (let slot = Math.max(0, this.nextSlot - this.slots); slot < this.nextSlot; slot += 1) {
      const at = slot % this.slots;
      const n = this.countAt[at] as number;
      if (this.slotAt[at] !== slot || n === 0) continue;
      const peaks = this.peaks.slice(at * PEAKS_PER_S, at * PEAKS_PER_S + Math.ceil(n / PEAK_SAMPLES));
      live.push({ slot, run: this.runAt[at] as number, wall: this.wallAt[at] as number, n, peaks });
    }
    return live;
  }

  pcm(start: number, n: number): Int16Array<ArrayBuffer> | null {
    const first = Math.floor(start / SLOT_SAMPLES);
    const isHeld = n > 0 && first >= Math.max(0, this.nextSlot - this.slots) && first < this.nextSlot;
    if (!isHeld) return null;
    const run = this.runAt[first % this.slots];
    const read = new Int16Array(Math.min(n, (this.nextSlot - first) * SLOT_SAMPLES));
    let length = 0;
    let offset = start - first * SLOT_SAMPLES;
    for (let slot = first; length < read.length && slot < this.nextSlot; slot += 1) {
      const at = slot % this.slots;
      const count = this.countAt[at] as number;
      if (this.slotAt[at] !== slot || this.runAt[at] !== run || offset >= count) break;
      const piece = Math.min(count - offset, read.length - length);
      const from = at * SLOT_SAMPLES + offset;
      read.set(this.samples.subarray(from, from + piece), length);
      length += piece;
      offset = 0;
      if (count < SLOT_SAMPLES) break;
    }
    return length > 0 ? read.slice(0, length) : null;
  }
}

/** The stretches that reach into the last `windowMs`, oldest first. */
function ringSpans(slots: readonly RingSlot[], now: number, windowMs: number): RingSpan[] {
  const spans: RingSlot[][] = [];
  let last: RingSlot | undefined;
  for (const slot of slots) {
    if (slot.wall + msOf(slot.n) < now - windowMs) continue;
    const goesOn =
      last !== undefined &&
      slot.slot === last.slot + 1 &&
      slot.run === last.run &&
      last.n === SLOT_SAMPLES &&
      Math.abs(slot.wall - last.wall - msOf(last.n)) <= JOIN_MS;
    if (goesOn) spans.at(-1)?.push(slot);
    else spans.push([slot]);
    last = slot;
  }
  return spans.map(spanOf);
}

function spanOf(slots: readonly RingSlot[]): RingSpan {
  const n = slots.reduce((sum, slot) => sum + slot.n, 0);
  const peaks = new Int16Array(Math.ceil(n / PEAK_SAMPLES));
  for (const [i, slot] of slots.entries()) peaks.set(slot.peaks, i * PEAKS_PER_S);
  return { start: (slots[0]?.slot ?? 0) * SLOT_SAMPLES, n, t0: slots[0]?.wall ?? 0, peaks };
}
