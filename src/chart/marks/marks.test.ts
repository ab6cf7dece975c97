/*
 * Checks what is written, drawn and left out for charted marks, mostly as tables of input and
 * expected result. Small builders make point features with a few properties, and these pass
 * through the same functions that the chart uses: light texts, icon ids, sectors and the search
 * for duplicates. Several rows hold malformed or hostile text, to pin down that it falls back to a
 * default or is refused. The cases share no changing state, so they can run in any order.
 */
import { describe, expect, test } from "vitest";
import type { ChartFeature, Properties } from "../../data/features/feature.ts";
import { annotateMark } from "./annotateMark.ts";
import { parseBuoyBeaconId } from "./buoyBeaconId.ts";
import { areaCoveredBy, dropDuplicateAreas } from "./duplicateAreas.ts";
import { nearDuplicateMarks } from "./duplicateMarks.ts";
import { parseSectors, sectorBoxes, sectorImageName } from "./lightSectors.ts";
import { lightColoursOf, lightText } from "./lightText.ts";
import { hazardIconId, markIconId } from "./markIconId.ts";

/**
 * A buoy at 30° W 46° N unless told otherwise. That point lies outside every region B box, so
 * cases that give no position are judged by region A. The given properties are spread last and may
 * replace the class.
 */
const mark = (properties: Properties, at: readonly [number, number] = [-30, 46]): ChartFeature => ({
  type: "Feature",
  id: "1",
  geometry: { type: "Point", coordinates: at },
  properties: { cls: "buoy", src: "x", ...properties },
});
const annotated = (properties: Properties, at?: readonly [number, number]) =>
  annotateMark(mark(properties, at)).properties;

// The height of 12 m becomes 39.37 ft and is written as 39. A lone white is not written, and "(1)"
// is dropped. A lower range shows only if it is below the upper one. A description with a
// semicolon stands for several lights, so only the height is added to it. The last row expects
// absurdly large numbers to vanish from the text.
test.each([
  [{ lch: "Fl(2)", lcol: "R", lp: 10, lh: 12, lr: 5 }, "Fl(2)R.10s12m5M", "Fl(2) R 10s 39ft 5M"],
  [{ lch: "Fl(1)", lcol: "G", lp: 3 }, "Fl.G.3s", "Fl G 3s"],
  [{ lch: "Iso", lcol: "W,R,G", lp: 4 }, "Iso.WRG.4s", "Iso WRG 4s"],
  [{ lch: "Q", lcol: "W" }, "Q", "Q"],
  [{ lch: "Fl", lr: 12, lrm: 9 }, "Fl.12-9M", "Fl 12-9M"],
  [{ lch: "Fl", lr: 9, lrm: 12 }, "Fl.9M", "Fl 9M"],
  [{ ldesc: "Fl R; Q G", lch: "Fl", lh: 3 }, "Fl R; Q G 3m", "Fl R; Q G 10ft"],
  [{ ldesc: "Occasional" }, "Occasional", "Occasional"],
  [{ lch: "Fl", lcol: "R", lp: 1e308, lh: -1e307, lr: 1e300, lrm: 4 }, "Fl.R", "Fl R"],
])("a light with %o reads %s, and in feet %s", (light, metres, feet) => {
  expect([lightText(light, "m"), lightText(light, "ft")]).toEqual([metres, feet]);
});

// The colours are found whether dots or spaces part the text. In the first row the group "Fl(2)"
// is cut off before "WRG" is read; in the last, "Fl" is no run of colour codes, so nothing comes
// back.
test.each([
  ["Fl(2)WRG.10s", "W,R,G"],
  ["Iso WRG 4s", "W,R,G"],
  ["Fl 5s", undefined],
])("the colours of %s are %s", (text, colours) => expect(lightColoursOf(text)).toBe(colours));

