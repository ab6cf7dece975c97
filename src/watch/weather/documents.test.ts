/*
 * Follows weather documents from the list of feeds through a feed's pointer to one tile, on
 * literal samples without a network. The samples fit together: with tiles of two degrees the boat
 * falls in tile -3_25, which has a span in the pointer, lies inside its cover and is the tile that
 * the tile document names. Cases spread a change over a sample, so the shared constants stay as
 * they are. Some gaps give a fallback such as null, 0 or an empty list, while the malformed values
 * in the last table must throw.
 */
import { expect, it } from "vitest";
import { parseIndex, radarCovers, tileOf, tileRef } from "./feedPointer.ts";
import { feedAt, feedUrl, parseFeeds } from "./weatherFeeds.ts";
import { parseTile } from "./weatherTile.ts";

const BOAT = { lat: 50.3, lon: -4.5 };
/**
 * The odd entries are deliberate: a source that is no record counts as time 0, 900.0007 s is cut
 * to 900000 ms, and the source "more" is the newest, so it sets frameMs but not radarMs.
 */
const POINTER = {
  v: 1,
  feed: "uk",
  sources: { edges: { status: "ok" }, lightning: { t: 900.0007, status: "ok" }, more: { t: 1200 }, bad: 4 },
  now: 1000,
  predicted: ["x", 1000, 1000.5],
  tileDeg: 2,
  cells: "0123456789ab",
  spans: { "-3_25": [1000, 500] },
  cover: { i0: -4, j0: 24, w: 3, h: 3, bits: "CA==" },
};
const GRID = {
  v: 1,
  kind: "core-range-probability",
  nx: 4,
  ny: 4,
  origin: "sw",
  encoding: "uint8-base64",
  values: "AAECAwQFBgcICQoLDA0ODw==",
  dbz: 45,
  rangeKm: 50,
  horizonMin: 10,
  probability: 0.9,
  resolutionDeg: 0.5,
};
const EDGE = { v: 1, id: 7, thresholdDbz: 30.9, maxDbz: 52.5, flashes10m: 12.9, edge: [[50, -4, 9]] };
const CELL = { id: "c", lat: 50, lon: -4, rKm: 5, leadMin: 5 };
/**
 * The changes are spread last, so a case can also override v, t or tile; parseTile takes the text,
 * not the object.
 */
const tile = (more: object) => JSON.stringify({ v: 1, t: 1000, tile: "-3_25", ...more });

it("finds the first feed that holds the boat, its border included", () => {
  const boxes = {
    one: { bounds: [-10, 40, -4.5, 60] },
    two: { bounds: [-4.5, 40, 10, 60] },
    odd: { bounds: [9, 0, -9, 90] },
  };
  const feeds = parseFeeds({ v: 1, feeds: boxes });
  const at = (lon: number) => feedAt(feeds, { lat: 50, lon });
  // Both boxes hold -4.5, and the one listed first wins. The odd box has its west edge at 9 and
  // its east edge at -9; it does not wrap round the globe, so 20 finds no feed.
  expect([at(-4.5), at(-4.4), at(20)]).toEqual(["one", "two", null]);
  expect(feedUrl("uk-1")).toMatch(/^https:.*\/weather\/v1\/feed\/uk-1\.json$/);
  // Slashes and the question mark are escaped, so a name stays one path segment. The lone
  // surrogate becomes the replacement character, where a bare encodeURIComponent would throw.
  expect(feedUrl("../../x?y=\ud800")).toMatch(/feed\/\.\.%2F\.\.%2Fx%3Fy%3D%EF%BF%BD\.json$/);
});

it("reads the pointer: its times, its sources, and the bytes of the boat's tile", () => {
  const index = parseIndex(POINTER);
  expect(index).toMatchObject({ frameMs: 1_200_000, radarMs: 1_000_000, lightningMs: 900_000, lightningStatus: "ok" });
  // Edges without a time are as old as the radar frame.
  expect(index).toMatchObject({ edgesMs: 1_000_000, edgesStatus: "ok", nowcastRan: true });
  // Floor, not truncation: -4.5 / 2 = -2.25 gives column -3, and 50.3 / 2 = 25.15 gives row 25.
  expect(tileOf(index, BOAT)).toBe("-3_25");
  const path = "/weather/v1/cells/uk/0123456789ab.bin";
  // The end of a byte range is inclusive, so offset 1000 and length 500 end at 1499.
  expect(tileRef(index, BOAT)).toEqual({ path, range: "bytes=1000-1499", key: `${path} bytes=1000-1499` });
  // Without a radar time nothing counts as predicted, though the list still holds times.
  expect(parseIndex({ ...POINTER, now: undefined })).toMatchObject({ radarMs: 0, edgesMs: 0, nowcastRan: false });
  expect(parseIndex({ ...POINTER, predicted: [1000, 900] }).nowcastRan).toBe(false);
});

