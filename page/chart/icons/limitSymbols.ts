// The small signs on the inner side of an area's limit.
import { LIMIT_SYMBOLS, type LimitForm } from "../../../src/chart/shapes/limitForms.ts";
import { circle, type Drawing, line } from "./drawing.ts";

/** In a square of side `e`, pointing down into the area. */
const PATHS: Readonly<Partial<Record<LimitForm, (e: number) => string>>> = {
  // For a side of 10 the bar runs from x 1.8 to 8.2 at y 1, and the stem from there down to y 9.
  tee: (e) => line([e * 0.18, 1], [e * 0.82, 1]) + line([e / 2, 1], [e / 2, e - 1]),
  caret: (e) => line([e * 0.2, 1], [e / 2, e * 0.62], [e * 0.8, 1]),
  ring: (e) => circle(e / 2, e / 2 + 1, e * 0.28),
  // One control point lies high and the other low, which gives a single rise and dip.
  wave: (e) => `M1 ${e / 2}C${0.3 * e} ${0.1 * e} ${0.5 * e} ${0.9 * e} ${e - 1} ${e / 2}`,
  anchor: (e) => anchor(e),
  noanchor: (e) => anchor(e) + line([1, e - 1], [e - 1, 1]),
};

/**
 * Every measure is a share of `e`, so the anchor fits any size. The shank starts at 0.27, exactly
 * the ring's lower edge (0.18 + 0.09).
 */
function anchor(e: number): string {
  const a = e / 2;
  return (
    circle(a, 0.18 * e, 0.09 * e) +
    line([a, 0.27 * e], [a, 0.9 * e]) +
    line([a - 0.2 * e, 0.4 * e], [a + 0.2 * e, 0.4 * e]) +
    `M${a - 0.32 * e} ${0.64 * e}Q${a - 0.28 * e} ${0.92 * e} ${a} ${0.9 * e}` +
    `Q${a + 0.28 * e} ${0.92 * e} ${a + 0.32 * e} ${0.64 * e}`
  );
}

export interface LimitSymbol {
  readonly size: number;
  readonly drawing: Drawing;
}

/**
 * Needs both a size and a path for the form; if either is absent, there is no symbol.
 */
export function limitSymbol(form: LimitForm): LimitSymbol | null {
  const size = LIMIT_SYMBOLS[form]?.size;
  const path = size === undefined ? undefined : PATHS[form]?.(size);
  // Only the plain anchor takes the anchor's ink; the struck-out one is "Ma" like the rest.
  return size === undefined || path === undefined
    ? null
    : { size, drawing: [{ path, stroke: form === "anchor" ? "anchor" : "Ma", width: 1.5 }] };
}
