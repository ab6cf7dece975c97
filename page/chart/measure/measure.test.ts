// Measures over made-up water: a field with land where the test puts it.
import { expect, test } from "vitest";
import { FREE_MIN, SENTINEL } from "../../../src/chart/field/fieldCodes.ts";
import type { LatLon } from "../../../src/geo.ts";
import type { FrameField } from "../depth/depthLayer.ts";
import { lineAcrossView } from "./acrossView.ts";
import { type MeasurePicture, measureLabelOffset } from "./measureOverlay.ts";
import { MeasureTool } from "./measureTool.ts";
import { nearestShore } from "./nearestShore.ts";

/** Open water that no survey covers, with land in it. */
function fieldWith(isLand: (x: number, y: number) => boolean): FrameField & { readonly counts: { sampled: number } } {
  // Counts each value read, whether singly or through `grid`; questions to `landPossible` are not
  // counted.
  const counts = { sampled: 0 };
  const at = (x: number, y: number) => {
    counts.sampled++;
    return isLand(x, y) ? -40 : FREE_MIN + 300;
  };
  return {
    counts,
    at,
    // Row by row, `ys` outside and `xs` inside: the search walks the values with one running index
    // and relies on this order.
    grid: (xs, ys) => Int32Array.from(ys.flatMap((y) => xs.map((x) => at(x, y)))),
    landPossible: (x0, y0, x1, y1) => {
      // A false "no" here would hide land from the search, which skips such a block without
      // reading it.
      for (let y = Math.floor(y0); y <= y1; y++)
        for (let x = Math.floor(x0); x <= x1; x++) if (isLand(x, y)) return true;
      return false;
    },
  };
}

const at = { x: 400, y: 300 };

// Offsets count from (400, 300). In the first row the cells (10, 0) and (0, -10) both have a
// squared distance of 100, and the smaller row, -10, wins. Land at (70, 70) is 99 px away and
// inside the circle of 100; land at (80, 80) is 113 px away and is passed over, though its block
// may be read.
test.each<[string, (x: number, y: number) => boolean, object | null]>([
  [
    "the upper of two equally near",
    (x, y) => (x === 410 && y === 300) || (x === 400 && y === 290),
    { point: { x: 400, y: 290 } },
  ],
  ["the left of two in a row", (x, y) => (x === 410 || x === 390) && y === 300, { point: { x: 390, y: 300 } }],
  ["the boat herself on land", (x) => x < 500, { kind: "hit", distPx: 0, inside: true }],
  ["a shore beyond a nearer block's corner", (x, y) => x === 470 && y === 370, { kind: "hit" }],
  ["none about her", () => false, { kind: "miss", radiusPx: 100 }],
  ["land just outside the circle", (x, y) => x === 480 && y === 380, { kind: "miss" }],
])("the nearest shore is %s", (_, isLand, found) => {
  expect(nearestShore(fieldWith(isLand), at, 1, 100)).toMatchObject(found ?? {});
});

test("what the chart does not tell is no shore, and far blocks are not read once one is found", () => {
  // Only `at` is replaced: a point below `SENTINEL` ends the search before the grid is asked.
  const unknown = { ...fieldWith(() => false), at: () => SENTINEL - 1 };
  expect(nearestShore(unknown, at, 1, 100)).toBeNull();
  // Land begins 6 px to the right. Two parts of 16 by 16 cells are read, above and below the
  // centre row, then three halvings: some 516 reads, where the whole circle would take over
  // 800,000.
  const field = fieldWith((x, y) => x > 405 && y > 0);
  expect(nearestShore(field, at, 1, 512)).toMatchObject({ kind: "hit", inside: false });
  expect(field.counts.sampled).toBeLessThan(5000);
});

