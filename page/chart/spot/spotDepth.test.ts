/*
 * Checks by worked numbers the three steps from water to words of depth: reading the painted
 * picture, fitting it to an official chart, and comparing the keel with the uncertainty at low
 * water. The helpers build samples, tides and charted spots with plain defaults, so that each row
 * shows only what makes its case differ.
 */
import { expect, test } from "vitest";
import { FREE_OFF, LOADING, OUTSIDE, UNKNOWN } from "../../../src/chart/field/fieldCodes.ts";
import type { ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import type { ChartedGround, OfficialSpot } from "../../../src/data/charts/officialSpot.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import type { FieldDepth } from "../depth/depthLayer.ts";
import { frameSpotDepth, officialSpotDepth, uncertainDepth } from "./spotDepth.ts";

/** The picture was painted with 0.4 m more water than the mean. */
const style: ChartStyle = { night: false, cover: "chart", shiftM: 0.4, shallowM: 5, draftM: 2 };
const sample = (cm: number, more: Partial<FieldDepth> = {}): FieldDepth => ({ cm, style, pending: 0, ...more });
/**
 * The level now is above the datum, and the mean lies 1.5 m above it; low water is at 0.
 */
const tideOf = (now: number, datum = "LAT"): TideState => ({
  ...{ state: "known", now, datum },
  ...{ low: 0, high: 3, rate: 0, z0: 1.5 },
});
/** 0.1 m above the mean, with the correction. */
const WATER = { tide: tideOf(1.4), correctionM: 0.2 };
/**
 * Both kinds of unknown tide hide the depth, but only "failed" is told as final.
 */
const unknown = (why: "pending" | "failed") => ({ tide: { state: "unknown", why }, correctionM: 0 }) as const;

// A depth loses the shift it was painted with and gains the water of the spot: 520 - 40 + 10 cm
// gives 4.9 m. The drying height gives 30 - 40 + 10 = 0, and zero already counts as land. With no
// tide and no correction nothing is added, hence 4.8 m. A null status means still being read, so
// it differs from "no-data", which is an answer.
test.each([
  ["a depth, with the tide of the spot", sample(520), WATER, { kind: "depth", depthM: 4.9, hasTide: true }],
  ["a drying height", sample(30), WATER, { kind: "land" }],
  ["land", sample(-4000), WATER, { kind: "land" }],
  ["open water that nobody surveyed", sample(FREE_OFF + 900), WATER, { kind: "no-data" }],
  ["water of a chart that has no depth there", sample(OUTSIDE), WATER, { kind: "no-chart", isCharted: true }],
  ["nothing known", sample(UNKNOWN), WATER, { kind: "no-data" }],
  ["a tile on its way", sample(LOADING, { pending: 2 }), WATER, null],
  ["a tile that could not be read", sample(UNKNOWN, { failed: true }), WATER, { kind: "not-loaded" }],
  ["a tide on its way", sample(520), unknown("pending"), { kind: "tide-pending" }],
  ["a tide that cannot be had", sample(520), unknown("failed"), { kind: "tide-failed" }],
  [
    "water without a tide",
    sample(520, { source: "ENC" }),
    { tide: { state: "none" }, correctionM: 0 } as const,
    { kind: "depth", depthM: 4.8, hasTide: false, source: "ENC" },
  ],
  ["an official depth, painted before its datum was known", sample(520, { source: "ENC" }), WATER, null],
  ["no picture yet", null, WATER, null],
])("%s", (_, given, water, status) => {
  // toEqual compares the whole status, so a row also fails on a field it does not expect, such as
  // a source.
  expect(frameSpotDepth(given, water)).toEqual(status);
});

/**
 * Tidal, on the region's own datum and with a catzoc of 2, unless more says otherwise.
 */
const official = (what: ChartedGround, more: Partial<OfficialSpot> = {}): OfficialSpot => ({
  region: { id: "bay", name: "Bay", soundingDatum: "LAT", archive: "bay.pmtiles", bounds: [0, 0, 1, 1] },
  ...{ cell: "A1", cellInfo: null, what, catzoc: 2, surveyYears: null, otherDatum: null, nonTidal: null },
  ...more,
});
const AREA = { kind: "area", d1: 2, d2: 5 } as const;
const DREDGED = { kind: "dredged", d1: 7.5, name: "" } as const;
/** 7.3 m with the tide. */
const SURFACE = { depthCD: 6.8, z0: 1.5 };
/**
 * The level is 0.5 m above the datum, with no correction.
 */
const HALF_METRE = { tide: tideOf(0.5), correctionM: 0 };

// The level lifts the area's depths of 2 and 5 m to 2.5 and 5.5, so an unsurveyed surface of 7.3 m
// is held at 5.5, while a surveyed one stays at 7.3. Where the tide may not be added, the surface
// is 6.8 m and is held at the charted 5. An unsurveyed channel gets no shownM, since its words use
// its own depth.
test.each([
  ["a surface within the charted depths", official(AREA), HALF_METRE, SURFACE, false, { levelM: 0.5, shownM: 5.5 }],
  ["a surveyed surface as it is", official(AREA), HALF_METRE, SURFACE, true, { levelM: 0.5, shownM: 7.3 }],
  ["a surveyed channel", official(DREDGED), HALF_METRE, SURFACE, true, { levelM: 0.5, shownM: 7.3 }],
  ["a channel by its own depth", official(DREDGED), HALF_METRE, SURFACE, false, { levelM: 0.5, shownM: null }],
  [
    "no tide of another datum",
    official(AREA),
    { tide: tideOf(0.5, "MLLW"), correctionM: 0 },
    SURFACE,
    false,
    { levelM: null, shownM: 5 },
  ],
  [
    "no tide in a locked basin",
    official(AREA, { nonTidal: "Basin level" }),
    HALF_METRE,
    SURFACE,
    false,
    { levelM: null, shownM: 5 },
  ],
  [
    "no depth on a sheet of another datum",
    official(AREA, { otherDatum: "MLLW" }),
    HALF_METRE,
    SURFACE,
    false,
    { levelM: null, shownM: null },
  ],
  ["no figure without a surface", official(AREA), HALF_METRE, null, false, { levelM: 0.5, shownM: null }],
])("official charts: %s", (_, spot, water, surface, isSurveyed, shown) => {
  // toMatchObject looks only at the named fields, so the spot and isSurveyed may be there without
  // being listed.
  expect(officialSpotDepth(spot, water, { surface, isSurveyed })).toMatchObject({ kind: "charted", ...shown });
});

test("a keel that may touch within what the depth is uncertain by is worth a word, at low water", () => {
  // At low water 2.4 m less 0.9 leaves 1.5, too little for a keel of 1.8 m. The present level of 1
  // m would clear it, which shows that low water decides.
  const surface = { depthCD: 2.4, z0: 1.5 };
  expect(uncertainDepth({ sigma: 0.9, surface }, tideOf(1), 1.8)).toEqual({ sigma: 0.9, draft: 1.8 });
  // Here 4 m less 0.9 leaves 3.1, and the keel clears the bottom.
  expect(uncertainDepth({ sigma: 0.9, surface: { ...surface, depthCD: 4 } }, tideOf(1), 1.8)).toBeNull();
  // An answer without a sigma or a surface gives nothing to compare, so no word is said.
  expect(uncertainDepth({}, tideOf(1), 1.8)).toBeNull();
});
