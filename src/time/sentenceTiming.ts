// Learns for each stream of sentences whether its UTC labels tell when the values were measured.
import { dropOldest } from "../keepRecent.ts";
import { ascending, quantile, quantileOfSorted } from "../numbers.ts";
import { DEVICE_CLOCK_MS } from "./freshness.ts";
import { LeastLag } from "./leastLag.ts";
import { RecentNumbers } from "./recentNumbers.ts";
import { differ } from "./utcLabel.ts";

/** While even the quickest sentence came this late, the labels are no held ones. */
const HELD_LAG_MAX_MS = 15_000;
/** With GPS time known, what always comes later than this is late; less is a receiver that knows no leap seconds, or such. */
const CLOCK_ERROR_MAX_MS = 20_000;
/** The delay of a stream that is stamped at its receipt, before it is learned. */
const START_LATENCY_MS = 250;
/** What a receiver and its link take at least, once the rest is learned. */
const SOURCE_LATENCY_MS = 150;
const LATENCY_ALLOWANCE_MS = 150;
const TRAIL = 32;
const BLOCK = 16;
const RESIDUALS = 256;
const WINDOW_MS = 1_200_000;
/**
 * What the link's unsteadiness may be taken for. Sentences that come later than that waited on the way: if they counted,
 * a link that stalls would pass for a held label, and its positions for too uncertain to use, minutes after it runs again.
 * With more than this a position may count as too old before the next one comes.
 */
const JITTER_MAX_MS = 1000;
/** Labels under which two types carried different positions: as many prove a held label. */
const SNAPSHOT_EVIDENCE = 2;
const SNAPSHOT_WINDOW_MS = 600_000;
const LABELS_KEPT_MS = 10_000;
/** By what part of a period the least lateness wanders when a label is held. */
const WANDER = 0.6;
/** So many sentences in a row later than a held label explains end the stamping at receipt. */
const EXCESS_RUN = 3;
const GAP_RESET_MS = 10_000;
/** A label without a date takes the day of the device's clock. When that is set, the label may land on another day. */
const OTHER_DAY_MS = 43_200_000;
const CHANGES_KEPT = 32;
const DEFAULT_PERIOD_MS = 1000;
/** Talkers are named by the sentences themselves, so garbage could make any number of them. */
const TALKERS_KEPT = 64;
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
  /** Not while what passes for GPS time is no more certain than this device's clock. */
  readonly receiptIsGpsTime: boolean;
  /** The texts of its latitude and longitude. */
  readonly position: readonly [lat: string, lon: string] | undefined;
}

/** Stamp at the label, or at the receipt less a delay: on GPS time, or only on a device clock that the labels disagree with. */
export type TimingAnswer =
  | { readonly at: "label" }
  | { readonly at: "device-clock"; readonly delayMs: number }
  | { readonly at: "receipt"; readonly delayMs: number; readonly uncertaintyMs: number };

export interface TimingChange {
  readonly source: string;
  readonly sentence: string;
  readonly rule: "label" | "send";
  readonly why: string;
}

/** One sentence type of one talker. */
interface Stream {
  rule: "label" | "send";
  n: number;
  lastM: number;
  lastLabel: number;
  /** Increases of the label from one sentence to the next, and their median. */
  readonly steps: RecentNumbers;
  periodMs: number;
  /** Monotonic receipt less label: only its changes mean anything. */
  readonly trail: RecentNumbers;
  /** How much later than the quickest of the trail each sentence came, with the median and 95th percentile. */
  readonly residuals: RecentNumbers;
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

interface Talker {
  readonly source: string;
  readonly name: string;
  lastM: number;
  readonly streams: Map<string, Stream>;
  /** By sentence type. They outlast a pause: what comes after it may be what waited in between. */
  readonly lags: Map<string, LeastLag>;
  evidence: Evidence;
}

/** What the positions of one talker say: a held label covers several fixes. */
interface Evidence {
  /** The positions that each sentence type carried under a label. */
  readonly labels: Map<number, Map<string, Position>>;
  /** The labels that covered two different positions. */
  readonly snapshots: Set<number>;
  lastLabel: number;
}

type Position = NonNullable<TimingRequest["position"]>;

const AT_LABEL: TimingAnswer = { at: "label" };

export class SentenceTiming {
  private readonly talkers = new Map<string, Talker>();
  private waiting: TimingChange[] = [];

  /** What changed since this was last asked. */
  changes(): TimingChange[] {
    const changes = this.waiting;
    this.waiting = [];
    return changes;
  }

  /** The device slept or its clock was set: what was learned of the time that sentences take stands no more. */
  clocksApart(): void {
    for (const talker of this.talkers.values()) {
      talker.lags.clear();
      for (const type of talker.streams.keys()) this.forget(talker, type, "this device's clocks ran apart");
    }
  }

