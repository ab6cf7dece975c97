// The hills of the islands, traced as the product traces them: plates of strokes, and their coverage at coarse zooms.
import { createHash } from "node:crypto";
import { joinedBytes } from "../../src/bytes.ts";
import { cutPlate } from "../../src/chart/hachure/cutPlate.ts";
import { GAIN_SIDE, LEVEL_FILE } from "../../src/chart/hachure/levelFile.ts";
import { PLATE_ZOOM } from "../../src/chart/hachure/plate.ts";
import {
  BLOCK_PX,
  BLOCK_ZOOM,
  type FieldSquare,
  fineSquare,
  type Place,
  priorBlocks,
  seaSquare,
} from "../../src/chart/hachure/plateGrid.ts";
import { LEVELS, RELIEF_DOC, RELIEF_GATE, type ReliefGateDoc } from "../../src/chart/hachure/reliefGate.ts";
import { strokeCoverage } from "../../src/chart/hachure/strokeCoverage.ts";
import { type BlockResult, traceBlock } from "../../src/chart/hachure/traceBlock.ts";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { latOfMercY, lonOfMercX, tileBoundsAt } from "../../src/geo.ts";
import { AREA_TILE, type HeightAt } from "./area.ts";
import { encodePlate } from "./encoders/plateEncoder.ts";
import { writePng } from "./encoders/png.ts";
import { archiveName, type PlacedTile, type TileSource } from "./tileSource.ts";

/**
 * The folder is whatever precedes the last slash of the document's path, so moving the document
 * moves the archive with it.
 */
const FOLDER = RELIEF_DOC.slice(0, RELIEF_DOC.lastIndexOf("/"));
export const RELIEF_KEY = `${FOLDER}/islands`;
/** Coverage in so many steps: finer ones cost bytes and cannot be seen. */
const STEPS = 64;
/** Texels from one to the next where land is looked for. */
const GLANCE = 12;

/**
 * A sample must rise above this to count as land. A block where none does is taken for sea and
 * gets no strokes.
 */
const LEAST_LAND_M = 0.5;

/** Traced once: a survey that finds the sea bed otherwise changes no hill. */
const traced = new Map<string, BlockResult>();
/**
 * Finished tiles by the joined keys of the traced blocks. A later survey with the same keys in the
 * same order gets this very array, so nobody may change it.
 */
const drawn = new Map<string, readonly PlacedTile[]>();

/**
 * Samples the middle of each texel, hence the 0.5, row by row. With a step, the count is rounded
 * up: a side of 100 at step 12 gives 9 rows, the last at offset 96.
 */
function heightsIn({ x0, y0, side, zoom }: FieldSquare, heightAt: HeightAt, step = 1): Float32Array<ArrayBuffer> {
  const world = 256 * 2 ** zoom;
  const count = Math.ceil(side / step);
  const heights = new Float32Array(count * count);
  for (let row = 0; row < count; row += 1) {
    const lat = latOfMercY((y0 + row * step + 0.5) / world);
    for (let col = 0; col < count; col += 1) {
      heights[row * count + col] = heightAt(lonOfMercX((x0 + col * step + 0.5) / world), lat);
    }
  }
  return heights;
}

/**
 * Holds the blocks of one survey, each worked out once. Asking for a block also traces the prior
 * blocks it leans on, and `hashes` grows in the order in which they are finished.
 */
class Tracing {
  readonly blocks = new Map<string, BlockResult>();
  /** What all of them were made from. */
  readonly hashes: string[] = [];
  private readonly heightAt: HeightAt;

  constructor(heightAt: HeightAt) {
    this.heightAt = heightAt;
  }

  /**
   * A block is stored only once its trace is done. The chain of prior blocks must therefore never
   * lead back to one still in work, or the recursion would not end.
   */
  block(place: Place): BlockResult {
    const key = `${place.x}/${place.y}`;
    const known = this.blocks.get(key);
    if (known) return known;
    const block = this.trace(place);
    this.blocks.set(key, block);
    return block;
  }

  private trace(place: Place): BlockResult {
    const square = fineSquare(place);
    const none = new Float32Array();
    // Looking at every twelfth texel both ways costs about 1/144 of the full sampling. A block
    // found to be sea returns here and leaves no key in `hashes`.
    const hasLand = heightsIn(square, this.heightAt, GLANCE).some((height) => height > LEAST_LAND_M);
    if (!hasLand) return { bx: place.x, by: place.y, line: none, seg: none, ms: 0 };
    const prior = priorBlocks(place).flatMap((near) => {
      const { line } = this.block(near);
      // Lines are counted from the corner of their own block and have to be moved to this one's.
      // For a neighbour to the west `left` is -BLOCK_PX, so an x of BLOCK_PX - 5 becomes -5. Even
      // entries are x, odd ones y.
      const [left, top] = [(near.x - place.x) * BLOCK_PX, (near.y - place.y) * BLOCK_PX];
      return Array.from(line, (at, i) => at + (i % 2 === 0 ? left : top));
    });
    // Cutting off at -2 comes before the hash: a sea bed at -30 or at -40 gives the same bytes,
    // and so the same key.
    const win = heightsIn(square, this.heightAt).map((height) => Math.max(-2, height));
    const hash = createHash("sha1").update(win).update(Float32Array.from(prior)).digest("hex");
    // The place belongs in the key because the result carries it: two blocks of equal heights must
    // not share one.
    const key = `${place.x}/${place.y} ${hash}`;
    let block = traced.get(key);
    if (!block) {
      // Sampled only when the block is not known yet. It is not part of the key, so heights that
      // differ only here leave a traced block as it was.
      const sea = heightsIn(seaSquare(place), this.heightAt);
      block = traceBlock({ bx: place.x, by: place.y, win, sea, prior: Float32Array.from(prior) });
      traced.set(key, block);
    }
    // Noted for known blocks too, since the list has to describe all the land that went into this
    // survey.
    this.hashes.push(key);
    return block;
  }
}

