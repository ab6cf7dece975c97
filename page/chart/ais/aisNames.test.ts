/*
 * Checks where names and labels of passes come to lie, and how large a label is. Most placing goes
 * through one helper that gives each name a box of 40 by 14 px and returns only its left edge by
 * vessel, so an expected number tells the side that was chosen. A vessel missing from the result
 * got no name.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { parseGlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { DEG, type LatLon } from "../../../src/geo.ts";
import {
  type LabelAnchor,
  labelImage,
  type NamedIcon,
  type NameOptions,
  type NamePlace,
  placeAisNames,
} from "./aisNames.ts";
import { ApproachLines } from "./approachLines.ts";
import { engravedName } from "./engravedNames.ts";

const PLACES: readonly NamePlace[] = [
  { anchor: "left", off: [12, 0] },
  { anchor: "right", off: [-12, 0] },
];
const icon = (mmsi: number, x: number, rank = mmsi, isNamed = true): NamedIcon => {
  const name = { key: String(mmsi), draw: () => labelImage("NAME", 12, { fill: "", halo: "", haloPx: 1 }, 1) };
  return { mmsi, rank, at: { x, y: 50 }, name: isNamed ? name : null, isUrgent: false };
};
/**
 * Shared by every call in these tests, so the order of the calls matters: a name moved by one call
 * starts from its new side in the next.
 */
const before = new Map<number, LabelAnchor>();
const screen = { width: 400, height: 100 };
const place = (...icons: NamedIcon[]) => placeBeside([], ...icons);
const placeBeside = (written: NameOptions["written"], ...icons: NamedIcon[]) => {
  const options = { places: PLACES, screen, obstacles: [], written, before };
  const placed = placeAisNames(icons, { ...options, pictureOf: () => ({ box: [40, 14], pad: 2 }) });
  return Object.fromEntries(placed.map(({ mmsi, box }) => [mmsi, box.left]));
};

test("names cover neither icons nor each other, and stay on their side while they can", () => {
  // The left edge lies 12 px right of the vessel: 200 + 12.
  expect(place(icon(1, 200))).toEqual({ 1: 212 });
  // The second icon covers 221 to 239 and so blocks the first side. On the other one the name
  // begins at 200 - 12 - 40 = 148.
  expect(place(icon(1, 200), icon(2, 230, 2, false))).toEqual({ 1: 148 });
  // The first side is free again.
  expect(place(icon(1, 200))).toEqual({ 1: 148 });
  // No room on either side; the lowest rank comes first.
  expect(place(icon(3, 200, 5), icon(4, 225, 1), icon(5, 175, 9, false))).toEqual({ 4: 237 });
  // Names are tried up to 100 px outside the screen, here from -100 to 500 across. Both vessels
  // are one pixel beyond.
  expect(place(icon(6, 501), icon(7, -101))).toEqual({});
  // Vessels that are no longer among the icons are forgotten, and the two that are left never got
  // a side.
  expect([...before.keys()]).toEqual([]);
});

test("words of the chart are covered by the name of a vessel that matters alone", () => {
  const written = [
    { x: 220, y: 50 },
    { x: 180, y: 50 },
  ];
  // The words cover 211 to 229 and 171 to 189, one on each side of the vessel.
  expect(placeBeside(written, icon(8, 200))).toEqual({});
  expect(placeBeside(written, { ...icon(8, 200), isUrgent: true })).toEqual({ 8: 212 });
  expect(placeBeside(written.slice(0, 1), icon(9, 200))).toEqual({ 9: 148 });
});

test("a label without a canvas has the size that it would have", () => {
  const { width, height, data, box } = labelImage("ADA", 10, { fill: "#000", halo: "#fff", haloPx: 1.4 }, 2);
  // Three letters of 0.6 × 10 px at ratio 2 make 36 px, and the margin is ceil(2.8) + 1 = 4 on
  // each side: 44. The height is 12 × 2 + 8 = 32.
  expect({ width, height, box, ink: data.some(Boolean) }).toEqual({ width: 44, height: 32, box: [18, 12], ink: false });
});

test("an engraved chart writes the names that it has letters for", () => {
  const file = readFileSync(new URL("../../../storage/lettering/glyphs.json", import.meta.url), "utf8");
  const bank = parseGlyphBank(JSON.parse(file));
  const keyOf = (name: string) => engravedName(bank, name, "day", 2)?.key;
  expect([keyOf("MØNS KLINT 2"), keyOf("5 m in 3 min")]).toEqual([
    "engraved|day|2|MONS KLINT 2",
    "engraved|day|2|5 m in 3 min",
  ]);
  expect(keyOf("Волна")).toBeUndefined();
});

test("the label of a pass keeps off both boats' ways, and stays until it would lie across one", () => {
  const at = { lat: 50, lon: -2 };
  const ghost = { vessel: at, own: { lat: 50, lon: -1.999 }, vesselDir: 0, ownHeading: 0, label: "120 m in 5 min" };
  const lines = new ApproachLines();
  // The own boat passes to the east: the label lies to the west.
  expect(lines.cpaLabelSide(1, ghost, 0).anchor).toBe("right");
  expect(lines.cpaLabelSide(1, { ...ghost, ownHeading: 10, vesselDir: 350 }, 0).anchor).toBe("right");
  // Both boats now move east and west along the line on which the label lay, so it has to leave
  // that side.
  expect(lines.cpaLabelSide(1, { ...ghost, ownHeading: 90, vesselDir: 90 }, 0).anchor).not.toBe("right");
  // Turned with the map.
  expect(lines.cpaLabelSide(2, ghost, 180 * DEG).anchor).toBe("left");
});

test("the pass of a vessel is drawn anew when it looks otherwise, and not at all out of sight", () => {
  const lines = new ApproachLines();
  const icon = () => "arrow";
  const letters = (text: string) => ({
    key: text,
    draw: () => labelImage(text, 12, { fill: "", halo: "", haloPx: 1 }, 1),
  });
  const passOf = (eastPx: number) => {
    // These are pixels and not degrees: `pointOf` below hands them on as x and y.
    const [from, to] = [0, 100].map((lat) => ({ lat, lon: eastPx }));
    return lines.passes([{ mmsi: 1, red: true, course: [from, to] as [LatLon, LatLon], ghost: null }], 0, {
      ...{ colour: icon, vesselIcon: icon, ownIcon: "", letters, letterPx: 12, screen },
      pointOf: ({ lat, lon }) => ({ x: lon, y: lat }),
    });
  };
  // Null stands for "nothing to draw anew", 0 for a new but empty list. A shift of 0.2 px is not
  // worth drawing, the step out of sight empties the list once, and moving on out there changes
  // nothing.
  const drawn = [50, 50.2, 52, 5000, 5010, 52].map((eastPx) => passOf(eastPx)?.length ?? null);
  expect(drawn).toEqual([1, null, 1, 0, null, 1]);
});
