// Learns for each stream of sentences whether its UTC labels tell when the values were measured.
import { quantile } from "../numbers.ts";
import { DEVICE_CLOCK_MS } from "./freshness.ts";
import { differ } from "./utcLabel.ts";

/** While even the quickest sentence came this late, the labels are no held ones. */
const HELD_LAG_MAX_MS = 15_000;
/** The delay of a stream that is stamped at its receipt, before it is learned. */
const START_LATENCY_MS = 250;
/** What a receiver and its link take at least, once the rest is learned. */
const SOURCE_LATENCY_MS = 150;
const LATENCY_ALLOWANCE_MS = 150;
const TRAIL = 32;
const BLOCK = 16;
const RESIDUALS = 256;
const WINDOW_MS = 1_200_000;
/** Labels under which two types carried different positions: as many prove a held label. */
const SNAPSHOT_EVIDENCE = 2;
const SNAPSHOT_WINDOW_MS = 600_000;
const LABELS_KEPT_MS = 10_000;
/** By what part of a period the least lateness wanders when a label is held. */
const WANDER = 0.6;
/** So many sentences in a row later than a held label explains end the stamping at receipt. */
const EXCESS_RUN = 3;
const GAP_RESET_MS = 10_000;
const CHANGES_KEPT = 32;
const DEFAULT_PERIOD_MS = 1000;
/** Streams and talkers are named by the sentences themselves, so garbage could make any number of them. */
const STREAMS_KEPT = 256;
/** More labels than a receiver sends in the time they are kept for. */
const LABELS_KEPT = 256;

/** One sentence that has a UTC label and gives a value. */
export interface TimingRequest {
  /** The connection that delivered it; empty when it has no name. */
  readonly source: string;
  readonly talker: string;
  readonly type: string;
  readonly label: number;
  /** The receipt on the monotonic clock. */
  readonly m: number;
  /** The receipt on GPS time while that is known, else on this device's clock. */
  readonly receipt: number;
  readonly receiptIsGpsTime: boolean;
  readonly position?: readonly [lat: string, lon: string];
}

/** Stamp at the label, moved by what this device's clock is off; or at the receipt less a delay. */
export type TimingAnswer =
  | { readonly at: "label"; readonly clockErrorMs: number }
  | { readonly at: "receipt"; readonly delayMs: number; readonly uncertaintyMs: number };

export interface TimingChange {
  readonly source: string;
  readonly sentence: string;
  readonly rule: "label" | "send";
  readonly why: string;
}

interface Stream {
  readonly name: Pick<TimingChange, "source" | "sentence">;
  rule: "label" | "send";
  n: number;
  lastM: number;
  lastLabel: number;
  /** Increases of the label from one sentence to the next, and their median. */
  readonly steps: number[];
  periodMs: number;
  /** Monotonic receipt less label: only its changes mean anything. */
  readonly trail: number[];
  readonly lags: number[];
  /** How much later than the quickest of the trail each sentence came, with the median and 95th percentile. */
  readonly residuals: number[];
  queuedMs: number;
  jitterMs: number;
  /** The least lateness of the running block of sentences, and of each completed one. */
  blockLeast: number;
  blockCount: number;
  readonly blocks: { readonly least: number; readonly m: number }[];
  lowestBlock: number;
  highestBlock: number;
  excessRun: number;
}

/** What the positions of one talker say: a held label covers several fixes. */
interface Evidence {
  readonly labels: Map<number, Map<string, readonly string[]>>;
  readonly snapshots: Set<number>;
}

export class SentenceTiming {
  private readonly streams = new Map<string, Stream>();
  private readonly talkers = new Map<string, Evidence>();
  private waiting: TimingChange[] = [];

  /** What changed since this was last asked. */
  changes(): TimingChange[] {
    const changes = this.waiting;
    this.waiting = [];
    return changes;
  }