// These give null, not an error: no span, an empty one, a negative offset, three numbers, and a
// file name in capitals where lower-case hex is required.
it.each([
  [{ spans: {} }],
  [{ spans: { "-3_25": [0, 0] } }],
  [{ spans: { "-3_25": [-1, 10] } }],
  [{ spans: { "-3_25": [1, 2, 3] } }],
  [{ cells: "ABCDEF012345" }],
])("names no tile with %j", (change) => {
  expect(tileRef(parseIndex({ ...POINTER, ...change }), BOAT)).toBeNull();
});

// The bit index is y * width + x: the boat's column -3 and row 25 lie at x = 1, y = 1 from the
// cover's corner, so k = 4. Longitude 4 gives x = 6, outside the width of 3, and is refused before
// any bit is read.
it("knows where the radar sees", () => {
  const covers = (lat: number, lon: number, change = {}) =>
    radarCovers(parseIndex({ ...POINTER, ...change }), { lat, lon });
  // The fifth of nine bits, south-western first: the tile in the middle.
  expect([covers(50.3, -4.5), covers(50.3, -6.5), covers(52.3, -4.5), covers(50.3, 4)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  // The ninth lies beyond the only byte.
  expect([covers(53, -3), covers(50.3, -4.5, { cover: undefined })]).toEqual([false, false]);
});

it("reads a tile, and lets its edges share its time", () => {
  // The first edge has no time and takes the tile's 1000 s; the second keeps its own 940 s.
  const read = parseTile(tile({ edges: [EDGE, { ...EDGE, t: 940 }], nowcastCells: [CELL], alarm: GRID }));
  const whole = { id: "7", thresholdDbz: 30, maxDbz: 52.5, flashes10m: 12, edge: [{ lat: 50, lon: -4 }], core50: [] };
  expect(read.edges).toMatchObject([
    { ...whole, atMs: 1_000_000 },
    { ...whole, atMs: 940_000 },
  ]);
  expect(read).toMatchObject({ tile: "-3_25", nowcastCells: [{ ...CELL, dbz: null }], alarm: { nx: 4, ny: 4 } });
  expect(read.alarm?.values[15]).toBe(15);
  expect(parseTile(tile({ edges: 3, alarm: [] }))).toEqual({ tile: "-3_25", edges: [], nowcastCells: [], alarm: null });
});

// Each read is wrapped in a function so that it throws inside expect. Spans and cover are left
// unread by parseIndex, so their faults only surface in tileRef and radarCovers.
it.each([
  [() => parseFeeds([]), "weather feed: feeds object expected"],
  [() => parseFeeds({ v: 2 }), "weather feeds version 2"],
  [() => parseFeeds({ v: 1, feeds: { a: { bounds: [1, 2, 3] } } }), "weather feed a bounds"],
  [() => parseFeeds({ v: 1, feeds: { a: { bounds: [1, 2, "3", 4] } } }), "weather feed: e number expected"],
  [() => parseIndex({ ...POINTER, v: 2 }), "weather index version 2"],
  [() => parseIndex({ ...POINTER, feed: "../x" }), "weather pointer without its feed"],
  [() => parseIndex({ ...POINTER, tileDeg: null }), "weather feed: tileDeg number expected"],
  [
    () => tileRef(parseIndex({ ...POINTER, spans: { "-3_25": ["1", 2] } }), BOAT),
    "weather feed: offset number expected",
  ],
  [() => radarCovers(parseIndex({ ...POINTER, cover: { i0: 1 } }), BOAT), "weather feed: cover.j0 number expected"],
  [() => parseTile(tile({ v: 3 })), "weather tile version 3"],
  [() => parseTile(tile({ t: "now" })), "weather feed: t number expected"],
  [() => parseTile(tile({ edges: [{ ...EDGE, v: 0 }] })), "weather edge version 0"],
  [() => parseTile(tile({ edges: [{ ...EDGE, edge: [[50.1]] }] })), "weather edge edge point"],
  [() => parseTile(tile({ edges: [{ ...EDGE, core45: [["50", 1]] }] })), "weather edge core45 point"],
  [() => parseTile(tile({ nowcastCells: [{ ...CELL, rKm: null }] })), "weather feed: rKm number expected"],
  [() => parseTile(tile({ alarm: { ...GRID, kind: "other" } })), "weather alarm kind other"],
  [() => parseTile(tile({ alarm: { ...GRID, ny: 0.5 } })), "weather alarm dimensions"],
  [() => parseTile(tile({ alarm: { ...GRID, nx: 5, ny: 3 } })), "weather alarm values length 16, expected 15"],
  [
    () => parseTile(tile({ alarm: { ...GRID, resolutionDeg: "1" } })),
    "weather feed: alarm.resolutionDeg number expected",
  ],
])("refuses what is malformed, and names it: %#", (read, message) => {
  expect(read).toThrow(message);
});
