/*
 * Parses one sound plan and altered copies of it. withGraph lays changed keys over the sound
 * graph, so a refusal comes from those keys alone. Damage to the graph's structure costs the whole
 * plan, damage to routedFor only that record.
 */
import { expect, it } from "vitest";
import { type Plan, parsePlan, type RouteGraph } from "./planRecord.ts";

const stop = (id: string, lat: number) => ({ id, name: "", lat, lon: -30 });
/**
 * Two ways from a meet again at c. That is allowed: only a leg back to a stop still open on the
 * same way makes a circle.
 */
const graph: RouteGraph = {
  start: "a",
  stops: [stop("a", 46), stop("b", 46.1), stop("c", 46.2)],
  legs: [
    { from: "a", to: "b" },
    {
      from: "b",
      to: "c",
      path: [
        [46.1, -30],
        [46.15, -30.01],
        [46.2, -30],
      ],
      routedFor: { draft: 2, ukc: 1, level: 0 },
    },
    { from: "a", to: "c" },
  ],
  choices: { a: "c" },
};
const plan: Plan = { id: "p", name: "Home", notes: "", source: "user", createdAt: 1, updatedAt: 2, graph };
const withGraph = (changes: object) => parsePlan({ ...plan, graph: { ...graph, ...changes } });

it("a plan is read as it was written, and only its own fields are kept", () => {
  // The parsed choices have no prototype, the ones above do; toEqual overlooks that, toStrictEqual
  // would not.
  expect(parsePlan(JSON.parse(JSON.stringify({ ...plan, extra: 1 })))).toEqual(plan);
});

it.each<[string, object]>([
  ["a start that is no stop", { start: "x" }],
  ["no start though there are stops", { start: null }],
  ["two legs with the same ends", { legs: [...graph.legs, { from: "a", to: "b" }] }],
  ["a way round in a circle", { legs: [...graph.legs, { from: "c", to: "a" }] }],
  ["a stop that no way reaches", { stops: [...graph.stops, stop("d", 46.3)] }],
  ["a choice that is no leg", { choices: { b: "a" } }],
  [
    "a path that ends elsewhere",
    {
      legs: [
        {
          from: "a",
          to: "b",
          path: [
            [46, -30],
            [46.5, -30],
          ],
        },
        ...graph.legs.slice(1),
      ],
    },
  ],
  ["an empty path that is not stale", { legs: [{ from: "a", to: "b", path: [] }, ...graph.legs.slice(1)] }],
  ["a day that there is not", { stops: [{ ...stop("a", 46), arrive: "2026-02-30" }, ...graph.stops.slice(1)] }],
])("%s is no plan", (_, changes) => {
  expect(withGraph(changes)).toBeUndefined();
});

it("a stale leg waits with an empty path; a damaged record of what a way was found for is left out", () => {
  const stale = withGraph({ legs: [{ from: "a", to: "b", path: [], stale: true }, ...graph.legs.slice(1)] });
  expect(stale?.graph.legs[0]).toEqual({ from: "a", to: "b", path: [], stale: true });
  const [plain, routed] = graph.legs;
  // A draft given as text drops routedFor, and shallow goes with it, although [0, 1, 2] would fit
  // a path of three vertices: stretches are read only beside a sound routedFor.
  const damaged = withGraph({
    legs: [plain, { ...routed, routedFor: { draft: "2" }, shallow: [[0, 1, 2]] }, graph.legs[2]],
  });
  expect(damaged?.graph.legs[1]).toEqual({ from: "b", to: "c", path: routed?.path });
});
