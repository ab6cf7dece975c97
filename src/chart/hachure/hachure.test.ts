/*
 * Checks hachures from traced block to packed plate on made-up ground, with no stored terrain. A
 * height function is sampled into the two squares that `traceBlock` takes, and its flat stroke
 * numbers are unpacked for checks on direction, width, ink and density. Further tests pass one
 * block's lines to its neighbour, cut a block into plates and pack one, and check which plates and
 * blocks a relief tile asks for. Limits such as 2000 strokes or a ratio of 1.2 are tolerances, not
 * exact results.
 */
import { expect, test } from "vitest";
import { cutPlate } from "./cutPlate.ts";
import { PACKED_NUMBERS, packPlate } from "./packPlate.ts";
import { emptyPlate } from "./plate.ts";
import { BLOCK_PX, blocksNeeded, type FieldSquare, fineSquare, platesOf, priorBlocks, seaSquare } from "./plateGrid.ts";
import { PointGrid } from "./pointGrid.ts";
import { type BlockResult, traceBlock } from "./traceBlock.ts";

type Ground = (x: number, y: number) => number;
const BLOCK = { x: 1700, y: 1440 };

/** `ground`: metres by plate pixels from the block's corner. */
function heights({ x0, y0, side, px }: FieldSquare, ground: Ground) {
  // Takes the middle of a sample, in plate pixels from the corner of `BLOCK`, whichever block the
  // square belongs to. Neighbouring blocks therefore see one continuous ground.
  const at = (i: number, from: number, corner: number) => (from + i + 0.5) * px - corner * BLOCK_PX;
  return Float32Array.from({ length: side * side }, (_, i) => {
    return ground(at(i % side, x0, BLOCK.x), at(Math.floor(i / side), y0, BLOCK.y));
  });
}

/**
 * Another `block` moves the sampled window, not the ground beneath it.
 */
function traced(ground: Ground, block = BLOCK, prior = new Float32Array()): BlockResult {
  const [win, sea] = [heights(fineSquare(block), ground), heights(seaSquare(block), ground)];
  return traceBlock({ bx: block.x, by: block.y, win, sea, prior });
}

interface Stroke {
  readonly from: readonly [number, number];
  readonly to: readonly [number, number];
  readonly width: number;
  readonly ink: number;
}

function strokesOf({ seg }: BlockResult): Stroke[] {
  // Six numbers a stroke: start, end, width and ink.
  return Array.from({ length: seg.length / 6 }, (_, i) => {
    const [x0 = 0, y0 = 0, x1 = 0, y1 = 0, width = 0, ink = 0] = seg.subarray(6 * i, 6 * i + 6);
    return { from: [x0, y0], to: [x1, y1], width, ink };
  });
}

const away = ([x, y]: readonly [number, number], toX = 256, toY = 256) => Math.hypot(x - toX, y - toY);
/** An island with a shore 120 pixels from its summit. */
const cone =
  (perPx: number, toX = 256, toY = 256): Ground =>
  (x, y) =>
    perPx * (120 - Math.hypot(x - toX, y - toY));

// `cone(5)` is 600 m high at its summit and falls 5 m a pixel to 0 at the shore, 120 pixels out.
test("strokes run down an island from below its summit into the sea, wider away from the light", () => {
  const strokes = strokesOf(traced(cone(5)));
  expect(strokes.length).toBeGreaterThan(2000);
  for (const { from, to } of strokes) {
    expect(away(to)).toBeGreaterThan(away(from));
    expect(away(from)).toBeGreaterThan(1.5);
    // Strokes may pass the shore by less than 3 pixels, and the farthest must end beyond 118.
    expect(away(to)).toBeLessThan(123);
  }
  expect(Math.max(...strokes.map(({ to }) => away(to)))).toBeGreaterThan(118);
  const meanWidth = (isThere: (x: number, y: number) => boolean) => {
    const there = strokes.filter(({ from: [x, y] }) => isThere(x - 256, y - 256));
    return there.reduce((sum, { width }) => sum + width, 0) / there.length;
  };
  // With y to the south, `x + y > 60` is the south-eastern flank and `x + y < -60` the
  // north-western, lit one. Were either without strokes, its mean would be NaN and the test would
  // fail.
  expect(meanWidth((x, y) => x + y > 60)).toBeGreaterThan(1.2 * meanWidth((x, y) => x + y < -60));
});

test.each<[string, Ground]>([
  ["gentle slopes", cone(0.5)],
  ["land beyond the sea's reach", (x, y) => (Math.hypot(x, y) > 4000 ? -10 : 800 + 9 * Math.abs(x % 100))],
  ["the open sea", () => -20],
  ["unknown ground", () => Number.NaN],
])("there are none on %s", (_, ground) => {
  expect(strokesOf(traced(ground))).toEqual([]);
});

