// The blocks on the device: what is held, what saved areas pin, and what goes when room is short.

import { utf8 } from "../../src/bytes.ts";
import type { Pin } from "../../src/data/blocks/blockChannel.ts";
import { BLOCK_READER, type BlockManifest } from "../../src/data/blocks/releaseManifest.ts";
import type { Bbox } from "../../src/geo.ts";
import { isRecord, listOf, parseJson } from "../../src/json.ts";
import { clamp, isFiniteNumber } from "../../src/numbers.ts";
import { isKeptManifest } from "../../src/watch/coreBlocks/keptManifest.ts";
import type { BlockDisk } from "../../storage/blocks/blockDisks.ts";
import { sha256Hex } from "../../storage/blocks/fileCheck.ts";
import type { KvStore } from "../../storage/database.ts";
import { isDiskFull } from "../../storage/roomForRecords.ts";

const MB = 2 ** 20;
/** Of blocks that nobody pinned. */
const BUDGET = { floor: 256 * MB, ceiling: 2048 * MB, quotaShare: 0.3 };
/** A saved area leaves so much of the quota free. */
const SAVE_RESERVE = 64 * MB;
const FLUSH_MS = 500;
const MANIFESTS = "manifests";

interface HeldBlock {
  readonly bytes: number;
  /** When it was last used. */
  readonly used: number;
  /** The release that listed it last. */
  readonly rel?: string;
}

export class NoRoom extends Error {
  readonly reason = "full";
}

/** Index files and documents, told by their ids. They go by `sweep` alone. */
export const isIndexBlock = (id: string): boolean => /^[id]-/.test(id);

export interface BlockStoreOptions {
  readonly disk: BlockDisk;
  /** Nothing for blocks that do not outlive the worker. */
  readonly meta?: KvStore;
  readonly quota?: number | undefined;
  /** Is told after the change. */
  readonly changed?: (gained: readonly string[], gone: readonly string[]) => void;
  /** Blocks in use are never evicted for room. */
  readonly inUse?: (id: string) => boolean;
}

export async function openBlockStore(options: BlockStoreOptions): Promise<BlockStore> {
  const { disk, meta } = options;
  const onDisk = new Set(await disk.list());
  const blocks: [string, HeldBlock][] = [];
  const pins: Pin[] = [];
  const stale: string[] = [];
  // What cannot be read back is as good as missing: the blocks themselves are on the disk.
  const entries = meta ? await meta.entries().catch(() => undefined) : [];
  for (const [key, value] of entries ?? []) {
    const id = key.slice(2);
    const block = key.startsWith("b:") ? parseBlock(value) : undefined;
    const pin = key.startsWith("p:") ? parsePin(id, value) : undefined;
    if (block && onDisk.delete(id)) blocks.push([id, block]);
    else if (pin) pins.push(pin);
    else if (key !== MANIFESTS) stale.push(key);
  }
  for (const id of onDisk) {
    const bytes = await disk.size(id).catch(() => undefined);
    if (bytes === undefined) await disk.remove(id).catch(() => undefined);
    else blocks.push([id, { bytes, used: 0 }]);
  }
  if (stale.length > 0) await meta?.delete(...stale);
  return new BlockStore(options, new Map(blocks.sort(([, a], [, b]) => a.used - b.used)), pins, entries !== undefined);
}

function parseBlock(value: unknown): HeldBlock | undefined {
  if (!isRecord(value) || !isFiniteNumber(value.bytes) || !isFiniteNumber(value.used)) return undefined;
  const { bytes, used, rel } = value;
  return { bytes, used, ...(typeof rel === "string" && { rel }) };
}

const isText = (value: unknown): value is string => typeof value === "string";
export const isBbox = (value: unknown): value is Bbox =>
  Array.isArray(value) && value.length === 4 && value.every(isFiniteNumber);

function parsePin(id: string, value: unknown): Pin | undefined {
  if (!isRecord(value) || !Array.isArray(value.blocks)) return undefined;
  return { id, blocks: value.blocks.filter(isText), ...(isBbox(value.bbox) && { bbox: value.bbox }) };
}

export class BlockStore {
  private readonly disk: BlockDisk;
  private readonly meta: KvStore | undefined;
  private readonly quota: number | undefined;
  private budget: number;
  private readonly changed: NonNullable<BlockStoreOptions["changed"]>;
  private readonly inUse: (id: string) => boolean;
  /** Those not used for longest first. */
  private readonly blocks: Map<string, HeldBlock>;
  private readonly pinsById: Map<string, Pin>;
  private pinned = new Set<string>();
  private total = 0;
  /** Of blocks that may be evicted. */
  private loose = 0;
  private readonly dirty = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** One change of a file at a time: a block let go and fetched again must not be deleted after it was written. */
  private readonly fileWork = new Map<string, Promise<unknown>>();
  private retired = false;
  /** The list of saved areas was read. */
  private arePinsKnown: boolean;

