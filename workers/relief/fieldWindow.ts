// Heights around a block of hachures: surveys first, then official charts, and land relief where neither knows.

import { decodeTileCm, intervalCm, tileWords } from "../../src/chart/depth/terrainTiles.ts";
import { UNKNOWN } from "../../src/chart/depthCodes.ts";
import { HACHURE } from "../../src/chart/hachure/pencil.ts";
import type { FieldSquare } from "../../src/chart/hachure/plateGrid.ts";
import { encTileRoutes } from "../../src/data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { routeTileMaybe, type TileRoute } from "../../src/data/bathymetry/tileRouting.ts";
import { TILE, wrapTileX } from "../../src/data/tiles/tileGrid.ts";
import type { TilePixels } from "../chartData/portMessages.ts";

export interface FieldRead {
  readonly url: string;
  readonly absentOk: boolean;
}

export interface FieldTileReads {
  /** A tile in hand, or undefined where the release has none. Throws when it was not read. */
  at(url: string): TilePixels | undefined;
  read(reads: readonly FieldRead[]): Promise<void>;
}

/** One tile of a square. `x` may lie beyond the world's edge. */
interface SquareTile {
  readonly x: number;
  readonly y: number;
  readonly survey: TileRoute | undefined;
  readonly elevation: string;
  /** The coarse survey of all the world: it tells how deep the sea is where nobody else does. */
  readonly base: TileRoute | undefined;
}

const METRE_CM = 100;
/** What the colours of land relief count from. */
const LOWEST_M = -32_768;
/** Where nothing is known there is no land. */
const SEA_M = -2;
/** In the sea's square: surveyed water whose ground is this high in the relief is a fault of the survey. */
const FALSE_WATER_M = 50;
/** A charted height just under the datum is the shore's. */
const SHORE_SLACK_M = 0.05;
/** Lakes of fewer texels are not the sea. */
const LEAST_SEA_TEXELS = 32;
/** Over this many plate pixels one source passes into the other. */
const BLEND_PX = 2 / HACHURE.PX_MM;

const isSeaSquare = ({ zoom }: FieldSquare): boolean => zoom < 12;

function tilesOf(registry: BathyRegistry, reliefRoot: string, { zoom, x0, y0, side }: FieldSquare): SquareTile[] {
  const tiles: SquareTile[] = [];
  const last = 2 ** zoom - 1;
  for (let y = Math.max(0, Math.floor(y0 / TILE)); y <= Math.min(last, Math.floor((y0 + side - 1) / TILE)); y += 1) {
    for (let x = Math.floor(x0 / TILE); x <= Math.floor((x0 + side - 1) / TILE); x += 1) {
      const column = wrapTileX(x, zoom);
      const own = routeTileMaybe(registry, "depth", zoom, column, y);
      const up = Math.max(0, zoom - registry.baseMaxzoom);
      const base = routeTileMaybe(registry, "depth", zoom - up, column >> up, y >> up);
      // Its hills are too coarse: those of the land relief go before.
      const survey = own?.src.row ? own : undefined;
      tiles.push({ x, y, survey, elevation: `${reliefRoot}/${zoom}/${column}/${y}.png`, base });
    }
  }
  return tiles;
}

/** The surveys and charts that a square's heights are made from. Land relief is read where they leave gaps. */
export function windowReads(registry: BathyRegistry, reliefRoot: string, square: FieldSquare): FieldRead[] {
  return tilesOf(registry, reliefRoot, square).flatMap(({ x, y, survey }) => {
    const official = encTileRoutes(registry, square.zoom, wrapTileX(x, square.zoom), y);
    const routes = [survey, ...official.flatMap(({ coverage, depth }) => [coverage, depth])];
    return routes.flatMap((route) => (route ? [{ url: route.url, absentOk: route.absentOk }] : []));
  });
}

/** Metres, row by row. */
export function fieldWindow(
  registry: BathyRegistry,
  reliefRoot: string,
  square: FieldSquare,
  tiles: FieldTileReads,
): Promise<Float32Array<ArrayBuffer>> {
  return new WindowBuild(registry, square, tiles).heightsOf(tilesOf(registry, reliefRoot, square));
}

class WindowBuild {
  private readonly registry: BathyRegistry;
  private readonly square: FieldSquare;
  private readonly tiles: FieldTileReads;
  private readonly isSea: boolean;
  private readonly heights: Float32Array<ArrayBuffer>;
  /** 1 for surveyed water that no official chart knows of. */
  private readonly surveyedWater: Uint8Array;

  constructor(registry: BathyRegistry, square: FieldSquare, tiles: FieldTileReads) {
    this.registry = registry;
    this.square = square;
    this.tiles = tiles;
    this.isSea = isSeaSquare(square);
    this.heights = new Float32Array(square.side ** 2).fill(Number.NaN);
    this.surveyedWater = new Uint8Array(this.heights.length);
  }

