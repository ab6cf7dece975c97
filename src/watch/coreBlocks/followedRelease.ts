// The release that a use follows: its documents, its index files, and the index made of them.
import { nextWaitMs } from "../../backoff.ts";
import type { DocAnswer, EntryAnswer } from "../../data/blocks/answers.ts";
import { BlockIndex } from "../../data/blocks/blockIndex.ts";
import type { IndexContent } from "../../data/blocks/indexFile.ts";
import { type BlockManifest, type IndexFile, indexId, type ReleaseDoc } from "../../data/blocks/releaseManifest.ts";
import { isTilePlace, type TileKey } from "../../data/blocks/tileKey.ts";
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { PartContext } from "../context.ts";
import { type BlockUse, DAY_MS, type HeldIndexFile, type HeldManifest, RECHECK_MS, SLOW_PACE } from "./blockUse.ts";
import { isKeptManifest } from "./keptManifest.ts";
import type { UseStore } from "./useStore.ts";

export class FollowedRelease {
  readonly #store: UseStore;
  #release: HeldManifest | undefined;
  #isRead = false;
  #index: BlockIndex | undefined;
  readonly #docs = new Map<string, { readonly json: unknown }>();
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
    if (!this.#release) this.#isRead = false;
  }

  get release(): HeldManifest | undefined {
    if (!this.#isRead && this.#store.kv) {
      this.#isRead = true;
      const held = this.#store.json(this.#store.keys.release);
      if (isRecord(held) && isKeptManifest(held.m) && isFiniteNumber(held.at)) {
        this.#release = { m: held.m, at: held.at };
      }
    }
    return this.#release;
  }

  /** The manifest must be read: there is none, it is too old, its time lies ahead, or the page follows another. */
  isDue(t: number): boolean {
    const at = this.release?.at;
    const standsMs = this.#isDoubted ? this.#doubtedMs : RECHECK_MS;
    return at === undefined || t - at > standsMs || at - t > DAY_MS || this.#told !== undefined;
  }

  /** The page has adopted a release. Answers whether that is news. */
  tell(version: string): boolean {
    if (version === this.release?.m.version || version === this.#told) return false;
    this.#told = version;
    return true;
  }

  /** One digit changed on the way makes a manifest that still reads, and names files that nobody has. */
  doubt(): void {
    this.#isDoubted = true;
  }

  follow(context: PartContext, manifest: BlockManifest): void {
    const store = this.#store;
    const old = this.release?.m;
    const m = ownPart(store.use, manifest);
    const isSame = old?.version === m.version && JSON.stringify(old) === JSON.stringify(m);
    this.#doubtedMs = isSame && this.#isDoubted ? nextWaitMs(this.#doubtedMs, SLOW_PACE) : SLOW_PACE.firstMs;
    this.#isDoubted = false;
    this.#told = undefined;
    this.#isRead = true;
    store.version += 1;
    if (isSame) {
      this.#keepRelease({ m: old, at: context.t });
      return;
    }
    this.#dropReplaced(old, m);
    this.#keepRelease({ m, at: context.t });
    this.#index = undefined;
    context.log(`${store.use.name}-release`, { version: m.version, was: old?.version ?? null });
  }

  #keepRelease(release: HeldManifest): void {
    this.#release = release;
    this.#store.put(this.#store.keys.release, JSON.stringify(release));
  }

  /** Lets go of documents and index files that the new release does not have. */
  #dropReplaced(old: BlockManifest | undefined, m: BlockManifest): void {
    const store = this.#store;
    const docs = new Set(Object.values(m.docRefs).map(({ sha256 }) => store.keys.doc(sha256)));
    for (const { sha256 } of Object.values(old?.docRefs ?? {})) {
      const key = store.keys.doc(sha256);
      if (!docs.has(key)) store.delete(key);
    }
    this.#docs.clear();

    const kept = new Set<string>();
    for (const cadence of store.use.cadences) {
      for (const { sha256 } of Object.values(m.index.root[cadence] ?? {})) {
        const id = indexId(cadence, sha256);
        kept.add(id);
        const children = Object.values(this.#indexFile(id)?.got.children ?? {}).flatMap((files) =>
          Object.values(files),
        );
        for (const child of children) kept.add(indexId(cadence, child.sha256));
      }
    }
    const ids = this.#indexFileIds();
    for (const id of ids) if (!kept.has(id)) store.delete(store.keys.indexFile(id));
    store.put(store.keys.indexFiles, JSON.stringify(ids.filter((id) => kept.has(id))));
  }

  // The index

  get index(): BlockIndex | undefined {
    const { release } = this;
    if (!this.#index && release) this.#index = this.#readIndex(release.m);
    return this.#index;
  }

  #readIndex(m: BlockManifest): BlockIndex {
    const index = new BlockIndex(m);
    const files = this.#indexFileIds().flatMap((id) => {
      const file = this.#indexFile(id);
      return file ? [{ id, ...file }] : [];
    });
    files.sort((a, b) => a.tile[0] - b.tile[0]);
    for (const { id, tile, got, c = this.#store.use.cadences[0] } of files) {
      // One of another release would hide this release's own file for the area.
      if (index.fetchable(id)) index.addFile({ cadence: c, tile }, got);
    }
    return index;
  }

  #indexFileIds(): string[] {
    const ids = this.#store.json(this.#store.keys.indexFiles);
    return Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
  }

  #indexFile(id: string): HeldIndexFile | undefined {
    const file = this.#store.json(this.#store.keys.indexFile(id));
    return isHeldIndexFile(file) ? file : undefined;
  }

  /** Whether the followed release still has the document or index file. */
  lists(id: string): boolean {
    return this.index?.fetchable(id) !== undefined;
  }

  /** Keeps an index file that the release lists. Where the store refuses it, it is known until the core restarts. */
  addIndexFile({ id, tile, cadence }: IndexFile, got: IndexContent): void {
    const { keys } = this.#store;
    const file: HeldIndexFile = { tile, got, c: cadence };
    this.#store.put(keys.indexFile(id), JSON.stringify(file));
    const ids = this.#indexFileIds();
    if (!ids.includes(id)) this.#store.put(keys.indexFiles, JSON.stringify([...ids, id]));
    this.index?.addFile({ cadence, tile }, got);
  }

  entryFor(key: TileKey): EntryAnswer {
    return this.index?.blockFor(key) ?? "not yet";
  }

  // Documents

  /** The release's reference to a document. */
  docRef(path: string): ReleaseDoc | undefined {
    const docRefs = this.release?.m.docRefs;
    return docRefs && Object.hasOwn(docRefs, path) ? docRefs[path] : undefined;
  }

  doc(path: string): DocAnswer {
    if (!this.release) return "not yet";
    const ref = this.docRef(path);
    if (!ref) return "none";
    const known = this.#docs.get(ref.id);
    if (known) return known;
    const json = this.#store.json(this.#store.keys.doc(ref.sha256));
    if (json === undefined) return "not yet";
    const doc = { json };
    this.#docs.set(ref.id, doc);
    return doc;
  }

  /** Whether the store kept the document's JSON text. */
  addDoc({ sha256 }: ReleaseDoc, text: string): boolean {
    return this.#store.put(this.#store.keys.doc(sha256), text);
  }
}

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

function isHeldIndexFile(value: unknown): value is HeldIndexFile {
  if (!isRecord(value) || !isTilePlace(value.tile) || !isRecord(value.got)) return false;
  const { blocks, children } = value.got;
  return (
    Array.isArray(blocks) && blocks.every(isRecord) && isRecord(children) && Object.values(children).every(isRecord)
  );
}
