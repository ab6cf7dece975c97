// Turns what a use wants into reads, and sends them in order: to the host, or to the page that may hold the file.
import type { BlockIndex } from "../../data/blocks/blockIndex.ts";
import type { BlockEntry } from "../../data/blocks/indexFile.ts";
import { fileUrl, type IndexFile, type ReleaseDoc } from "../../data/blocks/releaseManifest.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import type { LatLon } from "../../geo.ts";
import type { PartContext } from "../context.ts";
import { type BlockJob, type DocJob, dayOf, type IndexJob, isPin, type ReadJob, stampOf } from "./blockUse.ts";
import type { FailedRead } from "./failedRead.ts";
import { FILE_MAX_BYTES, RequestIds, requestFile, TOO_LARGE } from "./fileRequest.ts";
import type { FollowedRelease, LackingFiles } from "./followedRelease.ts";
import type { HeldBlocks } from "./heldBlocks.ts";
import type { Intake } from "./intake.ts";
import { ASK_MAX, type PageAsks } from "./pageAsks.ts";
import { NEAR_PIN_M, type PinnedAreas } from "./pinnedAreas.ts";
import type { ReadWaits } from "./readWaits.ts";
import type { TakeMarks } from "./takeMarks.ts";
import type { UseStore } from "./useStore.ts";

/** Requests on the wire and large blocks in hand, together. */
const IN_FLIGHT = 2;
/** Far saved areas are handed over one block at a time, so far apart. */
const FAR_PACE_MS = 10_000;

/** The other parts of the same `CoreBlocks`. */
export interface QueueParts {
  readonly store: UseStore;
  readonly followed: FollowedRelease;
  readonly held: HeldBlocks;
  readonly areas: PinnedAreas;
  readonly waits: ReadWaits;
  readonly asks: PageAsks;
  readonly marks: TakeMarks;
  readonly intake: Intake;
}

type Jobs = Map<string, ReadJob>;

const docJob = (file: ReleaseDoc): DocJob => ({ kind: "doc", key: file.id, file });
const indexJob = (file: IndexFile): IndexJob => ({ kind: "index", key: file.id, file });

export class ReadQueue {
  readonly #parts: QueueParts;
  readonly #ids: RequestIds;
  /** In the order of sending. */
  #jobs: Jobs = new Map();
  /** On the wire, by the request's id. */
  readonly #pending = new Map<string, ReadJob>();
  /** Until then no far saved area's block is asked for. */
  #farAtM = Number.NEGATIVE_INFINITY;
  /** Blocks taken from the page. */
  #given = 0;

  constructor(parts: QueueParts) {
    this.#parts = parts;
    this.#ids = new RequestIds(parts.store.use.name);
  }

  // What is wanted

  /**
   * Documents, then tiles, then what the next release lacks, then saved areas. The first addition of a file fixes its
   * place and kind.
   */
  fill(
    context: PartContext,
    keys: readonly TileKey[],
    docs: readonly string[],
    lacking: LackingFiles,
    boat: LatLon | null,
  ): void {
    const { followed, intake } = this.#parts;
    const jobs: Jobs = new Map();
    for (const path of docs) {
      const file = followed.doc(path) === "not yet" ? followed.docRef(path) : undefined;
      if (file) add(jobs, docJob(file));
    }
    const { index } = followed;
    if (index) for (const key of keys) this.#addTile(context, jobs, index, key);
    for (const file of lacking.docs) add(jobs, docJob(file));
    for (const file of lacking.index) add(jobs, indexJob(file));
    if (index) {
      for (const [id, distanceM] of this.#parts.areas.byDistance(boat)) {
        this.#addArea(context, jobs, index, id, distanceM > NEAR_PIN_M);
      }
    }
    this.#jobs = jobs;
    intake.adopt(jobs);
  }

