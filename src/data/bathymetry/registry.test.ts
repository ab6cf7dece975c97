/*
 * Feeds small registry documents to the parser and checks its three outcomes: a whole registry, a
 * row that is passed over while the rest is kept, and a document that is refused by a throw. Lines
 * about skipped rows reach a shared list that is emptied before each test. The last tests merge
 * official rows into a document and ask the parsed registry for their datum and areas.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import { onSkippedRow } from "../skippedRows.ts";
import { officialAreasOf, officialDatumAt, officialDocRows, withOfficialRows } from "./officialRows.ts";
import { parseRegistry } from "./registry.ts";
import { manifestVersion, textHash } from "./registryVersion.ts";

const layers = (name: string) => ({ depth: `${name}/{z}/{x}/{y}.png`, uncertainty: `${name}-sigma/{z}/{x}/{y}.png` });
/**
 * The base layer ends at zoom 8, so a row must reach at least 9 to be read.
 */
const DOCUMENT = {
  interval: 0.1,
  minzoom: 0,
  maxzoom: 14,
  layers: layers("survey"),
  global_base: { maxzoom: 8, interval: 1, layers: layers("base"), partial: true, version: "b1" },
  datum: "MSL",
  attribution: "The survey",
  regions: [],
};
/**
 * Without a source_type the row counts as "sdb", and without layers of its own it is still valid.
 */
const ROW = { id: "bay", bounds: [-30, 46, -29, 47], maxzoom: 12 };
/**
 * An official row needs its datum, the mode "cd" and all three layers. The footprint's name must
 * have sixteen hex digits, or its address is left out without a problem being told.
 */
const CHART = {
  ...ROW,
  id: "chart",
  source_type: "enc",
  sounding_datum: "LAT",
  datum_mode: "cd",
  layers: { ...layers("enc"), coverage: "cover/{z}/{x}/{y}.png" },
  footprint: "footprints/0123456789abcdef.json",
};
/**
 * The extra fields are spread last and so win over the document's own.
 */
const parse = (regions: readonly unknown[], fields = {}) => parseRegistry({ ...DOCUMENT, regions, ...fields }, "root");

let skipped: string[];
beforeEach(() => {
  skipped = [];
  onSkippedRow((line) => skipped.push(line));
});
// The listener is taken off again, so that it does not outlive the test that it gathers for.
afterEach(() => onSkippedRow(undefined));

test("a registry is read whole, its fields in the order of its version key", () => {
  // The row has no built_at of its own, so its date comes from the entry in versions that bears
  // the same version, "2".
  const survey = {
    ...ROW,
    interval: 0.5,
    complete: true,
    name: "Bay",
    version: "2",
    versions: [{ version: "2", built_at: "2026-01-02" }],
  };
  const registry = parse([survey, CHART]);
  // Compared as text, because toEqual would overlook the order of the fields, and a changed order
  // would change the version key.
  expect(JSON.stringify(registry)).toBe(
    JSON.stringify({
      interval: 0.1,
      baseInterval: 1,
      layers: layers("survey"),
      baseLayers: layers("base"),
      baseVersion: "b1",
      minzoom: 0,
      maxzoom: 14,
      baseMaxzoom: 8,
      regions: [
        {
          id: "bay",
          sourceType: "sdb",
          bounds: ROW.bounds,
          maxzoom: 12,
          interval: 0.5,
          complete: true,
          name: "Bay",
          builtAt: "2026-01-02",
        },
        {
          id: "chart",
          sourceType: "enc",
          bounds: ROW.bounds,
          maxzoom: 12,
          layers: CHART.layers,
          complete: false,
          enc: { soundingDatum: "LAT", label: "ENC", sourceIndex: 1, surveyIndex: 2 },
          footprintUrl: "root/footprints/0123456789abcdef.json",
        },
      ],
      datum: "MSL",
      attribution: "The survey",
      basePartial: true,
    }),
  );
  expect(manifestVersion(registry)).toBe(textHash(JSON.stringify(registry)));
  // A fixed result pins the hash itself; the check above has it on both sides and would pass with
  // any other hash.
  expect(textHash("abc")).toBe("1dtlchkfkb1");
});

