/*
 * Checks where names come to stand when obstacles, coasts and other names press on them. The cases
 * work in world pixels at one zoom, mostly round the point 8000, 8000. They build a candidate,
 * paint a grid of land and water or stub its rule, and hand it with obstacles to displaceLabels,
 * or to placeNames where tiles matter; one case asks the grid itself for an angle. The points that
 * come back are turned into pixels again and held against the boxes.
 */
import { expect, it } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { LabelCandidate } from "../markTiles/labelCandidate.ts";
import { fromWorldPixels, type PixelBox, TILE_PX, toWorldPixels, worldSize, xDistance } from "../shapes/worldPixels.ts";
import { displaceLabels } from "./displaceLabels.ts";
import { GroundGrid, groundWindow, LAND_GROUND, WATER_GROUND } from "./groundGrid.ts";
import { offsetPx } from "./labelOffset.ts";
import { roundAbout } from "./labelRoom.ts";
import { placeNames } from "./placeNames.ts";

const ZOOM = 6;

/**
 * Width and height go into the properties too, for placeNames gives back bare features and the
 * first test rebuilds their boxes from these.
 */
const label = (x: number, y: number, width: number, height: number, priority: LabelCandidate["priority"]) => {
  const point = fromWorldPixels(x, y, ZOOM);
  const feature = { type: "Feature", properties: { width, height }, geometry: { type: "Point", coordinates: point } };
  return { feature, point, width, height, priority } as LabelCandidate;
};

/**
 * Boxes that just touch do not meet: the 0.01 px of slack takes up what is lost on the way to
 * degrees and back.
 */
const meets = (a: PixelBox, b: PixelBox) =>
  xDistance(a.x, b.x, worldSize(ZOOM)) < a.hw + b.hw - 0.01 && Math.abs(a.y - b.y) < a.hh + b.hh - 0.01;

it.each([1, 2, 3, 4])("names of neighbouring tiles stand once, whole and apart (seed %i)", (seed) => {
  const random = new SeededRandom(seed).next;
  // Across the 180° line too: the world closes there.
  const tiles = [62, 63, 0, 1].flatMap((x) => [20, 21, 22].map((y) => ({ z: ZOOM, x, y })));
  // Runs from tile 62 to 66 in a world 64 tiles wide, so 65.5 is the same place as 1.5. Distances
  // across must therefore go through xDistance.
  const spread = () => [(62 + random() * 4) * TILE_PX, (20 + random() * 3) * TILE_PX] as const;
  // The index at the end keeps two priorities from being equal. Of two equal rivals neither would
  // come first, and both would be dropped.
  const candidates = Array.from({ length: 400 }, (_, i) =>
    label(...spread(), 30 + random() * random() * 380, 10 + random() * 20, [Math.floor(random() * 5), 1, 0, i]),
  );
  const dangers = Array.from({ length: 300 }, () => {
    const [x, y] = spread();
    return { x, y, hw: 6, hh: 6 };
  });
  // Each tile sees the names up to 1024 px from its middle, so neighbours choose from different
  // lists and must still agree where they border.
  const near = (tile: (typeof tiles)[number]) => (x: number, y: number) =>
    xDistance(x, (tile.x + 0.5) * TILE_PX, worldSize(ZOOM)) < 256 + 768 &&
    Math.abs(y - (tile.y + 0.5) * TILE_PX) < 1024;
  // The tiles' names are joined unsifted: one given by two tiles would meet its own copy below.
  const kept = tiles.flatMap((tile) => {
    const isNear = near(tile);
    const own = candidates.filter(({ point }) => isNear(...toWorldPixels(point[0], point[1], ZOOM)));
    return placeNames(own, { fixed: dangers, soft: [] }, tile).features;
  });
  // The geometry holds the fixed point, which may be the label's edge. The middle is that point
  // plus the offset.
  const boxes = kept.map(({ geometry, properties }): PixelBox => {
    const [lon, lat] = geometry.type === "Point" ? geometry.coordinates : [0, 0];
    const [x, y] = toWorldPixels(lon, lat, ZOOM);
    const { dx, dy } = offsetPx(properties);
    return { x: x + dx, y: y + dy, hw: Number(properties.width) / 2, hh: Number(properties.height) / 2 };
  });
  // Without enough names the checks for overlap would pass on next to nothing.
  expect(kept.length).toBeGreaterThan(60);
  for (const [i, box] of boxes.entries()) {
    expect(boxes.slice(i + 1).filter((other) => meets(box, other))).toEqual([]);
    expect(dangers.filter((danger) => meets(box, danger))).toEqual([]);
  }
});

