// Which cells of a grid lie inside official chart areas. Whole blocks are told at once; only along an area's edge each
// cell is asked about.
import { Q } from "../../chart/depthCodes.ts";
import { gridPointCoordinates } from "../../chart/depthSample.ts";
import { FOOTPRINT_PAD, type OfficialArea, officialAt } from "../../data/bathymetry/officialAreas.ts";
import { polygonsOf } from "../../data/geojson.ts";
import { TILE } from "../../data/tiles/tileGrid.ts";
import { type Bbox, latOfMercY, lonOfMercX, lonShift } from "../../geo.ts";
import { polygonsMeetBbox, polysCoverBox, prepared } from "../../rings.ts";
import type { GridPlan } from "./gridPlan.ts";

/**
 * A power of two, so that halving gives whole sides down to the small size: 64, 32, 16, 8, 4.
 */
const BLOCK = 64;
/** Blocks no larger are told cell by cell. */
const SMALL = 4;
/**
 * Widens the box by about a tenth of a millimetre, so that rounding on an edge leads to a closer
 * look and not to a wrong verdict.
 */
const ROUNDING_DEG = 1e-9;

/** True: one area covers the whole box. False: none meets it. Else those that may hold a part of it. */
export function coverTest(areas: readonly OfficialArea[], box: Bbox): boolean | readonly OfficialArea[] {
  const open: OfficialArea[] = [];
  for (const area of areas) {
    const answer = coverOf(area, box);
    if (answer === true) return true;
    if (answer === "part") open.push(area);
  }
  // An empty list is truthy, so its length is tested to make "none" a plain false.
  return open.length > 0 && open;
}

function coverOf({ bounds, footprint }: OfficialArea, [west, south, east, north]: Bbox): boolean | "part" {
  const [w, s, e, n] = bounds;
  const shift = lonShift(west, w);
  // A box that reaches the area's west edge again a full turn later may meet the area at either
  // end. One shift cannot settle that, so it stays open.
  if (east + shift >= w + 360) return "part";
  const pad = footprint ? FOOTPRINT_PAD : 0;
  const [left, right] = [west + shift - ROUNDING_DEG, east + shift + ROUNDING_DEG];
  const [bottom, top] = [south - ROUNDING_DEG, north + ROUNDING_DEG];
  if (left > e + pad || bottom > n + pad || top < s - pad) return false;
  const isWithin = left >= w - pad && right <= e + pad && bottom >= s - pad && top <= n + pad;
  // Without a footprint the bounds are the area itself, so lying within them is enough. With one
  // they only sift, and the rings decide below.
  if (!footprint) return isWithin || "part";
  const rings = polygonsOf(footprint);
  const box = [left, bottom, right, top] as const;
  if (!polygonsMeetBbox(prepared(rings), box)) return false;
  return (isWithin && polysCoverBox(rings, box)) || "part";
}

/** 1 for each cell whose middle lies in an official area, row by row. */
export function officialCells(plan: GridPlan, areas: readonly OfficialArea[]): Uint8Array {
  const { width, height } = plan.geo;
  // Starts as zeros, so blocks outside need no writing.
  const cells = new Uint8Array(width * height);
  const { z, vx, vy } = plan.data;
  const world = Q * TILE * 2 ** z;
  const lonLat = (col: number, row: number): [lon: number, lat: number] => {
    const [x, y] = gridPointCoordinates(plan, col + 0.5, row + 0.5);
    // Frame positions count from the plan's own origin; adding it back and dividing by the world's
    // width gives Mercator fractions.
    return [lonOfMercX((x + vx * Q) / world), latOfMercY((y + vy * Q) / world)];
  };

  const mark = (col: number, row: number, side: number, near: readonly OfficialArea[]): void => {
    const [right, bottom] = [Math.min(width, col + side), Math.min(height, row + side)];
    // A quarter may start past the grid: at 150 columns the block from 128 has a right half
    // starting at 160.
    if (col >= right || row >= bottom) return;
    // The box joins the middles of the corner cells, not their outer edges, since only middles are
    // judged.
    const [west, north] = lonLat(col, row);
    const [east, south] = lonLat(right - 1, bottom - 1);
    const answer = coverTest(near, [west, south, east, north]);
    if (answer === false) return;
    if (answer === true) {
      for (let j = row; j < bottom; j += 1) cells.fill(1, j * width + col, j * width + right);
    } else if (side <= SMALL) {
      for (let j = row; j < bottom; j += 1) {
        for (let i = col; i < right; i += 1) if (officialAt(answer, ...lonLat(i, j))) cells[j * width + i] = 1;
      }
    } else {
      const half = side / 2;
      // Quarters get only the areas still open for this block, so the list can shrink but never
      // grow on the way down.
      for (const [x, y] of [
        [0, 0],
        [half, 0],
        [0, half],
        [half, half],
      ] as const)
        mark(col + x, row + y, half, answer);
    }
  };
  for (let row = 0; row < height; row += BLOCK) {
    for (let col = 0; col < width; col += BLOCK) mark(col, row, BLOCK, areas);
  }
  return cells;
}