// Each case spoils one thing in a row that is otherwise good. Zoom 8 fails because it only equals
// the base layer's. Layers that are null count as given and lack their templates, while undefined
// ones are missed only by an official row.
test.each([
  [{ ...ROW, source_type: "ENC" }, "source_type invalid"],
  [{ ...ROW, maxzoom: 8 }, "maxzoom missing or invalid"],
  [{ ...ROW, interval: 0 }, "interval missing or invalid"],
  [{ ...ROW, complete: 1 }, "complete invalid"],
  [{ ...ROW, layers: null }, "layers.depth missing or invalid"],
  [{ ...ROW, layers: CHART.layers }, "layers.coverage is valid only on ENC rows"],
  [{ ...CHART, layers: undefined }, "layers.coverage required for ENC"],
  [{ ...CHART, datum_mode: "lat" }, 'datum_mode must be "cd" (depths below the sounding datum)'],
  [{ ...CHART, sounding_datum: " " }, "sounding_datum missing"],
])("a bad row is passed over, its area kept: %j", (row, problem) => {
  // The chart behind the bad row shows the numbering. After a refused "enc" row it is the second
  // official one, and 2 * 2 - 1 gives 3; after any other row it is the first and gets 1. "ENC" in
  // capitals does not count as official.
  const registry = parse([row, { ...CHART, id: "next" }]);
  expect(registry.regions.map(({ id }) => id)).toEqual(["next"]);
  expect(registry.refused).toEqual([{ id: row.id, bounds: row.bounds }]);
  expect(skipped).toHaveLength(1);
  expect(skipped[0]).toMatch(`bathymetry manifest: row ${row.id} skipped — regions[0] (${row.id}).`);
  expect(skipped[0]).toContain(problem);
  // A refused official row still uses up its pair of source indices.
  expect(registry.regions[0]?.enc?.sourceIndex).toBe("source_type" in row && row.source_type === "enc" ? 3 : 1);
});

test("without valid bounds a refused row has no area", () => {
  // West must be less than east, so a box written across the antimeridian, from 170 to -170, is no
  // valid one.
  expect(parse([{ ...ROW, id: undefined, bounds: [170, -10, -170, 10] }])).not.toHaveProperty("refused");
  // With no id, the row goes by its position, and its problems carry no id in brackets.
  expect(skipped).toEqual([
    "bathymetry manifest: row regions[0] skipped — regions[0].id missing; regions[0].bounds missing or invalid",
  ]);
});

// An empty array yields fifteen problems, of which four are shown. A region that is not an object
// refuses the whole document, unlike a bad row.
test.each([
  [
    [],
    "not a JSON object; interval missing or invalid; minzoom missing or invalid; maxzoom missing or invalid (+11 more)",
  ],
  [{ ...DOCUMENT, regions: [ROW, null] }, "regions[1] not an object"],
  [{ ...DOCUMENT, minzoom: 15, maxzoom: 14 }, "minzoom > maxzoom"],
  [
    { ...DOCUMENT, global_base: { ...DOCUMENT.global_base, partial: 1, version: "" } },
    "global_base.partial invalid; global_base.version invalid",
  ],
])("a bad document is refused: %#", (json, problems) => {
  expect(() => parseRegistry(json, "root")).toThrow(`Bathymetry manifest invalid — ${problems}`);
});

describe("official rows", () => {
  test("come from a document of their own, and replace rows of the same id", () => {
    const rows = officialDocRows({ v: 1, regions: [CHART] });
    const merged = withOfficialRows({ ...DOCUMENT, regions: [{ ...ROW, id: "chart" }, ROW] }, rows);
    // The survey row named "chart" is gone, and its successor stands at the end, behind "bay".
    expect(parseRegistry(merged, "root").regions.map(({ id, sourceType }) => [id, sourceType])).toEqual([
      ["bay", "sdb"],
      ["chart", "enc"],
    ]);
    const why = "official-chart registry: version 2 is not one this build reads (1)";
    // A numeric version other than 1 is told as "update"; the text "1" is no number, so that
    // document does not pass for a registry at all.
    expect(() => officialDocRows({ v: 2, regions: [] })).toThrow(new FetchFailed("update", why));
    expect(() => officialDocRows({ v: "1", regions: [] })).toThrow("official-chart registry: not the registry");
  });

  test("tell the sounding datum where they agree", () => {
    const registry = parse([ROW, CHART, { ...CHART, id: "b", sounding_datum: "MLLW", bounds: [-29.5, 46, -28, 47] }]);
    // The charts overlap from -29.5 to -29. At -29.2 they disagree, which gives no datum, just as
    // at -27, where there is no chart. The survey row has no say.
    expect([-29.9, -29.2, -28.5, -27].map((lon) => officialDatumAt(registry, lon, 46.5))).toEqual([
      "LAT",
      undefined,
      "MLLW",
      undefined,
    ]);
    // Parsing gives a chart only its footprint's address, not the shape, so its area has bounds
    // alone.
    expect(officialAreasOf(registry)).toEqual([{ bounds: ROW.bounds }, { bounds: [-29.5, 46, -28, 47] }]);
  });
});
