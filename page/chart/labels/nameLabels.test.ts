/*
 * These tests run placeNameLabels on a flat plane where a degree is a pixel, so expected sides can
 * be worked out by hand. They cover the wording, the side chosen by heading, the way a name gives
 * way to marks, points and earlier names, and what happens when no side is free.
 */
import { expect, it } from "vitest";
import { type NamedPoint, placeNameLabels } from "./nameLabels.ts";

const at = (lon: number, lat: number, name: string, more: Partial<NamedPoint> = {}): NamedPoint => ({
  lon,
  lat,
  name,
  stale: false,
  ...more,
});
/** A degree is a pixel. */
const project = ({ lon, lat }: NamedPoint) => ({ x: lon, y: -lat });

it("words a name with its age, and leaves a nameless point alone", () => {
  const labels = placeNameLabels([at(0, 0, "Ada", { ageText: "20 s" }), at(500, 0, "")], project, []);
  expect(labels.map(({ text }) => text)).toEqual(["Ada (20 s)"]);
});

it.each([
  ["below a boat that goes north", 10, "top"],
  ["above one that goes south", 170, "bottom"],
])("stands %s", (_, heading, anchor) => {
  expect(placeNameLabels([at(0, 0, "Ada", { heading })], project, [])).toMatchObject([{ anchor }]);
});

// Ada is 3 letters, so 21.6 px wide and 16 high. Below the point she would fill y 12 to 28 and
// meet the mark that starts at 10; beside it she fills y -8 to 8 and is clear.
it("keeps clear of marks, of other points and of names placed before", () => {
  const below = { left: -30, right: 30, top: 10, bottom: 40 };
  expect(placeNameLabels([at(0, 0, "Ada")], project, [below])).toMatchObject([{ anchor: "left" }]);
  expect(placeNameLabels([at(0, 0, "Ada"), at(0, -20, "")], project, [])).toMatchObject([{ anchor: "left" }]);
  // With a single place each, the second name has no other side to go to, so it must be hidden.
  const places = [{ anchor: "top", offset: [0, 12] }] as const;
  const [first, second] = placeNameLabels([at(0, 0, "Ada", { places }), at(1, 0, "Bert", { places })], project, []);
  expect([first?.hidden, second?.hidden]).toEqual([undefined, true]);
});

it("rather covers a mark than shows no name, unless it is to be dropped", () => {
  const everywhere = { left: -999, right: 999, top: -999, bottom: 999 };
  const [kept] = placeNameLabels([at(0, 0, "Ada")], project, [everywhere]);
  const [dropped] = placeNameLabels([at(0, 0, "Ada", { drop: true })], project, [everywhere]);
  expect([kept?.hidden, dropped?.hidden]).toEqual([undefined, true]);
});