/** An island in the sea, as wide and high as that. */
function groundAt(label: PixelBox, landW: number, landH: number): GroundGrid {
  const window = groundWindow(label);
  const classes = new Uint8Array(window.columns * window.rows).fill(WATER_GROUND);
  for (let row = 0; row < window.rows; row += 1) {
    for (let column = 0; column < window.columns; column += 1) {
      // Cells are 4 px wide and judged by their middles: column 2000 has its middle at 8002. An
      // island 30 wide takes the middles 2, 6, 10 and 14 px off on either side, so 8 cells or 32
      // px. A size of 0 leaves nothing but water.
      const dx = Math.abs((window.column + column + 0.5) * 4 - label.x);
      const dy = Math.abs((window.row + row + 0.5) * 4 - label.y);
      if (dx < landW / 2 && dy < landH / 2) classes[row * window.columns + column] = LAND_GROUND;
    }
  }
  return new GroundGrid(window, classes);
}

it("an island's name stands on it, and beside it where it has no room", () => {
  const box = { x: 8000, y: 8000, hw: 40, hh: 8 };
  const candidate = label(box.x, box.y, 2 * box.hw, 2 * box.hh, [1, 0, 0]);
  const placed = (landW: number, landH: number) => {
    const ground = groundAt(box, landW, landH).rule("island", box);
    const [only] = displaceLabels([{ ...candidate, ...(ground && { ground }) }], { fixed: [], soft: [] }, ZOOM);
    return toWorldPixels(only?.point[0] ?? 0, only?.point[1] ?? 0, ZOOM);
  };
  expect(placed(200, 100)[1]).toBeCloseTo(box.y, 3);
  const [x, y] = placed(30, 30);
  // Clear of the island on one axis is enough. Half the island is 15 and half the label 40 by 8,
  // so 34 and 2 let the box reach 6 px over the coast.
  expect(Math.abs(x - box.x) >= 15 + 34 || Math.abs(y - box.y) >= 15 + 2).toBe(true);
  expect(Math.hypot(x - box.x, y - box.y)).toBeLessThan(80);
});

it("the name beside a small island comes no farther off it before the next zoom places it anew", () => {
  const box = { x: 8000, y: 8000, hw: 40, hh: 8 };
  const ground = groundAt(box, 30, 30).rule("island", box);
  const tile = { z: ZOOM, x: 15, y: 15 };
  const island = { ...label(box.x, box.y, 80, 16, [1, 0, 0]), ...(ground && { ground }) };
  // Only to its left there is room.
  const fixed = [
    { x: 8000, y: 7900, hw: 200, hh: 85 },
    { x: 8000, y: 8100, hw: 200, hh: 85 },
    { x: 8100, y: 8000, hw: 80, hh: 200 },
  ];
  // Should no name come back, the island's own feature steps in. It has no offset, so the -40
  // below would fail.
  const [{ geometry, properties } = island.feature] = placeNames([island], { fixed, soft: [] }, tile).features;
  const [lon, lat] = geometry.type === "Point" ? geometry.coordinates : [0, 0];
  const [held] = toWorldPixels(lon, lat, ZOOM);
  const { dx } = offsetPx(properties);
  // Half the width of 80: the label is fixed at its right edge, the one nearest the island, and
  // its middle lies 40 px to the left.
  expect(dx).toBe(-40);
  expect(box.x - held).toBeLessThan(30);
});

it("an island's name that marks keep off the island stands clear of its coast", () => {
  const box = { x: 8000, y: 8000, hw: 40, hh: 8 };
  const ground = groundAt(box, 200, 60).rule("island", box);
  const candidate = { ...label(box.x, box.y, 80, 16, [1, 0, 0]), ...(ground && { ground }) };
  // The marks reach 22 px up and down where the island reaches 30. The 8 px left on either side
  // are too few for a name 16 high.
  const [placed] = displaceLabels([candidate], { fixed: [], soft: [{ ...box, hw: 100, hh: 22 }] }, ZOOM);
  const y = toWorldPixels(placed?.point[0] ?? 0, placed?.point[1] ?? 0, ZOOM)[1];
  expect(Math.abs(y - box.y)).toBeGreaterThan(30 + 4);
});