test("no shore is told no further than the picture reaches", () => {
  const field = fieldWith(() => false);
  // The picture ends 120 px above the point. Samples lie 512 / 16 = 32 px apart, so the first
  // unseen row is at -128, and one spacing is taken off for what lies between: 96 px.
  const isSeen = (y: number) => y >= 180;
  const values = (xs: readonly number[], ys: readonly number[]) =>
    Int32Array.from(ys.flatMap((y) => xs.map(() => (isSeen(y) ? FREE_MIN + 300 : SENTINEL - 1))));
  const found = nearestShore({ ...field, grid: values }, at, 1, 512);
  // Throwing also narrows the type, so that `radiusPx` can be read below.
  if (found?.kind !== "miss") throw new Error("found a shore");
  expect(found.radiusPx).toBeGreaterThan(80);
  expect(found.radiusPx).toBeLessThanOrEqual(120);
});

test.each([
  ["slanting", [100, 100, 200, 200], [10, 10, 290, 290]],
  ["upright", [50, 100, 50, 200], [50, 10, 50, 290]],
  ["from corner to corner, met once each", [10, 10, 290, 290], [10, 10, 290, 290]],
] as const)("a line goes from edge to edge: %s", (_, [ax, ay, bx, by], [x0, y0, x1, y1]) => {
  // With a margin of 10 in a view of 300 the line has to end at 10 and 290. The diagonal meets two
  // edges at each corner, which must still give one point there.
  const line = lineAcrossView({ x: ax, y: ay }, { x: bx, y: by }, { width: 300, height: 300 }, 10);
  // Sorted from the top, then from the left, so the test does not depend on which end comes first.
  // Null becomes an empty list and fails the comparison.
  const ends = [...(line ?? [])].sort((a, b) => a.y - b.y || a.x - b.x);
  expect(ends).toEqual([
    { x: x0, y: y0 },
    { x: x1, y: y1 },
  ]);
});

test("a line without a direction is none", () => {
  expect(lineAcrossView(at, at, { width: 800, height: 600 }, 10)).toBeNull();
});

/** A chart on which a thousandth of a degree is a pixel. */
function toolAt(boat: { place: LatLon | null }) {
  // Holds only the last picture, since each call replaces the whole of it.
  let picture: MeasurePicture = {};
  const snapped = new Set<string>();
  const tool = new MeasureTool({
    boat: () => boat.place,
    overlay: {
      setDistanceOverlay: (next) => {
        picture = next;
      },
      clearDistanceMeasure: () => {
        picture = {};
      },
      setMeasureSnapped: (end, on) => void (on ? snapped.add(end) : snapped.delete(end)),
    },
    view: {
      // An arrow function, because the tool takes `project` off the view and calls it without
      // `this`.
      project: ({ lat, lon }) => ({ x: lon * 1000, y: -lat * 1000 }),
      unproject: ({ x, y }) => ({ lon: x / 1000, lat: -y / 1000 }),
      size: () => ({ width: 800, height: 600 }),
      metresPerPx: () => 111,
      field: () => null,
      devicePixel: 1,
    },
  });
  return { tool, snapped, picture: () => picture };
}

test("an end dropped on the boat goes with her until it is moved off", () => {
  const boat = { place: { lat: 0, lon: 0 } as LatLon | null };
  const { tool, snapped, picture } = toolAt(boat);
  tool.open("two");
  tool.tap({ lat: 0, lon: 0.1 });
  // The drop is 2 px across and 1 px up from the boat, about 2.2 px and well within the 16 px that
  // snap. "dragend" matters: during "drag" the end would snap but not stay attached.
  expect(tool.moveMeasureEnd("b", { lat: 0.001, lon: 0.002 }, "dragend")).toEqual({
    ...{ handled: true, snapped: true, attached: "b" },
  });
  // It has to be a new object: `follow` compares positions by identity, and a changed field in the
  // old one would go unnoticed.
  boat.place = { lat: 0, lon: 0.05 };
  tool.follow();
  expect(picture().b).toEqual(boat.place);
  expect([...snapped]).toEqual(["b"]);
  // From 0.1 to 0.05 degrees along the equator is about 5,560 m; a precision of -2 allows 50 m
  // either way.
  expect(tool.distanceM).toBeCloseTo(5560, -2);

  // End `a` stands already, so this tap moves `b`. It lands 150 px from the boat, which releases
  // the end.
  tool.tap({ lat: 0, lon: 0.2 });
  boat.place = { lat: 0, lon: 0.06 };
  tool.follow();
  expect(picture().b).toEqual({ lat: 0, lon: 0.2 });
  expect(snapped.size).toBe(0);
});

