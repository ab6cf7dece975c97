// One reader's part of the data release: fetched as the reader wants it, verified, kept in the core's store, read back.
import type { RetryPace } from "../../backoff.ts";
import { fromUtf8 } from "../../bytes.ts";
import type { Covers, DocAnswer } from "../../data/blocks/answers.ts";
import type { BlockManifest } from "../../data/blocks/releaseManifest.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import type { Bbox, LatLon } from "../../geo.ts";
import { asText } from "../../json.ts";
import type { PartContext } from "../context.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import { BlockReads } from "./blockReads.ts";
import { verifyFile, workThrough } from "./blockTake.ts";
import { type BlockAsk, type BlockUse, isPin, type ReaderBlocks, type ReadJob } from "./blockUse.ts";
import { tidy } from "./eviction.ts";
import { fileAnswer, notTaken, type ReadFailure } from "./fileRequest.ts";
import { FollowedRelease } from "./followedRelease.ts";
import { HeldBlocks } from "./heldBlocks.ts";
import { type Arrival, Intake } from "./intake.ts";
import { PageAsks } from "./pageAsks.ts";
import { PinnedAreas } from "./pinnedAreas.ts";
import { ReadQueue } from "./readQueue.ts";
import { ReadWaits } from "./readWaits.ts";
import { CORE_MANIFEST_URL, ReleaseRead, type ReleaseUse } from "./releaseRead.ts";
import { TakeMarks } from "./takeMarks.ts";
import { type KeyValueStore, UseStore } from "./useStore.ts";

/** Set in a build without the chart: nothing is fetched then. */
declare const __QM_NO_CHART__: boolean | undefined;
const READS_CHART = typeof __QM_NO_CHART__ === "undefined" || !__QM_NO_CHART__;

/** While blocks are taken in pieces, the held set is written once for so many. */
const HELD_BATCH = 8;
const LOOK_AGAIN_MS = 5_000;
const WANT_AGAIN_MS = 60_000;

export type BlocksCommand =
  /** The page follows this release. */
  | { readonly type: "land.release"; readonly version: string }
  /** The page saves an area, or saves it with another box. */
  | { readonly type: "land.prefetch"; readonly id: string; readonly bbox: Bbox }
  | { readonly type: "land.forget"; readonly id: string }
  /** The answer to one of `blockAsks`, in base64url; null for a file that the page does not hold. */
  | { readonly type: "blocks.give"; readonly ask: string; readonly bin: string | null }
  /** The page holds more files than before. */
  | { readonly type: "blocks.held" };

export class CoreBlocks implements ReaderBlocks, ReleaseUse {
  focus: LatLon | null = null;
  readonly given: boolean;
  readonly #use: BlockUse;
  readonly #release: ReleaseRead;
  /** It reads the manifest for itself. */
  readonly #isLone: boolean;
  readonly #store: UseStore;
  readonly #followed: FollowedRelease;
  readonly #held: HeldBlocks;
  readonly #reads: BlockReads;
  readonly #areas: PinnedAreas;
  readonly #waits: ReadWaits;
  readonly #asks = new PageAsks();
  readonly #intake: Intake;
  readonly #queue: ReadQueue;
  /** The intake's count when the held set was last written. */
  #takenAtWrite = 0;
  #lookedM = Number.NEGATIVE_INFINITY;

