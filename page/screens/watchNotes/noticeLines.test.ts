/*
 * Pins the exact English wording for hazards and for passing vessels. Each row of the table calls
 * the wording function while the table is built, so the test body only compares two finished
 * values.
 */
import { expect, test } from "vitest";
import { collisionText, passText } from "../../model/ais/passWords.ts";
import { hazardText } from "./noticeLines.ts";

const hazard = { id: "1", label: "Rock awash", at: { lat: 50, lon: -2 }, aheadM: 230 };
const ship = { name: "ADA", type: 70 };

// An angle of 2° is within the 3° that count as dead ahead, and -12.4° is rounded to 12° with its
// sign turned into "to port".
test.each([
  [hazardText({ ...hazard, mode: "inside", relativeDeg: null }), "Rock awash · here"],
  [hazardText({ ...hazard, mode: "projected", relativeDeg: 2 }), "Rock awash · 230 m ahead · dead ahead"],
  [hazardText({ ...hazard, mode: "projected", relativeDeg: -12.4 }), "Rock awash · 230 m ahead · 12° to port"],
  [passText({ cpaM: 120, tcpaS: 300 }), "Passes 120 m from you in 5 min"],
  [passText({ cpaM: 10, tcpaS: 0 }), "Comes straight at you now"],
  [passText({ cpaM: null, tcpaS: 0 }), null],
  [told(ship, 120, 45), "ADA (cargo ship) passes 120 m from you in 45 s"],
  [told({ name: null, type: 70 }, 10, 0), "A cargo ship comes straight at you now"],
])("%s", (words, expected) => {
  expect(words).toBe(expected);
});

/**
 * A function declaration, so that the table above can already call it. Only name, type, distance
 * and time vary between rows; the rest fills out the shape of a judged target.
 */
function told({ name, type }: { readonly name: string | null; readonly type: number }, cpaM: number, tcpaS: number) {
  const place = { mmsi: 1, lat: 50, lon: -2, t: 0, source: "local", cls: "A", callsign: null, dim: null } as const;
  const judged = { p: 1, kind: "commercial", why: "", horizonS: 0, score: 0 } as const;
  const flags = { course: true, courseHeld: true, counts: true };
  return collisionText({ target: { ...place, name, type }, a: { ...judged, ...flags, cpaM, tcpaS } });
}
