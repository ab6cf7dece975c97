// The one read of the release manifest for all readers of the core, and the bulk work that they may do in a step.
import { nextWaitMs, type RetryPace } from "../../backoff.ts";
import { fromB64url, fromUtf8 } from "../../bytes.ts";
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";
import { BLOCK_READER, type BlockManifest, parseBlockManifest } from "../../data/blocks/releaseManifest.ts";
import { parseJson } from "../../json.ts";
import type { PartContext } from "../context.ts";
import type { CoreInput } from "../input.ts";
import { RECHECK_MS, SLOW_PACE } from "./blockUse.ts";
import { type FailedRead, logFailed, onPage } from "./failedRead.ts";
import { fileAnswer, notTaken, type ReadFailure, RequestIds, requestFile } from "./fileRequest.ts";
import { isKeptManifest } from "./keptManifest.ts";

declare const __QM_BLOCK_POINTER__: string | undefined;

const POINTER = typeof __QM_BLOCK_POINTER__ === "string" ? __QM_BLOCK_POINTER__ : "manifest.json";
export const CORE_MANIFEST_URL = `${API_ROOT}/blocks/v1/${POINTER}`;
/** The bulk work of one bulk step, in bytes. */
export const BULK_SLICE_BYTES = 49_152;

/** What a reader's part of the release tells the shared read. */
export interface ReleaseUse {
  /** Its page hands it what the page holds. */
  readonly given: boolean;
  readonly pace: RetryPace;
  /** The version it follows. */
  readonly following: string | undefined;
  /** It has a block in hand, to be taken in bulk steps. */
  readonly taking: boolean;
  /** It has one that its reader wants, not only a saved area. */
  readonly takingOwn: boolean;
  released(context: PartContext, manifest: BlockManifest): void;
}

export class ReleaseRead {
  readonly url: string;
  /** Bulk work left in this step, in bytes. Null: nobody grants any, and every file is taken whole when it comes. */
  budget: number | null = null;
  readonly #name: string;
  readonly #ids: RequestIds;
  readonly #uses: ReleaseUse[] = [];
  readonly #needing = new Set<ReleaseUse>();
  #pending: string | undefined;
  #wait: FailedRead | undefined;
  #m = 0;

  constructor(url = CORE_MANIFEST_URL, name = "release") {
    this.url = url;
    this.#name = name;
    this.#ids = new RequestIds(name);
  }

  join(use: ReleaseUse): void {
    this.#uses.push(use);
  }

  /** A use has a block in hand: the host is asked for a bulk step. */
  get bulk(): boolean {
    return this.#uses.some((use) => use.taking);
  }

  /** This step may do bulk work. */
  get bulkStep(): boolean {
    return this.budget === null || this.budget > 0;
  }

  /** Takes work that was done off the step's budget. */
  spend(bytes: number): void {
    if (this.budget !== null) this.budget = Math.max(0, this.budget - bytes);
  }

  /** Another use has a block of its own in hand. Saved areas give way to it. */
  ownWaiting(asking: ReleaseUse): boolean {
    return this.#uses.some((use) => use !== asking && use.takingOwn);
  }

  /** The read failed, and the page is no hope any more. */
  get failing(): boolean {
    return this.#wait !== undefined && !onPage(this.#wait, this.#m);
  }

  /** The failed read that this use waits for. The use that puts it to its page marks it as asked. */
  lost(use: ReleaseUse): FailedRead | undefined {
    return this.#needing.has(use) ? this.#wait : undefined;
  }

  need(use: ReleaseUse, needed: boolean): void {
    if (needed) this.#needing.add(use);
    else this.#needing.delete(use);
  }

  /** The quickest of those who need it. */
  pace(): RetryPace {
    const paces = [SLOW_PACE, ...[...this.#needing].map((use) => use.pace)];
    return {
      firstMs: Math.min(...paces.map(({ firstMs }) => firstMs)),
      capMs: Math.min(...paces.map(({ capMs }) => capMs)),
    };
  }

  /** The page follows another release. What is on the wire was asked for before, and may still be the old one. */
  outdated(): void {
    this.#wait = undefined;
    this.#pending = undefined;
  }

  /** The page began anew and may not know that it was asked. */
  askAgain(): void {
    if (this.#wait) delete this.#wait.asked;
  }

  step(context: PartContext, input: CoreInput): void {
    this.#m = context.m;
    if (input.kind === "net" && input.online === true) this.#wait = undefined;
    if (input.kind !== "fetched" || this.#pending === undefined || input.id !== this.#pending) return;
    this.#pending = undefined;
    const answer = fileAnswer(input);
    if ("why" in answer) {
      this.#fail(context, answer);
      return;
    }
    let manifest: BlockManifest;
    try {
      manifest = parseBlockManifest(JSON.parse(fromUtf8(fromB64url(answer.bin))), this.url);
    } catch (error) {
      this.#fail(context, notTaken(error));
      return;
    }
    this.#wait = undefined;
    this.#needing.clear();
    for (const use of this.#uses) use.released(context, manifest);
  }

  send(context: PartContext): void {
    this.#m = context.m;
    if (this.#needing.size === 0 || this.#pending !== undefined) return;
    if (this.#wait && context.m < this.#wait.at) return;
    this.#pending = this.#ids.next(context.m, "m");
    requestFile(context, this.#pending, this.url);
  }

  #fail(context: PartContext, { why, isHopeless }: ReadFailure): void {
    const before = this.#wait;
    const waitMs = isHopeless ? RECHECK_MS : nextWaitMs(before?.waitMs, this.pace());
    const asksPage = before === undefined && [...this.#needing].some((use) => use.given);
    this.#wait = { ...before, ...(asksPage && { ask: context.m }), at: context.m + waitMs, waitMs, why };
    logFailed(context, this.#name, "manifest", this.#wait, before);
  }

  /** The page's own manifest in base64url, as it keeps it, in place of a failed read; null when it has none. */
  give(context: PartContext, bin: string | null): void {
    const manifest = bin === null ? undefined : givenManifest(bin);
    const takers = this.#uses.filter(({ following }) => following === undefined || following === manifest?.version);
    if (!manifest || takers.length === 0) {
      this.#sayFailure();
      return;
    }
    for (const use of takers) this.#needing.delete(use);
    if (this.#needing.size === 0) this.#wait = undefined;
    else this.#sayFailure();
    context.log(`${this.#name}-given`, { version: manifest.version });
    for (const use of takers) use.released(context, manifest);
  }

  #sayFailure(): void {
    if (this.#wait) this.#wait.ask = Number.NEGATIVE_INFINITY;
  }
}

function givenManifest(bin: string): BlockManifest | undefined {
  let json: unknown;
  try {
    json = parseJson(fromUtf8(fromB64url(bin)));
  } catch {
    return undefined;
  }
  return isKeptManifest(json) && json.reader <= BLOCK_READER ? json : undefined;
}
