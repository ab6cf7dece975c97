// Which cells of places a device keeps for use without a network, within a budget.
import { isRecord, isTextList, listOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { cellBounds, type PlacesIndex } from "./placesIndex.ts";

/** Characters of all kept cell files. */
export const KEPT_CHARS_MAX = 20_000_000;

export interface KeptCell {
  readonly chars: number;
  /** When it was first kept, in wall-clock milliseconds. */
  readonly firstMs: number;
}

export interface KeptCells {
  readonly sizes: ReadonlyMap<string, KeptCell>;
  /** Given up for want of room, and not fetched again until somebody looks there. */
  readonly evicted: ReadonlySet<string>;
}

export const NOTHING_KEPT: KeptCells = { sizes: new Map(), evicted: new Set() };

export const keptCellsJson = ({ sizes, evicted }: KeptCells): string =>
  JSON.stringify({
    sizes: [...sizes].map(([cell, { chars, firstMs }]) => [cell, chars, firstMs]),
    evicted: [...evicted],
  });

export function parseKeptCells(value: unknown): KeptCells {
  if (!isRecord(value)) return NOTHING_KEPT;
  const sizes = listOf(value.sizes).flatMap((row): [string, KeptCell][] => {
    const [cell, chars, firstMs] = listOf(row);
    const isRow = typeof cell === "string" && cellBounds(cell) && isFiniteNumber(chars) && isFiniteNumber(firstMs);
    return isRow ? [[cell, { chars, firstMs }]] : [];
  });
  return { sizes: new Map(sizes), evicted: new Set(isTextList(value.evicted) ? value.evicted : []) };
}

/** The cells to give up, those first that were kept first. `mustStay` are spared, whatever the budget says. */
export function cellsToEvict(
  index: PlacesIndex,
  { sizes, evicted }: KeptCells,
  mustStay: ReadonlySet<string>,
  maxChars = KEPT_CHARS_MAX,
): readonly string[] {
  const charsOf = (cell: string) => sizes.get(cell)?.chars ?? 0;
  const firstMsOf = (cell: string) => sizes.get(cell)?.firstMs ?? 0;
  const cells = [...index.cells.keys()];
  let total = cells.reduce((sum, cell) => sum + charsOf(cell), 0);
  const given: string[] = [];
  const candidates = cells.filter((cell) => !mustStay.has(cell) && !evicted.has(cell) && sizes.has(cell));
  for (const cell of candidates.sort((a, b) => firstMsOf(a) - firstMsOf(b))) {
    if (total <= maxChars) break;
    total -= charsOf(cell);
    given.push(cell);
  }
  return given;
}
