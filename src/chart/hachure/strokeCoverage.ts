// How much of each pixel hachures cover where single strokes are too small to see.
import { HACHURE } from "./pencil.ts";
import { PLATE_PX, PLATE_ZOOM, type Plate } from "./plate.ts";
import type { ReliefTileSpec } from "./reliefTile.ts";

/** What grains that lack, grains that are thin and the paper's tooth leave of a stroke, on average. */
const GRAINY = (1 - HACHURE.GAP) * (1 - HACHURE.JITTER / 2) * (1 - HACHURE.TOOTH / 2);
/** Light ink looks darker on the chart than it is, as single strokes do. */
const LIFT = HACHURE.GAMMA;

/** Coverage of a relief tile from 0 to 255, `side` pixels a side, by the plates that reach into it. */
export function strokeCoverage({ zr, tx, ty }: ReliefTileSpec, plates: readonly Plate[], side: number): Uint8Array {
  const tilePx = 2 * PLATE_PX * 2 ** (PLATE_ZOOM - 1 - zr);
  const scale = side / tilePx;
  const sums = new Float32Array(side * side);
  const add = (x: number, y: number, area: number) => {
    if (x >= 0 && y >= 0 && x < side && y < side) sums[y * side + x] = (sums[y * side + x] as number) + area;
  };
  for (const { tx: px, ty: py, n, off, pts, width, ink } of plates) {
    const left = px * PLATE_PX - tx * tilePx;
    const top = py * PLATE_PX - ty * tilePx;
    for (let line = 0; line < n; line += 1) {
      for (let i = off[line] as number; i < (off[line + 1] as number) - 1; i += 1) {
        const x0 = ((pts[2 * i] as number) + left) * scale;
        const y0 = ((pts[2 * i + 1] as number) + top) * scale;
        const dx = ((pts[2 * i + 2] as number) + left) * scale - x0;
        const dy = ((pts[2 * i + 3] as number) + top) * scale - y0;
        const length = Math.hypot(dx, dy);
        const steps = Math.max(1, Math.ceil(2 * length));
        const area = ((width[line] as number) * scale * length * (ink[line] as number) * GRAINY) / steps;
        for (let step = 0; step < steps; step += 1) {
          // Spread over the four pixels whose middles are nearest.
          const x = x0 + (dx * (step + 0.5)) / steps - 0.5;
          const y = y0 + (dy * (step + 0.5)) / steps - 0.5;
          const [col, row] = [Math.floor(x), Math.floor(y)];
          const [east, south] = [x - col, y - row];
          add(col, row, area * (1 - east) * (1 - south));
          add(col + 1, row, area * east * (1 - south));
          add(col, row + 1, area * (1 - east) * south);
          add(col + 1, row + 1, area * east * south);
        }
      }
    }
  }
  return Uint8Array.from(sums, (sum) => Math.round(255 * Math.min(1, sum) ** LIFT));
}