// The parts between tildes are kind, shape, colours, pattern, topmark and topmark colours. Without
// `iala` the position decides the region; with it, the position is overruled, as the third row
// shows against the second. In the last row none of the values is known, so the beacon keeps only
// its default shape.
test.each([
  [{ cat: "lateral_port", iala: "A" }, "buoy~can~R~~~"],
  [{ cat: "lateral_port" }, "buoy~can~G~~~", [-70, 41]],
  [{ cat: "lateral_port", iala: "A" }, "buoy~can~R~~~", [-70, 41]],
  // Baffin Island, and Greenland across the strait.
  [{ cat: "lateral_port" }, "buoy~can~G~~~", [-68.5, 63.7]],
  [{ cat: "lateral_port" }, "buoy~can~R~~~", [-51.7, 64.2]],
  // Sabah, beside the Philippines.
  [{ cat: "lateral_port" }, "buoy~can~R~~~", [118.1, 5.8]],
  [{ cat: "lateral_port" }, "buoy~can~G~~~", [122.1, 6.9]],
  [{ cat: "cardinal_north", shape: "spar" }, "buoy~spar~B,Y~h~2cu~B"],
  [{ cat: "special", vais: true }, "vais~buoy-special"],
  [{ cls: "light", desc: "Fl R 5s" }, "light-r"],
  [{ cls: "landmark", obj: "LNDMRK", FUNCTN: "3,21", CATLMK: 17 }, "landmark-spire"],
  [{ cls: "beacon", col: "<script>", top: 7, shape: "../x", cat: null }, "beacon~stake~~~~"],
] as [Properties, string, [number, number]?][])("a mark with %o gets the icon %s", (properties, icon, at) => {
  expect(annotated(properties, at)._icon).toBe(icon);
});

test("names that begin with an underscore are ours: the data cannot set them", () => {
  const { _icon, _flare, _lbl, _sect } = annotated({ _icon: "x", _flare: "x", _sect: "x", name: "Tar", fog: "Horn" });
  expect([_icon, _flare, _lbl, _sect]).toEqual(["buoy~can~~~~", "fog", "Tar\nHorn", undefined]);
  // A light and a fog signal share one flare image, whose name carries both.
  expect(annotated({ lch: "Fl", lcol: "R", fog: "Horn" })._flare).toBe("flare-r-fog");
});

// The last row guards the own-key lookup: names that every object inherits must lead to the
// generic icon.
test.each([
  ["buoy", "lateral_port", true, "buoy-can-green"],
  ["beacon", "lateral_starboard", false, "beacon-triangle-green"],
  ["harbour", "fishing", false, "fishing-harbour"],
  ["__proto__", "constructor", false, "mark-generic"],
])("%s of category %s", (cls, cat, isRegionB, icon) => expect(markIconId(cls, cat, isRegionB)).toBe(icon));

test("a rock's icon tells how it lies in the water", () => {
  const icons = [
    hazardIconId("rock", undefined, 4.2),
    hazardIconId("rock"),
    hazardIconId("offshore_area", "wind_farm"),
  ];
  expect(icons).toEqual(["hazard-rock-depth", "hazard-rock", "hazard-offshore_area"]);
});

// Only the id that merely leaves off its empty parts at the end is accepted. The others fail by
// stray text, an unknown shape, a seventh colour or a seventh part.
test.each(['buoy~can~R~~~"onload', "buoy~can~R", "buoy~x~R~~~", "buoy~can~R,R,R,R,R,R,R~~~", "buoy~can~R~~~~more"])(
  "%s is no icon of a buoy, or says no more than its lists allow",
  (id) => expect(parseBuoyBeaconId(id)?.colours ?? null).toEqual(id === "buoy~can~R" ? ["R"] : null),
);

describe("sectors of a light", () => {
  test("are read by their grammar alone", () => {
    // A bad entry is dropped alone and its neighbours survive. "45:R" has one bearing, so its end
    // is null.
    expect(parseSectors("20-170:W;x;45:R;1-2:<b>")).toEqual([
      { start: 20, end: 170, colour: "W" },
      { start: 45, end: null, colour: "R" },
    ]);
    expect(sectorImageName("<svg>")).toBeUndefined();
  });

  test("lie on the other side of the bearing from seaward", () => {
    // Seen from the south, the light bears north: its sector is drawn to the south.
    const boxes = sectorBoxes("350-10:R", undefined, 12);
    // `every` is true of an empty list, so without this line the next one would pass even if no
    // box were made.
    expect(boxes.length).toBeGreaterThan(0);
    // y grows downwards on the screen, so a positive y is south of the light. Bearing 350 is
    // turned by 180 to 170 degrees, which points down.
    expect(boxes.every(({ y }) => y > 0)).toBe(true);
  });
});