  time(request: TimingRequest): TimingAnswer {
    const talker = this.talkerOf(request);
    const stream = this.streamOf(talker, request);
    const lateness = request.m - request.label;
    follow(stream, request, lateness);
    const lag = lagOf(talker, request.type);
    lag.note(lateness, request.m);
    const evidence = request.position ? countEvidence(talker.evidence, request, request.position) : 0;

    if (stream.rule === "label") {
      const why = whyHeld(stream, request, evidence);
      if (why === undefined) return atLabel(lag, request);
      stream.rule = "send";
      this.record(talker, request.type, "send", why);
    }

    const lowest = Math.min(stream.lowestBlock, stream.blockLeast);
    const excess = Math.max(0, lateness - (lowest + stream.periodMs + stream.jitterMs));
    stream.excessRun = excess > 0 ? stream.excessRun + 1 : 0;
    if (stream.excessRun >= EXCESS_RUN) {
      const behind = `its UTC fell ${Math.round(excess)} ms further behind than a held label does`;
      this.forget(talker, request.type, `${behind}: the receiver may have lost its fix, or the source or link changed`);
      return atLabel(lag, request);
    }
    const learned = stream.residuals.count >= TRAIL;
    return {
      at: "receipt",
      delayMs: Math.round((learned ? SOURCE_LATENCY_MS + stream.queuedMs : START_LATENCY_MS) + excess),
      uncertaintyMs: Math.round(LATENCY_ALLOWANCE_MS + (learned ? stream.jitterMs - stream.queuedMs : 0)),
    };
  }

  private talkerOf({ source, talker: name, m }: TimingRequest): Talker {
    const key = `${source}\0${name}`;
    let talker = this.talkers.get(key);
    if (!talker) {
      if (this.talkers.size >= TALKERS_KEPT) dropOldest(this.talkers, ({ lastM }) => lastM);
      talker = { source, name, lastM: m, streams: new Map(), lags: new Map(), evidence: noEvidence() };
      this.talkers.set(key, talker);
    }
    talker.lastM = m;
    return talker;
  }

  private streamOf(talker: Talker, { type, m, label }: TimingRequest): Stream {
    const known = talker.streams.get(type);
    const otherDay = known && Math.abs(label - known.lastLabel - (m - known.lastM)) >= OTHER_DAY_MS;
    if (known && !otherDay && m >= known.lastM && m - known.lastM <= GAP_RESET_MS) return known;
    if (known) {
      const pause = Math.round((m - known.lastM) / 1000);
      const why = otherDay ? "its UTC moved to another day" : `its ${pause} s pause may have been a change of source`;
      this.forget(talker, type, why);
    }
    const stream = newStream(m);
    talker.streams.set(type, stream);
    return stream;
  }

  /** The stream starts anew with its next sentence, and the talker's positions prove nothing any more. */
  private forget(talker: Talker, type: string, why: string): void {
    const rule = talker.streams.get(type)?.rule;
    talker.streams.delete(type);
    talker.evidence = noEvidence();
    if (rule === "send") {
      this.record(talker, type, "label", `${why}: stamped at its own UTC again until shown otherwise`);
    }
  }

