import { expect, test } from "vitest";
import { LIT_SHIPS, type LitShipId, type SeenFrom, seenLights, VIEWS } from "./lights.ts";

/** From the top downwards, then from left to right: w(hite), r(ed), g(reen), y(ellow). */
function told(id: LitShipId, view: SeenFrom): string {
  const { lights } = LIT_SHIPS.find((ship) => ship.id === id) ?? { lights: [] };
  return [...seenLights(lights, view)]
    .sort((a, b) => b.up - a.up || a.x - b.x)
    .map(({ colour }) => colour[0])
    .join("");
}

/** As the rules list them: from ahead, from her starboard side, from astern. */
test.each([
  ["short", "wgr", "wg", "w"],
  ["long", "wwgr", "wwg", "w"],
  ["sail", "gr", "g", "w"],
  ["towing", "wwwgr", "wwwg", "yw"],
  ["fishing", "rwgr", "rwg", "rww"],
  ["trawling", "gwgr", "gwg", "gww"],
  ["notCommand", "rrgr", "rrg", "rrw"],
  ["restricted", "rwwrgr", "rwwrg", "rwrw"],
  ["aground", "rrw", "rrw", "rrw"],
  ["anchored", "w", "w", "w"],
] as const)("%s", (id, ahead, abeam, astern) => {
  const views = Object.keys(VIEWS) as SeenFrom[];
  expect(views.map((view) => [...told(id, view)].sort().join(""))).toEqual(
    [ahead, abeam, astern].map((lights) => [...lights].sort().join("")),
  );
  const { lights } = LIT_SHIPS.find((ship) => ship.id === id) ?? { lights: [] };
  for (const view of views) {
    const places = seenLights(lights, view).map(({ x, up }) => `${x.toFixed(1)} ${up}`);
    expect([view, new Set(places).size]).toEqual([view, places.length]);
  }
  // Who looks at her bow has her starboard side on the left.
  if (ahead.endsWith("gr")) expect(told(id, "ahead")).toMatch(/gr$/);
});