  constructor(options: BlockStoreOptions, blocks: Map<string, HeldBlock>, pins: readonly Pin[], arePinsKnown: boolean) {
    this.arePinsKnown = arePinsKnown;
    this.disk = options.disk;
    this.meta = options.meta;
    this.quota = options.quota;
    this.changed = options.changed ?? (() => undefined);
    this.inUse = options.inUse ?? (() => false);
    const { floor, ceiling, quotaShare } = BUDGET;
    this.budget = this.quota === undefined ? floor : clamp(this.quota * quotaShare, floor, ceiling);
    this.blocks = blocks;
    this.pinsById = new Map(pins.map((pin) => [pin.id, pin]));
    this.repin();
  }

  get kind(): BlockDisk["kind"] {
    return this.disk.kind;
  }

  get ids(): string[] {
    return [...this.blocks.keys()];
  }

  get pins(): Pin[] {
    return [...this.pinsById.values()];
  }

  get stats(): { readonly blocks: number; readonly bytes: number; readonly loose: number; readonly budget: number } {
    return { blocks: this.blocks.size, bytes: this.total, loose: this.loose, budget: this.budget };
  }

  has(id: string): boolean {
    return this.blocks.has(id);
  }

  isPinned(id: string): boolean {
    return this.pinned.has(id);
  }

  // Reading and writing

  async read(id: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    if (!this.blocks.has(id)) return undefined;
    const bytes = await this.disk.read(id);
    if (bytes) this.use([id]);
    else this.forget([id]);
    return bytes;
  }

  use(ids: Iterable<string>): void {
    const used = Date.now();
    for (const id of ids) {
      const block = this.blocks.get(id);
      if (!block) continue;
      this.blocks.delete(id);
      this.blocks.set(id, { ...block, used });
      this.mark(`b:${id}`);
    }
  }

  /** Throws `NoRoom` when nothing more can go for it. */
  async write(id: string, bytes: Uint8Array<ArrayBuffer>, rel?: string): Promise<void> {
    await this.alone(id, async () => {
      // Ids are made of hashes: what is held is the same, and others may be reading it.
      if (!this.has(id)) await this.writeFile(id, bytes);
      if (this.retired) return;
      this.count(id, -1);
      this.blocks.delete(id);
      this.blocks.set(id, { bytes: bytes.length, used: Date.now(), ...(rel !== undefined && { rel }) });
      this.count(id, 1);
      this.mark(`b:${id}`);
      this.changed([id], []);
    });
    if (!this.retired && this.loose > this.budget) await this.evict(this.loose - this.budget, id);
  }

  private async writeFile(id: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    for (;;) {
      try {
        await this.disk.write(id, bytes);
        return;
      } catch (error) {
        if (!isDiskFull(error)) throw error;
        if ((await this.evict(bytes.length, id)) > 0) continue;
        throw new NoRoom(`no room for block ${id} (${bytes.length} bytes): every block held is pinned or in use`);
      }
    }
  }

  /** Whether a saved area's block would leave the device enough room, once all that nobody pinned has gone. */
  saveFits(bytes: number): boolean {
    return this.quota === undefined || this.total - this.loose + bytes + SAVE_RESERVE <= this.quota;
  }

  // Letting go

  /** Frees at least so many bytes if it can, the blocks not used for longest first. Answers how many it freed. */
  async evict(bytes: number, except?: string): Promise<number> {
    if (!(await this.readPins())) return 0;
    const going: string[] = [];
    let freed = 0;
    for (const [id, block] of this.blocks) {
      if (freed >= bytes) break;
      if (id === except || !this.isLoose(id) || this.inUse(id)) continue;
      going.push(id);
      freed += block.bytes;
    }
    await this.drop(going);
    return freed;
  }

  /** Others need it for what cannot be fetched again: it is not filled with blocks once more. */
  async makeRoom(bytes: number): Promise<void> {
    await this.evict(bytes);
    this.budget = Math.min(this.budget, this.loose);
  }

  async drop(ids: readonly string[]): Promise<void> {
    const held = ids.filter((id) => this.blocks.has(id));
    // Forgotten first: after a crash in between the files are found again, and nobody looks for one that is gone.
    this.forget(held);
    await Promise.all(held.map((id) => this.alone(id, () => this.disk.remove(id)).catch(() => undefined)));
  }

  /** Lets go of index files and documents outside the set that no saved area pins. */
  async sweep(keep: ReadonlySet<string>): Promise<void> {
    if (!(await this.readPins())) return;
    await this.drop(this.ids.filter((id) => isIndexBlock(id) && !keep.has(id) && !this.pinned.has(id)));
  }