  #addTile({ t }: PartContext, jobs: Jobs, index: BlockIndex, key: TileKey): void {
    const { held } = this.#parts;
    const files = index.filesFor(key);
    for (const file of files) add(jobs, indexJob(file));
    const entry = files.length > 0 ? "not yet" : index.blockFor(key);
    if (typeof entry !== "object") return;
    const kept = held.entries.get(entry.id);
    const day = dayOf(t);
    if (!kept) add(jobs, blockJob(index, entry, false, false));
    else if (kept.w !== day || kept.v === undefined) {
      held.set(entry.id, { ...(kept.v === undefined && stampOf(index.manifest)), ...kept, w: day });
    }
  }

  #addArea(context: PartContext, jobs: Jobs, index: BlockIndex, id: string, far: boolean): void {
    const { areas, held } = this.#parts;
    const { files, blocks } = areas.needs(context, id, index, (block) => held.entries.has(block), this.#given);
    for (const file of files) add(jobs, indexJob(file));
    for (const entry of blocks) add(jobs, blockJob(index, entry, true, far));
  }

  // What is sent

  send(context: PartContext, lostManifest: FailedRead | undefined): void {
    const { store, waits, asks } = this.#parts;
    const { given } = store.use;
    if (given) this.#askManifest(context, lostManifest);
    asks.keepWanted(this.#jobs, waits.pageAnsweredM);
    const out = this.#out();
    for (const job of this.#jobs.values()) {
      const pageIsBusy = out.pins >= ASK_MAX && (out.unasked === 0 || out.own >= ASK_MAX);
      if (out.reads >= IN_FLIGHT && (!given || pageIsBusy)) break;
      if (this.#isHandedOver(job)) {
        this.#askForArea(context, job, out);
      } else {
        this.#askInPlace(context, job, out);
        this.#read(context, job, out);
      }
    }
    asks.publish();
  }

  /** A saved area's block that is asked of the page and never fetched. */
  #isHandedOver(job: ReadJob): job is BlockJob {
    return this.#parts.store.use.given === true && isPin(job);
  }

  #out(): Out {
    const { store, waits, asks, intake } = this.#parts;
    const inHand = intake.jobs;
    const asked = asks.jobs();
    const handedOver = inHand.filter((job) => this.#isHandedOver(job)).length;
    const pinAsks = asked.filter(isPin).length;
    return {
      reads: this.#pending.size + inHand.length - handedOver,
      pins: pinAsks + handedOver,
      own: asked.length - pinAsks,
      unasked: store.use.given ? waits.unasked : 0,
    };
  }

  #askManifest({ m }: PartContext, lost: FailedRead | undefined): void {
    const { asks } = this.#parts;
    if (!lost) {
      asks.closeManifest();
    } else if (!lost.asked) {
      lost.asked = true;
      asks.openManifest(this.#ids.next(m, "g"));
    }
  }

  /** Asks the page, once, for a file that the use failed to read itself. It goes on trying. */
  #askInPlace({ m }: PartContext, job: ReadJob, out: Out): void {
    const { waits, asks } = this.#parts;
    if (out.own >= ASK_MAX || !waits.isUnasked(job.key) || asks.has(job.key)) return;
    waits.asked(job.key);
    asks.open(this.#ids.next(m, "g"), job, m);
    out.own += 1;
    out.unasked -= 1;
  }

  #askForArea(context: PartContext, job: BlockJob, out: Out): void {
    const { waits, asks, intake } = this.#parts;
    const { m } = context;
    const isOut = asks.has(job.key) || intake.has(job.key);
    if (out.pins >= ASK_MAX || isOut || !waits.isOver(job, m) || (job.far && !this.#mayAskFar(m))) return;
    if (job.file.size > FILE_MAX_BYTES) {
      waits.fail(context, job, { why: TOO_LARGE, isHopeless: true });
    } else if (!this.#isRefused(context, job)) {
      asks.open(this.#ids.next(m, "g"), job, m);
      out.pins += 1;
    }
  }

  #mayAskFar(m: number): boolean {
    const { asks, intake } = this.#parts;
    return m >= this.#farAtM && ![...asks.jobs(), ...intake.jobs].some((job) => job.kind === "block" && job.far);
  }

  #read(context: PartContext, job: ReadJob, out: Out): void {
    const { followed, waits, intake } = this.#parts;
    const release = followed.release;
    const isOut = intake.has(job.key) || [...this.#pending.values()].some(({ key }) => key === job.key);
    if (!release || out.reads >= IN_FLIGHT || isOut || !waits.isOver(job, context.m)) return;
    if (job.kind === "block" && this.#isRefused(context, job)) return;
    const id = this.#ids.next(context.m);
    this.#pending.set(id, job);
    requestFile(context, id, fileUrl(release.m, job.file));
    out.reads += 1;
  }

  /** The engine died taking it too often: it is not even fetched. */
  #isRefused(context: PartContext, job: BlockJob): boolean {
    const { marks, waits } = this.#parts;
    const why = marks.refusal(job.key, context.t);
    if (why !== undefined) waits.fail(context, job, { why, isHopeless: true });
    return why !== undefined;
  }

  // What came

  /** The job that a request was made for, which is off the wire now. */
  answered(id: unknown): ReadJob | undefined {
    if (typeof id !== "string") return undefined;
    const job = this.#pending.get(id);
    this.#pending.delete(id);
    return job;
  }

  /** The file is stored. */
  done({ m }: PartContext, job: ReadJob, given: boolean): void {
    this.#jobs.delete(job.key);
    if (job.kind !== "block" || !given) return;
    this.#given += 1;
    if (job.far) this.#farAtM = m + FAR_PACE_MS;
  }
}

/** What is out, counted once a step. */
interface Out {
  /** On the wire, or fetched and in hand. */
  reads: number;
  /** Saved areas' blocks asked of the page, or handed over and in hand. */
  pins: number;
  /** The use's own files asked of the page. */
  own: number;
  /** Those still to be asked for. */
  unasked: number;
}

function add(jobs: Jobs, job: ReadJob): void {
  if (!jobs.has(job.key)) jobs.set(job.key, job);
}

function blockJob(index: BlockIndex, file: BlockEntry, pin: boolean, far: boolean): BlockJob {
  return { kind: "block", key: file.id, file, from: stampOf(index.manifest), pin, far };
}