  async heightsOf(tiles: readonly SquareTile[]): Promise<Float32Array<ArrayBuffer>> {
    const { heights, isSea } = this;
    for (const tile of tiles) this.takeSurvey(tile);
    for (const tile of tiles) this.takeOfficial(tile);
    const isWhole = !heights.some(Number.isNaN) && !this.surveyedWater.includes(1);
    if (isWhole) return heights;
    const known = isSea ? Uint8Array.from(heights, (height) => (Number.isNaN(height) ? 0 : 1)) : undefined;
    await this.tiles.read(tiles.map(({ elevation }) => ({ url: elevation, absentOk: true })));
    const relief = this.reliefOf(tiles);
    const isOpen = heights.some((height, i) => Number.isNaN(height) && Number.isNaN(relief[i]));
    if (isOpen) await this.addSeaBed(tiles, relief);
    for (let i = 0; i < heights.length; i += 1) {
      if (this.surveyedWater[i] === 1 && (relief[i] as number) > FALSE_WATER_M) heights[i] = relief[i] as number;
    }
    this.blend(relief);
    if (known) dropLakes(heights, known, this.square.side);
    return heights;
  }

  private takeSurvey({ x, y, survey }: SquareTile): void {
    if (!survey) return;
    const bytes = this.tiles.at(survey.url);
    if (!bytes) return;
    const { values } = decodeTileCm(bytes, intervalCm(survey.interval));
    const { heights, surveyedWater, isSea } = this;
    const isOfficial = survey.src.row?.sourceType === "enc";
    this.forEachTexel(x, y, survey.src.z, (at, texel) => {
      const value = values[texel] as number;
      if (value === UNKNOWN) return;
      heights[at] = value / METRE_CM;
      if (isSea && value <= 0 && !isOfficial) surveyedWater[at] = 1;
    });
  }

  private takeOfficial({ x, y }: SquareTile): void {
    const { heights, surveyedWater, isSea, square } = this;
    const routes = encTileRoutes(this.registry, square.zoom, wrapTileX(x, square.zoom), y);
    if (routes.length === 0) return;
    const surveyed = heights.slice();
    const covered = new Uint8Array(heights.length);
    const charted = new Uint8Array(heights.length);
    for (const { coverage, depth } of routes) {
      const cover = this.tiles.at(coverage.url);
      if (cover) {
        const words = tileWords(cover);
        this.forEachTexel(x, y, coverage.src.z, (at, texel) => {
          if (((words[texel] as number) & 255) !== 1 || covered[at] === 1) return;
          covered[at] = 1;
          surveyedWater[at] = 0;
          if (charted[at] === 0) heights[at] = Number.NaN;
        });
      }
      const bytes = this.tiles.at(depth.url);
      if (!bytes) continue;
      const { values } = decodeTileCm(bytes, intervalCm(depth.interval));
      this.forEachTexel(x, y, depth.src.z, (at, texel) => {
        const value = values[texel] as number;
        if (value === UNKNOWN) return;
        const metres = value / METRE_CM;
        const own = metres >= -SHORE_SLACK_M ? Math.max(isSea ? 1 : 0, metres) : metres;
        // Charts count from their own datum: on land that was surveyed too, their edges would look like a cliff.
        const height = metres > 0 && (surveyed[at] as number) > 0 ? (surveyed[at] as number) : own;
        if (charted[at] === 1 && height <= (heights[at] as number)) return;
        charted[at] = 1;
        surveyedWater[at] = 0;
        heights[at] = height;
      });
    }
    if (!isSea) return;
    for (let i = 0; i < heights.length; i += 1) if (covered[i] === 1 && charted[i] === 0) heights[i] = -1;
  }

  private reliefOf(tiles: readonly SquareTile[]): Float32Array {
    const relief = new Float32Array(this.heights.length).fill(Number.NaN);
    for (const { x, y, elevation } of tiles) {
      const bytes = this.tiles.at(elevation);
      if (!bytes) continue;
      this.forEachTexel(x, y, this.square.zoom, (at, texel) => {
        const red = bytes[4 * texel] as number;
        const green = bytes[4 * texel + 1] as number;
        const blue = bytes[4 * texel + 2] as number;
        relief[at] = red * 256 + green + blue / 256 + LOWEST_M;
      });
    }
    return relief;
  }

  /** Where the land relief ends. Land that it does not know is none. */
  private async addSeaBed(tiles: readonly SquareTile[], relief: Float32Array): Promise<void> {
    await this.tiles.read(tiles.flatMap(({ base }) => (base ? [{ url: base.url, absentOk: base.absentOk }] : [])));
    for (const { x, y, base } of tiles) {
      const bytes = base && this.tiles.at(base.url);
      if (!bytes) continue;
      const { values } = decodeTileCm(bytes, intervalCm(base.interval));
      this.forEachTexel(x, y, base.src.z, (at, texel) => {
        const value = values[texel] as number;
        if (value === UNKNOWN || !Number.isNaN(relief[at])) return;
        relief[at] = value > 0 ? SEA_M : value / METRE_CM;
      });
    }
  }

