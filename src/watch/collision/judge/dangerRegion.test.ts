/*
 * Checks how a vessel's kind, hull and speed shape the water the own boat must keep out of. The
 * first tables pin the inputs: kind, hull and domain radii. The later ones build whole regions
 * from them and measure these along single directions, or test that one region holds another.
 */
import { describe, expect, it, test } from "vitest";
import { KNOT_MPS } from "../../../units.ts";
import { type ConvexRegion, clearanceWithin, enterFrac, insideRegion } from "./convexRegion.ts";
import { dangerRegion } from "./dangerRegion.ts";
import { defaultHull, hullOf, shipDomain, stoppingReachM } from "./vesselHull.ts";
import { vesselKey, vesselKind } from "./vesselKind.ts";

const vessel = (fields: object) => ({ cls: "A" as const, type: null, dim: null, ...fields });

/** How far the region reaches from a place that way. */
const reach = (region: ConvexRegion, dx: number, dy: number, x = 0, y = 0) => {
  // The segment runs from far out back to the place, so what is left after the entry is the
  // distance to the boundary. The place must lie inside and the direction have length 1. A miss
  // gives -1 and shows as 40,000.
  const far = 20_000;
  return far * (1 - enterFrac(region, x + dx * far, y + dy * far, x, y));
};

describe("a vessel's kind", () => {
  test.each([
    [{ type: 70, status: 2 }, "restricted", "Not under command: it cannot turn away"],
    [{ type: 31, status: 0 }, "restricted", "Towing: room for its tow astern"],
    [{ type: 70, status: 12 }, "restricted", "Pushing or towing alongside: it cannot turn away"],
    [{ type: 70 }, "commercial", "A cargo ship needs room to turn"],
    [{ type: 70, cls: "B" as const }, "small", "Comes close to us"],
    [{ type: 36 }, "small", "Comes close to us"],
    [{}, "small", "Comes close to us"],
  ])("%o is %s", (fields, kind, why) => {
    expect(vesselKind(vessel(fields))).toEqual({ kind, why });
  });

  test.each([
    [null, "vessel"],
    [0, "vessel"],
    [39, "vessel"],
    [36, "yacht"],
    [89, "tanker"],
  ])("type %s is a %s", (type, key) => {
    expect(vesselKey(type)).toBe(key);
  });
});

// Zeros count as not reported. With a length of 120 and no beam, only the beam is filled in;
// without a length, the reported beam of 5 and 5 gives way as well, to 15 and 15.
test.each([
  [{ dim: [100, 20, 0, 0] }, [100, 20, 18.75, 18.75]],
  [{ dim: [100, 20, 5, 10] }, [100, 20, 5, 10]],
  [{ dim: [0, 0, 5, 5], type: 80 }, [90, 90, 15, 15]],
  [{ type: 36 }, [25, 25, 5, 5]],
  [{ type: 70, cls: "B" as const }, [6, 6, 2, 2]],
])("the hull of %o", (fields, hull) => {
  expect(hullOf(vessel(fields) as never)).toEqual(hull);
});

it("knows what ships usually measure, need and run", () => {
  expect(defaultHull(vessel({ type: 52 }))).toEqual([30, 10]);
  // With a length of 1 the radii come out as multiples of the ship's length; the speed is in
  // knots.
  const { fore, aft, stbd, port } = shipDomain(1, 10);
  for (const [radius, expected] of [
    [fore, 5.29],
    [aft, 3.14],
    [stbd, 3.12],
    [port, 2.39],
  ] as const) {
    expect(radius).toBeCloseTo(expected, 1);
  }
  expect(shipDomain(1, 0).fore).toBeCloseTo(1.01, 2);
  expect(stoppingReachM(10 * KNOT_MPS)).toBeCloseTo(1012, 0);
});