test("of marks that both sources have, those of one kind count as the same within 40 m", () => {
  // At this latitude 0.0004° of longitude is about 31 m and 0.001° about 77 m, one on each side of
  // the limit. The pair at the date line is about 11 m apart, though the longitudes differ by
  // almost 360.
  const near = mark({}, [-30.0004, 46]);
  const far = mark({}, [-30.001, 46]);
  const beacon = mark({ cls: "beacon" }, [-30, 46]);
  const acrossDateLine = mark({}, [180, 0]);
  const others = [mark({}, [-30, 46]), mark({}, [-179.9999, 0])];
  expect(nearDuplicateMarks([near, far, beacon, acrossDateLine], others)).toEqual(new Set([near, acrossDateLine]));
});

test.each([
  [{ cls: "beacon", cat: "lateral_port" }, { cls: "beacon", cat: "lateral_starboard" }, [0, 1]],
  [{ cls: "light", lcol: "R" }, { cls: "light", lcol: "G" }, [0, 1]],
  [{ cls: "light", lcol: "R" }, { cls: "light", lcol: "R" }, [1, 1]],
  [{ cls: "buoy", cat: "lateral_port" }, { cls: "buoy", cat: "special" }, [1, 1]],
])("with %o in open data and %o in the official chart, twins 25 m and 5 m apart are %j", (open, official, twins) => {
  // Marks that contradict each other, port against starboard or red against green, pass as twins
  // only at 5 m; those that could be the same pass at 25 m too. The offset is in latitude, at
  // 111,150 m to a degree.
  const found = [25, 5].map((apartM) => {
    const near = mark(official, [-30, 46 + apartM / 111_150]);
    return nearDuplicateMarks([mark(open)], [near]).size;
  });
  expect(found).toEqual(twins);
});

test.each([
  [{ depth: 0.4 }, { depth: 9 }, 0],
  [{ cat: "awash" }, { depth: 9 }, 0],
  [{ depth: 8.8 }, { depth: 9 }, 1],
  [{ depth: 12 }, { depth: 9 }, 1],
  [{}, { depth: 9 }, 1],
  [{ depth: 0.4 }, {}, 1],
])("of an open rock with %o and an official one with %o beside it, %i is left out", (open, official, count) => {
  // Both rocks lie at the same point, so only the facts decide. The open rock stays where it warns
  // of clearly shallower water, 0.4 against 9 or awash; a small difference, a greater depth or a
  // missing one lets it go.
  const rock = (facts: Properties) => mark({ cls: "rock", ...facts });
  expect(nearDuplicateMarks([rock(open)], [rock(official)]).size).toBe(count);
});

test("an open area gives way to the official one that covers the same ground, or has its name", () => {
  // A square with its south-west corner on the equator, with sides in degrees.
  const area = (id: string, west: number, size: number, name?: string): ChartFeature => ({
    type: "Feature",
    id,
    properties: { cls: "anchorage", src: "x", ...(name && { name }) },
    geometry: {
      type: "Polygon",
      coordinates: [
        [
          [west, 0],
          [west + size, 0],
          [west + size, size],
          [west, size],
          [west, 0],
        ],
      ],
    },
  });
  const official = [area("a", 0, 1, "Bay")];
  expect(areaCoveredBy(area("b", 0.05, 1), official)).toBe(true);
  // "b" overlaps the official square by 95%, and "d" by only 10% but bears its name, so both go.
  // "c" lies apart. "e" overlaps by 90% yet stays, because it has a name of its own.
  const open = [area("b", 0.05, 1), area("c", 2, 1), area("d", 0.9, 1, "Bay"), area("e", 0.1, 1, "Cove")];
  expect(dropDuplicateAreas(open, official).map(({ id }) => id)).toEqual(["c", "e"]);
});
