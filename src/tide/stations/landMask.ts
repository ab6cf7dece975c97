// The built-in coarse mask of land, in cells of 0.01°. It reaches as far as the tide stations need it.
import { wrap } from "../../geo.ts";
import { parseJson, recordOf } from "../../json.ts";
import { BLOCKS } from "./landMaskBlocks.generated.ts";

/** Cells along each side of a block of one degree. */
const CELLS = 100;

/** What the runs of a block say: one value for all cells, or each cell's. */
type Block = 0 | 1 | Uint8Array;

/** Blocks as they were read, by row and column in one number. */
const decoded = new Map<number, Block>();
let texts: { readonly [key: string]: unknown } | undefined;

/** 1 for land, 0 for water. The column is floor(lon × 100), the row floor(lat × 100). */
export function cell(ci: number, cj: number): number {
  const row = Math.floor(cj / CELLS);
  const column = Math.floor(ci / CELLS);
  const block = blockAt(row, wrap(column + 180, 360) - 180);
  return typeof block === "number" ? block : (block[(cj - CELLS * row) * CELLS + ci - CELLS * column] ?? 0);
}

function blockAt(row: number, column: number): Block {
  const key = row * 360 + column;
  let block = decoded.get(key);
  if (block === undefined) {
    if (!texts) {
      const json = parseJson(BLOCKS);
      texts = recordOf(json);
    }
    block = decodeMaskBlock(texts[`${row},${column}`]);
    decoded.set(key, block);
  }
  return block;
}

/** "0", "1", or the lengths of runs of water and land in turn, from the south-west and row by row. */
export function decodeMaskBlock(text: unknown): Block {
  if (text === "1") return 1;
  if (typeof text !== "string" || text === "0") return 0;
  const cells = new Uint8Array(CELLS * CELLS);
  let at = 0;
  let value = 0;
  for (const length of text.split(",").map(Number)) {
    if (!(length >= 0)) break;
    cells.fill(value, at, at + length);
    at += length;
    value = 1 - value;
  }
  return cells;
}
