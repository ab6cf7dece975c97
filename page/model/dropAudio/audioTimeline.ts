// Sound by the time at which it was recorded: what is drawn of it, and what is heard.
import { clamp } from "../../../src/numbers.ts";
import { PEAKS_PER_S, RING_RATE, type RingSound, type RingSpan } from "./dropAudioRing.ts";
import type { DropSegment } from "./dropAudioStore.ts";

/** Times wall ms. */
export interface SoundSpan {
  readonly t0: number;
  readonly t1: number;
  /** How loud each hundredth of a second is, from 0 to 1; null until it is known. */
  readonly peaks: Float32Array | null;
}

export interface SoundPiece {
  /** From -1 to 1. */
  readonly samples: Float32Array<ArrayBuffer>;
  readonly rate: number;
  /** Wall ms of the first sample. */
  readonly t0: number;
  /** The span ends with it. */
  readonly end: boolean;
}

export interface AudioTimeline {
  readonly spans: readonly SoundSpan[];
  /** From a time on, about as much as asked for. Null where there is nothing to read. */
  read(index: number, t: number, seconds: number): Promise<SoundPiece | null>;
  /** Finds out how loud every span is, and calls after each one that it learns of. */
  envelopes(learnt: () => void): Promise<void>;
  close(): void;
}

export const NO_SOUND: AudioTimeline = {
  spans: [],
  read: async () => null,
  envelopes: async () => {},
  close: () => {},
};

const LOUDEST = 32_767;
/** Of stored sound that was read, so much is held for the next time. */
const HELD_S = 600;

function floats(pcm: Int16Array): Float32Array<ArrayBuffer> {
  const samples = new Float32Array(pcm.length);
  for (let i = 0; i < pcm.length; i += 1) samples[i] = (pcm[i] as number) / (LOUDEST + 1);
  return samples;
}

export function ringTimeline(spans: readonly RingSpan[], ring: Pick<RingSound, "pcm">): AudioTimeline {
  return {
    ...NO_SOUND,
    spans: spans.map(({ t0, n, peaks }) => {
      return { t0, t1: t0 + (n * 1000) / RING_RATE, peaks: Float32Array.from(peaks, (peak) => peak / LOUDEST) };
    }),
    read: async (index, t, seconds) => {
      const span = spans[index];
      if (!span) return null;
      const offset = clamp(Math.round(((t - span.t0) * RING_RATE) / 1000), 0, span.n);
      const wanted = Math.min(span.n - offset, Math.round(seconds * RING_RATE));
      const read = ring.pcm(span.start + offset, wanted);
      if (!read) return null;
      const t0 = span.t0 + (offset * 1000) / RING_RATE;
      return { samples: floats(read), rate: RING_RATE, t0, end: offset + read.length >= span.n };
    },
  };
}

/** The sound of a stored segment, as it was recorded. */
export type ReadSegment = (segment: DropSegment) => Promise<Int16Array>;

const storedSound: ReadSegment = async ({ blob }) => new Int16Array(await blob.arrayBuffer());

export function segmentTimeline(segments: readonly DropSegment[], read = storedSound): AudioTimeline {
  const spans: SoundSpan[] = segments.map(({ t0, t1 }) => ({ t0, t1, peaks: null }));
  /** The one used last is the last. */
  const held = new Map<number, Promise<Float32Array<ArrayBuffer> | null>>();
  let isClosed = false;

  const learn = async (index: number, segment: DropSegment): Promise<Float32Array<ArrayBuffer> | null> => {
    try {
      const samples = floats(await read(segment));
      const { t0 } = segment;
      spans[index] = { t0, t1: t0 + (samples.length * 1000) / RING_RATE, peaks: peaksOf(samples) };
      return samples;
    } catch (error) {
      console.warn("stored sound: not readable", error);
      return null;
    }
  };
  const soundOf = (index: number): Promise<Float32Array<ArrayBuffer> | null> => {
    const segment = segments[index];
    if (!segment || isClosed) return Promise.resolve(null);
    const sound = held.get(index) ?? learn(index, segment);
    held.delete(index);
    held.set(index, sound);
    const lengthS = (i: number) => ((segments[i]?.t1 ?? 0) - (segments[i]?.t0 ?? 0)) / 1000;
    let total = [...held.keys()].reduce((sum, i) => sum + lengthS(i), 0);
    for (const oldest of [...held.keys()]) {
      if (total <= HELD_S || held.size === 1) break;
      held.delete(oldest);
      total -= lengthS(oldest);
    }
    return sound;
  };

  return {
    spans,
    read: async (index, t) => {
      const samples = await soundOf(index);
      const span = spans[index];
      if (!samples || !span) return null;
      const offset = Math.max(0, Math.round(((t - span.t0) * RING_RATE) / 1000));
      if (offset >= samples.length) return null;
      const t0 = span.t0 + (offset * 1000) / RING_RATE;
      return { samples: samples.slice(offset), rate: RING_RATE, t0, end: true };
    },
    envelopes: async (learnt) => {
      for (const index of segments.keys()) {
        if (isClosed) return;
        if (spans[index]?.peaks) continue;
        await soundOf(index);
        if (!isClosed) learnt();
      }
    },
    close: () => {
      isClosed = true;
      held.clear();
    },
  };
}

function peaksOf(samples: Float32Array): Float32Array {
  const perPeak = RING_RATE / PEAKS_PER_S;
  const peaks = new Float32Array(Math.max(1, Math.ceil(samples.length / perPeak)));
  for (let i = 0; i < samples.length; i += 1) {
    const at = Math.floor(i / perPeak);
    const loud = Math.abs(samples[i] as number);
    if (loud > (peaks[at] as number)) peaks[at] = loud;
  }
  return peaks;
}