  /** With a manifest's address in place of the shared read, the use reads the manifest itself. */
  constructor(use: BlockUse, release: ReleaseRead | string = CORE_MANIFEST_URL, kv?: KeyValueStore) {
    this.#use = use;
    this.given = use.given === true;
    this.#isLone = typeof release === "string";
    this.#release = typeof release === "string" ? new ReleaseRead(release, use.name) : release;
    const store = new UseStore(use, kv);
    const followed = new FollowedRelease(store);
    const held = new HeldBlocks(store);
    const areas = new PinnedAreas(store);
    const waits = new ReadWaits(store);
    const marks = new TakeMarks(store);
    const intake = new Intake(store, held, marks, this.#release, (...settled) => this.#settle(...settled));
    this.#store = store;
    this.#followed = followed;
    this.#held = held;
    this.#reads = new BlockReads(store, followed, held);
    this.#areas = areas;
    this.#waits = waits;
    this.#intake = intake;
    this.#queue = new ReadQueue({ store, followed, held, areas, waits, asks: this.#asks, marks, intake });
    this.#release.join(this);
  }

  // Steps

  step(context: PartContext, input: CoreInput): void {
    this.#at(context);
    this.#lookAgain(context.m);
    if (this.#isLone) this.#release.step(context, input);
    if (input.kind === "fetched") this.#fetched(context, input);
    if (input.kind === "net" && input.online === true) this.#waits.clear();
    if (input.kind === "command" && input.cmd) this.#command(context, input.cmd);
  }

  /** A store that held nothing may have been filled since. Every step would be too often for a slow one. */
  #lookAgain(m: number): void {
    if (m - this.#lookedM < LOOK_AGAIN_MS) return;
    this.#lookedM = m;
    this.#followed.refresh();
    this.#held.refresh();
    this.#areas.refresh();
  }

  #at(context: PartContext): void {
    this.#store.kv = context;
    this.#waits.m = context.m;
  }

  want(context: PartContext, keys: readonly TileKey[], docs: readonly string[] = []): void {
    if (!READS_CHART) return;
    this.#at(context);
    const wantsAny = keys.length > 0 || docs.length > 0 || this.#areas.all.size > 0;
    this.#release.need(this, wantsAny && this.#followed.isDue(context.t));
    const lacking = this.#followed.advance(context, keys, docs);
    this.#queue.fill(context, keys, docs, lacking, this.focus);
    const inUse = new Set(keys.flatMap((key) => this.locate(key) ?? []));
    tidy(this.#held, this.#followed.index, this.#use.keepBytes, { pinned: this.#areas.pinned(), inUse });
  }

  send(context: PartContext): void {
    this.#at(context);
    this.#intake.takeSome(context, this);
    this.#persist();
    if (this.#isLone) this.#release.send(context);
    this.#queue.send(context, this.#release.lost(this));
  }

  #persist(): void {
    const { taken } = this.#intake;
    if (this.#held.isDirty && (!this.taking || taken - this.#takenAtWrite >= HELD_BATCH)) {
      this.#held.write();
      this.#takenAtWrite = taken;
    }
    this.#areas.write();
  }

  // The page's commands

  #command(context: PartContext, command: CoreCommand): void {
    if (command.type === "land.release") this.#told(command.version);
    if (!this.#use.pins) return;
    if (command.type === "blocks.give") this.#give(context, command);
    if (command.type === "land.forget") this.#areas.forget(command.id);
    if (this.given && (command.type === "land.prefetch" || command.type === "blocks.held")) this.#pageChanged(command);
    if (command.type === "land.prefetch") this.#areas.save(context, command);
  }

  #told(version: unknown): void {
    if (typeof version !== "string" || !this.#followed.tell(version)) return;
    this.#release.outdated();
    this.#store.plans += 1;
  }

  /** The page holds other blocks now; one that saves an area has begun anew, and is asked again. */
  #pageChanged({ type }: CoreCommand): void {
    if (type === "land.prefetch") {
      this.#asks.closeAll();
      this.#waits.askAgain();
      this.#release.askAgain();
    }
    this.#waits.forgetPins();
    this.#store.plans += 1;
  }

  #give(context: PartContext, { ask, bin }: CoreCommand): void {
    if (typeof ask !== "string") return;
    this.#waits.pageAnsweredM = context.m;
    if (this.#asks.closeManifest(ask)) {
      this.#release.give(context, asText(bin));
      return;
    }
    const job = this.#asks.close(ask);
    if (!job) return;
    if (typeof bin === "string") this.#take(context, { job, bin, given: true });
    else if (isPin(job)) this.#waits.fail(context, job, { why: "the page does not hold it", quiet: true });
    else this.#waits.pageAnswered(job);
  }

