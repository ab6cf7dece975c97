/*
 * Checks how the record for painting the depth chart is put together, when heat narrows the
 * imagery, and in which order layers lie. The first two tests spread their changes over one set of
 * facts, so a case differs only in what it names.
 */
import { expect, test } from "vitest";
import { chartStyleOf, imageryCoverOf } from "./chartStyle.ts";
import { rankOf } from "./layerOrder.ts";

/**
 * The three intervals, 5, 2 and 10, differ so that a result tells which line settings were chosen.
 */
const facts = {
  theme: "day",
  cover: "none",
  look: "traditional",
  contoursShown: true,
  officialShown: false,
  officialKnown: true,
  feet: false,
  landShade: 40,
  freeShelf: false,
  water: {
    shiftM: 1.204,
    shallowM: 5,
    draftM: 2,
    contours: { intervalM: 5 },
    lines: { intervalM: 2 },
    charted: { intervalM: 10 },
    tide: { state: "known", at: null },
    cd: { m: 3.5, datum: "LAT" },
  },
} as const;

test("the traditional look has its land shade by day alone, and its own lines", () => {
  // The shift of 1.204 is rounded to 1.2, and `z0` is 3.5 − 1.204 = 2.296, rounded to 2.3. A null
  // `at` leaves no key in `tide`.
  expect(chartStyleOf(facts)).toEqual({
    night: false,
    cover: "chart",
    shiftM: 1.2,
    shallowM: 5,
    draftM: 2,
    contours: { intervalM: 5 },
    lines: { intervalM: 2 },
    engraved: true,
    tide: { state: "known" },
    datum: { z0: 2.3, datum: "LAT" },
    landShade: 40,
  });
  expect(chartStyleOf({ ...facts, theme: "night" })).not.toHaveProperty("landShade");
  expect(chartStyleOf({ ...facts, landShade: 0 })).not.toHaveProperty("landShade");
  const standard = chartStyleOf({ ...facts, look: "standard", contoursShown: false, officialKnown: false });
  // `toEqual` passes over keys that hold undefined; the list of keys does not.
  expect(Object.keys(standard)).toEqual(["night", "cover", "shiftM", "shallowM", "draftM", "tide"]);
  expect(chartStyleOf({ ...facts, officialShown: true, contoursShown: false }).contours).toEqual({ intervalM: 10 });
});

test("over imagery everywhere no paper hides it, and the lines are those of the user's look", () => {
  const style = chartStyleOf({ ...facts, cover: "all", officialShown: true });
  expect(style).not.toHaveProperty("engraved");
  // Official charts are shown, yet their 10 does not win here.
  expect(style.contours).toEqual({ intervalM: 2 });
});

test("the heat map keeps imagery off the water", () => {
  expect([imageryCoverOf("all", true), imageryCoverOf("all", false), imageryCoverOf("none", true)]).toEqual([
    "land",
    "all",
    "none",
  ]);
});

test("layers have their rank by name or by the longest beginning, and unknown ones are on top", () => {
  const bottomUp = [
    "bg",
    "depth-chart",
    "feat-osm-pt",
    "vessel-trail-case",
    "probe-fill",
    "probe-line-case",
    "probe-line",
    "ops-track",
    "anchor-pin",
    "vessel-boat",
    "search-pin",
    "something new",
  ];
  expect(bottomUp.toSorted((a, b) => rankOf(a) - rankOf(b))).toEqual(bottomUp);
  // The sort is stable, so equal ranks would pass the check above; this one rules them out.
  expect(new Set(bottomUp.map(rankOf)).size).toBe(bottomUp.length);
});
