// Which data release the device follows, and which older ones it keeps because held blocks still belong to them.

import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import type { BlockEntry, IndexContent } from "../../src/data/blocks/indexFile.ts";
import {
  type BlockManifest,
  fileUrl,
  type IndexFile,
  indexId,
  type ReleaseDoc,
  ROOT_Z,
} from "../../src/data/blocks/releaseManifest.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import type { Bbox } from "../../src/geo.ts";
import { isFile } from "../../storage/blocks/fileCheck.ts";
import {
  type HeldRelease,
  heldRelease,
  isSameManifest,
  parseJsonBytes,
  readIndexBytes,
} from "../../storage/blocks/heldRelease.ts";
import type { BlockDownload, BlockFetcher } from "./blockFetcher.ts";
import type { BlockStore } from "./blockStore.ts";

const WORLD: Bbox = [-180, -85, 180, 85];

export interface ReleaseKeepingOptions {
  readonly store: BlockStore;
  readonly fetcher: () => Pick<BlockFetcher, "fetch">;
  /** The published manifest. Throws a `FetchFailed`. */
  readonly fetchManifest: () => Promise<BlockManifest>;
  /** Another release is followed from now on; these versions are kept beside it. */
  readonly adopted: (release: HeldRelease, kept: readonly string[]) => void;
  readonly updateAsked: (message: string | null) => void;
  /** What the chart shows. */
  readonly view: () => Bbox | undefined;
}

export class ReleaseKeeping {
  private readonly options: ReleaseKeepingOptions;
  current: HeldRelease | undefined;
  /** The newest first. */
  older: readonly HeldRelease[] = [];
  /** What held index files say, by their ids. */
  private readonly contents = new Map<string, IndexContent>();
  private heldPass: Promise<void> | undefined;

  constructor(options: ReleaseKeepingOptions) {
    this.options = options;
  }

  get all(): readonly HeldRelease[] {
    return this.current ? [this.current, ...this.older] : this.older;
  }

  /** A file of the followed release, else of the first kept one that lists it. */
  find(id: string): BlockDownload | undefined {
    for (const { manifest, index } of this.all) {
      const file = index.fetchable(id);
      if (file) return downloadOf(manifest, file);
    }
    return undefined;
  }

  // Index files

  /** Takes in what a file says when it is an index file. Throws when it cannot be read. */
  learn(id: string, bytes: Uint8Array): void {
    for (const { manifest, index } of this.all) {
      const file = index.fetchable(id);
      if (!file || !("index" in file)) continue;
      const content = this.contents.get(id) ?? readIndexBytes(bytes, manifest, file);
      this.contents.set(id, content);
      index.addFile(file, content);
    }
  }

  /** Afterwards the release's index knows what the file says. */
  async readIndexFile(release: HeldRelease, file: IndexFile, cls: ReadClass, signal?: AbortSignal): Promise<void> {
    const { store, fetcher } = this.options;
    const known = this.contents.get(file.id);
    if (known) release.index.addFile(file, known);
    if (!store.has(file.id)) await fetcher().fetch(downloadOf(release.manifest, file), cls, signal);
    if (release.index.isRead(file)) return;
    const bytes = await store.read(file.id);
    if (!bytes || !(await isFile(bytes, file))) {
      await store.drop([file.id]);
      throw new FetchFailed("corrupt", `block ${file.id}: damaged on this device`);
    }
    this.learn(file.id, bytes);
  }

  /** Reads every held index file of every known release. They name further ones, so it goes on until none is new. */
  readHeld(): Promise<void> {
    this.heldPass ??= this.readAllHeld().finally(() => {
      this.heldPass = undefined;
    });
    return this.heldPass;
  }

  private async readAllHeld(): Promise<void> {
    const tried = new Set<string>();
    for (;;) {
      const fresh = this.all.flatMap((release) =>
        release.index
          .filesUnder(WORLD)
          .filter(({ id }) => this.options.store.has(id) && !tried.has(`${release.manifest.version} ${id}`))
          .map((file) => ({ release, file })),
      );
      if (fresh.length === 0) return;
      for (const { release, file } of fresh) tried.add(`${release.manifest.version} ${file.id}`);
      await Promise.allSettled(fresh.map(({ release, file }) => this.readIndexFile(release, file, "view")));
    }
  }

  // Following