  // Files that came

  #fetched(context: PartContext, input: CoreInput): void {
    const job = this.#queue.answered(input.id);
    if (!job) return;
    const answer = fileAnswer(input);
    if ("why" in answer) this.#fail(context, job, answer);
    else this.#take(context, { job, bin: answer.bin, given: false });
  }

  #take(context: PartContext, arrival: Arrival): void {
    const { job, bin } = arrival;
    if (job.kind === "block") {
      this.#intake.take(context, { ...arrival, job });
      return;
    }
    // Of a release that is over: kept, it would pass for the new release's own file.
    if (!this.#followed.lists(job.key)) return;
    let failure: ReadFailure | undefined;
    try {
      const text = fromUtf8(workThrough(verifyFile(bin, job.file)));
      const isKept =
        job.kind === "doc" ? this.#followed.addDoc(job.file, text) : this.#followed.addIndexFile(job.file, text);
      if (!isKept) failure = { why: "the store refused it" };
    } catch (error) {
      failure = notTaken(error);
    }
    this.#settle(context, arrival, failure);
  }

  #settle(context: PartContext, { job, given }: Arrival, failure?: ReadFailure): void {
    if (failure) {
      this.#fail(context, job, failure);
    } else {
      this.#waits.delete(job.key);
      this.#queue.done(context, job, given);
      this.#store.version += 1;
    }
    if (given) this.#waits.pageAnswered(job);
  }

  #fail(context: PartContext, job: ReadJob, failure: ReadFailure): void {
    if (failure.isWrong) this.#followed.doubt();
    this.#waits.fail(context, job, failure);
  }

  // The release

  released(context: PartContext, manifest: BlockManifest): void {
    this.#at(context);
    this.#followed.follow(context, manifest);
  }

  get following(): string | undefined {
    return this.#followed.newest?.m.version;
  }

  get pace(): RetryPace {
    return this.#waits.pace;
  }

  // Reads

  get version(): number {
    return this.#store.version;
  }

  wantKey(m: number): string {
    return [this.#store.version, this.#store.plans, Math.floor(m / WANT_AGAIN_MS)].join(" ");
  }

  tile(key: TileKey): string | undefined {
    return this.#reads.tile(key);
  }

  has(key: TileKey): boolean {
    return this.#reads.has(key);
  }

  locate(key: TileKey): string | undefined {
    return this.#reads.locate(key);
  }

  current(key: TileKey): boolean {
    return this.#reads.current(key);
  }

  covers(key: TileKey): Covers {
    const entry = this.#followed.entryFor(key);
    return typeof entry === "object" ? "yes" : entry === "none" ? "no" : entry;
  }

  doc(path: string): DocAnswer {
    return this.#followed.doc(path);
  }

  // Failures

  failed(key: TileKey): boolean {
    const { index } = this.#followed;
    if (!index) return this.#release.failing;
    const files = index.filesFor(key);
    if (files.length > 0) return files.some(({ id }) => this.#isSaid(id));
    const entry = index.blockFor(key);
    return typeof entry === "object" && this.#isSaid(entry.id);
  }

  /** A block in hand is on its way, whatever its last read did. */
  #isSaid(key: string): boolean {
    return this.#waits.isSaid(key) && !this.#intake.has(key);
  }

  get failing(): boolean {
    const { index } = this.#followed;
    // What the next release waits for is missed by nobody.
    return (
      this.#release.failing || [...this.#waits.said()].some((key) => index?.fetchable(key) && !this.#intake.has(key))
    );
  }

  // Bulk work, and the page

  get taking(): boolean {
    return this.#intake.jobs.length > 0;
  }

  get takingOwn(): boolean {
    return this.#intake.jobs.some((job) => !job.pin);
  }

  get bulkStep(): boolean {
    return this.#release.bulkStep;
  }

  spend(bytes: number): void {
    this.#release.spend(bytes);
  }

  get asked(): readonly BlockAsk[] {
    return this.#asks.list;
  }
}
