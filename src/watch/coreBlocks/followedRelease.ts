// The release that a use reads, and the next one on its way: a reader stays with what is aboard until enough of the next
// one is.
import { nextWaitMs } from "../../backoff.ts";
import type { DocAnswer, EntryAnswer } from "../../data/blocks/answers.ts";
import type { BlockIndex } from "../../data/blocks/blockIndex.ts";
import { parseBlockIndexFile } from "../../data/blocks/indexFile.ts";
import type { BlockManifest, IndexFile, ReleaseDoc } from "../../data/blocks/releaseManifest.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { PartContext } from "../context.ts";
import { type BlockUse, DAY_MS, type HeldIndexFile, type HeldManifest, RECHECK_MS, SLOW_PACE } from "./blockUse.ts";
import { isKeptManifest } from "./keptManifest.ts";
import { heldIndexFileIds, StoredRelease } from "./storedRelease.ts";
import type { UseStore } from "./useStore.ts";

/** Files of a release that are not aboard. */
export interface LackingFiles {
  readonly docs: readonly ReleaseDoc[];
  readonly index: readonly IndexFile[];
}

const NOTHING: LackingFiles = { docs: [], index: [] };

export class FollowedRelease {
  readonly #store: UseStore;
  /** The one that is read. */
  #now: StoredRelease | undefined;
  #next: StoredRelease | undefined;
  /** A next one whose documents are not such as this build reads. */
  #refused: StoredRelease | undefined;
  #isRead = false;
  /** The version that the page adopted, where it is another one. */
  #told: string | undefined;
  /** A file was not as the manifest says. */
  #isDoubted = false;
  /** How long a doubted manifest stands before it is read again: longer each time that it was right. */
  #doubtedMs = SLOW_PACE.firstMs;

  constructor(store: UseStore) {
    this.#store = store;
  }

