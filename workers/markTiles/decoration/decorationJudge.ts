// What a place for rose or title is worth: open water, an edge to stand in line with, and nothing that a skipper looks for.
import type { DecorationDepths, DecorationRequest, ScreenBox } from "../../../src/chart/markTiles/decoration.ts";
import type { PlaceJudge } from "./placeDecorations.ts";

const CM = 100;
const IN_LINE_PX = 1;

/** Counts cells of a kind in any box at once. */
class Counted {
  private readonly depths: DecorationDepths;
  private readonly sums: Uint32Array;

  constructor(depths: DecorationDepths, isOne: (code: number) => boolean) {
    const { columns, rows, codes } = depths;
    const width = columns + 1;
    const sums = new Uint32Array(width * (rows + 1));
    for (let row = 0; row < rows; row += 1) {
      let line = 0;
      for (let column = 0; column < columns; column += 1) {
        if (isOne(codes[row * columns + column] as number)) line += 1;
        sums[(row + 1) * width + column + 1] = (sums[row * width + column + 1] as number) + line;
      }
    }
    this.depths = depths;
    this.sums = sums;
  }

  /** The part of the box that is of the kind; the grid begins at `area`'s corner. */
  share({ x0, y0, x1, y1 }: ScreenBox, area: ScreenBox): number {
    const { columns, rows, stepPx } = this.depths;
    const cell = (px: number, most: number, isEnd: boolean) =>
      Math.min(most, Math.max(0, isEnd ? Math.ceil(px / stepPx) : Math.floor(px / stepPx)));
    const [left, right] = [cell(x0 - area.x0, columns, false), cell(x1 - area.x0, columns, true)];
    const [top, bottom] = [cell(y0 - area.y0, rows, false), cell(y1 - area.y0, rows, true)];
    const at = (column: number, row: number) => this.sums[row * (columns + 1) + column] as number;
    const count = at(right, bottom) - at(left, bottom) - at(right, top) + at(left, top);
    return count / Math.max(1, (right - left) * (bottom - top));
  }
}

const meets = (a: ScreenBox, b: ScreenBox): boolean => a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;

export function decorationJudge({ room, depths, shallowM, avoid, drawn }: DecorationRequest): PlaceJudge {
  const { area, blocks } = room;
  const land = new Counted(depths, (code) => code <= 0);
  const shallow = new Counted(depths, (code) => code > 0 && code < shallowM * CM);
  const isLive = (box: ScreenBox) => avoid.some((one) => meets(box, one));
  /** Both hide what is under them: not even a rock awash may lie there. */
  const isOpen = (box: ScreenBox) => land.share(box, area) === 0 && shallow.share(box, area) === 0;
  const isDrawnOn = (box: ScreenBox) => drawn.some((one) => meets(box, one));
  /** How many edges of the room or of panels it shares a line with. */
  const linesOf = (box: ScreenBox): number =>
    [area, ...blocks].reduce(
      (count, { x0, x1, y0, y1 }) =>
        count +
        Number([x0, x1].some((x) => Math.min(Math.abs(box.x0 - x), Math.abs(box.x1 - x)) <= IN_LINE_PX)) +
        Number([y0, y1].some((y) => Math.min(Math.abs(box.y0 - y), Math.abs(box.y1 - y)) <= IN_LINE_PX)),
      0,
    );
  return {
    score: (box, _step, whole) => {
      if (isLive(whole)) return Number.NEGATIVE_INFINITY;
      const landShare = land.share(whole, area);
      const open = 1 - landShare - shallow.share(whole, area);
      const away = Math.min(...drawn.map((one) => Math.hypot(...apart(box, one))), 150);
      const under = drawn.filter((one) => meets(whole, one)).length;
      return away + 400 * open - 100 * under + 40 * Math.min(2, linesOf(whole)) - 1000 * landShare;
    },
    clear: (box) => !isDrawnOn(box) && isOpen(box),
    keep: (box) => !isLive(box) && !isDrawnOn(box) && isOpen(box),
  };
}

const apart = (a: ScreenBox, b: ScreenBox): [x: number, y: number] => [
  Math.max(0, a.x0 - b.x1, b.x0 - a.x1),
  Math.max(0, a.y0 - b.y1, b.y0 - a.y1),
];
