// One release as far as it is aboard: its manifest, its documents, and the index made of its index files.
import type { DocAnswer } from "../../data/blocks/answers.ts";
import { BlockIndex } from "../../data/blocks/blockIndex.ts";
import type { IndexContent } from "../../data/blocks/indexFile.ts";
import { type BlockManifest, type IndexFile, indexId, type ReleaseDoc } from "../../data/blocks/releaseManifest.ts";
import { isTilePlace } from "../../data/blocks/tileKey.ts";
import { isRecord } from "../../json.ts";
import type { HeldIndexFile, HeldManifest } from "./blockUse.ts";
import type { UseStore } from "./useStore.ts";

export class StoredRelease implements HeldManifest {
  readonly m: BlockManifest;
  at: number;
  readonly #store: UseStore;
  #index: BlockIndex | undefined;
  readonly #docs = new Map<string, { readonly json: unknown }>();

  constructor(store: UseStore, { m, at }: HeldManifest) {
    this.#store = store;
    this.m = m;
    this.at = at;
  }

  toJSON(): HeldManifest {
    return { m: this.m, at: this.at };
  }

  // The index

  get index(): BlockIndex {
    this.#index ??= this.#readIndex();
    return this.#index;
  }

  #readIndex(): BlockIndex {
    const index = new BlockIndex(this.m);
    const files = heldIndexFileIds(this.#store).flatMap((id) => {
      const file = heldIndexFile(this.#store, id);
      return file ? [{ id, ...file }] : [];
    });
    files.sort((a, b) => a.tile[0] - b.tile[0]);
    for (const { id, tile, got, c = this.#store.use.cadences[0] } of files) {
      // One of another release would hide this release's own file for the area.
      if (index.fetchable(id)) index.addFile({ cadence: c, tile }, got);
    }
    return index;
  }

  /** Whether it has the document or index file. */
  lists(id: string): boolean {
    return this.index.fetchable(id) !== undefined;
  }

  /** Its index files that the next release keeps: the root files and, one level down, those that the held ones name. */
  indexFileIds(): string[] {
    return this.#store.use.cadences.flatMap((cadence) =>
      Object.values(this.m.index.root[cadence] ?? {}).flatMap(({ sha256 }) => {
        const id = indexId(cadence, sha256);
        const children = Object.values(heldIndexFile(this.#store, id)?.got.children ?? {});
        return [
          id,
          ...children.flatMap((files) => Object.values(files).map((child) => indexId(cadence, child.sha256))),
        ];
      }),
    );
  }

  addIndexFile({ cadence, tile }: IndexFile, got: IndexContent): void {
    this.index.addFile({ cadence, tile }, got);
  }

  // Documents

  docRef(path: string): ReleaseDoc | undefined {
    return Object.hasOwn(this.m.docRefs, path) ? this.m.docRefs[path] : undefined;
  }

  doc(path: string): DocAnswer {
    const ref = this.docRef(path);
    if (!ref) return "none";
    const known = this.#docs.get(ref.id);
    if (known) return known;
    const json = this.#store.json(this.#store.keys.doc(ref.sha256));
    return json === undefined ? "not yet" : this.addDoc(ref, json);
  }

  /** From here on it is read from memory. */
  addDoc({ id }: ReleaseDoc, json: unknown): { readonly json: unknown } {
    const doc = { json };
    this.#docs.set(id, doc);
    return doc;
  }
}

// Index files in the store, of whichever release

export function heldIndexFileIds(store: UseStore): string[] {
  const ids = store.json(store.keys.indexFiles);
  return Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
}

function heldIndexFile(store: UseStore, id: string): HeldIndexFile | undefined {
  const file = store.json(store.keys.indexFile(id));
  return isHeldIndexFile(file) ? file : undefined;
}

function isHeldIndexFile(value: unknown): value is HeldIndexFile {
  if (!isRecord(value) || !isTilePlace(value.tile) || !isRecord(value.got)) return false;
  const { blocks, children } = value.got;
  return (
    Array.isArray(blocks) && blocks.every(isRecord) && isRecord(children) && Object.values(children).every(isRecord)
  );
}