it.each([
  [30, 24, 30],
  [-45, 24, -45],
  [80, 24, 80],
  [80, 100, 80],
  [80, 200, 0],
])("in a strait that runs at %i degrees, %i pixels to either side, a name stands at %i", (strait, half, turned) => {
  const box = { x: 8000, y: 8000, hw: 140, hh: 8 };
  // The name may turn, so the window must be as high as it is wide; one 16 px high would not show
  // where a steep strait runs.
  const window = groundWindow(roundAbout(box));
  const classes = new Uint8Array(window.columns * window.rows).fill(LAND_GROUND);
  const [cos, sin] = [Math.cos((strait * Math.PI) / 180), Math.sin((strait * Math.PI) / 180)];
  for (let i = 0; i < classes.length; i += 1) {
    const dx = (window.column + (i % window.columns) + 0.5) * 4 - box.x;
    const dy = (window.row + Math.floor(i / window.columns) + 0.5) * 4 - box.y;
    // The distance of the cell from the strait's middle line, measured square to it. At 80 degrees
    // a level line leaves the water after half / sin 80: about 102 px for 100, too short for half
    // a name of 140, but 203 for 200, so there the name stays level.
    if (Math.abs(dy * cos - dx * sin) < half) classes[i] = WATER_GROUND;
  }
  const grid = new GroundGrid(window, classes);
  // Compared without a turn by 180: for -45 an answer of 135 would fail, though it is the same
  // line.
  expect(Math.abs(grid.axisDeg(box) - turned)).toBeLessThan(4);
  expect(grid.isWaterAlong(box, strait)).toBe(true);
  expect(grid.isWaterAlong(box, 0)).toBe(turned === 0);
});

it("a bay's name leaves the shore for the water, and is left out where there is none near", () => {
  const box = { x: 8000, y: 8000, hw: 30, hh: 8 };
  const candidate = label(box.x, box.y, 60, 16, [3, 1, 0]);
  const at = (landW: number, landH: number) => {
    const ground = groundAt(box, landW, landH).rule("water", box);
    return displaceLabels([{ ...candidate, ...(ground && { ground }) }], { fixed: [], soft: [] }, ZOOM);
  };
  expect(at(1000, 12)).toHaveLength(1);
  // The nearest water is 150 px up or down, farther than WIDEST_PX.
  expect(at(1000, 300)).toHaveLength(0);
});

it.each([
  ["water", 1],
  ["harbour", 0],
] as const)("where a coast runs through each place for its name, a name of the %s stands %i times", (kind, count) => {
  const box = { x: 8000, y: 8000, hw: 110, hh: 8 };
  // To clear this coast the name would have to move 110 + 6 = 116 px sideways, more than
  // WIDEST_PX.
  const ground = groundAt(box, 12, 1000).rule(kind, box);
  const candidate = { ...label(box.x, box.y, 220, 16, [3, 1, 0]), ...(ground && { ground }) };
  expect(displaceLabels([candidate], { fixed: [], soft: [] }, ZOOM)).toHaveLength(count);
});

it("a label stands where no pier runs through it, and where there are piers all about, it still stands", () => {
  const candidate = label(8000, 8000, 60, 16, [1, 0, 0]);
  // Boxes 10 px wide at steps of 10 join into one unbroken bar, 6 px high.
  const pier = (y: number) => Array.from({ length: 40 }, (_, i) => ({ x: 7800 + 10 * i, y, hw: 5, hh: 3 }));
  const heightOf = (...piers: readonly number[]) => {
    const [placed] = displaceLabels([candidate], { fixed: [], soft: [], lines: piers.flatMap(pier) }, ZOOM);
    return placed && Math.round(toWorldPixels(placed.point[0], placed.point[1], ZOOM)[1]);
  };
  expect([heightOf(), heightOf(8000)]).toEqual([8000, 7984]);
  // Bars 10 px apart leave gaps of 4 px, too narrow for a label 16 high. Lines give way here
  // rather than cost the label its place.
  expect(heightOf(7970, 7980, 7990, 8000, 8010, 8020, 8030)).toBeDefined();
});

