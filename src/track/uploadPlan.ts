// Which recorded chunks the account still lacks, and the ledger of what was sent.
import { isRecord, parseJson } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { chunksOfDay, DAY_MS, DIGESTS, dayOfTime, type HistoryDay, sumOfDay } from "./historyDay.ts";
import type { ChunkDigest } from "./sourceHistory.ts";
import { CHUNK_MS, type TrackMeta, tenMinuteSlotStart } from "./trackFix.ts";

/** "own": this device's GPS. "boat": the boat's position as this device read it. "obs": her instruments. */
export const UPLOAD_STREAMS = ["own", "boat", "obs"] as const;
export type UploadStream = (typeof UPLOAD_STREAMS)[number];

/** Wall ms, both included. */
export type TimeSpan = readonly [from: number, to: number];
/** What of a chunk lies inside tracks. */
export type ChunkClip = "whole" | readonly TimeSpan[];

export interface UploadPlanItem {
  readonly stream: UploadStream;
  readonly start: number;
  readonly clip: ChunkClip;
  /** Another text for another version of the chunk. */
  readonly sig: string;
  /** The source of positions; for observations the chunk itself. */
  readonly src?: string;
  readonly bytes?: Uint8Array<ArrayBuffer>;
}

/** Chunks next to each other that were sent whole: how many positions, and the sum of their digests. */
export type SentRun = readonly [stream: UploadStream, first: number, last: number, count: number, digestSum: number];

export interface TrackUploadLedger {
  /** By stream and start, the version that was sent last, or found empty. */
  sent: Map<string, string>;
  runs: readonly SentRun[];
  /** The tracks of the last plan. */
  spans: readonly TimeSpan[];
  /** Starts of the chunks in which this device read the boat's position itself. */
  direct: readonly TimeSpan[];
  /** Nobody noted that for earlier ones: they count as read. */
  directSince: number;
  /** Observations are looked through from here on. */
  obsFrom: number;
  /** The account is asked what it has before the next rows go. */
  verify: boolean;
  user: string;
  device: string;
}

/** Of an open track. */
const OPEN_END = Number.MAX_SAFE_INTEGER;

export const newLedger = (directSince: number): TrackUploadLedger => ({
  ...{ sent: new Map(), runs: [], spans: [], direct: [], directSince, obsFrom: 0, verify: true, user: "", device: "" },
});

const isSpan = (value: unknown): value is TimeSpan =>
  Array.isArray(value) && value.length === 2 && value.every(isFiniteNumber);
const isStream = (value: unknown): value is UploadStream => UPLOAD_STREAMS.some((stream) => stream === value);
const isRun = (value: unknown): value is SentRun =>
  Array.isArray(value) && value.length === 5 && isStream(value[0]) && value.slice(1).every(isFiniteNumber);

/** Nothing for what no build of ours wrote. */
export function readLedger(text: string | null): TrackUploadLedger | undefined {
  const stored = parseJson(text);
  if (!isRecord(stored) || stored.v !== 1 || !isRecord(stored.sent)) return undefined;
  const { sent, runs, spans, direct, directSince, obsFrom, verify, user, device } = stored;
  if (!Array.isArray(runs) || !Array.isArray(spans) || !Array.isArray(direct) || !isFiniteNumber(directSince)) return;
  const texts = Object.entries(sent).filter((entry): entry is [string, string] => typeof entry[1] === "string");
  return {
    ...{ sent: new Map(texts), runs: runs.filter(isRun), spans: spans.filter(isSpan), direct: direct.filter(isSpan) },
    ...{ directSince, obsFrom: isFiniteNumber(obsFrom) ? obsFrom : 0, verify: verify !== false },
    ...{ user: typeof user === "string" ? user : "", device: typeof device === "string" ? device : "" },
  };
}

export const ledgerText = ({ sent, ...ledger }: TrackUploadLedger): string =>
  JSON.stringify({ v: 1, sent: Object.fromEntries(sent), ...ledger });

export const chunkKey = ({ stream, start }: Pick<UploadPlanItem, "stream" | "start">): string => `${stream}@${start}`;

/** The times of all tracks, in order; those that touch are one. */
export function trackSpans(rows: readonly Pick<TrackMeta, "start" | "end">[]): readonly TimeSpan[] {
  const spans: [number, number][] = [];
  for (const { start, end } of rows.toSorted((a, b) => a.start - b.start)) {
    const last = spans.at(-1);
    const to = end ?? OPEN_END;
    if (last && start <= last[1]) last[1] = Math.max(last[1], to);
    else spans.push([start, to]);
  }
  return spans;
}

/** The earliest time at which one list has a track and the other has none; null when they are the same. */
export function firstDifference(a: readonly TimeSpan[], b: readonly TimeSpan[]): number | null {
  for (let i = 0; i < Math.max(a.length, b.length); i += 1) {
    const [one, other] = [a[i], b[i]];
    if (!one || !other) return (one ?? other)?.[0] ?? null;
    if (one[0] !== other[0]) return Math.min(one[0], other[0]);
    if (one[1] !== other[1]) return Math.min(one[1], other[1]);
  }
  return null;
}

