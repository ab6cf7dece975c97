// Land tiles decoded from the blocks that they stand in now.
import { keepRecent } from "../../keepRecent.ts";
import type { CoreBlocks } from "../coreBlocks/coreBlocks.ts";

interface Decoded<Tile> {
  /** The block it was decoded from; nothing where none holds it. */
  readonly block: string | undefined;
  /** Nothing where it is not held or not readable. */
  readonly tile: Tile | undefined;
  /** When the block was last looked up. */
  round: number;
}

export interface LandSource<Tile> {
  readonly source: string;
  readonly z: number;
  readonly parse: (text: string, x: number, y: number) => Tile | undefined;
  /** How many are kept. */
  readonly limit: number;
}

export class DecodedTiles<Tile> {
  readonly #blocks: CoreBlocks;
  readonly #of: LandSource<Tile>;
  readonly #tiles = new Map<number, Decoded<Tile>>();
  #round = 0;
  #version = -1;

  constructor(blocks: CoreBlocks, of: LandSource<Tile>) {
    this.#blocks = blocks;
    this.#of = of;
  }

  /** A new step: what is held is looked up again. Within one a tile is asked for many times. */
  refresh(): void {
    this.#round += 1;
  }

  get(x: number, y: number): Tile | undefined {
    if (this.#version !== this.#blocks.version) {
      this.#version = this.#blocks.version;
      this.refresh();
    }
    const { source, z, parse, limit } = this.#of;
    const place = x * 2 ** z + y;
    const known = this.#tiles.get(place);
    if (known?.round === this.#round) return known.tile;

    const key = { source, z, x, y };
    const block = this.#blocks.locate(key);
    const isSame = known !== undefined && known.block === block;
    const text = isSame || block === undefined ? undefined : this.#blocks.tile(key);
    const tile = isSame ? known.tile : text === undefined ? undefined : parse(text, x, y);
    // A damaged block is let go when it is read, and comes back under the same id.
    const stands = isSame || text !== undefined || this.#blocks.locate(key) === block;
    const from = stands ? block : undefined;
    keepRecent(this.#tiles, place, { block: from, tile, round: this.#round }, limit);
    return tile;
  }
}