it("the name of a strait moves along its water, off a cable that crosses it", () => {
  const [upright, cable] = [label(8000, 8000, 20, 200, [1, 0, 0]), { x: 8000, y: 7930, hw: 100, hh: 4 }];
  // The stub holds the name to its column, so it can move up or down but not aside.
  const strait = {
    ...{ ...upright, feature: { ...upright.feature, properties: { rot: 90 } } },
    ground: { stands: ({ x }: PixelBox) => Math.abs(x - 8000) < 1, otherwise: "behind" },
  } as const;
  const [placed] = displaceLabels([strait], { fixed: [], soft: [], lines: [cable] }, ZOOM);
  const y = toWorldPixels(placed?.point[0] ?? 0, placed?.point[1] ?? 0, ZOOM)[1];
  // The cable ends at 7934 and the name reaches 100 px up, so its middle must pass 8034, yet not
  // go much farther than it needs.
  expect([y - 100 > 7934, y < 8060]).toEqual([true, true]);
});

it.each([
  ["a place", 14, true],
  ["the circle of a boat at anchor", 70, true],
  ["a circle that fills the bay, for it has nowhere else to go", 400, false],
])("a bay's name makes room for %s", (_, half, hasRoom) => {
  const box = { x: 8000, y: 8000, hw: 50, hh: 12 };
  const ground = groundAt(box, 0, 0).rule("water", box);
  const candidate = { ...label(box.x, box.y, 100, 24, [3, 1, 0]), ...(ground && { ground }) };
  const sign = { x: box.x, y: box.y, hw: half, hh: half };
  const [placed] = displaceLabels([candidate], { fixed: [], soft: [], signs: [sign] }, ZOOM);
  const [x, y] = toWorldPixels(placed?.point[0] ?? 0, placed?.point[1] ?? 0, ZOOM);
  // The candidate's 50 by 12 less LABEL_AIR_PX on each side: the lettering itself must be clear,
  // its air need not be.
  expect(meets({ x, y, hw: 47, hh: 9 }, sign)).toBe(!hasRoom);
});

it.each([12, 28])("a town's name stands clear of two photos %i px off its middle", (away) => {
  // At 12 px the photos overlap; at 28 they leave a gap from 7994 to 8006, too low for lettering
  // 20 px high.
  const signs = [-away, away].map((down) => ({ x: 8000, y: 8000 + down, hw: 22, hh: 22 }));
  const town = { ...label(8000, 8000, 150, 26, [3, 1, 0]), ground: { stands: () => true, otherwise: "none" } } as const;
  const [placed] = displaceLabels([town], { fixed: [], soft: [], signs }, ZOOM);
  const [x, y] = toWorldPixels(placed?.point[0] ?? 0, placed?.point[1] ?? 0, ZOOM);
  expect(signs.filter((sign) => meets({ x, y, hw: 72, hh: 10 }, sign))).toEqual([]);
});

it("a town's name stands close between marks rather than under the sign of a place", () => {
  const box = { x: 8000, y: 8000, hw: 70, hh: 10 };
  const ground = groundAt(box, 1000, 1000).rule("shore", box);
  const candidate = { ...label(box.x, box.y, 140, 20, [3, 1, 0]), ...(ground && { ground }) };
  const sign = { x: 8000, y: 8000, hw: 13, hh: 13 };
  // Between the marks 7940 to 8076 is free, 136 px: too little for the name's 140 with its air,
  // enough for its 134 without.
  const soft = [-70, 86].map((dx) => ({ x: 8000 + dx, y: 8000, hw: 10, hh: 80 }));
  const [placed] = displaceLabels([candidate], { fixed: [{ ...sign, y: 7960, hh: 27 }], soft, signs: [sign] }, ZOOM);
  // A missing name would be read as lying at 0, 0, where it meets nothing, so this has to be asked
  // first.
  expect(placed).toBeDefined();
  const [x, y] = toWorldPixels(placed?.point[0] ?? 0, placed?.point[1] ?? 0, ZOOM);
  expect([...soft, sign].filter((other) => meets({ x, y, hw: 67, hh: 7 }, other))).toEqual([]);
});
