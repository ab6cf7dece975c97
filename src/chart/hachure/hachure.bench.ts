// Hills of one block, and what most of the time goes to.
import { bench, describe } from "vitest";
import { BLOCK_PX, type FieldSquare, fineSquare, seaSquare } from "./plateGrid.ts";
import { slopeField } from "./slopeField.ts";
import { strokeLines } from "./strokeLines.ts";
import { traceBlock } from "./traceBlock.ts";

const BLOCK = { x: 1700, y: 1440 };

/** Ridges and valleys, 12 to 30 degrees steep, and the sea in one corner. */
function heights({ x0, y0, side, px }: FieldSquare): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: side * side }, (_, i) => {
    const x = (x0 + (i % side) + 0.5) * px - BLOCK.x * BLOCK_PX;
    const y = (y0 + Math.floor(i / side) + 0.5) * px - BLOCK.y * BLOCK_PX;
    return 3 * (x + y) + 150 * Math.sin(x / 25 + Math.cos(y / 40)) * Math.cos(y / 30);
  });
}

const [win, sea] = [heights(fineSquare(BLOCK)), heights(seaSquare(BLOCK))];
const prior = new Float32Array();

describe("a block of steep land", () => {
  bench("slopes alone", () => {
    slopeField(BLOCK, win, sea);
  });
  bench("slopes and lines", () => {
    const field = slopeField(BLOCK, win, sea);
    if (field) strokeLines(BLOCK, field, prior);
  });
  bench("all of it", () => {
    traceBlock({ bx: BLOCK.x, by: BLOCK.y, win, sea, prior });
  });
});