test("the shore takes no ends, and a lent line none of the tool's own", () => {
  const { tool, picture } = toolAt({ place: { lat: 0, lon: 0 } });
  tool.open("shore");
  // The point lies right on the boat, yet the mode is asked before any snapping.
  expect(tool.moveMeasureEnd("a", { lat: 0, lon: 0 }, "tap").handled).toBe(false);

  tool.open("line");
  tool.tap({ lat: 0.1, lon: 0.1 });
  tool.tap({ lat: 0.1, lon: 0.2 });
  expect(tool.placedLine).toEqual({ a: { lat: 0.1, lon: 0.1 }, b: { lat: 0.1, lon: 0.2 } });
  const heard: unknown[] = [];
  const quay = { a: { lat: 1, lon: 1 }, b: { lat: 1, lon: 2 } };
  // The lent line is held apart from the tool's own ends, which stay untouched until it is given
  // back.
  tool.beginQuayLine(quay, (line) => heard.push(line));
  tool.moveMeasureEnd("a", { lat: 1, lon: 1.5 }, "drag");
  // One entry: lending the line tells nothing, only the drag does.
  expect(heard).toEqual([{ ...quay, a: { lat: 1, lon: 1.5 } }]);
  expect(picture()).toMatchObject({ a: { lon: 1.5 }, b: { lon: 2 } });
  tool.endQuayLine();
  expect(picture().a).toEqual({ lat: 0.1, lon: 0.1 });
});

// The label is 100 by 24. At y 200 its top would be 158, clear of the 100 that is covered. At y 20
// the lower edge has to go 80 down to the panel's edge and 24 more for the label: 104. At x 640
// the middle may go no further right than 660 - 60 - 50 = 550, hence -90.
test.each<[string, x: number, y: number, offset: [number, number]]>([
  ["above its point", 300, 200, [0, -18]],
  ["below a point under the readouts' edge", 300, 130, [0, 42]],
  ["below the readouts, for a point under them", 300, 20, [0, 104]],
  ["beside the tools", 640, 200, [-90, -18]],
  ["with its point, out of sight", -50, 200, [0, -18]],
])("the figure of a measure stands %s", (_, x, y, offset) => {
  const covered = { top: 100, left: 0, bottom: 70, right: 60 };
  expect(measureLabelOffset({ x, y }, { width: 100, height: 24 }, { width: 660, height: 375 }, covered)).toEqual(
    offset,
  );
});

test("the figure of a measure stands beside what lies on the chart, as near to its point as that allows", () => {
  const covered = { top: 0, left: 0, bottom: 70, right: 60 };
  // The box spans 40 to 268 across, so a label clear of its right side has its middle at 268 + 50
  // + 4 = 322: 22 from a point at 300, 172 from one at 150. In the last case the place straight
  // below would be free, but it ends at 338, past the 290 where the covered strip begins.
  const position = { left: 40, top: 260, right: 268, bottom: 284 };
  const place = (x: number, y: number) =>
    measureLabelOffset({ x, y }, { width: 100, height: 24 }, { width: 740, height: 360 }, covered, [position]);
  expect(place(300, 290)).toEqual([22, -18]);
  expect(place(150, 250)).toEqual([0, -18]);
  expect(place(150, 246 + 50)).toEqual([172, -18]);
});
