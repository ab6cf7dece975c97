// The ground about labels: names of islands keep to land, those of bays to water, and each knows on what it stands.
import {
  type CellWindow,
  GROUND_CELL_PX,
  GroundGrid,
  groundOf,
  groundWindow,
  LAND_GROUND,
  WATER_GROUND,
} from "../../../src/chart/labels/groundGrid.ts";
import { LABEL_AIR_PX, roundAbout } from "../../../src/chart/labels/labelRoom.ts";
import type { LetteringLane } from "../../../src/chart/lettering/nameStyles.ts";
import type { LabelCandidate } from "../../../src/chart/markTiles/labelCandidate.ts";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, TILE_PX, toWorldPixels } from "../../../src/chart/shapes/worldPixels.ts";
import type { GeoJsonFeature } from "../../../src/data/features/feature.ts";
import { DETAIL_Z } from "../../../src/data/land/landTile.ts";
import { wrapTileX } from "../../../src/data/tiles/tileGrid.ts";
import { DEG } from "../../../src/geo.ts";
import { type CoastTiles, coastLevel } from "../../land/coastTiles.ts";
import { coastRaster, type HeldLand, landClassRaster } from "../../land/landRaster.ts";
import type { DetailPlace, LandTiles } from "../../land/landTiles.ts";
import { type TexelBox, tilesOverBox } from "../../land/texelBox.ts";
import { isTurned, labelBox } from "./labelCandidates.ts";

/**
 * The candidates come in the order they were given, one for each. The lane function keeps hold of
 * the grids that were read, so a name that has since been moved can be asked about without reading
 * land again.
 */
export interface GroundedLabels {
  readonly candidates: readonly LabelCandidate[];
  /** The land about all of them is known. */
  readonly isWhole: boolean;
  /** What a label stands on now, wherever it was moved; null for both. */
  readonly laneOf: (feature: GeoJsonFeature) => LetteringLane | null;
}

/** Further out the coast tells land from water: the land map would need thousands of tiles. */
async function classesOver(land: HeldLand, boxes: readonly TexelBox[], zoom: number): Promise<GroundClasses> {
  return zoom < MARK_ZOOMS.ground ? coastClasses(land.coast, boxes) : mapClasses(land.tiles, boxes);
}

/**
 * The function reads at once what the tiles already hold, so it is good for the boxes whose tiles
 * were awaited before it was handed out. It gives one byte per texel, row by row, box.w * box.h in
 * all.
 */
interface GroundClasses {
  readonly isWhole: boolean;
  readonly over: (box: TexelBox) => Uint8Array;
}

/** Each tile of a level under the boxes once. */
function tilesUnder(boxes: readonly TexelBox[], level: number): readonly DetailPlace[] {
  // Columns are wrapped before the key is made, so boxes on both sides of the date line ask once
  // for the tile they share: at level 3, columns -1 and 7 are the same one.
  const places = new Map<string, DetailPlace>();
  for (const box of boxes) {
    const { x0, x1, y0, y1 } = tilesOverBox(box, level);
    for (let y = y0; y <= y1; y += 1) {
      for (let column = x0; column <= x1; column += 1) {
        const x = wrapTileX(column, level);
        places.set(`${x},${y}`, [x, y]);
      }
    }
  }
  return [...places.values()];
}

async function mapClasses(tiles: LandTiles, boxes: readonly TexelBox[]): Promise<GroundClasses> {
  const places = tilesUnder(boxes, DETAIL_Z);
  await tiles.loadLandView(places, "own");
  const over = (box: TexelBox) => {
    // The array starts as zeros, and a texel that the raster does not write stays 0. The search
    // for the shore takes 0 for unknown, neither land nor water.
    const classes = new Uint8Array(box.w * box.h);
    landClassRaster(tiles, box, classes);
    return classes;
  };
  // Asked only after loading has ended, since before it a tile still on its way would count as
  // absent.
  return { isWhole: places.every(([x, y]) => tiles.hasIndex(x, y)), over };
}