test("steeper ground has closer and darker strokes", () => {
  const [gentle, steep] = [traced(cone(1.5)), traced(cone(8))].map(strokesOf);
  expect(steep?.length).toBeGreaterThan(1.5 * (gentle?.length ?? 0));
  expect(steep?.[0]?.ink).toBeGreaterThan(gentle?.[0]?.ink ?? 1);
});

// The summit lies on the edge between `BLOCK` and its eastern neighbour, so both trace the same
// slopes.
test("a block keeps clear of the strokes of those traced before, and no seam shows between them", () => {
  const ground = cone(6, BLOCK_PX, 256);
  const before = traced(ground);
  // Even entries are x; less one block's width, they count from the neighbour's corner.
  const prior = before.line.map((at, i) => (i % 2 === 0 ? at - BLOCK_PX : at));
  const next = { x: BLOCK.x + 1, y: BLOCK.y };
  expect(priorBlocks(next)).toContainEqual(BLOCK);
  const after = traced(ground, next, prior);
  const points = new PointGrid();
  for (let i = 0; i < prior.length; i += 2) points.add(prior[i] ?? 0, prior[i + 1] ?? 0, 0);
  expect(strokesOf(after).filter(({ from: [x, y] }) => points.near(x, y, 0.3))).toEqual([]);
  // As many to the square on the seam as on either side of it.
  const all = [
    ...strokesOf(before),
    ...strokesOf(after).map(({ from: [x, y] }) => ({ from: [x + BLOCK_PX, y] as const })),
  ];
  // Counts strokes that begin within 20 pixels of a point 60 pixels north of the summit. The
  // circles at 40 pixels on either side only touch the middle one; counts of 100, 90 and 100 would
  // give 0.9 and pass.
  const about = (x: number) => all.filter(({ from }) => away(from, x, 196) < 20).length;
  expect(about(BLOCK_PX) / ((about(BLOCK_PX - 40) + about(BLOCK_PX + 40)) / 2)).toBeGreaterThan(0.85);
});

test("each stroke is in one plate, and is packed with its grains", () => {
  const block = traced(cone(5));
  // The block's four plates, two by two: columns 3400 and 3401, rows 2880 and 2881.
  const plates = [0, 1, 2, 3].map((i) => ({ x: 2 * BLOCK.x + (i % 2), y: 2 * BLOCK.y + (i >> 1) }));
  const cut = plates.map((place) => cutPlate(place, [block]));
  // Equal sums mean that no stroke is lost at a plate's edge or counted twice.
  expect(cut.reduce((sum, { n }) => sum + n, 0)).toBe(block.seg.length / 6);
  const [first] = cut;
  if (!first) throw new Error("no plate");
  const { segs, cells, box } = packPlate(first);
  expect([cells[0], cells.at(-1)]).toEqual([0, first.n]);
  expect(segs.length).toBe(PACKED_NUMBERS * first.n);
  const [x0 = 0, y0 = 0, x1 = 0, y1 = 0, half, , , grains] = segs;
  // Looks for the half width among all strokes, so packing need not keep their order.
  expect([...first.width].some((width) => Math.abs(width / 2 - (half ?? 0)) < 1e-6)).toBe(true);
  // A grain is about 0.2 pixels long: a stroke of 3 pixels has about 15.
  expect(Math.abs((grains ?? 0) - Math.hypot(x1 - x0, y1 - y0) / 0.2)).toBeLessThan(1);
  expect(box[0]).toBeLessThan(box[2]);
  expect(packPlate(emptyPlate(0, 0)).segs.length).toBe(0);
});

test("a relief tile names the plates that reach into it, and these the blocks in the order of their tracing", () => {
  expect(platesOf({ zr: 13, tx: 100, ty: 100 })).toHaveLength(9);
  expect(platesOf({ zr: 12, tx: 100, ty: 100 })).toHaveLength(16);
  // Column 8191 is the last of 2 ** 13: west of column 0 the plates go on around the world.
  expect(platesOf({ zr: 13, tx: 0, ty: 0 })).toContainEqual({ x: 8191, y: 1 });
  const needed = blocksNeeded(platesOf({ zr: 13, tx: 100, ty: 100 }), () => false);
  const at = ({ x, y }: { x: number; y: number }) => needed.findIndex((block) => block.x === x && block.y === y);
  // A block is traced against the lines of its prior blocks, so none of these may stand later in
  // the list.
  for (const block of needed) for (const prior of priorBlocks(block)) expect(at(prior)).toBeLessThan(at(block));
  expect(needed.some((block) => at(block) < 0)).toBe(false);
});
