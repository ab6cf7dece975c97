// How much of each pixel hachures cover where single strokes are too small to see.
import { HACHURE } from "./pencil.ts";
import { PLATE_PX, PLATE_ZOOM, type Plate } from "./plate.ts";
import type { ReliefTileSpec } from "./reliefTile.ts";

/** What grains that lack, grains that are thin and the paper's tooth leave of a stroke, on average. */
const GRAINY = (1 - HACHURE.GAP) * (1 - HACHURE.JITTER / 2) * (1 - HACHURE.TOOTH / 2);
/** Strokes look darker than the ground that they cover, for each is drawn at least as wide as can be seen. */
const SEEN = 1.5;
/** Light ink looks darker on the chart than it is, as single strokes do. */
const LIFT = HACHURE.GAMMA;

/** Coverage of a relief tile from 0 to 255, `side` pixels a side, by the plates that reach into it. */
export function strokeCoverage({ zr, tx, ty }: ReliefTileSpec, plates: readonly Plate[], side: number): Uint8Array {
  const tilePx = 2 * PLATE_PX * 2 ** (PLATE_ZOOM - 1 - zr);
  const scale = side / tilePx;
  // One pixel more on each side takes what is spread beyond the tile.
  const wide = side + 2;
  const sums = new Float32Array(wide * wide);
  for (const { tx: px, ty: py, n, off, pts, width, ink } of plates) {
    const left = (px * PLATE_PX - tx * tilePx) * scale;
    const top = (py * PLATE_PX - ty * tilePx) * scale;
    for (let line = 0; line < n; line += 1) {
      const darkness = (width[line] as number) * scale * (ink[line] as number) * GRAINY;
      for (let i = off[line] as number; i < (off[line + 1] as number) - 1; i += 1) {
        const x0 = (pts[2 * i] as number) * scale + left;
        const y0 = (pts[2 * i + 1] as number) * scale + top;
        const dx = ((pts[2 * i + 2] as number) - (pts[2 * i] as number)) * scale;
        const dy = ((pts[2 * i + 3] as number) - (pts[2 * i + 1] as number)) * scale;
        const length = Math.sqrt(dx * dx + dy * dy);
        const steps = Math.max(1, Math.ceil(1.5 * length));
        const area = (darkness * length) / steps;
        for (let step = 0; step < steps; step += 1) {
          // Spread over the four pixels whose middles are nearest.
          const x = x0 + (dx * (step + 0.5)) / steps + 0.5;
          const y = y0 + (dy * (step + 0.5)) / steps + 0.5;
          if (!(x >= 0 && y >= 0 && x < wide - 1 && y < wide - 1)) continue;
          const col = Math.floor(x);
          const row = Math.floor(y);
          const east = x - col;
          const south = y - row;
          const at = row * wide + col;
          sums[at] = (sums[at] as number) + area * (1 - east) * (1 - south);
          sums[at + 1] = (sums[at + 1] as number) + area * east * (1 - south);
          sums[at + wide] = (sums[at + wide] as number) + area * (1 - east) * south;
          sums[at + wide + 1] = (sums[at + wide + 1] as number) + area * east * south;
        }
      }
    }
  }
  const coverage = new Uint8Array(side * side);
  for (let row = 0; row < side; row += 1) {
    for (let col = 0; col < side; col += 1) {
      const sum = sums[(row + 1) * wide + col + 1] as number;
      if (sum > 0) coverage[row * side + col] = Math.round(255 * Math.min(1, SEEN * sum ** LIFT));
    }
  }
  return coverage;
}