  private record({ source, name }: Talker, type: string, rule: TimingChange["rule"], why: string): void {
    this.waiting.push({ source, sentence: name + type, rule, why });
    if (this.waiting.length > CHANGES_KEPT) this.waiting.shift();
  }
}

function newStream(m: number): Stream {
  return {
    rule: "label",
    n: 0,
    lastM: m,
    lastLabel: Number.NEGATIVE_INFINITY,
    steps: new RecentNumbers(BLOCK),
    periodMs: DEFAULT_PERIOD_MS,
    trail: new RecentNumbers(TRAIL),
    residuals: new RecentNumbers(RESIDUALS),
    queuedMs: 0,
    jitterMs: 0,
    blockLeast: Number.POSITIVE_INFINITY,
    blockCount: 0,
    blocks: [],
    lowestBlock: Number.POSITIVE_INFINITY,
    highestBlock: Number.NEGATIVE_INFINITY,
    excessRun: 0,
  };
}

function noEvidence(): Evidence {
  return { labels: new Map(), snapshots: new Set(), lastLabel: Number.NEGATIVE_INFINITY };
}

/** How many recent labels covered two different positions, this sentence's own included. */
function countEvidence(evidence: Evidence, { type, label }: TimingRequest, position: Position): number {
  const { labels, snapshots } = evidence;
  if (label !== evidence.lastLabel) {
    const forward = label > evidence.lastLabel;
    forgetFar(labels, label, LABELS_KEPT_MS, forward);
    forgetFar(snapshots, label, SNAPSHOT_WINDOW_MS, forward);
    evidence.lastLabel = label;
  }
  let seen = labels.get(label);
  if (!seen) {
    seen = new Map();
    labels.set(label, seen);
  }
  if (seen.size > 0 && !snapshots.has(label)) {
    for (const [otherType, other] of seen) if (otherType !== type && differ(other, position)) snapshots.add(label);
  }
  seen.set(type, position);
  return snapshots.size;
}

/** Drops the labels too far from this one. Labels that only grow stand in order, and the first near one ends the search. */
function forgetFar(labels: Map<number, unknown> | Set<number>, label: number, limitMs: number, inOrder: boolean): void {
  for (const other of labels.keys()) {
    if (Math.abs(other - label) > limitMs || labels.size >= LABELS_KEPT) labels.delete(other);
    else if (inOrder) return;
  }
}

/** Enters one sentence into what is known of its stream. */
function follow(stream: Stream, { label, m }: TimingRequest, lateness: number): void {
  if (stream.n > 0 && label > stream.lastLabel) {
    const step = label - stream.lastLabel;
    // A steady stream drops the same step that it adds, and its median stands.
    if (stream.steps.push(step) !== step) stream.periodMs = quantile(stream.steps.values(), 0.5);
  }
  stream.n += 1;
  stream.lastM = m;
  stream.lastLabel = label;
  stream.trail.push(lateness);
  stream.residuals.push(lateness - stream.trail.least());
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
  const sorted = ascending(residuals.values());
  stream.queuedMs = Math.min(quantileOfSorted(sorted, 0.5), JITTER_MAX_MS);
  stream.jitterMs = Math.min(quantileOfSorted(sorted, 0.95), JITTER_MAX_MS);
}

/** Why the labels of a stream are held ones, or nothing while they may be the times of its fixes. */
function whyHeld(stream: Stream, request: TimingRequest, evidence: number): string | undefined {
  if (stream.n < BLOCK) return undefined;
  const heldMs = stream.periodMs + stream.jitterMs;
  const wanderedMs = wander(stream);
  const wanders = wanderedMs >= WANDER * stream.periodMs && wanderedMs <= heldMs;
  if (evidence < SNAPSHOT_EVIDENCE && !wanders) return undefined;
  const lagMs = leastLagMs(stream, request);
  if (lagMs < -DEVICE_CLOCK_MS || lagMs >= HELD_LAG_MAX_MS) return undefined;
  if (stream.trail.most() - stream.trail.least() > heldMs) return undefined;
  return evidence >= SNAPSHOT_EVIDENCE
    ? `${evidence} of its UTC seconds each carried two different positions: each was taken when sent, so it is stamped at its receipt`
    : `its UTC fell ${Math.round(wanderedMs)} ms behind the stream and caught up: a held label, not when the fix was taken, so it is stamped at its receipt`;
}

/** How far the least lateness of the blocks spreads; 0 before there are two of them. */
function wander({ blocks, blockLeast, blockCount, lowestBlock, highestBlock }: Stream): number {
  if (blocks.length < 2) return 0;
  if (blockCount === 0) return highestBlock - lowestBlock;
  return Math.max(highestBlock, blockLeast) - Math.min(lowestBlock, blockLeast);
}

/**
 * At the label, unless its clock and this device's disagree. Otherwise a computer whose clock is some seconds wrong, or a
 * receiver that is, makes an old position of each one that comes.
 */
function atLabel(lag: LeastLag, { label, m, receipt, receiptIsGpsTime }: TimingRequest): TimingAnswer {
  // On the clock as it stands now.
  const errorMs = lag.ms + (receipt - m);
  if (Math.abs(errorMs) <= DEVICE_CLOCK_MS || (receiptIsGpsTime && errorMs > CLOCK_ERROR_MAX_MS)) return AT_LABEL;
  const delayMs = receipt - label - errorMs;
  return receiptIsGpsTime
    ? { at: "receipt", delayMs, uncertaintyMs: LATENCY_ALLOWANCE_MS }
    : { at: "device-clock", delayMs };
}

function lagOf({ lags }: Talker, type: string): LeastLag {
  let lag = lags.get(type);
  if (!lag) {
    lag = new LeastLag();
    lags.set(type, lag);
  }
  return lag;
}

/**
 * How long after its label the quickest sentence of late came, on the clock as it stands now: when that is set, the
 * sentences from before are no reason to lose the boat's GPS for half a minute.
 */
function leastLagMs({ trail }: Stream, { receipt, m }: TimingRequest): number {
  return trail.least() + (receipt - m);
}
