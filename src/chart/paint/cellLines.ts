// Finds the coast and the contours in the cells of a strip, a few rows at a time. How they are inked is each look's own.
import { CLEAR_MIN, FREE_MIN, SENTINEL, untagged } from "../field/fieldCodes.ts";
import { marginOf } from "../frame/frameGeometry.ts";
import { type CellVisitor, firstAbove, visitCrossedCells } from "./crossedCells.ts";
import type { PaintedDepths } from "./plainDepths.ts";
import type { StripFields } from "./stripFields.ts";
import { crossingPoints } from "./strokes.ts";

export abstract class CellLines implements CellVisitor {
  protected readonly strip: StripFields;
  /** Of the contours, ascending. */
  protected readonly levels: Int32Array;
  protected readonly width: number;
  protected readonly margin: number;
  /** The field's width. */
  protected readonly across: number;
  /** Where lines cross the cell at hand: x and y of each point, two points a line. */
  protected readonly points = new Int32Array(8);
  /** The painted rows, as rows of the field. */
  protected top = 0;
  protected bottom = 0;
  /** A line reaches the pixels so many columns and rows about its cell. */
  readonly #reach: number;
  readonly #freeLevels: readonly number[];
  /** Which lines are looked for in the field at hand. */
  #coasts = false;
  #contours = false;

  /** `freeLevels`: what cells of unsurveyed water are visited for. */
  constructor(strip: StripFields, levels: readonly number[], reach: number, freeLevels: readonly number[] = []) {
    const { geo } = strip.frame;
    this.strip = strip;
    this.levels = Int32Array.from(levels);
    this.width = geo.width;
    this.margin = marginOf(geo);
    this.across = geo.width + 2 * this.margin;
    this.#reach = reach;
    this.#freeLevels = freeLevels;
  }

  /** The place in the field of a painted pixel. */
  fieldIndex(pixel: number): number {
    const row = (pixel / this.width) | 0;
    return (this.top + row) * this.across + this.margin + pixel - row * this.width;
  }

  /** Of the points found, the first `count` count. */
  protected abstract coastLines(count: number, col: number, row: number): void;
  /** `k`: the number of the contour's level. */
  protected abstract contourLines(count: number, col: number, row: number, k: number): void;
  /** A cell of unsurveyed water, its depths without their mark. */
  protected freeCell?(nw: number, ne: number, se: number, sw: number, col: number, row: number): void;

  /** Visits what can reach the frame's rows `row0` to `row1` - 1. */
  protected findLines(row0: number, row1: number): void {
    const { field, lineField, fieldRow0 } = this.strip;
    this.top = row0 + this.margin - fieldRow0;
    this.bottom = row1 + this.margin - fieldRow0;
    const isOne = field === lineField;
    this.#scan(field, true, isOne);
    if (!isOne) this.#scan(lineField, false, true);
  }

  #scan({ values, boxes }: PaintedDepths, coasts: boolean, contours: boolean): void {
    this.#coasts = coasts;
    this.#contours = contours;
    const { across, width, margin, top, bottom } = this;
    const reach = this.#reach;
    const levels = [
      SENTINEL,
      ...(coasts ? [1] : []),
      ...(contours ? this.levels : []),
      FREE_MIN,
      ...(coasts ? this.#freeLevels : []),
    ];
    const sorted = Int32Array.from(levels).sort();
    const firstCol = Math.max(0, margin - reach);
    const lastCol = Math.min(across - 2, width + margin + reach - 2);
    const firstRow = Math.max(0, top - reach);
    const lastRow = Math.min(values.length / across - 2, bottom + reach - 2);
    for (let box = 0; box < boxes.length; box += 4) {
      const range = {
        across,
        firstCol: Math.max(firstCol, boxes[box] as number),
        lastCol: Math.min(lastCol, (boxes[box + 1] as number) - 1),
        firstRow: Math.max(firstRow, boxes[box + 2] as number),
        lastRow: Math.min(lastRow, (boxes[box + 3] as number) - 1),
      };
      visitCrossedCells(values, range, sorted, this);
    }
  }

  /** Unsurveyed water has a coast, but no contours. */
  cell(nwValue: number, neValue: number, seValue: number, swValue: number, col: number, row: number): void {
    const lowest = Math.min(nwValue, neValue, seValue, swValue);
    const highest = Math.max(nwValue, neValue, seValue, swValue);
    if (lowest < SENTINEL) return;
    const nw = untagged(nwValue);
    const ne = untagged(neValue);
    const se = untagged(seValue);
    const sw = untagged(swValue);
    const least = Math.min(nw, ne, se, sw);
    const greatest = Math.max(nw, ne, se, sw);
    if (this.#coasts && least < 1 && greatest >= 1) {
      this.coastLines(crossingPoints(nw, ne, se, sw, 1, this.points), col, row);
    }
    if (highest >= FREE_MIN) {
      if (this.#coasts && lowest >= FREE_MIN && highest < CLEAR_MIN) this.freeCell?.(nw, ne, se, sw, col, row);
      return;
    }
    if (!this.#contours) return;
    const { levels } = this;
    for (let k = firstAbove(levels, least); k < levels.length && (levels[k] as number) <= greatest; k += 1) {
      this.contourLines(crossingPoints(nw, ne, se, sw, levels[k] as number, this.points), col, row, k);
    }
  }
}