  private forget(ids: readonly string[]): void {
    const gone = ids.filter((id) => this.blocks.has(id));
    for (const id of gone) {
      this.count(id, -1);
      this.blocks.delete(id);
      this.mark(`b:${id}`);
    }
    if (gone.length > 0) this.changed([], gone);
  }

  private isLoose(id: string): boolean {
    return !this.pinned.has(id) && !isIndexBlock(id);
  }

  private count(id: string, sign: 1 | -1): void {
    const bytes = sign * (this.blocks.get(id)?.bytes ?? 0);
    this.total += bytes;
    if (this.isLoose(id)) this.loose += bytes;
  }

  private async alone<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
    const before = this.fileWork.get(id) ?? Promise.resolve();
    const mine = before.then(work, work);
    this.fileWork.set(id, mine);
    try {
      return await mine;
    } finally {
      if (this.fileWork.get(id) === mine) this.fileWork.delete(id);
    }
  }

  // Pins

  setPin(pin: Pin): void {
    this.pinsById.set(pin.id, pin);
    this.mark(`p:${pin.id}`);
    this.repin();
  }

  dropPin(id: string): boolean {
    if (!this.pinsById.delete(id)) return false;
    this.mark(`p:${id}`);
    this.repin();
    return true;
  }

  /** Until the list of saved areas is read, any block may be one of theirs, and nothing goes. */
  private async readPins(): Promise<boolean> {
    if (this.arePinsKnown) return true;
    const entries = await this.meta?.entries().catch(() => undefined);
    if (entries === undefined) return false;
    for (const [key, value] of entries) {
      const id = key.slice(2);
      const pin = key.startsWith("p:") && !this.pinsById.has(id) ? parsePin(id, value) : undefined;
      if (pin) this.pinsById.set(id, pin);
    }
    this.arePinsKnown = true;
    this.repin();
    return true;
  }

  private repin(): void {
    this.pinned = new Set([...this.pinsById.values()].flatMap(({ blocks }) => blocks));
    this.total = 0;
    this.loose = 0;
    for (const id of this.blocks.keys()) this.count(id, 1);
  }

  // Releases

  /** Notes which release listed the blocks last. */
  stamp(ids: Iterable<string>, rel: string): void {
    for (const id of ids) {
      const block = this.blocks.get(id);
      if (!block || block.rel === rel) continue;
      this.blocks.set(id, { ...block, rel });
      this.mark(`b:${id}`);
    }
  }

  /** Releases that some held block carries. */
  get carried(): ReadonlySet<string> {
    return new Set([...this.blocks.values()].flatMap(({ rel }) => rel ?? []));
  }

  /** Answers whether they stand. */
  async keepManifests(manifests: readonly BlockManifest[]): Promise<boolean> {
    const kept = await Promise.all(
      manifests.map(async (manifest) => {
        const json = JSON.stringify(manifest);
        return { json, sha256: await sha256Hex(utf8(json)) };
      }),
    );
    return this.meta?.put(MANIFESTS, kept) ?? true;
  }

  async keptManifests(): Promise<BlockManifest[]> {
    const kept = await this.meta?.get(MANIFESTS).catch(() => undefined);
    const read = listOf(kept).map(async (one: unknown) => {
      if (!isRecord(one) || !isText(one.json) || (await sha256Hex(utf8(one.json))) !== one.sha256) return [];
      const manifest = parseJson(one.json);
      return isKeptManifest(manifest) && manifest.reader <= BLOCK_READER ? [manifest] : [];
    });
    return (await Promise.all(read)).flat();
  }

  // Metadata

  private mark(key: string): void {
    if (!this.meta || this.retired) return;
    this.dirty.add(key);
    this.timer ??= setTimeout(() => void this.flush(), FLUSH_MS);
  }

  /** Answers whether all of it is on the disk. */
  async flush(): Promise<boolean> {
    clearTimeout(this.timer);
    this.timer = undefined;
    const keys = [...this.dirty];
    this.dirty.clear();
    const values = keys.map((key) => [key, this.valueOf(key)] as const);
    const gone = values.flatMap(([key, value]) => (value ? [] : [key]));
    const kept = values.filter(([, value]) => value);
    const stands =
      (kept.length === 0 || (await this.meta?.putAll(kept)) === true) &&
      (gone.length === 0 || (await this.meta?.delete(...gone)) === true);
    // What did not reach the disk goes with the next change.
    if (!stands) for (const key of keys) this.dirty.add(key);
    return stands;
  }

  private valueOf(key: string): object | undefined {
    const id = key.slice(2);
    if (key.startsWith("b:")) return this.blocks.get(id);
    const pin = this.pinsById.get(id);
    return pin && { blocks: pin.blocks, ...(pin.bbox && { bbox: pin.bbox }) };
  }

  /** Another host takes over: the last changes are written, and no more. */
  async retire(): Promise<void> {
    const last = this.flush();
    this.retired = true;
    await last;
  }
}
