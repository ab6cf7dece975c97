/*
 * Checks what officialSpotOf reads at one fixed spot, 1° east and 1° north, from squares that all
 * begin at the region's south-west corner. A square of the default side 2 holds the spot; one of
 * side 0.5 ends before it. The table compares only the kind of ground, the second test the sheet's
 * details.
 */
import { expect, test } from "vitest";
import type { Properties } from "../features/feature.ts";
import type { ChartObject } from "./officialCharts.ts";
import { officialSpotOf } from "./officialSpot.ts";

const REGION = {
  ...{ id: "bay", name: "Bay", soundingDatum: "LAT", archive: "bay.pmtiles" },
  bounds: [0, 0, 2, 2] as const,
};

/** From the south-west corner of the region, a square of the side. */
const object = (k: string, properties: Properties = {}, side = 2): ChartObject => ({
  type: "Feature",
  geometry: {
    type: "Polygon",
    coordinates: [
      [
        [0, 0],
        [side, 0],
        [side, side],
        [0, side],
        [0, 0],
      ],
    ],
  },
  properties: { r: "bay", c: "A1", k, ...properties },
});
const EDITION = { e: 3, u: 7, i: "2025-11-04", s: 12_500 };
const at = (...objects: ChartObject[]) => officialSpotOf(REGION, objects, 1, 1);

// Order in the list does not decide: the channel wins from second place, and loses from first
// place when it has no d1.
test.each([
  ["a channel in a depth area", [object("area", { d1: 2, d2: 5 }), object("dredged", { d1: 7.5 })], "dredged"],
  ["a channel without a depth", [object("dredged"), object("area", { d1: 2, d2: 5 })], "area"],
  ["an area that ends before the spot", [object("area", { d1: 2 }, 0.5), object("land")], "land"],
  ["another sheet's area", [object("area", { d1: 2, c: "B2" }), object("unsurveyed")], "unsurveyed"],
  ["another region's area", [object("area", { d1: 2, r: "sound" })], "none"],
])("%s", (_, objects, kind) => {
  // The cover is needed for any result; its cell A1 is also what rules out the area of sheet B2.
  expect(at(object("cover"), ...objects)?.what.kind).toBe(kind);
});

test("what is known of the sheet, and nothing made up where a part is missing", () => {
  const cover = object("cover", { ...EDITION, sd: "MLLW" });
  expect(at(cover, object("quality", { q: 2, ye: 2019 }), object("area", { d1: 50 }))).toMatchObject({
    ...{ cell: "A1", catzoc: 2, surveyYears: { from: null, to: 2019 }, otherDatum: "MLLW", nonTidal: null },
    cellInfo: { edition: 3, update: 7, issueDate: "2025-11-04", scale: 12_500, producer: "" },
    what: { kind: "area", d1: 50, d2: null },
  });
  // One missing part, here the issue date, voids the whole edition.
  const { i: _, ...undated } = EDITION;
  expect(at(object("cover", undated), object("quality"))).toMatchObject({ cellInfo: null, surveyYears: null });
  // The cover still names MLLW, but the area's own level replaces it.
  expect(at(cover, object("area", { d1: 2, nt: "Basin level" }))).toMatchObject({
    ...{ nonTidal: "Basin level", otherDatum: null },
  });
  expect(at(object("area", { d1: 2 }))).toBeNull();
});
