// Takes fetched blocks into the store: small ones at once, large ones piece by piece in bulk steps.
import { keepRecent } from "../../keepRecent.ts";
import type { PartContext } from "../context.ts";
import { bytesIn, storeBlock, type TakenBlock, type Work, wrongSize } from "./blockTake.ts";
import { type BlockJob, dayOf, type HeldEntry, type ReadJob } from "./blockUse.ts";
import { notTaken, type ReadFailure } from "./fileRequest.ts";
import { type HeldBlocks, MEMORY_RECORDS } from "./heldBlocks.ts";
import type { ReleaseRead, ReleaseUse } from "./releaseRead.ts";
import type { TakeMarks } from "./takeMarks.ts";
import type { UseStore } from "./useStore.ts";

/** A block whose base64url text is longer is taken in pieces. */
const WHOLE_CHARS = 32_768;
/** The largest value that the store is taken to hold. */
const KV_VALUE_MAX = 262_144;

/** A file as it came. */
export interface Arrival<Job extends ReadJob = ReadJob> {
  readonly job: Job;
  readonly bin: string;
  /** The page handed it over. */
  readonly given: boolean;
}

/** Told once for each arrival: why it failed, or nothing when it is stored. */
export type Settle = (context: PartContext, arrival: Arrival, failure?: ReadFailure) => void;

interface BlockInHand {
  arrival: Arrival<BlockJob>;
  work?: Work<TakenBlock>;
}

export class Intake {
  readonly #store: UseStore;
  readonly #held: HeldBlocks;
  readonly #marks: TakeMarks;
  readonly #release: ReleaseRead;
  readonly #settle: Settle;
  /** The reader's own blocks before those of saved areas. */
  #hand: BlockInHand[] = [];
  /** Refusals of the store that were logged. */
  readonly #said = new Set<string>();
  /** Blocks taken in pieces, ever. */
  taken = 0;

  constructor(store: UseStore, held: HeldBlocks, marks: TakeMarks, release: ReleaseRead, settle: Settle) {
    this.#store = store;
    this.#held = held;
    this.#marks = marks;
    this.#release = release;
    this.#settle = settle;
  }

  get jobs(): BlockJob[] {
    return this.#hand.map(({ arrival }) => arrival.job);
  }

  has(key: string): boolean {
    return this.#hand.some(({ arrival }) => arrival.job.key === key);
  }

  /** Takes the block, or puts it in hand for bulk steps. */
  take(context: PartContext, arrival: Arrival<BlockJob>): void {
    const { job, bin } = arrival;
    if (this.#release.budget === null || bin.length <= WHOLE_CHARS) {
      this.#run(context, { arrival }, () => true);
      return;
    }
    if (this.has(job.key)) return;
    const size = bytesIn(bin);
    if (size !== job.file.size) {
      this.#settle(context, arrival, { why: wrongSize(size, job.file.size), isWrong: true });
      return;
    }
    this.#hand.push({ arrival });
    this.#sort();
  }

  /** What came for a saved area and is now wanted by the reader itself goes first. */
  adopt(wanted: ReadonlyMap<string, ReadJob>): void {
    for (const hand of this.#hand) {
      const job = wanted.get(hand.arrival.job.key);
      if (job?.kind === "block" && !job.pin) hand.arrival = { ...hand.arrival, job };
    }
    this.#sort();
  }

  #sort(): void {
    this.#hand.sort((a, b) => Number(a.arrival.job.pin) - Number(b.arrival.job.pin));
  }

  /** Works on the blocks in hand while the step's budget lasts. `use` is the one whose blocks they are. */
  takeSome(context: PartContext, use: ReleaseUse): void {
    for (;;) {
      const [first] = this.#hand;
      if (!first || !this.#release.bulkStep) return;
      if (first.arrival.job.pin && this.#release.ownWaiting(use)) return;
      if (!this.#run(context, first, () => this.#release.bulkStep)) return;
      this.taken += 1;
    }
  }

  /** Begins a take or goes on with it. Answers whether it ended, well or not. */
  #run(context: PartContext, hand: BlockInHand, mayGoOn: () => boolean): boolean {
    const { job, bin } = hand.arrival;
    if (!hand.work) {
      const why = this.#marks.refusal(job.key, context.t);
      if (why !== undefined) return this.#end(context, hand, { why, isHopeless: true });
      this.#marks.begin(job.key, context.t);
      hand.work = storeBlock(this.#store, job.file, bin);
    }
    let failure: ReadFailure | undefined;
    try {
      const taken = this.#workOn(hand.work, mayGoOn);
      if (!taken) return false;
      failure = this.#keep(context, job, taken);
    } catch (error) {
      failure = notTaken(error);
    }
    this.#marks.ended(job.key);
    return this.#end(context, hand, failure);
  }

  #workOn(work: Work<TakenBlock>, mayGoOn: () => boolean): TakenBlock | undefined {
    while (mayGoOn()) {
      const piece = work.next();
      if (piece.done) return piece.value;
      this.#release.spend(piece.value);
    }
    return undefined;
  }

  #end(context: PartContext, hand: BlockInHand, failure: ReadFailure | undefined): true {
    this.#hand = this.#hand.filter((other) => other !== hand);
    this.#settle(context, hand.arrival, failure);
    return true;
  }

  /** Enters the block in the held set; one that the store refused only in memory. */
  #keep({ t, log }: PartContext, { key, file, from }: BlockJob, taken: TakenBlock): ReadFailure | undefined {
    const { texts, refusedBytes, ...kept } = taken;
    const entry: HeldEntry = { t: file.tile, b: file.band, at: t, w: dayOf(t), ...kept, ...from };
    if (refusedBytes === undefined) {
      this.#held.unkept.delete(key);
      if (texts) keepRecent(this.#held.records, key, texts, MEMORY_RECORDS);
      this.#held.set(key, entry);
      return undefined;
    }
    keepRecent(this.#held.unkept, key, { entry, texts: texts ?? new Map() }, MEMORY_RECORDS);
    this.#store.version += 1;
    const isTooLarge = refusedBytes > KV_VALUE_MAX;
    const refusal = "the store refused it";
    if (!this.#said.has(key)) {
      this.#said.add(key);
      const why = isTooLarge ? "past the store's value limit" : refusal;
      log(`${this.#store.use.name}-keep-failed`, { block: key.slice(0, 16), bytes: refusedBytes, why });
    }
    return { why: refusal, isHopeless: isTooLarge, quiet: true };
  }
}