  /** Follows what is published now. Throws only while no release is in hand. Answers whether the release is the same. */
  async readManifest(): Promise<"same" | "new" | "stands"> {
    const { store, fetchManifest, updateAsked } = this.options;
    if (!this.current) {
      const kept = await store.keptManifests();
      const last = kept.pop();
      this.older = kept.reverse().map(heldRelease);
      if (last) await this.adopt(last, false);
    }
    let manifest: BlockManifest;
    try {
      manifest = await fetchManifest();
    } catch (error) {
      if (error instanceof FetchFailed && error.reason === "update") updateAsked(error.message);
      if (!this.current) throw error;
      console.warn("block manifest not read: the device's copy stands", errorMessage(error));
      return "stands";
    }
    updateAsked(null);
    if (this.current && isSameManifest(this.current.manifest, manifest)) return "same";
    try {
      if (this.current) await this.stage(manifest);
    } catch (error) {
      const stands = "block release not staged: the release in hand stands until its documents are on the device";
      console.warn(stands, errorMessage(error));
      return "stands";
    }
    await this.adopt(manifest, true);
    return "new";
  }

  /** Brings the documents of a release to the device, so that following it takes nothing away that worked. */
  private async stage(manifest: BlockManifest): Promise<void> {
    await Promise.all(
      Object.entries(manifest.docRefs).map(async ([name, doc]) => {
        try {
          await this.stageDocument(manifest, name, doc);
        } catch (error) {
          if (error instanceof FetchFailed && error.reason === "update") throw error;
          await this.options.store.drop([doc.id]);
          await this.stageDocument(manifest, name, doc);
        }
      }),
    );
  }

  private async stageDocument(manifest: BlockManifest, name: string, doc: ReleaseDoc): Promise<void> {
    const { store, fetcher } = this.options;
    if (!store.has(doc.id)) await fetcher().fetch(downloadOf(manifest, doc), "view");
    const bytes = await store.read(doc.id);
    if (!bytes) throw new FetchFailed("missing", `document ${name}: not held`);
    if (!(await isFile(bytes, doc))) throw new FetchFailed("corrupt", `document ${name}: damaged on this device`);
    parseJsonBytes(bytes, `document ${name}`);
  }

  private async adopt(manifest: BlockManifest, sweeps: boolean): Promise<void> {
    const before = this.all;
    const release = heldRelease(manifest);
    this.current = release;
    this.older = before.filter((old) => mayStandIn(old.manifest, manifest));
    // What index files say stays true whichever release lists them.
    await this.readHeld();
    if (sweeps) await this.keepReleases(release);
    if (this.current !== release) return;
    this.options.adopted(
      release,
      this.older.map((old) => old.manifest.version),
    );
    this.prefetchRoots();
  }

  /** Older releases stay while held blocks belong to them; index files and documents that no release needs go. */
  private async keepReleases({ manifest, index }: HeldRelease): Promise<void> {
    const { store } = this.options;
    store.stamp(
      store.ids.filter((id) => index.fetchable(id)),
      manifest.version,
    );
    const { carried } = store;
    this.older = this.older.filter((old) => carried.has(old.manifest.version));
    const oldestFirst = this.all.map((release) => release.manifest).reverse();
    if (!(await store.keepManifests(oldestFirst))) return;
    // A held index file that could not be read names others that nobody knows: nothing may go.
    const isUnread = this.all.some((release) => release.index.filesUnder(WORLD).some(({ id }) => store.has(id)));
    if (isUnread) return;
    await store.sweep(new Set(this.all.flatMap((release) => this.neededFiles(release))));
  }

  private neededFiles({ manifest, index }: HeldRelease): string[] {
    const read = index.filesReadUnder(WORLD).map(({ id }) => id);
    const children = index.filesReadUnder(WORLD).flatMap(({ id, cadence }) =>
      Object.values(this.contents.get(id)?.children ?? {})
        .flatMap((files) => Object.values(files))
        .map(({ sha256 }) => indexId(cadence, sha256)),
    );
    const roots = index.filesUnder(WORLD, { tierZ: ROOT_Z }).map(({ id }) => id);
    return [...Object.values(manifest.docRefs).map(({ id }) => id), ...roots, ...read, ...children];
  }

  /** The index files that almost every read needs first. */
  private prefetchRoots(): void {
    const release = this.current;
    if (!release) return;
    const view = this.options.view();
    const files = [
      ...release.index.filesUnder(WORLD, { tierZ: 0 }),
      ...(view ? release.index.filesUnder(view, { tierZ: ROOT_Z }) : []),
    ];
    for (const file of new Set(files)) this.readIndexFile(release, file, "view").catch(() => undefined);
  }
}

export function downloadOf(manifest: BlockManifest, file: BlockEntry | IndexFile | ReleaseDoc): BlockDownload {
  const { id, bytes, size, sha256 } = file;
  return { id, url: fileUrl(manifest, file), bytes, size, sha256, rel: manifest.version };
}

/** Whether held blocks of an older release may serve beside the new one. */
function mayStandIn(old: BlockManifest, { version, withdrawn, built, reader }: BlockManifest): boolean {
  if (old.version === version || withdrawn?.includes(old.version)) return false;
  return old.reader === reader && (built === "" || old.built <= built);
}
