// What labels are placed by: the marks, soundings and the ground about them.
import { isShallowSounding, selectSoundings, soundingBoxes } from "../../../src/chart/labels/selectSoundings.ts";
import { annotateMark } from "../../../src/chart/marks/annotateMark.ts";
import { nearDuplicateMarks } from "../../../src/chart/marks/duplicateMarks.ts";
import type { MarkFeature } from "../../../src/chart/marks/markFeature.ts";
import { MARK_ZOOMS, type MarkTileRequest } from "../../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, TILE_PX } from "../../../src/chart/shapes/worldPixels.ts";
import { type ChartObject, chartLayerAt } from "../../../src/data/charts/officialCharts.ts";
import { MARK_LAYERS } from "../../../src/data/features/featuresProduct.ts";
import { wrapTileX } from "../../../src/data/tiles/tileGrid.ts";
import { wrap } from "../../../src/geo.ts";
import { PromiseLru } from "../../chartData/promiseLru.ts";
import type { HeldLand } from "../../land/landRaster.ts";
import { oneByOne } from "../../run/pause.ts";
import { eachOnce } from "../featureTile.ts";
import type { MarkReaders } from "../markReaders.ts";
import { tileRangeAt, tileRangesAround } from "../tileRanges.ts";
import { placeOf } from "./labelCandidates.ts";
import { crossedByCoast } from "./labelGround.ts";

/** Two soundings cannot touch beyond this. */
const SOUNDINGS_PAD_PX = 256;
const KEPT_SOUNDING_TILES = 128;
/** Further out a figure on the coast may tell of a shoal well off it. */
const CLOSE_ZOOM = 13;
/** Half the size of a figure with its decimal. */
const FIGURE = { hw: 10, hh: 6 } as const;

interface SelectedSoundings extends ReturnType<typeof selectSoundings> {
  /** The coast about them is known. */
  readonly isWhole: boolean;
}
const NO_SOUNDINGS: SelectedSoundings = {
  ...{ soundings: [], counts: { before: 0, eligible: 0, selected: 0 } },
  isWhole: true,
};

/** All that a label may touch, wherever it comes to stand. */
export const reachOf = (boxes: readonly PixelBox[], beyond: number): PixelBox[] =>
  boxes.map(({ x, y, hw, hh }) => ({ x, y, hw: hw + beyond, hh: hh + beyond }));

export class LabelSources {
  private readonly readers: MarkReaders;
  private readonly land: HeldLand;
  private readonly selected = new PromiseLru<SelectedSoundings>(KEPT_SOUNDING_TILES, ({ isWhole }) => isWhole);
  /** One tile is made from those about it: the map's messages are heard between them. */
  readonly inTurn = oneByOne();

  constructor(readers: MarkReaders, land: HeldLand) {
    this.readers = readers;
    this.land = land;
  }

  /** The charted marks about some boxes, annotated, an open one that an official one stands for left out. */
  async marksAround(
    request: MarkTileRequest,
    padPx: number,
    boxes: readonly PixelBox[],
    withLandmarks = false,
  ): Promise<MarkFeature[]> {
    if (request.z < MARK_ZOOMS.marks || boxes.length === 0) return [];
    const ashore = withLandmarks && request.z >= MARK_ZOOMS.landmarks ? (["land"] as const) : [];
    const layers = [...(request.publicOnly ? (["osm"] as const) : MARK_LAYERS), ...ashore];
    const { tiles, failures } = await this.readers.features.sweepRange(
      (zoom) => tileRangesAround(request, zoom, padPx, boxes),
      { layers, zoom: request.z, cls: "own" },
    );
    const [failure] = failures;
    if (failure !== undefined) throw new Error(failure);
    const official = request.publicOnly ? [] : eachOnce(tiles.official);
    const open = eachOnce(tiles.osm);
    const twins = nearDuplicateMarks(open, official);
    const landmarks = eachOnce(tiles.land).filter(({ properties }) => properties.cls === "landmark");
    return [...official, ...open.filter((mark) => !twins.has(mark)), ...landmarks].map(annotateMark);
  }

