// Reads a regular grid of cells out of chart tiles: at which zoom, through which frame, and what each cell's elevation is.

import { usedFloat32 } from "../../chart/depth/spareArrays.ts";
import { OUTSIDE, Q } from "../../chart/depthCodes.ts";
import { elevationAt } from "../../chart/depthSample.ts";
import { type FrameGeometry, MARGIN } from "../../chart/frame/frameGeometry.ts";
import { type EncFrame, type PlannedFrame, planOver } from "../../chart/frame/framePlan.ts";
import type { FrameGeo, GridSampler, Mosaic } from "../../chart/frame/plannedFrame.ts";
import { maxzoomInBbox } from "../../data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { coverRange, TILE } from "../../data/tiles/tileGrid.ts";
import { type Grid, mercX, mercY } from "../../geo.ts";
import { finish, type Steps } from "../workSteps.ts";

/** At its zoom a grid covers no more tiles. */
export const MAX_GRID_TILES = 256;

/** A grid's rows in Mercator, so that its cells lie on a north-up frame. */
function mercatorBox({ bbox: [west, south, east, north] }: Grid) {
  return { x: mercX(west), y: mercY(north), width: mercX(east) - mercX(west), height: mercY(south) - mercY(north) };
}

/** The coarsest zoom whose texels are no larger than the cells, as far as the charts reach. */
export function gridZoom(registry: BathyRegistry, grid: Grid): number {
  const box = mercatorBox(grid);
  const cell = Math.max(box.width / grid.width, box.height / grid.height);
  const fitting = Math.ceil(-Math.log2(TILE * cell) - 1e-9);
  let z = Math.max(registry.minzoom, Math.min(fitting, maxzoomInBbox(registry, grid.bbox)));
  while (z > registry.minzoom && tilesOver(grid, z) > MAX_GRID_TILES) z -= 1;
  return z;
}

function tilesOver({ bbox }: Grid, z: number): number {
  const { x0, x1, y0, y1 } = coverRange(bbox, z);
  return (x1 - x0 + 1) * (y1 - y0 + 1);
}

export interface GridPlan {
  readonly geo: FrameGeo;
  readonly data: PlannedFrame;
}

/** `encFrame`: the datum that official depths are brought from. */
export function planGrid(registry: BathyRegistry, grid: Grid, encFrame?: EncFrame): GridPlan {
  const z = gridZoom(registry, grid);
  const texels = TILE * 2 ** z;
  const box = mercatorBox(grid);
  const { width, height } = grid;
  const a = Math.round((Q * box.width * texels) / width);
  const d = Math.round((Q * box.height * texels) / height);
  const hold = Math.ceil(Math.hypot(a, d) / 2) + 1;
  const geoAt = (vx: number, vy: number): FrameGeometry => ({
    width,
    height,
    ext: 0,
    z,
    hold,
    cx: Math.round(Q * ((box.x + box.width / 2) * texels - vx)),
    cy: Math.round(Q * ((box.y + box.height / 2) * texels - vy)),
    a,
    b: 0,
    c: 0,
    d,
  });
  // Nobody reads pixels beyond the grid's own.
  const data = planOver(registry, z, geoAt, -MARGIN, -MARGIN);
  return { geo: geoAt(data.vx, data.vy), data: encFrame ? { ...data, encFrame } : data };
}

interface GridElevations {
  /** Metres at the middle of each cell, row by row; not a number where there is none. */
  readonly values: Float32Array;
  /** Some cell was read from the coarse base layer. */
  readonly baseFilled: boolean;
}

const ROWS_PER_PAUSE = 32;

export function gridElevations(frame: GridSampler["frame"], mosaics: readonly Mosaic[]): GridElevations {
  return finish(elevationSteps(frame, mosaics));
}

export function* elevationSteps(
  { geo, data }: GridSampler["frame"],
  mosaics: readonly Mosaic[],
): Steps<GridElevations> {
  const { width, height, cx, cy, a, d, hold } = geo;
  const values = usedFloat32(width * height);
  const fill = { base: false };
  for (let row = 0, at = 0; row < height; row += 1) {
    if (row > 0 && row % ROWS_PER_PAUSE === 0) yield;
    const y = cy + ((d * (2 * row + 1 - height)) >> 1);
    for (let col = 0; col < width; col += 1, at += 1) {
      const value = elevationAt(data, hold, mosaics, cx + ((a * (2 * col + 1 - width)) >> 1), y, fill);
      values[at] = value <= OUTSIDE ? Number.NaN : value / 100;
    }
  }
  return { values, baseFilled: fill.base };
}
