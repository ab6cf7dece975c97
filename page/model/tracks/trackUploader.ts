// Sends what was recorded along the account's tracks to the account, chunk by chunk, each version once.
import { backoffMs } from "../../../src/backoff.ts";
import { b64url } from "../../../src/bytes.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import { dayOfTime, type HistoryDay } from "../../../src/track/historyDay.ts";
import { readObservationChunk, writeObservationChunk } from "../../../src/track/observationChunk.ts";
import type { ObservationSeries } from "../../../src/track/observationSeries.ts";
import { packChunk } from "../../../src/track/packedChunk.ts";
import { chunkDigest } from "../../../src/track/sourceHistory.ts";
import { CHUNK_MS, type TrackMeta, tenMinuteSlotStart } from "../../../src/track/trackFix.ts";
import { readTrackFixChunk, writeTrackFixChunk } from "../../../src/track/trackFixChunk.ts";
import {
  checkRuns,
  chunkKey,
  clipChunk,
  firstDifference,
  foldRuns,
  isInside,
  ledgerText,
  newLedger,
  openChunks,
  readLedger,
  type StreamDays,
  signature,
  type TimeSpan,
  type TrackUploadLedger,
  trackSpans,
  type UploadPlanItem,
  type UploadStream,
  versionOf,
} from "../../../src/track/uploadPlan.ts";
import type { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import type { Alone } from "../../run/oneTab.ts";

/** One chunk as it is sent. */
export interface TrackRecordRow {
  readonly s: UploadStream;
  /** Where the chunk starts. */
  readonly c: number;
  /** The digest of the bytes. */
  readonly h: number;
  readonly n: number;
  /** The vessels that its positions name. */
  readonly v: readonly string[];
  readonly b: string;
}

export interface TrackRecordBackend {
  /** Answers the rows that were refused, by their place in the list, each with the reason. */
  put(device: string, rows: readonly TrackRecordRow[]): Promise<readonly (readonly [index: number, why: string])[]>;
  /** At most a page of what the account has of the device, by chunk start. */
  have(device: string, from: number, to: number): Promise<readonly (readonly [string, number, unknown])[]>;
}

/** A small text that this device keeps. */
export interface TextCell {
  get(): string | null;
  set(text: string): void;
}

export interface TrackUploaderHost {
  readonly account: () => string | null;
  readonly device: () => string | null;
  readonly loaded: () => boolean;
  readonly online: () => boolean;
  /** The account's own tracks on this device. */
  readonly rows: () => readonly TrackMeta[];
  readonly store: Pick<SourceHistoryStore, "days" | "stored">;
  readonly observations: (
    from: number,
    limit: number,
  ) => Promise<readonly { readonly start: number; readonly bytes: Uint8Array<ArrayBuffer> }[]>;
  /** Resolves when what was recorded is stored. */
  readonly settled: () => Promise<unknown>;
  /** One tab sends at a time: an older version of a chunk must not arrive behind a newer one. */
  readonly alone: Alone;
  readonly now?: () => number;
}

const SOON_MS = 1000;
const AT_ONCE_MS = 20;
const LONG_MS = 600_000;
const VIEWED_MS = 15_000;
const SETTLING_MS = 300_000;
const LOOK_BACK_MS = 2 * 86_400_000;
/** Older than what is looked at again, or it would be sent in every pass. */
const FOLD_MS = 7 * 86_400_000;
/** More than `LOOK_BACK_MS` holds, or nothing newer would ever be read. */
const OBSERVATIONS_PAGE = 432;
const BATCH_ROWS = 50;
const BATCH_BYTES = 1024 * 1024;
const HOLD_MS = 3_600_000;
/** A Wi-Fi whose internet comes back says nothing of it: whoever waits for it has to ask. */
const RETRY_MS = { first: 5000, cap: 60_000 } as const;
const HAVE_PAGE = 1000;
const FLUSH_STEPS = 400;
const FLUSH_WAIT_MS = 200;
/** Somebody who takes up the device again and again does not send as often. */
const AWAKE_MS = 60_000;
const ROW_OVERHEAD = 60;
const VESSEL_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export class TrackUploader {
  readonly stats = { posts: 0, reads: 0, bytes: 0 };
  private readonly host: TrackUploaderHost;
  private readonly api: TrackRecordBackend;
  private readonly cell: TextCell;
  private ledger: TrackUploadLedger;
  private running = false;
  private flushing = false;
  private first: TimeSpan | null = null;
  private nextAt = 0;
  private retryAt = 0;
  private fails = 0;
  private lastPost = 0;
  private viewed = false;
  private scanning = false;
  private readonly held = new Map<string, number>();
  private readonly ends = new Map<string, number | null>();
  /** By stream and day, what was looked through and has nothing more to send as long as it stays as it is. */
  private readonly settled = new Map<string, HistoryDay>();
  private plannedSpans: readonly TimeSpan[] = [];
  private savedText: string | null = null;

  constructor(host: TrackUploaderHost, api: TrackRecordBackend, cell: TextCell) {
    this.host = host;
    this.api = api;
    this.cell = cell;
    const stored = readLedger(cell.get());
    this.ledger = stored ?? newLedger(tenMinuteSlotStart(this.now()));
    if (!stored) this.save();
  }

  /** Another tab may have sent something, or read the boat's position, since. */
  private reread(): void {
    const text = this.cell.get();
    if (text !== this.savedText) this.settled.clear();
    this.savedText = text;
    this.ledger = readLedger(text) ?? this.ledger;
  }

  private now(): number {
    return this.host.now?.() ?? Date.now();
  }

  private save(): void {
    this.savedText = ledgerText(this.ledger);
    this.cell.set(this.savedText);
  }

  private get isReady(): boolean {
    const { loaded, account, device, online } = this.host;
    return loaded() && account() !== null && device() !== null && online();
  }

  // What tells it that there is something to send

  /** Tracks changed: one that ended goes first, and at once. Answers whether nothing of it is left for the next step. */
  async rowsChanged(): Promise<boolean> {
    const isFirst = this.ends.size === 0;
    const flushes: Promise<boolean>[] = [];
    for (const row of this.host.rows()) {
      const before = this.ends.get(row.id);
      this.ends.set(row.id, row.end);
      if (isFirst || before !== null || row.end === null) continue;
      this.nextAt = 0;
      flushes.push(this.flush(row));
    }
    return (await Promise.all(flushes)).every(Boolean);
  }

  /** Somebody looks at the boat: what is new goes out more often. */
  setViewed(viewed: boolean): void {
    if (viewed === this.viewed) return;
    this.viewed = viewed;
    if (viewed) this.nextAt = Math.min(this.nextAt, this.now() + VIEWED_MS);
  }

  /** There is a network again: what waited for it goes out now, or the device may be put away first. */
  connected(): void {
    [this.nextAt, this.retryAt, this.fails] = [0, 0, 0];
  }

  /** The device is in use, perhaps for a moment only. Answers whether it is time to send what is new. */
  awake(): boolean {
    const now = this.now();
    if (this.running || this.flushing || now - this.lastPost < AWAKE_MS) return false;
    this.nextAt = Math.min(this.nextAt, now);
    // What failed may go now, and there may be no later.
    this.retryAt = 0;
    return true;
  }

  /** This device itself read the boat's position at that time. */
  boatRead(t: number): void {
    const start = tenMinuteSlotStart(t);
    if (this.isDirect(start)) return;
    this.settled.delete(dayKeyOf("boat", dayOfTime(start)));
    // A step that runs has it in hand, and saves it.
    if (!this.running) this.reread();
    if (this.isDirect(start)) return;
    const { direct } = this.ledger;
    const last = direct.at(-1);
    this.ledger.direct =
      last && start === last[1] + CHUNK_MS ? [...direct.slice(0, -1), [last[0], start]] : [...direct, [start, start]];
    this.save();
  }

  observationsStored({ frames, depths, events }: ObservationSeries): void {
    const earliest = Math.min(...[frames, depths, events].flatMap((list) => list.map(({ t }) => t)));
    if (earliest >= this.ledger.obsFrom) return;
    // As in `boatRead`: what another tab sent since must not be forgotten.
    if (!this.running) this.reread();
    this.ledger.obsFrom = Math.min(this.ledger.obsFrom, tenMinuteSlotStart(earliest));
    this.save();
  }

  /** Sends everything now, that track first. Answers whether nothing is left. */
  async flush({ start, end }: Pick<TrackMeta, "start" | "end">): Promise<boolean> {
    this.flushing = true;
    this.first = [start, end ?? Number.POSITIVE_INFINITY];
    this.retryAt = 0;
    for (let steps = 0; steps < FLUSH_STEPS && this.flushing; steps += 1) {
      if (this.running) {
        await wait(FLUSH_WAIT_MS);
        continue;
      }
      const delayMs = await this.step();
      if (this.retryAt > this.now() || !this.isReady) break;
      if (this.flushing) await wait(Math.min(delayMs, FLUSH_WAIT_MS));
    }
    const isDone = !this.flushing;
    this.flushing = false;
    return isDone;
  }

  // Steps

  /** One plan and one batch. Answers after how many milliseconds the next one is due. */
  async step(): Promise<number> {
    if (this.running) return SOON_MS;
    if (!this.isReady) return LONG_MS;
    this.running = true;
    try {
      return Math.min(LONG_MS, await this.host.alone(() => this.run()));
    } catch (error) {
      this.fails += 1;
      const delayMs = backoffMs(this.fails, RETRY_MS.first, RETRY_MS.cap);
      this.retryAt = this.now() + delayMs;
      console.warn("tracks: not sent yet:", errorMessage(error));
      return delayMs;
    } finally {
      this.running = false;
    }
  }

  private async run(): Promise<number> {
    this.reread();
    this.takeAccount();
    const now = this.now();
    if (now < this.retryAt) return this.retryAt - now;
    if (!this.flushing && now < this.nextAt) return this.nextAt - now;
    await this.host.settled();
    const { items, days } = await this.plan(now);
    let left = 0;
    if (items.length > 0) {
      left = await this.sendBatch(items);
      this.fails = 0;
    }
    if (left > 0 || this.scanning) return this.flushing ? AT_ONCE_MS : SOON_MS;
    this.flushing = false;
    this.first = null;
    this.ledger.verify = false;
    const everyMs = this.viewed ? VIEWED_MS : LONG_MS;
    this.nextAt = this.now() + everyMs;
    foldRuns(this.ledger, days, now - FOLD_MS);
    this.save();
    return everyMs;
  }

  /** What another account was sent says nothing of this one. */
  private takeAccount(): void {
    const { ledger } = this;
    const [user, device] = [this.host.account() ?? "", this.host.device() ?? ""];
    if (ledger.user === user && ledger.device === device) return;
    const { direct, directSince } = ledger;
    Object.assign(ledger, newLedger(directSince), { direct, user, device });
    [this.nextAt, this.retryAt, this.fails] = [0, 0, 0];
    this.held.clear();
    this.settled.clear();
    this.save();
  }

  // Planning

  private async plan(now: number): Promise<{ items: readonly UploadPlanItem[]; days: StreamDays }> {
    const { ledger } = this;
    const days: Record<keyof StreamDays, HistoryDay[]> = { own: [], boat: [] };
    const spans = trackSpans(this.host.rows());
    const changedAt = firstDifference(ledger.spans, spans);
    if (changedAt !== null) {
      ledger.spans = spans;
      const from = tenMinuteSlotStart(changedAt);
      // Some of it may have been sent long ago, and be forgotten here.
      if (from < ledger.obsFrom) ledger.verify = true;
      ledger.obsFrom = Math.min(ledger.obsFrom, from);
    }
    if (firstDifference(this.plannedSpans, spans) !== null) this.settled.clear();
    this.plannedSpans = spans;
    this.scanning = false;
    const [first] = spans;
    if (!first) return { items: [], days };
    const sources = { own: `device:${ledger.device}`, boat: `boat:${ledger.device}` };
    for (const day of await this.host.store.days(first[0])) {
      for (const stream of ["own", "boat"] as const) if (day.src === sources[stream]) days[stream].push(day);
    }
    const runs = checkRuns(ledger.runs, days);
    if (runs !== ledger.runs) {
      this.settled.clear();
      ledger.runs = runs;
      ledger.verify = true;
      this.save();
    }
    const items: UploadPlanItem[] = [];
    for (const stream of ["own", "boat"] as const) {
      for (const day of days[stream]) {
        const key = dayKeyOf(stream, day.day);
        if (this.settled.get(key) === day) continue;
        if (this.planDay(items, stream, day, now)) this.settled.set(key, day);
      }
    }
    items.push(...(await this.planObservations(spans, now)));
    const isFirst = ({ start }: UploadPlanItem) =>
      this.first !== null && start <= this.first[1] && start + CHUNK_MS > this.first[0];
    items.sort(
      (a, b) => Number(isFirst(b)) - Number(isFirst(a)) || b.start - a.start || (a.stream < b.stream ? -1 : 1),
    );
    return { items, days };
  }

  /** Answers whether there is nothing more to send of it, now or later. */
  private planDay(items: UploadPlanItem[], stream: "own" | "boat", day: HistoryDay, now: number): boolean {
    let isSettled = true;
    for (const { clip, ...digest } of openChunks(day, { stream, ...this.ledger })) {
      const { start, src } = digest;
      if (!this.isEligible(start, now)) isSettled = false;
      else if (stream === "own" || this.wasReadHere(start)) {
        const item = { stream, start, src, clip, sig: signature(versionOf(digest), clip) };
        if (this.ledger.sent.get(chunkKey(item)) === item.sig) continue;
        isSettled = false;
        this.addWanted(items, item, now);
      }
    }
    return isSettled;
  }

  /** Nothing more comes of a track that has ended: its last positions wait neither for a network nor for the next track's. */
  private isEligible(start: number, now: number): boolean {
    if (this.flushing || start + CHUNK_MS + SETTLING_MS <= now) return true;
    const isEnded = ({ start: from, end }: TrackMeta) =>
      end !== null && end <= now && from < start + CHUNK_MS && end >= start;
    return this.host.rows().some(isEnded);
  }

  private wasReadHere(start: number): boolean {
    return start < this.ledger.directSince || this.isDirect(start);
  }

  private isDirect(start: number): boolean {
    return this.ledger.direct.some(([first, last]) => start >= first && start <= last);
  }

  private addWanted(items: UploadPlanItem[], item: UploadPlanItem, now: number): void {
    const key = chunkKey(item);
    if ((this.held.get(key) ?? 0) > now || this.ledger.sent.get(key) === item.sig) return;
    items.push(item);
  }

  private async planObservations(spans: readonly TimeSpan[], now: number): Promise<readonly UploadPlanItem[]> {
    const { ledger } = this;
    const { obsFrom } = ledger;
    const chunks = await this.host.observations(Math.min(obsFrom, now - LOOK_BACK_MS), OBSERVATIONS_PAGE);
    const items: UploadPlanItem[] = [];
    for (const { start, bytes } of chunks) {
      const clip = this.isEligible(start, now) ? clipChunk(spans, start) : null;
      if (!clip) continue;
      const sig = signature(String(chunkDigest(bytes)), clip);
      this.addWanted(items, { stream: "obs", start, clip, sig, bytes }, now);
    }
    const last = chunks.at(-1);
    this.scanning = chunks.length === OBSERVATIONS_PAGE;
    if (items.length === 0 && obsFrom === ledger.obsFrom) {
      ledger.obsFrom = this.scanning && last ? last.start + 1 : now - LOOK_BACK_MS;
    }
    return items;
  }

  // Sending

  /** Answers how many were not tried. */
  private async sendBatch(items: readonly UploadPlanItem[]): Promise<number> {
    const { ledger, held } = this;
    const device = ledger.device;
    const built: { readonly item: UploadPlanItem; row: TrackRecordRow | null }[] = [];
    let [tried, count, bytes] = [0, 0, 0];
    for (const item of items) {
      if (count >= BATCH_ROWS || bytes >= BATCH_BYTES) break;
      tried += 1;
      try {
        const row = await this.build(item);
        built.push({ item, row });
        if (!row) continue;
        count += 1;
        bytes += row.b.length + ROW_OVERHEAD;
      } catch (error) {
        held.set(chunkKey(item), this.now() + HOLD_MS);
        console.warn("tracks: unreadable chunk", item.stream, item.start, error);
      }
    }
    if (ledger.verify && count > 0) {
      const known = await this.serverHas(
        device,
        built.flatMap(({ row }) => row ?? []),
      );
      for (const one of built) if (one.row && known.has(keyOf(one.row.s, one.row.c, one.row.h))) one.row = null;
    }
    const sent = built.filter(({ row }) => row !== null);
    const rows = sent.flatMap(({ row }) => row ?? []);
    const refused = new Set<UploadPlanItem>();
    if (rows.length > 0) {
      // Whoever signed in meanwhile must not get them.
      if (this.host.account() !== ledger.user) throw new Error("another account signed in");
      const refusals = await this.api.put(device, rows);
      this.stats.posts += 1;
      this.lastPost = this.now();
      for (const { b } of rows) this.stats.bytes += b.length + ROW_OVERHEAD;
      for (const [index, why] of refusals) {
        const item = sent[index]?.item;
        if (!item) continue;
        refused.add(item);
        held.set(chunkKey(item), this.now() + HOLD_MS);
        console.warn("tracks: refused chunk", item.stream, item.start, why);
      }
    }
    for (const { item } of built) if (!refused.has(item)) ledger.sent.set(chunkKey(item), item.sig);
    this.save();
    return items.length - tried;
  }

  /** Null when nothing of it lies in a track. */
  private async build({ stream, start, src = "", clip, bytes }: UploadPlanItem): Promise<TrackRecordRow | null> {
    if (stream === "obs") return bytes ? observationRow(start, bytes, clip) : null;
    const chunk = await this.host.store.stored(src, start);
    if (!chunk) return null;
    const all = readTrackFixChunk(chunk.bytes);
    const fixes = all.filter(({ t }) => isInside(clip, t));
    if (fixes.length === 0) return null;
    const isWhole = fixes.length === all.length;
    const part = isWhole ? null : writeTrackFixChunk(start, fixes);
    const vessels = new Set(fixes.flatMap(({ vesselId }) => (vesselId && VESSEL_ID.test(vesselId) ? [vesselId] : [])));
    return {
      s: stream,
      c: start,
      h: part ? chunkDigest(part) : chunk.h,
      n: fixes.length,
      v: [...vessels],
      b: b64url(packChunk(part ?? chunk.bytes)),
    };
  }

  private async serverHas(device: string, rows: readonly TrackRecordRow[]): Promise<ReadonlySet<string>> {
    const starts = rows.map(({ c }) => c);
    const to = Math.max(...starts);
    const known = new Set<string>();
    for (let from = Math.min(...starts); from <= to; ) {
      const page = await this.api.have(device, from, to);
      this.stats.reads += 1;
      for (const [stream, start, hash] of page) known.add(keyOf(stream, start, hash));
      const last = page.at(-1)?.[1];
      if (page.length < HAVE_PAGE || last === undefined) break;
      from = last > from ? last : from + CHUNK_MS;
    }
    return known;
  }
}

const dayKeyOf = (stream: UploadStream, day: number): string => `${stream}@${day}`;

const keyOf = (stream: string, start: number, hash: unknown): string => `${stream}@${start}@${hash}`;

function observationRow(
  start: number,
  bytes: Uint8Array<ArrayBuffer>,
  clip: UploadPlanItem["clip"],
): TrackRecordRow | null {
  const all = readObservationChunk(bytes);
  const isKept = ({ t }: { readonly t: number }) => isInside(clip, t);
  const kept = {
    frames: all.frames.filter(isKept),
    depths: all.depths.filter(isKept),
    events: all.events.filter(isKept),
  };
  const countOf = ({ frames, depths, events }: ObservationSeries) => frames.length + depths.length + events.length;
  const n = countOf(kept);
  if (n === 0) return null;
  const sent = n === countOf(all) ? bytes : writeObservationChunk(start, kept)?.bytes;
  return sent ? { s: "obs", c: start, h: chunkDigest(sent), n, v: [], b: b64url(sent) } : null;
}