  /** The soundings that stand in one tile. */
  async soundingsIn(request: MarkTileRequest): Promise<SelectedSoundings> {
    const { z, x, y, regions, publicOnly } = request;
    if (z < MARK_ZOOMS.soundings || regions?.size === 0 || publicOnly) return NO_SOUNDINGS;
    const manifest = await this.readers.charts.manifest();
    if (!manifest) {
      // A release without official charts is whole.
      if (this.readers.charts.failure?.reason === "missing") return NO_SOUNDINGS;
      throw new Error("official chart unreadable");
    }
    const key = [manifest.version, regions ? [...regions].join() : "*", z, wrapTileX(x, z), y].join("|");
    return this.selected.get(key, async () => {
      const layer = chartLayerAt(manifest.meta, z);
      const { tiles, failures } = await this.readers.charts.sweepRange(
        (zoom) => tileRangeAt({ z, x, y }, zoom, SOUNDINGS_PAD_PX),
        { layers: [layer], cls: "own" },
      );
      const [failure] = failures;
      if (failure !== undefined) throw new Error(failure);
      const soundings = tiles[layer]
        .flat()
        .filter(({ properties }) => properties.k === "sounding" && (regions === null || regions.has(properties.r)));
      const { ashore, isWhole } = await this.onCoast(soundings, z);
      const afloat = soundings.filter((sounding) => !ashore.has(sounding));
      return this.inTurn(async () => ({ ...selectSoundings(afloat, { z, x, y }), isWhole }));
    });
  }

  /** The coast beside them says as much: their figures would stand on its line. */
  private async onCoast(soundings: readonly ChartObject[], zoom: number) {
    const near = soundings.filter(
      ({ geometry, properties }) => geometry.type === "Point" && (zoom >= CLOSE_ZOOM || Number(properties.d) < 0),
    );
    const figures = near.map((sounding) => ({ ...placeOf(sounding, zoom), ...FIGURE }));
    const { isCrossed, isWhole } = await crossedByCoast(this.land, figures, zoom);
    return { ashore: new Set(near.filter((_, i) => isCrossed[i])), isWhole };
  }

  /** Shallow ones about the boxes: nothing may cover them. */
  async shallowsAround(request: MarkTileRequest, areas: readonly PixelBox[]): Promise<LabelObstaclesAround> {
    const { found, isWhole } = await readAround(request, areas, (tile) => this.soundingsIn(tile));
    const shallow = found
      .flatMap(({ soundings }) => soundings)
      .filter((sounding) => isShallowSounding(sounding, request.shallowM));
    const boxes = soundingBoxes(shallow, request.shallowM, request.z);
    return { boxes, isWhole: isWhole && found.every((tile) => tile.isWhole) };
  }
}

export interface LabelObstaclesAround {
  readonly boxes: readonly PixelBox[];
  /** None is missing. */
  readonly isWhole: boolean;
}

/** Reads the tiles that some boxes touch. The chart does without a neighbour that cannot be read, until it can. */
export async function readAround<Tile>(
  request: MarkTileRequest,
  boxes: readonly PixelBox[],
  read: (request: MarkTileRequest) => Promise<Tile>,
): Promise<{ readonly found: readonly Tile[]; readonly isWhole: boolean }> {
  let isWhole = true;
  const found = await Promise.all(
    tilesUnder(request, boxes).map(async ({ x, y }) => {
      try {
        return [await read({ ...request, x, y })];
      } catch (error) {
        if (x === request.x && y === request.y) throw error;
        isWhole = false;
        return [];
      }
    }),
  );
  return { found: found.flat(), isWhole };
}

/** The tiles of the request's zoom that some boxes touch, each once, with columns as the request's lie. */
function tilesUnder(
  { z, x, y }: Pick<MarkTileRequest, "z" | "x" | "y">,
  boxes: readonly PixelBox[],
): { readonly x: number; readonly y: number }[] {
  const side = 2 ** z;
  const tiles = new Map<string, { readonly x: number; readonly y: number }>([[`${x},${y}`, { x, y }]]);
  for (const box of boxes) {
    const rows = [Math.floor((box.y - box.hh) / TILE_PX), Math.floor((box.y + box.hh) / TILE_PX)] as const;
    const columns = [Math.floor((box.x - box.hw) / TILE_PX), Math.floor((box.x + box.hw) / TILE_PX)] as const;
    for (let row = Math.max(0, rows[0]); row <= Math.min(side - 1, rows[1]); row += 1) {
      for (let column = columns[0]; column <= columns[1]; column += 1) {
        const at = { x: wrap(column, side), y: row };
        tiles.set(`${at.x},${at.y}`, at);
      }
    }
  }
  return [...tiles.values()];
}