  /** A release that was not there is looked for again. */
  refresh(): void {
    if (!this.#now) this.#isRead = false;
  }

  #read(): void {
    if (this.#isRead || !this.#store.kv) return;
    this.#isRead = true;
    const { release, next } = this.#store.keys;
    this.#now = this.#stored(release);
    this.#next = this.#stored(next);
    if (this.#now) return;
    this.#now = this.#next;
    this.#next = undefined;
  }

  #stored(key: string): StoredRelease | undefined {
    const held = this.#store.json(key);
    if (!isRecord(held) || !isKeptManifest(held.m) || !isFiniteNumber(held.at)) return undefined;
    return new StoredRelease(this.#store, { m: held.m, at: held.at });
  }

  get release(): HeldManifest | undefined {
    this.#read();
    return this.#now;
  }

  /** The manifest that was read last, whether its release is read yet or not. */
  get newest(): HeldManifest | undefined {
    this.#read();
    return this.#next ?? this.#now;
  }

  /** The manifest must be read: there is none, it is too old, its time lies ahead, or the page follows another. */
  isDue(t: number): boolean {
    const at = this.newest?.at;
    const standsMs = this.#isDoubted ? this.#doubtedMs : RECHECK_MS;
    return at === undefined || t - at > standsMs || at - t > DAY_MS || this.#told !== undefined;
  }

  /** The page has adopted a release. Answers whether that is news. */
  tell(version: string): boolean {
    if (version === this.newest?.m.version || version === this.#told) return false;
    this.#told = version;
    return true;
  }

  /** One digit changed on the way makes a manifest that still reads, and names files that nobody has. */
  doubt(): void {
    this.#isDoubted = true;
  }

  follow(context: PartContext, manifest: BlockManifest): void {
    this.#read();
    const m = ownPart(this.#store.use, manifest);
    const before = [this.#now, this.#next];
    const same = before.find((release) => release?.m.version === m.version && isEqual(release.m, m));
    this.#doubtedMs = same && this.#isDoubted ? nextWaitMs(this.#doubtedMs, SLOW_PACE) : SLOW_PACE.firstMs;
    this.#isDoubted = false;
    this.#told = undefined;
    this.#isRead = true;
    this.#store.version += 1;
    if (same) same.at = context.t;
    const release = same ?? new StoredRelease(this.#store, { m, at: context.t });
    if (release === this.#now) this.#next = undefined;
    else if (!this.#now || m.withdrawn?.includes(this.#now.m.version)) this.#goOver(context, release);
    else this.#next = release;
    this.#keep(before);
  }

  // Going over to the next release

  /**
   * Goes over to the next release once its documents, and the index files for what is wanted, are stored and readable.
   * Until then it answers which of them are still to be fetched.
   */
  advance(context: PartContext, keys: readonly TileKey[], docs: readonly string[]): LackingFiles {
    const next = this.#next;
    if (!next) return NOTHING;
    const paths = new Set([...this.#store.use.docs.filter((path) => !path.endsWith("/")), ...docs]);
    const lackingDocs = [...paths].flatMap((path) => (next.doc(path) === "not yet" ? (next.docRef(path) ?? []) : []));
    // Of any source: a new survey of the same waters has a name of its own.
    const index = keys.flatMap(({ z, x, y }) => next.index.filesFor({ z, x, y }));
    if (lackingDocs.length > 0 || index.length > 0) return { docs: lackingDocs, index };
    if (this.#refused === next || !this.#isReadable(next)) {
      if (this.#refused !== next) context.log(`${this.#store.use.name}-release-refused`, { version: next.m.version });
      this.#refused = next;
      // A better one will follow soon.
      this.doubt();
      return NOTHING;
    }
    const before = [this.#now, next];
    this.#goOver(context, next);
    this.#keep(before);
    this.#store.version += 1;
    return NOTHING;
  }

  /** Whether the use reads all of its documents that it can read now. */
  #isReadable(next: StoredRelease): boolean {
    const { unread } = this.#store.use;
    if (!unread || !this.#now) return true;
    const lost = unread(next);
    if (lost.length === 0) return true;
    const already = unread(this.#now);
    return lost.every((path) => already.includes(path));
  }

  #goOver(context: PartContext, release: StoredRelease): void {
    const was = this.#now?.m.version ?? null;
    this.#now = release;
    this.#next = undefined;
    context.log(`${this.#store.use.name}-release`, { version: release.m.version, was });
  }

  /** Writes which releases stand, and lets go of files that only those before had. */
  #keep(before: readonly (StoredRelease | undefined)[]): void {
    const store = this.#store;
    const { keys } = store;
    const stand = [this.#now, this.#next].filter((release) => release !== undefined);
    store.put(keys.release, JSON.stringify(this.#now));
    if (this.#next) store.put(keys.next, JSON.stringify(this.#next));
    else if (before[1]) store.delete(keys.next);

    const gone = before.filter((release) => release !== undefined && !stand.includes(release));
    if (gone.length === 0) return;
    const docKeys = (releases: readonly (StoredRelease | undefined)[]) =>
      releases.flatMap((release) => Object.values(release?.m.docRefs ?? {}).map(({ sha256 }) => keys.doc(sha256)));
    const docs = new Set(docKeys(stand));
    for (const key of docKeys(gone)) if (!docs.has(key)) store.delete(key);

    const kept = new Set(stand.flatMap((release) => release.indexFileIds()));
    const ids = heldIndexFileIds(store);
    for (const id of ids) if (!kept.has(id)) store.delete(keys.indexFile(id));
    store.put(keys.indexFiles, JSON.stringify(ids.filter((id) => kept.has(id))));
  }

  // Reads

  get index(): BlockIndex | undefined {
    this.#read();
    return this.#now?.index;
  }

  entryFor(key: TileKey): EntryAnswer {
    return this.index?.blockFor(key) ?? "not yet";
  }

  docRef(path: string): ReleaseDoc | undefined {
    this.#read();
    return this.#now?.docRef(path);
  }

  doc(path: string): DocAnswer {
    this.#read();
    return this.#now?.doc(path) ?? "not yet";
  }

  /** Whether the file belongs to the release that is read. */
  reads(id: string): boolean {
    this.#read();
    return this.#now?.lists(id) === true;
  }

  // Files that came

  /** Whether a release that is read or on its way has the document or index file. */
  lists(id: string): boolean {
    return this.reads(id) || this.#next?.lists(id) === true;
  }

  /**
   * Keeps a document's JSON text. One that the store refuses is known until the core restarts. Answers false when the
   * next release still needs it in the store.
   */
  addDoc(file: ReleaseDoc, text: string): boolean {
    const json: unknown = JSON.parse(text);
    const isStored = this.#store.put(this.#store.keys.doc(file.sha256), text);
    if (!isStored && this.reads(file.id)) this.#now?.addDoc(file, json);
    return isStored || this.#next?.lists(file.id) !== true;
  }

  /** As `addDoc`, for an index file. */
  addIndexFile(file: IndexFile, text: string): boolean {
    const { id, tile, cadence } = file;
    const { keys } = this.#store;
    const releases = [this.#now, this.#next].filter((release) => release?.lists(id));
    const tiers = releases[0]?.m.index.tiers ?? [];
    const got = parseBlockIndexFile(JSON.parse(text), tiers, tile, cadence);
    const held: HeldIndexFile = { tile, got, c: cadence };
    const ids = heldIndexFileIds(this.#store);
    const isStored =
      this.#store.put(keys.indexFile(id), JSON.stringify(held)) &&
      (ids.includes(id) || this.#store.put(keys.indexFiles, JSON.stringify([...ids, id])));
    for (const release of releases) if (isStored || release === this.#now) release?.addIndexFile(file, got);
    return isStored || this.#next?.lists(id) !== true;
  }
}

const isEqual = (a: object, b: object): boolean => JSON.stringify(a) === JSON.stringify(b);

/** The part of a manifest that concerns the use: its index never waits for another cadence's files. */
function ownPart({ cadences, docs }: BlockUse, m: BlockManifest): BlockManifest {
  const isOwn = (path: string) => docs.some((own) => (own.endsWith("/") ? path.startsWith(own) : path === own));
  return {
    ...m,
    index: {
      tiers: m.index.tiers,
      root: Object.fromEntries(cadences.map((cadence) => [cadence, m.index.root[cadence] ?? {}])),
    },
    overview: [],
    docRefs: Object.fromEntries(Object.entries(m.docRefs).filter(([path]) => isOwn(path))),
  };
}
