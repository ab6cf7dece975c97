// The tiles of one frame build: what is there, what is being read, what failed, and what changed meanwhile.
import type { FailReason } from "../../../src/data/blocks/fetchFailed.ts";
import { reasonOf } from "../../../src/data/failureWords.ts";
import type { ChartDataClient, TileReads } from "../../chartData/chartDataClient.ts";
import { ABSENT, type Absent, type TilePixels } from "../../chartData/portMessages.ts";
import { type FrameRead, type RequestPlan, tileAsks } from "./framePlanning.ts";
import type { Wake } from "./wake.ts";

export type TileValue = TilePixels | Absent | "failed";

export interface TileReader {
  readonly client: ChartDataClient;
  readonly signal: AbortSignal;
  readonly wake: Wake;
  /** Told when the first read begins and when the last has ended. */
  readonly reading: (busy: boolean) => void;
}

/** Trying again gives the same: a contour tile that failed so is left out for good. */
const LASTING: ReadonlySet<FailReason> = new Set(["missing", "update"]);

export class FrameTiles {
  readonly values = new Map<string, TileValue>();
  readonly failures = new Map<string, FailReason>();
  /** The frame counts them as absent until they are there. */
  readonly failedContours = new Set<string>();
  readonly inFlight = new Set<string>();
  /** Replaced by a newer release's since they landed. */
  readonly again = new Set<string>();
  landed = 0;
  /** Of the view itself, as the next one. */
  ownLanded = 0;
  ownInFlight = 0;
  /** Reads that could not be answered from memory. */
  coldReads = 0;
  landedAt = 0;

  private readonly plan: RequestPlan;
  private readonly reader: TileReader;
  private readonly reads = new Map<string, FrameRead>();
  private readonly replaced = new Set<string>();
  private held = new Map<string, TilePixels | Absent>();
  private started = new Map<string, Promise<TilePixels | null>>();
  private readonly endWatch: () => void;

  constructor(plan: RequestPlan, reader: TileReader) {
    this.plan = plan;
    this.reader = reader;
    this.addReads(plan.reads);
    this.endWatch = reader.client.onReplaced((url) => this.noteReplaced(url));
  }

  close(): void {
    this.endWatch();
  }

  // What is there

  get marginInHand(): number {
    let count = 0;
    for (const url of this.plan.margin) if (this.values.has(url)) count += 1;
    return count;
  }

  /** Failures that another try may mend. */
  get hasFailures(): boolean {
    for (const reason of this.failures.values()) if (reason !== "missing") return true;
    return this.failedContours.size > 0;
  }

  /** Whether some tile in hand is not the followed release's. */
  get hasOlder(): boolean {
    if (this.replaced.size > 0 || this.again.size > 0) return true;
    for (const [url, value] of this.values)
      if (typeof value !== "string" && this.reader.client.olderRead(url)) return true;
    return false;
  }

  // Reading

  /** Asks for all at once, and takes what is there. */
  async start(): Promise<void> {
    const { client, signal } = this.reader;
    const { purpose, cls, reads, band, margin } = this.plan;
    const answer: TileReads = await client.readAll(tileAsks(this.plan), signal, purpose, cls);
    this.held = new Map(answer.held);
    this.started = new Map(answer.reads);
    this.coldReads = answer.reads.size;
    for (const url of band) if (!margin.has(url) && !answer.held.has(url)) this.coldReads += 1;
    for (const url of reads.keys()) this.read(url);
  }

  /** Reads what another plan of the same frame needs besides. */
  async addAll(reads: ReadonlyMap<string, FrameRead>): Promise<void> {
    this.addReads(reads);
    for (const url of reads.keys()) this.read(url);
    await this.settled();
  }

  /** Every failed read once more; and whatever was replaced, in place of what is in hand. */
  retry(): void {
    for (const [url, reason] of this.failures) if (reason !== "missing") this.read(url);
    for (const url of [...this.failedContours]) this.readAnew(url);
  }

  readReplaced(): void {
    for (const url of [...this.again]) {
      this.again.delete(url);
      this.readAnew(url);
    }
  }

  /** Resolves when nothing is being read. */
  async settled(): Promise<void> {
    while (this.inFlight.size > 0) {
      await this.reader.wake.next();
      this.reader.signal.throwIfAborted();
    }
  }

  /** Tiles of the margin are taken where the device has them. No read is started for them. */
  async lookUpMargin(): Promise<void> {
    const open = [...this.plan.margin].filter((url) => !this.values.has(url));
    if (open.length === 0) return;
    const { client, signal, wake } = this.reader;
    const held = await client.held(open, signal).catch(() => new Map<string, TilePixels | Absent>());
    for (const [url, value] of held) {
      if (this.values.has(url) || (value === ABSENT && !this.reads.get(url)?.absentOk)) continue;
      this.values.set(url, value);
      this.landed += 1;
    }
    wake.ring();
  }

  private addReads(reads: ReadonlyMap<string, FrameRead>): void {
    for (const [url, read] of reads) {
      this.reads.set(url, read);
      const { fallback } = read;
      if (fallback && !reads.has(fallback.url)) {
        this.reads.set(fallback.url, { ...fallback, fallback: null });
      }
    }
  }

  private readAnew(url: string): void {
    this.values.delete(url);
    this.read(url);
  }

  private read(url: string): void {
    const value = this.values.get(url);
    const read = this.reads.get(url);
    if (!read || (value !== undefined && value !== "failed") || this.inFlight.has(url)) return;
    const held = this.held.get(url);
    this.held.delete(url);
    if (held !== undefined && (held !== ABSENT || read.absentOk)) this.land(url, read, held);
    else if (!this.plan.margin.has(url)) void this.follow(url, read);
  }

  private async follow(url: string, read: FrameRead): Promise<void> {
    const { client, signal, wake, reading } = this.reader;
    const isOwn = !this.plan.band.has(url);
    this.replaced.delete(url);
    this.inFlight.add(url);
    if (isOwn) this.ownInFlight += 1;
    if (this.inFlight.size === 1) reading(true);
    try {
      const { purpose, cls } = this.plan;
      const started =
        this.started.get(url) ?? client.tileBytes(url, signal, read.absentOk, purpose, isOwn ? cls : "band");
      this.started.delete(url);
      const tile = await started;
      this.land(url, read, tile ?? ABSENT);
    } catch (error) {
      if (!signal.aborted) this.fail(url, read, reasonOf(error));
    } finally {
      this.inFlight.delete(url);
      if (isOwn) this.ownInFlight -= 1;
      if (this.inFlight.size === 0) reading(false);
      wake.ring();
    }
  }

  private land(url: string, read: FrameRead, value: TilePixels | Absent): void {
    this.values.set(url, value);
    this.failures.delete(url);
    this.failedContours.delete(url);
    this.landed += 1;
    if (!this.plan.band.has(url)) this.ownLanded += 1;
    this.landedAt = performance.now();
    if (value !== ABSENT && this.replaced.delete(url)) this.again.add(url);
    if (value === ABSENT && read.fallback) this.read(read.fallback.url);
  }

  private fail(url: string, read: FrameRead, reason: FailReason): void {
    if (!read.contour) {
      this.values.set(url, "failed");
      this.failures.set(url, reason);
      return;
    }
    this.values.set(url, ABSENT);
    if (!LASTING.has(reason)) this.failedContours.add(url);
  }

  private noteReplaced(url: string): void {
    if (!this.reads.has(url) || this.plan.margin.has(url)) return;
    if (this.inFlight.has(url)) this.replaced.add(url);
    else if (typeof this.values.get(url) === "object") this.again.add(url);
    this.reader.wake.ring();
  }
}