  time(request: TimingRequest): TimingAnswer {
    const { source, talker, type, m, label } = request;
    const key = `${source}\0${talker}${type}`;
    const talkerKey = `${source}\0${talker}`;
    const stream = this.streamOf(key, talkerKey, request);
    const lateness = m - label;
    follow(stream, request, lateness);
    const evidence = request.position ? this.countEvidence(talkerKey, type, label, request.position) : 0;

    if (stream.rule === "label") {
      const why = whyHeld(stream, evidence);
      if (why === undefined) return { at: "label", clockErrorMs: clockError(stream, request) };
      stream.rule = "send";
      this.record(stream, why);
    }

    const lowest = Math.min(stream.lowestBlock, stream.blockLeast);
    const excess = Math.max(0, lateness - (lowest + stream.periodMs + stream.jitterMs));
    stream.excessRun = excess > 0 ? stream.excessRun + 1 : 0;
    if (stream.excessRun >= EXCESS_RUN) {
      this.forget(
        key,
        talkerKey,
        `its UTC fell ${Math.round(excess)} ms further behind than a held label does: the receiver may have lost its fix, or the source or link changed`,
      );
      return { at: "label", clockErrorMs: 0 };
    }
    const learned = stream.residuals.length >= TRAIL;
    return {
      at: "receipt",
      delayMs: Math.round((learned ? SOURCE_LATENCY_MS + stream.queuedMs : START_LATENCY_MS) + excess),
      uncertaintyMs: Math.round(LATENCY_ALLOWANCE_MS + (learned ? stream.jitterMs - stream.queuedMs : 0)),
    };
  }

  private streamOf(key: string, talkerKey: string, { source, talker, type, m }: TimingRequest): Stream {
    const known = this.streams.get(key);
    if (known && m >= known.lastM && m - known.lastM <= GAP_RESET_MS) return known;
    if (known) {
      const pause = Math.round((m - known.lastM) / 1000);
      this.forget(key, talkerKey, `its ${pause} s pause may have been a change of source`);
    }
    const stream: Stream = {
      name: { source, sentence: talker + type },
      rule: "label",
      n: 0,
      lastM: m,
      lastLabel: Number.NEGATIVE_INFINITY,
      steps: [],
      periodMs: DEFAULT_PERIOD_MS,
      trail: [],
      lags: [],
      residuals: [],
      queuedMs: 0,
      jitterMs: 0,
      blockLeast: Number.POSITIVE_INFINITY,
      blockCount: 0,
      blocks: [],
      lowestBlock: Number.POSITIVE_INFINITY,
      highestBlock: Number.NEGATIVE_INFINITY,
      excessRun: 0,
    };
    if (this.streams.size >= STREAMS_KEPT) this.dropQuietest();
    this.streams.set(key, stream);
    return stream;
  }

  private dropQuietest(): void {
    let quietest: string | undefined;
    let since = Number.POSITIVE_INFINITY;
    for (const [key, { lastM }] of this.streams) {
      if (lastM >= since) continue;
      quietest = key;
      since = lastM;
    }
    if (quietest !== undefined) this.streams.delete(quietest);
  }

  /** The stream starts anew with its next sentence, and the talker's positions prove nothing any more. */
  private forget(key: string, talkerKey: string, why: string): void {
    const stream = this.streams.get(key);
    this.streams.delete(key);
    this.talkers.delete(talkerKey);
    if (stream?.rule !== "send") return;
    stream.rule = "label";
    this.record(stream, `${why}: stamped at its own UTC again until shown otherwise`);
  }

  private record(stream: Stream, why: string): void {
    keepLast(this.waiting, { ...stream.name, rule: stream.rule, why }, CHANGES_KEPT);
  }

  /** How many recent labels covered two different positions, this sentence's own included. */
  private countEvidence(talkerKey: string, type: string, label: number, position: readonly string[]): number {
    let evidence = this.talkers.get(talkerKey);
    if (!evidence) {
      evidence = { labels: new Map(), snapshots: new Set() };
      dropOldest(this.talkers, STREAMS_KEPT - 1);
      this.talkers.set(talkerKey, evidence);
    }
    const { labels, snapshots } = evidence;
    for (const other of labels.keys()) if (Math.abs(other - label) > LABELS_KEPT_MS) labels.delete(other);
    for (const other of snapshots) if (Math.abs(other - label) > SNAPSHOT_WINDOW_MS) snapshots.delete(other);
    let seen = labels.get(label);
    if (!seen) {
      seen = new Map();
      dropOldest(labels, LABELS_KEPT - 1);
      labels.set(label, seen);
    }
    if (!snapshots.has(label)) {
      for (const [otherType, other] of seen) {
        if (otherType === type || !differ(other, position)) continue;
        dropOldest(snapshots, LABELS_KEPT - 1);
        snapshots.add(label);
        break;
      }
    }
    seen.set(type, position);
    return snapshots.size;
  }
}