describe("the water to keep out of", () => {
  const speed = 10 * KNOT_MPS;
  // Her hull is 100 long with its middle 10 ahead of the reported position, hence the 10 passed to
  // `reach`. The own hull of 12 by 4 lies parallel to hers, and adds 6 ahead and astern and 2 to
  // each side.
  const about = (fields: object, mps = speed) =>
    dangerRegion(vessel({ dim: [60, 40, 8, 8], ...fields }), mps, 12, 4, 0);

  it("is a ship's domain and the own hull, about the middle of hers", () => {
    const { region } = about({ type: 70 });
    const [fore, aft] = [reach(region, 1, 0, 10), reach(region, -1, 0, 10)];
    // Drawn outside the curve, never inside.
    expect(fore).toBeGreaterThanOrEqual(529 + 6 - 0.5);
    expect(fore).toBeLessThan(529 * 1.01 + 6);
    // A precision of -1 lets the value be off by up to 5 metres, which leaves room for the
    // polygon's corners outside the curve.
    expect(aft).toBeCloseTo(314 + 6, -1);
    expect(reach(region, 0, 1, 10)).toBeCloseTo(312 + 2, -1);
    expect(reach(region, 0, -1, 10)).toBeCloseTo(239 + 2, -1);
  });

  test.each([
    ["not under command, room to stop", { type: 70, status: 2 }, 1012, 0],
    ["that tows, for her tow", { type: 31, status: 0 }, 1012, 200],
    ["with a long tow, for that alone", { type: 32, status: 11 }, 1012, 400],
    ["with status 11, for a tow too", { type: 70, status: 11 }, 1012, 200],
    ["that pushes, ahead", { type: 70, status: 12 }, 1112, 0],
  ])("has for a ship %s", (_, fields, aheadM, asternM) => {
    const [plain, wide] = [about({ type: 70 }).region, about(fields).region];
    // The difference cancels the domain and the own hull, and leaves only the added room. Pushing
    // adds 100 to the stopping reach of 1012; a long tow counts 400 alone, not 400 and 200.
    expect(reach(wide, 1, 0, 10) - reach(plain, 1, 0, 10)).toBeCloseTo(aheadM, -1);
    expect(reach(wide, -1, 0, 10) - reach(plain, -1, 0, 10)).toBeCloseTo(asternM, -1);
  });

  it("is a ring about a small craft, whatever her speed", () => {
    const slow = about({ type: 36 }, 1).region;
    // Half her beam, a quarter of her length of 100, and half the own beam: 35 in all.
    expect(reach(slow, 0, 1)).toBeCloseTo(8 + 25 + 2, 0);
    expect(about({ type: 36 }, 10).region).toEqual(slow);
  });

  it("holds the hulls, and lies in the alert room, which holds its circle", () => {
    for (const fields of [{ type: 36 }, { type: 70 }, { type: 80, status: 3 }, { type: 70, dim: null }, { cls: "B" }]) {
      for (const mps of [0, 1, 5, 15]) {
        const { region, hulls, room } = about(fields, mps);
        for (const [inner, outer] of [
          [hulls, region],
          [region, room],
        ] as const) {
          for (let i = 0; i < inner.edges.length; i += 5) {
            const [x = 0, y = 0] = inner.edges.subarray(i);
            // Inner and outer may share a corner, which rounding could put just outside, so each
            // corner is first moved a billionth of the way to the outer region's middle.
            expect(insideRegion(outer, x + (outer.cx - x) * 1e-9, y + (outer.cy - y) * 1e-9)).toBe(true);
          }
        }
        const [a, b] = hullOf(vessel({ dim: [60, 40, 8, 8], ...fields }) as never);
        // Measured from the middle of her hull, each edge of the room must lie at least her length
        // and 100 metres away.
        expect(clearanceWithin(room, (a - b) / 2, 0)).toBeGreaterThanOrEqual(a + b + 100 - 1e-6);
      }
    }
  });

  it("takes the own hull any way where she has no course", () => {
    // Without a relative course the own hull counts with half its length, 6, in each direction, so
    // abeam the reach is 2 + 6 and not 2 + 2.
    const { hulls } = dangerRegion(vessel({ cls: "B", dim: [5, 5, 2, 2] }), 3, 12, 4, null);
    for (const [dx, dy, half] of [
      [1, 0, 5],
      [0, 1, 2],
    ] as const)
      expect(reach(hulls, dx, dy)).toBeGreaterThan(half + 5.999);
  });
});
