// A depth window over a made-up sea floor. Its cells lie on the texels of its one mosaic.
import { FREE_E0, Q, UNKNOWN } from "../../src/chart/depthCodes.ts";
import type { GridSampler } from "../../src/chart/frame/plannedFrame.ts";
import type { DepthWindow, DepthWindowData, DepthWindowFact } from "../../src/compute/depthWindowFact.ts";
import { NO_TIDE } from "../../src/compute/tideDatum.ts";
import {
  DEG,
  EARTH_RADIUS_M,
  type LatLon,
  latOfMercY,
  localOffsetM,
  lonOfMercX,
  type MapGrid,
  mercX,
  mercY,
} from "../../src/geo.ts";

/** Depth below mean water in metres, so far east and north of the window's centre; not a number: none is known. */
export type SeaFloor = (eastM: number, northM: number) => number;

interface Laid {
  readonly grid: MapGrid;
  readonly sampler: GridSampler;
  /** Centimetres, row by row, as the mosaic has them. */
  readonly elevations: Int32Array;
}

/** Texels about the grid, for points near its edge. */
const MARGIN = 2;

/** Lays a grid of so many cells a side; at zoom 14 a cell is 9.55 m at the equator and half of that at 60°. */
export function layDepthGrid(centre: LatLon, floor: SeaFloor, size = 128, z = 14): Laid {
  const texels = 256 * 2 ** z;
  const side = size + 2 * MARGIN;
  const vx = Math.round(mercX(centre.lon) * texels) - side / 2;
  const vy = Math.round(mercY(centre.lat) * texels) - side / 2;
  const mosaic = new Int32Array(side * side);
  for (let j = 0; j < side; j++) {
    for (let i = 0; i < side; i++) {
      const place = { lon: lonOfMercX((vx + i + 0.5) / texels), lat: latOfMercY((vy + j + 0.5) / texels) };
      const { east, north } = localOffsetM(centre, place);
      const depth = floor(east, north);
      mosaic[j * side + i] = Number.isNaN(depth) ? UNKNOWN : Math.max(FREE_E0 + 1, Math.round(-depth * 100));
    }
  }
  const elevations = new Int32Array(size * size);
  for (let row = 0; row < size; row++) {
    const from = (row + MARGIN) * side + MARGIN;
    elevations.set(mosaic.subarray(from, from + size), row * size);
  }
  const lonAt = (column: number) => lonOfMercX((vx + MARGIN + column) / texels);
  const latAt = (row: number) => latOfMercY((vy + MARGIN + row) / texels);
  const middle = (side / 2) * Q;
  const tiles = Math.ceil(side / 256);
  return {
    grid: {
      bbox: [lonAt(0), latAt(size), lonAt(size), latAt(0)],
      width: size,
      height: size,
      cellSize: (2 * Math.PI * EARTH_RADIUS_M * Math.cos(centre.lat * DEG)) / texels,
    },
    sampler: {
      frame: {
        geo: { width: size, height: size, cx: middle, cy: middle, a: Q, b: 0, c: 0, d: Q, hold: 2898, z },
        data: {
          z,
          vx,
          vy,
          worldY: [-vy * Q, (texels - vy) * Q],
          ftx0: 0,
          fty0: 0,
          ftw: tiles,
          fth: tiles,
          tileMosaic: new Int32Array(tiles * tiles),
          mosaics: [{ zs: z, x0: 0, y0: 0, w: side, h: side }],
          base: 0,
          cores: new Int32Array(0),
          official: [],
          clears: [],
        },
      },
      mosaics: [mosaic],
    },
    elevations,
  };
}

export interface MadeWindow extends Partial<Omit<DepthWindow, "grid" | "sampler" | "depthCD" | "known">> {
  readonly size?: number;
  readonly z?: number;
  /** One-sigma error of every depth, metres. */
  readonly sigmaM?: number;
}

export function madeDepthWindow(centre: LatLon, floor: SeaFloor, made: MadeWindow = {}): DepthWindow {
  const { size, z, sigmaM = Number.NaN, ...fields } = made;
  const { grid, sampler, elevations } = layDepthGrid(centre, floor, size, z);
  const { tide = NO_TIDE, offset = 0 } = made;
  const depthOf = (cm: number) => (cm === UNKNOWN ? Number.NaN : offset - tide.z0 - cm / 100);
  return {
    grid,
    sampler,
    depthCD: Float32Array.from(elevations, depthOf),
    known: Uint8Array.from(elevations, (cm) => (cm === UNKNOWN ? 0 : 1)),
    offset,
    tide,
    lowConf: { sigma: new Float32Array(elevations.length).fill(sigmaM) },
    failedAreas: [],
    builtAt: 0,
    incompleteSince: null,
    ...fields,
  };
}

/** As the core's reader answers it, with nothing read ahead of the window. */
export function madeDepthFact(win: DepthWindow, data: Partial<DepthWindowData> = {}): DepthWindowFact {
  return {
    id: "core:1",
    data: { win, segs: [], seen: null, aheadFailure: null, tideStatus: "known", ...data },
    builtAt: win.builtAt,
  };
}
