// Which name the chart in view goes by: that of the island in its middle, or else of its most important water.
import { type Islands, islandName, type LandRegion } from "../../../src/chart/labels/islandName.ts";
import { chartPlaceName } from "../../../src/chart/lettering/chartPlaceName.ts";
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { isEngravable } from "../../../src/chart/lettering/letteringLayout.ts";
import type { Point } from "../../../src/rings.ts";
import type { NameOnScreen } from "../lettering/nameLayers.ts";

/** Land and water over the view, row by row. */
export interface LandGrid {
  readonly columns: number;
  readonly rows: number;
  readonly isLand: (column: number, row: number) => boolean;
  /** Pixels of a cell's side. */
  readonly cellPx: readonly [x: number, y: number];
  /** From pixels to parts of the world, and back. */
  readonly toWorld: (x: number, y: number) => Point;
  readonly toScreen: (at: Point) => Point;
}

export interface ChartTitle {
  readonly name: string;
  readonly cls: string;
}

const LEAST_CELLS = 2;
/** An island that takes less of the view gives way to the name of a water. */
const LEAST_SHARE = 0.02;
/** Waters that a chart is called after. */
const WATERS: ReadonlySet<string> = new Set(["bay", "gulf", "sea", "strait", "sound", "channel", "fjord"]);
/** Too small, or too large, to name a chart. */
const NEVER: ReadonlySet<string> = new Set(["ocean", "shoal", "reef", "marina", "beach", "settlement"]);

interface Region {
  readonly cells: ReadonlySet<number>;
  readonly weight: number;
  readonly isWhole: boolean;
}

/** `islands`: those about the view, whether or not their names had room on it. */
export function chartTitle(names: readonly NameOnScreen[], grid: LandGrid, islands: Islands): ChartTitle | null {
  return islandTitle(names, grid, islands) ?? otherTitle(names, grid);
}

/** Empty where the engraver lacks a letter: half a word names nothing. */
export function titleText(chosen: ChartTitle | null, bank: GlyphBank): string {
  const text = chosen ? chartPlaceName(chosen.name, chosen.cls, "title") : "";
  return isEngravable(bank, text) ? text : "";
}

function islandTitle(names: readonly NameOnScreen[], grid: LandGrid, known: Islands): ChartTitle | null {
  const regions = regionsOf(grid);
  const best = Math.max(0, ...regions.map(({ weight }) => weight));
  const islands = names.filter(({ cls }) => cls === "island");
  const named = regions
    .flatMap((region) => {
      const name = islandName(landRegion(region, grid), known) ?? nameIn(region, islands, grid);
      return name ? [{ region, name }] : [];
    })
    .sort((a, b) => b.region.weight - a.region.weight)[0];
  if (!named) return null;
  const { region, name } = named;
  const isMiddleLand = grid.isLand(Math.floor(grid.columns / 2), Math.floor(grid.rows / 2));
  // Islands all about: the chart is that of their sea.
  if (!isMiddleLand && regions.filter(({ isWhole }) => isWhole).length >= 3) return null;
  const isSmall = region.cells.size < LEAST_SHARE * grid.columns * grid.rows || region.weight < best / 2;
  if (isSmall && names.some(({ cls }) => WATERS.has(cls))) return null;
  return { name, cls: "island" };
}

function otherTitle(names: readonly NameOnScreen[], { columns, rows, cellPx }: LandGrid): ChartTitle | null {
  const [x, y] = [(columns * cellPx[0]) / 2, (rows * cellPx[1]) / 2];
  const key = ({ cls, rank }: NameOnScreen) => (WATERS.has(cls) ? rank : 10 + rank);
  const sorted = [...names].sort(
    (a, b) => key(a) - key(b) || Math.hypot(a.x - x, a.y - y) - Math.hypot(b.x - x, b.y - y),
  );
  const chosen = sorted.find(({ cls }) => !NEVER.has(cls)) ?? sorted[0];
  return chosen ? { name: chosen.name, cls: chosen.cls } : null;
}

const STEPS = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
] as const;

/** Land that hangs together. It weighs the more the nearer it lies to the middle. */
function regionsOf({ columns, rows, isLand }: LandGrid): Region[] {
  const seen = new Set<number>();
  const regions: Region[] = [];
  const farthest = Math.hypot(columns, rows) / 2;
  for (let start = 0; start < columns * rows; start += 1) {
    if (seen.has(start) || !isLand(start % columns, Math.floor(start / columns))) continue;
    const cells = new Set([start]);
    let [weight, isWhole] = [0, true];
    // A set goes on to what is added while it is walked.
    for (const cell of cells) {
      seen.add(cell);
      const [column, row] = [cell % columns, Math.floor(cell / columns)];
      const away = Math.hypot(column + 0.5 - columns / 2, row + 0.5 - rows / 2) / farthest;
      weight += (1 - Math.min(1, away)) ** 2;
      for (const [right, down] of STEPS) {
        const [x, y] = [column + right, row + down];
        if (x < 0 || y < 0 || x >= columns || y >= rows) isWhole = false;
        else if (isLand(x, y)) cells.add(y * columns + x);
      }
    }
    if (cells.size > LEAST_CELLS) regions.push({ cells, weight, isWhole });
  }
  return regions;
}

function landRegion({ cells }: Region, grid: LandGrid): LandRegion {
  const [width, height] = grid.cellPx;
  return {
    cells,
    placeOf: (cell) =>
      grid.toWorld(((cell % grid.columns) + 0.5) * width, (Math.floor(cell / grid.columns) + 0.5) * height),
    cellAt: (at) => cellAt(grid, grid.toScreen(at)),
    around: (cell) => around(cell, grid).filter((next) => cells.has(next)).length,
  };
}

function cellAt({ columns, rows, cellPx }: LandGrid, [x, y]: Point): number | null {
  const [column, row] = [Math.floor(x / cellPx[0]), Math.floor(y / cellPx[1])];
  return column >= 0 && row >= 0 && column < columns && row < rows ? row * columns + column : null;
}

const BESIDE = [-1, 0, 1] as const;

/** The eight cells about one, as far as the grid goes. */
function around(cell: number, { columns, rows }: LandGrid): number[] {
  const [column, row] = [cell % columns, Math.floor(cell / columns)];
  return BESIDE.flatMap((down) =>
    BESIDE.flatMap((right) => {
      const [x, y] = [column + right, row + down];
      const isOther = right !== 0 || down !== 0;
      return isOther && x >= 0 && y >= 0 && x < columns && y < rows ? [y * columns + x] : [];
    }),
  );
}

/**
 * The name that stands deepest on the land, or right beside it. Land that goes on outside the view may be a mainland:
 * the islet off its shore does not name it.
 */
function nameIn({ cells, isWhole }: Region, islands: readonly NameOnScreen[], grid: LandGrid): string | null {
  const found = islands.flatMap(({ name, rank, x, y }) => {
    const cell = cellAt(grid, [x, y]);
    if (cell === null) return [];
    const count = around(cell, grid).filter((next) => cells.has(next)).length;
    if (cells.has(cell)) return [{ name, rank, depth: count }];
    return isWhole && count > 0 ? [{ name, rank, depth: -1 }] : [];
  });
  return found.sort((a, b) => b.depth - a.depth || a.rank - b.rank)[0]?.name ?? null;
}
