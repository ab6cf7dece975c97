// Areas saved for use without a network: which blocks they need, and how far they are.

import type { AreaProgress, BlockFailure, Pin } from "../../src/data/blocks/blockChannel.ts";
import type { BlockEntry } from "../../src/data/blocks/indexFile.ts";
import type { Bbox } from "../../src/geo.ts";
import type { HeldRelease } from "../../storage/blocks/heldRelease.ts";
import type { BlockStore } from "./blockStore.ts";

interface SavedArea {
  /** What each planned block weighs. */
  readonly sizes: ReadonlyMap<string, number>;
  readonly maxzoom: number;
  readonly missing: Set<string>;
  failed?: BlockFailure;
}

export interface SavedAreaOptions {
  readonly store: BlockStore;
  /** The followed release, read first when none is in hand. */
  readonly release: () => Promise<HeldRelease>;
  /** Brings what the index says of a box. */
  readonly readIndex: (release: HeldRelease, bbox: Bbox) => Promise<void>;
  readonly readable: (entry: BlockEntry) => boolean;
  /** Whether the followed release has the block. */
  readonly listed: (id: string) => boolean;
  readonly progress: (id: string, progress: AreaProgress) => void;
  readonly pinsChanged: () => void;
  /** What a failure is told as. */
  readonly failure: (error: unknown) => BlockFailure;
}

const NOTHING = { held: 0, total: 0, heldBytes: 0, totalBytes: 0, maxzoom: 0 };
const failedAs = (failure: BlockFailure) => ({ ...failure, full: failure.reason === "full" });

export class SavedAreaPins {
  private readonly options: SavedAreaOptions;
  private readonly areas = new Map<string, SavedArea>();
  /** Their plans failed. */
  private readonly unplanned = new Set<string>();
  /** Grows with each new plan of an area: an older plan that ends late counts for nothing. */
  private readonly generations = new Map<string, number>();
  /** What was told of each last. */
  private readonly told = new Map<string, AreaProgress>();

  constructor(options: SavedAreaOptions) {
    this.options = options;
  }

  /** For a page that comes later. */
  get progress(): ReadonlyMap<string, AreaProgress> {
    return this.told;
  }

  private say(id: string, progress: AreaProgress): void {
    this.told.set(id, progress);
    this.options.progress(id, progress);
  }

  private pinOf(id: string): Pin | undefined {
    return this.options.store.pins.find((pin) => pin.id === id);
  }

  private setPin(id: string, blocks: Iterable<string>, bbox: Bbox): void {
    this.options.store.setPin({ id, blocks: [...new Set(blocks)], bbox });
    this.options.pinsChanged();
  }

  async pin(id: string, bbox: Bbox): Promise<void> {
    const { release, readIndex, readable, failure } = this.options;
    const generation = (this.generations.get(id) ?? 0) + 1;
    this.generations.set(id, generation);
    const isCurrent = () => this.generations.get(id) === generation;
    // It stands from now on, whatever becomes of its plan.
    const before = this.pinOf(id);
    this.setPin(id, before?.blocks ?? [], bbox);
    if (!before?.bbox && !(await this.options.store.flush())) {
      if (isCurrent()) this.say(id, { ...NOTHING, isUnkept: true });
      return;
    }
    let entries: readonly BlockEntry[];
    try {
      const current = await release();
      await readIndex(current, bbox);
      entries = current.index.allIn(bbox).filter(readable);
    } catch (error) {
      if (!isCurrent()) return;
      this.unplanned.add(id);
      this.say(id, { ...NOTHING, failed: failedAs(failure(error)) });
      return;
    }
    if (!isCurrent()) return;
    this.unplanned.delete(id);
    const sizes = new Map(entries.map((entry) => [entry.id, entry.bytes]));
    this.areas.set(id, {
      sizes,
      maxzoom: Math.max(0, ...entries.map(({ band }) => band[1])),
      missing: new Set([...sizes.keys()].filter((block) => !this.options.store.has(block))),
    });
    this.setPin(id, [...(this.pinOf(id)?.blocks ?? []), ...sizes.keys()], bbox);
    this.tell(id);
  }

  /** Another release may cut the same areas into other blocks. */
  planAll(): void {
    for (const { id, bbox } of this.options.store.pins) if (bbox) void this.pin(id, bbox);
  }

  planUnplanned(): void {
    for (const id of [...this.unplanned]) {
      const bbox = this.pinOf(id)?.bbox;
      if (bbox) void this.pin(id, bbox);
      else this.unplanned.delete(id);
    }
  }

  /** Answers whether there was such an area. */
  unpin(id: string): boolean {
    this.generations.set(id, (this.generations.get(id) ?? 0) + 1);
    this.areas.delete(id);
    this.unplanned.delete(id);
    this.told.delete(id);
    if (!this.options.store.dropPin(id)) return false;
    this.options.pinsChanged();
    return true;
  }

  changed(gained: readonly string[], gone: readonly string[]): void {
    for (const [id, { sizes, missing }] of this.areas) {
      const before = missing.size;
      let isNews = false;
      for (const block of gained) isNews = missing.delete(block) || isNews;
      for (const block of gone) if (sizes.has(block)) missing.add(block);
      if (isNews || missing.size !== before) this.tell(id);
    }
  }

  failedBlock(block: string, failure: BlockFailure): void {
    for (const [id, area] of this.areas) {
      if (!area.missing.has(block)) continue;
      area.failed = failure;
      this.tell(id);
    }
  }

  private tell(id: string): void {
    const area = this.areas.get(id);
    if (!area) return;
    const { sizes, missing, maxzoom } = area;
    if (missing.size === 0) this.complete(id, area);
    const weigh = (blocks: Iterable<string>) => {
      let bytes = 0;
      for (const block of blocks) bytes += sizes.get(block) ?? 0;
      return bytes;
    };
    const totalBytes = weigh(sizes.keys());
    this.say(id, {
      held: sizes.size - missing.size,
      total: sizes.size,
      heldBytes: totalBytes - weigh(missing),
      totalBytes,
      maxzoom,
      ...(area.failed && { failed: failedAs(area.failed) }),
    });
  }

  /** Blocks of an earlier plan were kept until the new ones were all there. */
  private complete(id: string, area: SavedArea): void {
    delete area.failed;
    const pin = this.pinOf(id);
    if (!pin?.bbox) return;
    const { bbox } = pin;
    const blocks = pin.blocks.filter((block) => area.sizes.has(block) || this.options.listed(block));
    if (blocks.length < pin.blocks.length) this.setPin(id, blocks, bbox);
  }
}
