// Finds the few cells of a field, squares between four pixels, that some level passes through.

/** The index of the first level above a depth; levels ascend. */
export function firstAbove(levels: Int32Array, depth: number): number {
  let low = 0;
  let high = levels.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((levels[middle] as number) > depth) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Cells of a field, the last ones included; `across` is its width. */
interface CellRange {
  readonly across: number;
  readonly firstCol: number;
  readonly lastCol: number;
  readonly firstRow: number;
  readonly lastRow: number;
}

export interface CellVisitor {
  cell(nw: number, ne: number, se: number, sw: number, col: number, row: number): void;
}

/** Visits each cell that has a corner below a level and another at or above it. */
export function visitCrossedCells(field: Int32Array, range: CellRange, levels: Int32Array, visitor: CellVisitor): void {
  const { across, firstCol, lastCol } = range;
  for (let row = range.firstRow; row <= range.lastRow; row += 1) {
    let at = row * across + firstCol;
    let nw = field[at] as number;
    let sw = field[at + across] as number;
    // No level lies between depths from `low` to below `high`: neighbours mostly share them.
    let low = 0;
    let high = 0;
    for (let col = firstCol; col <= lastCol; col += 1) {
      at += 1;
      const ne = field[at] as number;
      const se = field[at + across] as number;
      const least = Math.min(nw, ne, sw, se);
      const greatest = Math.max(nw, ne, sw, se);
      if (least < low || greatest >= high) {
        const above = firstAbove(levels, least);
        low = above > 0 ? (levels[above - 1] as number) : -(2 ** 31);
        high = above < levels.length ? (levels[above] as number) : 2 ** 31 - 1;
        if (greatest >= high) visitor.cell(nw, ne, se, sw, col, row);
      }
      nw = ne;
      sw = se;
    }
  }
}