function levelFile(coverage: Uint8Array): Uint8Array {
  const rgb = new Uint8Array(3 * coverage.length);
  // Only red is read.
  for (let i = 0; i < coverage.length; i += 1) {
    // Rounds to the nearest of the steps and back to a byte. 100 and 101 both fall on step 25 and
    // come out as 100, while 102 falls on step 26 and becomes 104. 0 and 255 stay as they are.
    rgb[3 * i] = Math.round((Math.round(((coverage[i] as number) / 255) * STEPS) / STEPS) * 255);
  }
  // The mark takes the first byte, and the GAIN_SIDE² bytes after it stay zero. The picture
  // follows directly.
  const head = new Uint8Array(1 + GAIN_SIDE ** 2);
  head[0] = LEVEL_FILE;
  return joinedBytes([head, writePng(LEVELS.size, LEVELS.size, rgb)]);
}

export function reliefSource(heightAt: HeightAt): TileSource {
  const [z, x, y] = AREA_TILE;
  const tracing = new Tracing(heightAt);
  // Three zooms between the two would give 8 blocks across and 64 places, with index 10 at column
  // 2, row 1.
  const across = 2 ** (BLOCK_ZOOM - z);
  const places = Array.from({ length: across ** 2 }, (_, i) => ({
    x: x * across + (i % across),
    y: y * across + Math.floor(i / across),
  }));
  const blocks = places.map((place) => tracing.block(place)).filter(({ seg }) => seg.length > 0);
  // The keys are complete only after all blocks have been asked for, so this has to follow the
  // line above.
  const made = tracing.hashes.join();
  let tiles = drawn.get(made);
  if (!tiles) {
    tiles = tilesOf(places, blocks);
    drawn.set(made, tiles);
  }
  return { key: RELIEF_KEY, cadence: "art", codec: "bytes", type: "bin", tiles };
}

/**
 * Each block covers four plates at twice its coordinates: block 5/3 gives 10/6, 11/6, 10/7 and
 * 11/7. Plates without strokes are dropped, and the coarse levels are then made from those that
 * remain.
 */
function tilesOf(places: readonly Place[], blocks: readonly BlockResult[]): PlacedTile[] {
  // Lines may begin in one block and end in the next.
  const plates = places
    .flatMap((block) => [0, 1, 2, 3].map((k) => ({ x: 2 * block.x + (k & 1), y: 2 * block.y + (k >> 1) })))
    .map((place) => cutPlate(place, blocks))
    .filter(({ n }) => n > 0);
  const tiles: PlacedTile[] = plates.map((plate) => ({
    place: [PLATE_ZOOM, plate.tx, plate.ty],
    bytes: encodePlate(plate),
  }));
  for (let zr = LEVELS.lowest; zr <= LEVELS.top; zr += 1) {
    const up = PLATE_ZOOM - zr;
    // Shifting by `up` gives the tile above a plate: column 213 two zooms up is 53. Many plates
    // share one, and the set keeps it once, as text because arrays would be compared by identity.
    for (const key of new Set(plates.map(({ tx, ty }) => `${tx >> up}/${ty >> up}`))) {
      const [tx = 0, ty = 0] = key.split("/").map(Number);
      const place: TilePlace = [zr, tx, ty];
      // Strokes of the plates around it may reach into it.
      const near = plates.filter(
        (plate) => Math.abs(((plate.tx + 0.5) >> up) - tx) <= 1 && Math.abs(((plate.ty + 0.5) >> up) - ty) <= 1,
      );
      tiles.push({ place, bytes: levelFile(strokeCoverage({ zr, tx, ty }, near, LEVELS.size)) });
    }
  }
  return tiles;
}

/** The list of archives: all four tiles over the area, three of which are open sea. */
export function reliefDocument(source: TileSource, built: string): ReliefGateDoc {
  const [z, x, y] = AREA_TILE;
  // Rounding down to even numbers finds the first of four tiles with a common parent: 213 becomes
  // 212. Halving gives that parent, whose id says z8, so the area's tile has to be at zoom 9.
  const [left, top] = [x - (x % 2), y - (y % 2)];
  const four = [0, 1, 2, 3].map((k): TilePlace => [z, left + (k & 1), top + (k >> 1)]);
  const sets = four.map(([, column, row]) => ({
    id: `z${z}-${column}-${row}`,
    routeBounds: tileBoundsAt(z, column, row),
    levels: { v: LEVELS.v, top: LEVELS.top, size: LEVELS.size, land: "" },
  }));
  return {
    format: RELIEF_GATE.format,
    built,
    archives: [
      {
        path: archiveName(source),
        engine: RELIEF_GATE.engine,
        tileSize: RELIEF_GATE.tileSize,
        z8: [{ id: `z8-${left / 2}-${top / 2}`, sets: sets.map(({ id }) => id) }],
        sets,
      },
    ],
  };
}