/** Enters one sentence into what is known of its stream. */
function follow(stream: Stream, { label, m, receipt }: TimingRequest, lateness: number): void {
  if (stream.n > 0 && label > stream.lastLabel) {
    const step = label - stream.lastLabel;
    // A steady stream drops the same step that it adds, and its median stands.
    if (keepLast(stream.steps, step, BLOCK) !== step) stream.periodMs = quantile(stream.steps, 0.5);
  }
  stream.n += 1;
  stream.lastM = m;
  stream.lastLabel = label;
  keepLast(stream.trail, lateness, TRAIL);
  keepLast(stream.lags, receipt - label, TRAIL);
  keepLast(stream.residuals, lateness - Math.min(...stream.trail), RESIDUALS);
  stream.blockLeast = Math.min(stream.blockLeast, lateness);
  stream.blockCount += 1;
  if (stream.blockCount === BLOCK) completeBlock(stream, m);
}

function completeBlock(stream: Stream, m: number): void {
  const { blocks, residuals } = stream;
  blocks.push({ least: stream.blockLeast, m });
  stream.blockLeast = Number.POSITIVE_INFINITY;
  stream.blockCount = 0;
  const kept = blocks.findIndex((block) => m - block.m <= WINDOW_MS);
  blocks.splice(0, kept);
  stream.lowestBlock = Number.POSITIVE_INFINITY;
  stream.highestBlock = Number.NEGATIVE_INFINITY;
  for (const { least } of blocks) {
    stream.lowestBlock = Math.min(stream.lowestBlock, least);
    stream.highestBlock = Math.max(stream.highestBlock, least);
  }
  stream.queuedMs = quantile(residuals, 0.5);
  stream.jitterMs = quantile(residuals, 0.95);
}

/** Why the labels of a stream are held ones, or nothing while they may be the times of its fixes. */
function whyHeld(stream: Stream, evidence: number): string | undefined {
  if (stream.n < BLOCK) return undefined;
  const leastLag = Math.min(...stream.lags);
  if (leastLag < -DEVICE_CLOCK_MS || leastLag >= HELD_LAG_MAX_MS) return undefined;
  const heldMs = stream.periodMs + stream.jitterMs;
  if (Math.max(...stream.trail) - Math.min(...stream.trail) > heldMs) return undefined;
  if (evidence >= SNAPSHOT_EVIDENCE) {
    return `${evidence} of its UTC seconds each carried two different positions: each was taken when sent, so it is stamped at its receipt`;
  }
  if (stream.blocks.length < 2) return undefined;
  const running = stream.blockCount > 0 ? stream.blockLeast : stream.lowestBlock;
  const spread = Math.max(stream.highestBlock, running) - Math.min(stream.lowestBlock, running);
  if (spread < WANDER * stream.periodMs || spread > heldMs) return undefined;
  return `its UTC fell ${Math.round(spread)} ms behind the stream and caught up: a held label, not when the fix was taken, so it is stamped at its receipt`;
}

/**
 * How far this device's clock is off the receiver's, once a stream has shown it. Without it a computer whose clock is
 * some seconds wrong, and that has no GPS time to tell, takes every position of the boat's GPS for an old one.
 */
function clockError(stream: Stream, request: TimingRequest): number {
  if (request.receiptIsGpsTime || stream.n < BLOCK) return 0;
  const least = Math.min(...stream.lags);
  return Math.abs(least) > DEVICE_CLOCK_MS ? least : 0;
}

/** Appends the value. Answers the one that had to go for it. */
function keepLast<T>(list: T[], value: T, limit: number): T | undefined {
  list.push(value);
  return list.length > limit ? list.shift() : undefined;
}

function dropOldest(table: Map<unknown, unknown> | Set<unknown>, limit: number): void {
  for (const key of table.keys()) {
    if (table.size <= limit) return;
    table.delete(key);
  }
}