async function coastClasses(coast: CoastTiles, boxes: readonly TexelBox[]): Promise<GroundClasses> {
  // One level serves all the boxes, because they are made for one zoom and so have the same zs.
  // Without boxes no tile is asked for, and the 0 is of no consequence.
  const level = coastLevel(boxes[0]?.zs ?? 0);
  const places = tilesUnder(boxes, level).map(([x, y]) => ({ level, x, y }));
  await coast.readCoastTiles(places, "own");
  const over = (box: TexelBox) => {
    // Where there is no raster the zeros fall to the second case below, so the whole box counts as
    // water.
    const land = coastRaster(coast, box) ?? new Uint8Array(box.w * box.h);
    return land.map((isLand) => (isLand ? LAND_GROUND : WATER_GROUND));
  };
  return { isWhole: !places.some((place) => coast.hasFailed(place)), over };
}

/** Takes the room of the upright box about it. */
function turned(candidate: LabelCandidate, angleDeg: number, grid: GroundGrid): LabelCandidate {
  const { feature, width, height } = candidate;
  // The sine loses its sign because a turn either way needs the same room. The cosine keeps its
  // own, so the angle has to lie between -90 and 90 degrees, or the width below could come out
  // negative.
  const [cos, sin] = [Math.cos(angleDeg * DEG), Math.abs(Math.sin(angleDeg * DEG))];
  // A label of 100 by 20 turned by 30 degrees needs 100 * 0.87 + 20 * 0.5 = 97 across and 100 *
  // 0.5 + 20 * 0.87 = 67 down.
  const [w, h] = [width * cos + height * sin, width * sin + height * cos];
  // The ground is tried along the turned lettering itself, with its size before the turn and
  // without air. The upright box would take in corners that the name never touches.
  const half = { hw: width / 2 - LABEL_AIR_PX, hh: height / 2 - LABEL_AIR_PX };
  const air = 2 * LABEL_AIR_PX;
  return {
    ...candidate,
    feature: { ...feature, properties: { ...feature.properties, w: w - air, h: h - air, rot: angleDeg } },
    width: w,
    height: h,
    ground: { stands: ({ x, y }) => grid.isWaterAlong({ x, y, ...half }, angleDeg), otherwise: "behind" },
  };
}

/** A cell is a texel of a coarser zoom. */
const texelsOf = ({ column, row, columns, rows }: CellWindow, zoom: number): TexelBox => ({
  ...{ zs: zoom + Math.log2(TILE_PX / GROUND_CELL_PX) - 8, x0: column, y0: row },
  ...{ w: columns, h: rows },
});

/** Along the coast about some labels: they stand beside it where they can. */
export async function coastBoxes(
  land: HeldLand,
  candidates: readonly LabelCandidate[],
  zoom: number,
): Promise<{ readonly boxes: readonly PixelBox[]; readonly isWhole: boolean }> {
  // One window for each candidate, in world cells and not relative to the label, so that cells of
  // overlapping windows can be told to be the same.
  const texels = candidates.map(({ point, width, height }) => {
    const [x, y] = toWorldPixels(point[0], point[1], zoom);
    return texelsOf(groundWindow({ x, y, hw: width / 2, hh: height / 2 }), zoom);
  });
  const { isWhole, over } = await classesOver(land, texels, zoom);
  const half = GROUND_CELL_PX / 2;
  /** Each cell once, though several labels may come to stand there. */
  const boxes = new Map<string, PixelBox>();
  for (const box of texels) {
    const classes = over(box);
    // Both sides must be known: land beside an unknown texel is no shore, or the edge of a tile
    // that is absent would look like a coast.
    const isShore = (a: number, b: number) => classes[a] !== classes[b] && classes[a] !== 0 && classes[b] !== 0;
    // Each cell is compared with its right and lower neighbours, so the last row and column are
    // left out. There, at + 1 would be the first cell of the next row, and at + box.w would lie
    // past the end.
    for (let row = 0; row < box.h - 1; row += 1) {
      for (let column = 0; column < box.w - 1; column += 1) {
        const at = row * box.w + column;
        if (!isShore(at, at + 1) && !isShore(at, at + box.w)) continue;
        const [x, y] = [box.x0 + column, box.y0 + row];
        // The box is centred on the lower right corner of the cell, where it meets both
        // neighbours. Column 4 gives a centre at 5 cells and a box from 4.5 to 5.5.
        boxes.set(`${x},${y}`, { x: (x + 1) * GROUND_CELL_PX, y: (y + 1) * GROUND_CELL_PX, hw: half, hh: half });
      }
    }
  }
  return { boxes: [...boxes.values()], isWhole };
}

