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

  function* keysOf({ x, y, hw, hh }: PixelBox): Generator<number> {
    const first = Math.floor((x - hw) / CELL_PX);
    // Round a small world it would come by the same cells again.
    const last = Math.min(Math.floor((x + hw) / CELL_PX), first + columns - 1);
    for (let row = Math.floor((y - hh) / CELL_PX); row <= Math.floor((y + hh) / CELL_PX); row += 1) {
      for (let column = first; column <= last; column += 1) yield row * columns + wrap(column, columns);
    }
  }

  for (const [i, box] of boxes.entries()) {
    for (const key of keysOf(box)) {
      const cell = cells.get(key);
      if (cell) cell.push(i);
      else cells.set(key, [i]);
    }
  }

  return (asked, limit) => {
    query += 1;
    let count = 0;
    for (const key of keysOf(asked)) {
      for (const i of cells.get(key) ?? []) {
        const box = boxes[i];
        if (!box || seen[i] === query) continue;
        seen[i] = query;
        const meets =
          xDistance(asked.x, box.x, size) < asked.hw + box.hw && Math.abs(asked.y - box.y) < asked.hh + box.hh;
        if (meets) count += 1;
        if (count >= limit) return count;
      }
    }
    return count;
  };
}
