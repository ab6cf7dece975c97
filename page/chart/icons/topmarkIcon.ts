// The topmarks of buoys and beacons.
import type { ColourCode, Topmark } from "../../../src/chart/marks/buoyBeaconId.ts";
import { box, circle, type Drawing, type DrawnPath, line, shape } from "./drawing.ts";

/**
 * The offsets of 3.6 below rely on this height: a cone whose top is at u - 3.6 ends exactly on
 * `u`.
 */
const CONE = { half: 3.4, height: 3.6 } as const;

const coneUp = (top: number): string =>
  shape([12, top], [12 + CONE.half, top + CONE.height], [12 - CONE.half, top + CONE.height]);
const coneDown = (top: number): string => shape([12 - CONE.half, top], [12 + CONE.half, top], [12, top + CONE.height]);

/** Its shapes from the top down; `u` is its lowest edge. */
const SHAPES: Readonly<Record<Topmark, (u: number) => readonly string[]>> = {
  // A pair pointing the same way leaves a gap of 0.4 between its cones, since the upper one ends
  // at u - 4. Where bases or points meet, the lower cone starts at u - 3.8 and the gap is only
  // 0.2.
  cu: (u) => [coneUp(u - 3.6)],
  cd: (u) => [coneDown(u - 3.6)],
  "2cu": (u) => [coneUp(u - 7.6), coneUp(u - 3.6)],
  "2cd": (u) => [coneDown(u - 7.6), coneDown(u - 3.6)],
  "2cb": (u) => [coneUp(u - 7.6), coneDown(u - 3.8)],
  "2cp": (u) => [coneDown(u - 7.6), coneUp(u - 3.8)],
  s: (u) => [circle(12, u - 2, 1.9)],
  "2s": (u) => [circle(12, u - 6.2, 1.9), circle(12, u - 2, 1.9)],
  cy: (u) => [box(9.6, u - 4.4, 4.8, 4.4)],
  sq: (u) => [box(9.8, u - 4.4, 4.4, 4.4)],
  bd: (u) => [box(8.4, u - 3.6, 7.2, 3.6)],
  rh: (u) => [shape([12, u - 5.2], [14.6, u - 2.6], [12, u], [9.4, u - 2.6])],
  // Both strokes are joined into one string, so the cross counts as one shape and takes one
  // colour.
  x: (u) => [line([9.6, u - 4.8], [14.4, u]) + line([14.4, u - 4.8], [9.6, u])],
  cr: (u) => [line([12, u - 5], [12, u]) + line([9.6, u - 3.4], [14.4, u - 3.4])],
  t: (u) => [shape([12, u - 5], [15.6, u - 5], [14.6, u - 3.6], [15.6, u - 2.2], [12, u - 2.2])],
};

/** Drawn as lines: their colour lies on a wider line of ink. */
const CROSSES: ReadonlySet<Topmark> = new Set(["x", "cr"]);

export function topmarkDrawing(topmark: Topmark, colours: readonly ColourCode[], bottom: number): Drawing {
  // Colours go to the shapes from the top down. If there are too few, the last one repeats, so
  // ["R"] makes both cones of a pair red; an empty list gives black.
  const colourOf = (i: number): ColourCode => colours[i] ?? colours.at(-1) ?? "B";
  // Raised by 0.4 because the outline, 1 wide, reaches half its width beyond the shape.
  return SHAPES[topmark](bottom - 0.4).flatMap((path, i): DrawnPath[] =>
    CROSSES.has(topmark)
      ? [
          { path, stroke: "ink", width: 3 },
          { path, stroke: colourOf(i), width: 1.5 },
        ]
      : [{ path, fill: colourOf(i), stroke: "ink", width: 1 }],
  );
}
