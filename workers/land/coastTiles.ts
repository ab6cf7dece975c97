// Coast polygons as far as a worker holds them: they tell land where the land map does not.

import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import type { FailReason } from "../../src/data/blocks/fetchFailed.ts";
import { reasonOf } from "../../src/data/failureWords.ts";
import { type CoastPlace, type WorldRing, worldRings } from "../../src/data/land/coastRings.ts";
import { COAST_MAX_ZOOM, COAST_SOURCE } from "../../src/data/land/coastSource.ts";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { pieceIsCurrent, readTile } from "../../storage/blocks/blockReads.ts";

const MOST = 64;
const BACK_OFF_MS = 30_000;

/** The zoom whose coast tiles a mosaic of a zoom is drawn with. */
export const coastLevel = (zs: number): number => Math.min(COAST_MAX_ZOOM, Math.max(0, zs - 2));

interface HeldCoast {
  readonly rings: readonly WorldRing[];
  readonly version: number;
  /** It serves, and is read again. */
  stale: boolean;
}

const nameOf = ({ level, x, y }: CoastPlace): string => `${level}/${x}/${y}`;

export class CoastTiles {
  /** Changes with everything that is held. */
  epoch = 0;
  readonly failures = new Map<string, { readonly atMs: number; readonly reason: FailReason }>();

  private readonly blocks: BlockClient;
  private readonly now: () => number;
  /** Those not asked for longest first. */
  private readonly tiles = new Map<string, HeldCoast>();
  private readonly reading = new Map<string, Promise<void>>();
  private generation = 0;

  constructor(blocks: BlockClient, now: () => number = () => performance.now()) {
    this.blocks = blocks;
    this.now = now;
    blocks.adopted.add(() => {
      this.generation += 1;
      this.epoch += 1;
      this.failures.clear();
      for (const tile of this.tiles.values()) tile.stale = true;
    });
  }

  /** Nothing while the tile is not held; no ring where there is no coast. */
  rings(place: CoastPlace): readonly WorldRing[] | undefined {
    return this.tiles.get(nameOf(place))?.rings;
  }

  version(place: CoastPlace): number | undefined {
    return this.tiles.get(nameOf(place))?.version;
  }

  isStale(place: CoastPlace): boolean {
    return this.tiles.get(nameOf(place))?.stale === true;
  }

  hasFailed(place: CoastPlace): boolean {
    return this.failures.size > 0 && this.failures.has(nameOf(place));
  }

  /** Resolves when these tiles are held or failed. */
  async readCoastTiles(places: readonly CoastPlace[], cls: ReadClass = "view"): Promise<void> {
    await Promise.all(places.map((place) => this.readCoastTile(place, cls)));
  }

  private readCoastTile(place: CoastPlace, cls: ReadClass): Promise<void> {
    const name = nameOf(place);
    const running = this.reading.get(name);
    if (running) return running;
    const failure = this.failures.get(name);
    const isLeftAlone = failure && this.now() - failure.atMs < BACK_OFF_MS;
    const held = this.tiles.get(name);
    // What a build is about to use must not make room for what comes beside it.
    if (held) this.putNewest(name, held);
    if (isLeftAlone || held?.stale === false) return Promise.resolve();
    const started = this.read(place, name, cls).finally(() => {
      if (this.reading.get(name) === started) this.reading.delete(name);
    });
    this.reading.set(name, started);
    return started;
  }

  private async read(place: CoastPlace, name: string, cls: ReadClass): Promise<void> {
    const { level, x, y } = place;
    for (;;) {
      const { generation } = this;
      try {
        const tile = await readTile({ source: COAST_SOURCE, z: level, x, y }, cls, undefined, this.blocks);
        if (generation !== this.generation) continue;
        const rings = tile === "absent" ? [] : worldRings(tile.bytes, place);
        this.epoch += 1;
        this.failures.delete(name);
        const stale = tile !== "absent" && !pieceIsCurrent(tile, this.blocks);
        this.putNewest(name, { rings, version: this.epoch, stale });
        const [oldest] = this.tiles.keys();
        if (this.tiles.size > MOST && oldest !== undefined) this.tiles.delete(oldest);
      } catch (error) {
        if (generation !== this.generation) continue;
        this.epoch += 1;
        this.failures.set(name, { atMs: this.now(), reason: reasonOf(error) });
      }
      return;
    }
  }

  private putNewest(name: string, tile: HeldCoast): void {
    this.tiles.delete(name);
    this.tiles.set(name, tile);
  }

  stats(): Readonly<Record<string, number>> {
    return { "coast.tiles": this.tiles.size, "coast.failed": this.failures.size };
  }
}
