// Counts which of many boxes meet one, looking only at those near it.
import { wrap } from "../../geo.ts";
import { type PixelBox, worldSize, xDistance } from "../shapes/worldPixels.ts";

const CELL_PX = 64;

/** How many boxes meet the given one, `limit` at the most. Boxes that only touch do not meet. */
export type CountBoxes = (box: PixelBox, limit: number) => number;

export function boxCounter(boxes: readonly PixelBox[], zoom: number): CountBoxes {
  if (boxes.length === 0) return () => 0;
  const size = worldSize(zoom);
  const columns = size / CELL_PX;
  const cells = new Map<number, number[]>();
  /** The last query that looked at each box: it may lie in several cells. */
  const seen = new Uint32Array(boxes.length);
  let query = 0;

  const cellOf = (px: number): number => Math.floor(px / CELL_PX);
  // Round a small world it would come by the same cells again.
  const lastOf = ({ x, hw }: PixelBox): number => Math.min(cellOf(x + hw), cellOf(x - hw) + columns - 1);

  for (const [i, box] of boxes.entries()) {
    const bottom = cellOf(box.y + box.hh);
    const last = lastOf(box);
    for (let row = cellOf(box.y - box.hh); row <= bottom; row += 1) {
      for (let column = cellOf(box.x - box.hw); column <= last; column += 1) {
        const key = row * columns + wrap(column, columns);
        const cell = cells.get(key);
        if (cell) cell.push(i);
        else cells.set(key, [i]);
      }
    }
  }

  return (asked, limit) => {
    query += 1;
    let count = 0;
    const bottom = cellOf(asked.y + asked.hh);
    const last = lastOf(asked);
    for (let row = cellOf(asked.y - asked.hh); row <= bottom; row += 1) {
      for (let column = cellOf(asked.x - asked.hw); column <= last; column += 1) {
        const cell = cells.get(row * columns + wrap(column, columns));
        if (!cell) continue;
        for (const i of cell) {
          const box = boxes[i];
          if (!box || seen[i] === query) continue;
          seen[i] = query;
          const meets =
            xDistance(asked.x, box.x, size) < asked.hw + box.hw && Math.abs(asked.y - box.y) < asked.hh + box.hh;
          if (meets) count += 1;
          if (count >= limit) return count;
        }
      }
    }
    return count;
  };
}
