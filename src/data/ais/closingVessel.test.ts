/*
 * Checks how a vessel is carried on from her last report and how a judged approach turns into a
 * countdown with ghost positions. The expected places are worked out by plain geometry and
 * compared as metres east and north of the start.
 */
import { expect, test } from "vitest";
import { metresFrom } from "../../geo.ts";
import { KNOT_MPS } from "../../units.ts";
import type { AisTarget } from "./aisTarget.ts";
import { classifyClosing, deadReckonAis } from "./closingVessel.ts";

const ship: AisTarget = {
  ...{ mmsi: 1, lat: 50, lon: -2, t: 0, source: "local", cls: "A", sog: 10, cog: 90, hdg: 92 },
  ...{ name: null, callsign: null, type: null, dim: null },
};
const speed = 10 * KNOT_MPS;

test("a vessel is carried on straight, or along the arc that she turns on", () => {
  const straight = deadReckonAis({ ...ship, rot: 0 }, 20);
  expect(metresFrom(ship, straight)).toEqual([expect.closeTo(20 * speed, 3), expect.closeTo(0, 3)]);
  expect(straight).toMatchObject({ dir: 92, ve: expect.closeTo(speed, 5) });
  // A quarter of a circle in 20 seconds.
  const turned = deadReckonAis({ ...ship, rot: 270 }, 20);
  // At 270 degrees a minute she turns 90 degrees in 20 seconds, and speed over turn rate gives a
  // radius of about 65 m. Starting east and turning right, she ends one radius east and one south,
  // with her heading gone from 92 to 182.
  const radius = speed / (Math.PI / 2 / 20);
  expect(metresFrom(ship, turned)).toEqual([expect.closeTo(radius, 3), expect.closeTo(-radius, 3)]);
  expect(turned).toMatchObject({ dir: 182, vn: expect.closeTo(-speed, 5) });
  expect(deadReckonAis({ ...ship, sog: 0 }, 20)).toMatchObject({ lat: 50, lon: -2, ve: 0, vn: 0, dir: 92 });
  // Nobody knows where she went since.
  expect(deadReckonAis(ship, 500)).toMatchObject({ lat: 50, lon: -2, ve: 0 });
});

test("the other vessel's ghost goes on from now, the own one from the judgement", () => {
  const vessel = { lat: 50, lon: -2, ve: 5, vn: 0, underway: true };
  const own = { lat: 50, lon: -1.99, ve: 0, vn: 2 };
  const judged = { cpaM: 80, tcpaS: 100, sinceS: 10, vessel, own };
  const closing = classifyClosing(judged);
  expect(closing).toMatchObject({ kind: "closing", remainS: 90, ghost: { vesselDir: 90, ownHeading: 0 } });
  if (closing.kind !== "closing" || !closing.ghost) throw new Error("no ghost");
  // Of the 100 seconds, 10 have passed since the judgement. The other vessel runs 5 m/s for the
  // remaining 90, which is 450 m; the own boat runs 2 m/s for the full 100, which is 200 m.
  expect(metresFrom(vessel, closing.ghost.vessel)[0]).toBeCloseTo(450, 3);
  expect(metresFrom(own, closing.ghost.own)[1]).toBeCloseTo(200, 3);
  // An own boat without speed leaves no ghost to draw, but the approach still counts as closing.
  expect(classifyClosing({ ...judged, own: { ...own, vn: 0 } })).toMatchObject({ kind: "closing", ghost: null });
  expect(classifyClosing({ ...judged, sinceS: 101 })).toEqual({ kind: "notClosing" });
  expect(classifyClosing({ ...judged, cpaM: null })).toEqual({ kind: "notClosing" });
});
