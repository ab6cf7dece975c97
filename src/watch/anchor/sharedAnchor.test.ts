/*
 * Checks that anchors from outside are parsed strictly in their required fields and leniently in
 * the optional ones, and that their identity text and berth heading come out right. The shared
 * fixtures are valid, so each case spoils one field of them.
 */
import { describe, expect, it } from "vitest";
import {
  anchorIdentity,
  anchorMarkKey,
  migratedAnchor,
  parseSharedAnchor,
  parseTiedUp,
  tiedAxisDeg,
} from "./sharedAnchor.ts";

const place = { lat: 10, lon: -60 };
const anchor = { ...place, radiusM: 35, setAt: 1000 };
/**
 * The longest chain that is still accepted, and the lowest roller: 2000.1 and -1 below fall just
 * outside.
 */
const chain = { m: 2000, given: true, depthM: null, rollerM: 0 };
const tied = { hull: [place, place, place], bow: place, anchor: place };

describe("an anchor from outside", () => {
  it("is copied field by field in the order that its text is compared by", () => {
    const given = {
      migrated: 1,
      hullPoint: "boat-gps-bow",
      tied,
      chain,
      more: 1,
      setAt: 1000,
      radiusM: 9.74,
      ...place,
    };
    // Compared as text, since toEqual would overlook the order of the keys.
    expect(JSON.stringify(parseSharedAnchor(given))).toBe(
      JSON.stringify({ ...place, radiusM: 9.5, setAt: 1000, chain, tied, hullPoint: "boat-gps-bow", migrated: true }),
    );
  });

  it.each([{ radiusM: 0.5 }, { radiusM: 341 }, { radiusM: "35" }, { setAt: Number.NaN }, { lat: 91 }, { lat: "51" }])(
    "is refused with %j",
    (wrong) => {
      expect(parseSharedAnchor({ ...anchor, ...wrong })).toBeUndefined();
    },
  );

  // The first chain lacks depthM: null is allowed there, undefined is not.
  it.each([
    { chain: { m: 30, given: true, rollerM: 1 } },
    { chain: { ...chain, m: 2000.1 } },
    { chain: { ...chain, rollerM: -1 } },
    { tied: { ...tied, hull: [place, place] } },
    { tied: { ...tied, hull: Array(13).fill(place) } },
    { tied: { ...tied, hull: [place, place, { lat: 10 }] } },
    { tied: { ...tied, bow: null } },
    { hullPoint: "stern" },
    { migrated: 0 },
  ])("loses %j alone", (wrong) => {
    expect(parseSharedAnchor({ ...anchor, ...wrong })).toEqual(anchor);
  });
});

it("names a set of the anchor by its time and place", () => {
  const set = { ...anchor, setAt: 1700000000000.5, lat: 51.5, lon: -12.34567895 };
  // Math.round takes halves upwards, so -123456789.5 becomes -123456789.
  expect(anchorIdentity(set)).toBe("1700000000001:515000000:-123456789");
  expect(anchorMarkKey({ anchor: set })).toBe("1700000000001:515000000:-123456789:");
  expect(anchorMarkKey({ anchor: set, raisedAt: 5 })).toBe("1700000000001:515000000:-123456789:5");
});

it("marks an anchor that the page's watch brought", () => {
  expect(migratedAnchor({ ...place, time: 7 }, 20, chain)).toEqual({
    ...place,
    radiusM: 20,
    setAt: 7,
    chain,
    migrated: true,
  });
});

// Across the date line a plain mean fails: 179.9 and -179.7 would give 0.1. Unwrapped, the second
// is 180.3, the mean 180.1, which wraps to -179.9.
it.each([
  [179.9, -179.7, -179.9],
  [179.9998, -179.9998, -180],
  [-179.9998, 179.9998, -180],
  [-60, -59.8, -59.9],
])("finds the stern between %d and %d", (a, b, middle) => {
  const hull = [{ lat: 10, lon: a }, { lat: 10, lon: b }, place];
  // The bow lies due east of the stern's middle, hence 90 degrees.
  const berth = parseTiedUp({ ...tied, hull, bow: { lat: 10, lon: middle + 0.001 } });
  expect(berth && tiedAxisDeg(berth)).toBeCloseTo(90, 3);
});
