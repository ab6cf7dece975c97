/*
 * Places rose and title in a made-up view of 1000 by 700 pixels and checks where they come to
 * stand. Each request carries room, depths and things to avoid; `placed` builds the judge from
 * that same request and runs the search. The answer of a first run gives most tests a box that
 * they then disturb, by a boat, a name or a shallow cell, or hand back as `current`.
 */
import { expect, test } from "vitest";
import type { DecorationRequest, DecorationSizes } from "../../../src/chart/markTiles/decoration.ts";
import { decorationJudge } from "./decorationJudge.ts";
import { placeDecorations } from "./placeDecorations.ts";

const ROSE: DecorationSizes = [
  { w: 140, h: 140 },
  { w: 110, h: 110 },
];
const TITLE: DecorationSizes = [
  { w: 224, h: 86 },
  { w: 196, h: 76 },
];
const STEP = 10;
/**
 * This makes 100 columns by 70 rows of cells. The first 45 columns are land, so water begins at x
 * = 450.
 */
const [W, H] = [1000, 700];
const DEEP = 4000;

/** An island over the west of the view. */
const codes = Int32Array.from({ length: (W / STEP) * (H / STEP) }, (_, i) => (i % (W / STEP) < 45 ? 0 : DEEP));

/**
 * `more` is spread last and replaces whole fields, not parts of them. The limit of 5 m is 500 in
 * the codes' centimetres: 300 counts as shallow, 4000 as deep.
 */
const request = (more: Partial<DecorationRequest> = {}): DecorationRequest => ({
  room: { area: { x0: 0, y0: 0, x1: W, y1: H }, blocks: [{ x0: 0, y0: 0, x1: 500, y1: 120 }], info: null, band: 140 },
  ...{ roseSizes: ROSE, cartSizes: TITLE, current: null, parts: { rose: true, cart: true } },
  depths: { columns: W / STEP, rows: H / STEP, stepPx: STEP, codes },
  ...{ shallowM: 5, avoid: [], drawn: [] },
  ...more,
});
const placed = (asked: DecorationRequest) =>
  placeDecorations(asked.room, ROSE, TITLE, asked.current, decorationJudge(asked), asked.parts);

test("rose and title stand together in open water at an edge, and stay there while the chart changes little", () => {
  const first = placed(request());
  expect(first.at?.step).toBe(0);
  expect(first.at?.box.x0).toBeGreaterThanOrEqual(450);
  // The empty box only satisfies the types: without a place the check of `step` above has failed
  // already.
  const { box } = first.at ?? { box: { x0: 0, y0: 0, x1: 0, y1: 0 } };
  expect(Math.min(box.x0, box.y0, W - box.x1, H - box.y1)).toBeLessThanOrEqual(1);
  expect(placed(request({ current: first }))).toEqual(first);
});

test("they give way to the boat, and to a name", () => {
  const { at } = placed(request());
  if (!at) throw new Error("no place");
  const other = placed(request({ avoid: [at.box] }));
  expect(other.at?.box).not.toEqual(at.box);
  const { x0, y0 } = at.box;
  expect(placed(request({ drawn: [{ x0, y0, x1: x0 + 5, y1: y0 + 5 }] })).at?.box).not.toEqual(at.box);
});

test.each([
  ["an islet", 0],
  ["a shoal", 300],
])("they never hide %s, however small, nor stay on one", (_, code) => {
  const first = placed(request());
  const { x0 = 0, y0 = 0 } = first.at?.box ?? {};
  // A cell some 80 pixels inside the stacked box, which is 224 by 232 at the large size.
  const column = Math.floor(x0 / STEP) + 8;
  const row = Math.floor(y0 / STEP) + 8;
  const depths = { columns: W / STEP, rows: H / STEP, stepPx: STEP, codes: codes.slice() };
  depths.codes[row * depths.columns + column] = code;
  for (const current of [null, first]) {
    const { box } = placed(request({ depths, current })).at ?? {};
    const [x, y] = [(column + 0.5) * STEP, (row + 0.5) * STEP];
    // With no place at all this is undefined, not false, so the test also demands that another one
    // is found.
    expect(box && x > box.x0 && x < box.x1 && y > box.y0 && y < box.y1).toBe(false);
  }
});

test("where there is only land nothing stands, and in little room the small ones do", () => {
  expect(placed(request({ depths: { columns: 1, rows: 1, stepPx: W, codes: Int32Array.of(0) } })).at).toBeNull();
  // A height of 210 is too little for the large pair, 140 + 86 + 6 = 232, but enough for the small
  // one, 110 + 76 + 6 = 192.
  const low = { area: { x0: 500, y0: 0, x1: W, y1: 210 }, blocks: [], info: null };
  const deep = { columns: 1, rows: 1, stepPx: W, codes: Int32Array.of(DEEP) };
  expect(placed(request({ room: low, depths: deep })).at?.step).toBe(1);
});