  /** `visit` hears of each texel of the square in a tile, and of the one that a source of zoom `sourceZ` has there. */
  private forEachTexel(x: number, y: number, sourceZ: number, visit: (at: number, texel: number) => void): void {
    const { zoom, x0, y0, side } = this.square;
    const up = Math.max(0, zoom - sourceZ);
    const left = (wrapTileX(x, zoom) % (1 << up)) * TILE;
    const top = (y % (1 << up)) * TILE;
    const [fromX, toX] = [Math.max(x0, x * TILE), Math.min(x0 + side, (x + 1) * TILE)];
    const [fromY, toY] = [Math.max(y0, y * TILE), Math.min(y0 + side, (y + 1) * TILE)];
    for (let v = fromY; v < toY; v += 1) {
      const row = ((top + v - y * TILE) >> up) * TILE;
      for (let u = fromX; u < toX; u += 1) visit((v - y0) * side + u - x0, row + ((left + u - x * TILE) >> up));
    }
  }

  /** Known heights pass into the relief over a short way. Where nobody knows anything there is no land. */
  private blend(relief: Float32Array): void {
    const { heights, square } = this;
    const reach = Math.max(1, Math.round(BLEND_PX / square.px));
    const distances = distanceToUnknown(heights, square.side, reach);
    for (let i = 0; i < heights.length; i += 1) {
      const distance = distances[i] as number;
      if (distance >= reach) continue;
      const other = Number.isNaN(relief[i]) ? SEA_M : (relief[i] as number);
      heights[i] = distance === 0 ? other : other + (((heights[i] as number) - other) * distance) / reach;
    }
  }
}

/** In texels, diagonals counting as one; no more than `reach`. */
function distanceToUnknown(heights: Float32Array, side: number, reach: number): Uint8Array {
  const distances = new Uint8Array(heights.length);
  const least = (at: number, ...around: readonly number[]) => {
    let distance = distances[at] as number;
    for (const near of around) distance = Math.min(distance, (distances[near] as number) + 1);
    distances[at] = distance;
  };
  for (let i = 0; i < heights.length; i += 1) distances[i] = Number.isNaN(heights[i]) ? 0 : reach;
  if (!distances.includes(0)) return distances;
  for (let row = 0; row < side; row += 1) {
    for (let col = 0; col < side; col += 1) {
      const at = row * side + col;
      if (distances[at] === 0) continue;
      if (col > 0) least(at, at - 1);
      if (row > 0) least(at, at - side);
      if (row > 0 && col > 0) least(at, at - side - 1);
      if (row > 0 && col < side - 1) least(at, at - side + 1);
    }
  }
  for (let row = side - 1; row >= 0; row -= 1) {
    for (let col = side - 1; col >= 0; col -= 1) {
      const at = row * side + col;
      if (distances[at] === 0) continue;
      if (col < side - 1) least(at, at + 1);
      if (row < side - 1) least(at, at + side);
      if (row < side - 1 && col < side - 1) least(at, at + side + 1);
      if (row < side - 1 && col > 0) least(at, at + side - 1);
    }
  }
  return distances;
}

/** Small waters that nobody surveyed and that do not reach the square's edge are not the sea. */
function dropLakes(heights: Float32Array, known: Uint8Array, side: number): void {
  const seen = new Uint8Array(heights.length);
  const region = new Int32Array(heights.length);
  for (let start = 0; start < heights.length; start += 1) {
    if (seen[start] === 1 || !((heights[start] as number) <= 0)) continue;
    let count = 1;
    let isSea = false;
    region[0] = start;
    seen[start] = 1;
    for (let i = 0; i < count; i += 1) {
      const at = region[i] as number;
      const col = at % side;
      const row = Math.floor(at / side);
      if (known[at] === 1 || col === 0 || row === 0 || col === side - 1 || row === side - 1) isSea = true;
      for (let v = Math.max(0, row - 1); v <= Math.min(side - 1, row + 1); v += 1) {
        for (let u = Math.max(0, col - 1); u <= Math.min(side - 1, col + 1); u += 1) {
          const near = v * side + u;
          if (seen[near] === 1 || !((heights[near] as number) <= 0)) continue;
          seen[near] = 1;
          region[count] = near;
          count += 1;
        }
      }
    }
    if (isSea || count >= LEAST_SEA_TEXELS) continue;
    for (let i = 0; i < count; i += 1) heights[region[i] as number] = Number.NaN;
  }
}