/** Which of some boxes the coast runs through. */
export async function crossedByCoast(
  land: HeldLand,
  boxes: readonly PixelBox[],
  zoom: number,
): Promise<{ readonly isCrossed: readonly boolean[]; readonly isWhole: boolean }> {
  if (boxes.length === 0) return { isCrossed: [], isWhole: true };
  const texels = boxes.map((box) => texelsOf(groundWindow(box, 0), zoom));
  const { isWhole, over } = await classesOver(land, texels, zoom);
  // The answers keep the order of the boxes, and callers match them by index.
  const isCrossed = texels.map((box) => {
    const classes = over(box);
    return classes.includes(LAND_GROUND) && classes.includes(WATER_GROUND);
  });
  return { isCrossed, isWhole };
}

export async function groundLabels(
  land: HeldLand,
  candidates: readonly LabelCandidate[],
  zoom: number,
): Promise<GroundedLabels> {
  const labels = candidates.map((candidate) => {
    const [x, y] = toWorldPixels(candidate.point[0], candidate.point[1], zoom);
    const label = { x, y, hw: candidate.width / 2, hh: candidate.height / 2 };
    // The angle of a turned name is found from the grid, which must be read first, so its window
    // has to have room for the name at whatever angle comes out.
    const window = groundWindow(isTurned(candidate) ? roundAbout(label) : label);
    return { candidate, label, window, box: texelsOf(window, zoom) };
  });
  const boxes = labels.map(({ box }) => box);
  const { isWhole, over } = await classesOver(land, boxes, zoom);
  /** By their lettering, which moved names keep. */
  const lanes = new Map<unknown, (box: PixelBox) => LetteringLane | null>();
  const ruled = labels.map(({ candidate, label, window, box }): LabelCandidate => {
    const grid = new GroundGrid(window, over(box));
    // A strait whose axis comes out as 0 degrees is treated below like an upright name.
    const angle = isTurned(candidate) ? grid.axisDeg(label) : 0;
    if (angle !== 0) {
      const along = turned(candidate, angle, grid);
      // The rule made for the turned name is used again for its lane: water while the whole of it
      // stands on water, null as soon as it does not.
      lanes.set(along.feature.properties._lettering, (box) => (along.ground?.stands(box) ? "water" : null));
      return along;
    }
    lanes.set(candidate.feature.properties._lettering, (box) => grid.under(box));
    const kind = groundOf(String(candidate.feature.properties.cls));
    // Classes that have no ground of their own get no rule, and their candidate goes on unchanged.
    const ground = kind && grid.rule(kind, label);
    return ground ? { ...candidate, ground } : candidate;
  });
  const laneOf = (feature: GeoJsonFeature): LetteringLane | null => {
    const lane = lanes.get(feature.properties._lettering);
    const box = lane && labelBox(feature, zoom);
    // Air is taken off again, because the lane is about what lies under the letters and not under
    // the room kept free around them. A feature without a known lettering or without a box has no
    // lane.
    return box ? lane({ ...box, hw: box.hw - LABEL_AIR_PX, hh: box.hh - LABEL_AIR_PX }) : null;
  };
  return { candidates: ruled, isWhole, laneOf };
}