/** Null where the chunk lies in no track. */
export function clipChunk(spans: readonly TimeSpan[], start: number): ChunkClip | null {
  const end = start + CHUNK_MS - 1;
  const parts = spans.flatMap(([from, to]): TimeSpan[] =>
    from <= end && to >= start ? [[Math.max(from, start), Math.min(to, end)]] : [],
  );
  const [first] = parts;
  if (!first) return null;
  return first[0] === start && first[1] === end ? "whole" : parts;
}

export const isInside = (clip: ChunkClip, t: number): boolean =>
  clip === "whole" || clip.some(([from, to]) => t >= from && t <= to);

export const signature = (version: string, clip: ChunkClip): string =>
  `${version}:${clip === "whole" ? "w" : JSON.stringify(clip)}`;

export const versionOf = ({ n, h }: Pick<ChunkDigest, "n" | "h">): string => `${n}:${h}`;

export const inRun = (runs: readonly SentRun[], stream: UploadStream, start: number): boolean =>
  runs.some(([of, first, last]) => of === stream && start >= first && start <= last);

/** In order. */
export type StreamDays = Readonly<Record<"own" | "boat", readonly HistoryDay[]>>;

const daySpan = ({ day }: HistoryDay): TimeSpan => [day * DAY_MS, (day + 1) * DAY_MS - 1];

/** The runs whose chunks are still as they were sent. */
export function checkRuns(runs: readonly SentRun[], days: StreamDays): readonly SentRun[] {
  const isAsSent = ([stream, first, last, count, sum]: SentRun) => {
    if (stream === "obs") return true;
    let [n, h] = [0, 0];
    for (const day of days[stream]) {
      if (day.day < dayOfTime(first) || day.day > dayOfTime(last)) continue;
      const part = sumOfDay(day, first, last);
      n += part.n;
      h = (h + part.h) % DIGESTS;
    }
    return n === count && h === sum;
  };
  const kept = runs.filter(isAsSent);
  return kept.length === runs.length ? runs : kept;
}

/** The chunks of a day that lie in tracks and were not sent in a run, each with what of it lies there. */
export function openChunks(
  day: HistoryDay,
  { stream, spans, runs }: { readonly stream: UploadStream } & Pick<TrackUploadLedger, "spans" | "runs">,
): readonly (ChunkDigest & { readonly clip: ChunkClip })[] {
  const [from, to] = daySpan(day);
  const near = spans.filter(([start, end]) => start <= to && end >= from);
  if (near.length === 0) return [];
  const sent = runs.filter(([of, first, last]) => of === stream && first <= to && last >= from);
  if (sent.some(([, first, last]) => first <= from && last > to - CHUNK_MS)) return [];
  return chunksOfDay(day).flatMap((chunk) => {
    const clip = inRun(sent, stream, chunk.start) ? null : clipChunk(near, chunk.start);
    return clip ? [{ ...chunk, clip }] : [];
  });
}

/** Takes old chunks that were sent whole into runs, so that the ledger stays small. */
export function foldRuns(ledger: TrackUploadLedger, days: StreamDays, before: number): void {
  const limit = tenMinuteSlotStart(before);
  const entries = [...ledger.sent]
    .flatMap(([key, sig]) => {
      const [stream, text] = key.split("@");
      const start = Number(text);
      const isOld = start < limit && (stream !== "obs" || start < ledger.obsFrom);
      return isStream(stream) && isOld && sig.endsWith(":w") ? [{ key, sig, stream, start }] : [];
    })
    .sort((a, b) => UPLOAD_STREAMS.indexOf(a.stream) - UPLOAD_STREAMS.indexOf(b.stream) || a.start - b.start);
  const runs = [...ledger.runs];
  const foldedDays = new Set(entries.map(({ start }) => dayOfTime(start)));
  const digestsOf = (stream: "own" | "boat") => {
    const chunks = days[stream].filter(({ day }) => foldedDays.has(day)).flatMap(chunksOfDay);
    return new Map(chunks.map((chunk) => [chunk.start, chunk]));
  };
  const digests = { own: digestsOf("own"), boat: digestsOf("boat") };
  for (const { key, sig, stream, start } of entries) {
    const digest = stream === "obs" ? { n: 0, h: 0 } : digests[stream].get(start);
    if (!digest || (stream !== "obs" && sig !== signature(versionOf(digest), "whole"))) continue;
    ledger.sent.delete(key);
    if (inRun(runs, stream, start)) continue;
    const at = runs.findIndex(([of, , last]) => of === stream && last === start - CHUNK_MS);
    const [, first, , count, sum] = runs[at] ?? [stream, start, start, 0, 0];
    const run: SentRun = [stream, first, start, count + digest.n, (sum + digest.h) % DIGESTS];
    if (at < 0) runs.push(run);
    else runs[at] = run;
  }
  ledger.runs = runs;
}
