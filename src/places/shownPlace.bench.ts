// What stands on the chart, worked out anew at each change of 5,000 places.
import { bench, describe } from "vitest";
import { parsePlaceRecord } from "./placeRecord.ts";
import { NO_STANDING, visiblePlaces } from "./shownPlace.ts";

const PLACES = 5000;
/**
 * Parsed once, outside the benches, so that the parser's time is not measured.
 */
const published = Array.from({ length: PLACES }, (_, i) =>
  parsePlaceRecord(
    { id: `p${i}`, kind: "anchorage", name: `Cove ${i}`, lat: 40, lon: i / 1000, source: "sailor", author_id: `a${i}` },
    "",
  ),
);
/**
 * With nobody blocked and no chart needed, no place is filtered out or copied for its blocked
 * parts.
 */
const nothing = { published, needsChart: false, isCharted: () => true, standing: NO_STANDING, account: "a1" };
/**
 * The ids step by seven from p0 to p343, so each edit finds a published place and none is changed
 * twice.
 */
const writes = Array.from({ length: 50 }, (_, i) => ({
  item: { id: `w${i}`, rpc: "place_edit", args: { p_id: `p${i * 7}`, p_rev: 1, p_fields: { name: "New" } } } as const,
  state: { state: "waiting", message: "", refusal: null, match: null } as const,
}));

describe(`${PLACES} places`, () => {
  bench("as published", () => {
    visiblePlaces({ ...nothing, writes: [] });
  });
  bench("with 50 changes that wait", () => {
    visiblePlaces({ ...nothing, writes });
  });
});
