/*
 * Checks the edits of a plan on one small route, a to b to c, whose first leg has a routed way and
 * whose second is plain. Nearly every edited plan goes through `valid`, which parses it again, so
 * a test fails when an edit gives a graph that can't be read back. The order of stops is compared
 * as a string of ids along the active way. The last tests cover how a leg is cut into runs for
 * drawing and how plans in the older form are read.
 */
import { expect, it } from "vitest";
import { activePath, legRuns, viaStop } from "./activePath.ts";
import { migratePlan } from "./legacyPlan.ts";
import { copyPlan, deleteStop, editStop, insertStop, linearGraph, replaceStops, reversePlan } from "./planEdits.ts";
import { emptyGraph, type Plan, parsePlan, type RouteLeg, type RouteStop, type Vertex } from "./planRecord.ts";
import { acceptRoutedLegs } from "./routedLegs.ts";

const stop = (id: string, lat: number, more: Partial<RouteStop> = {}): RouteStop => ({
  id,
  name: "",
  lat,
  lon: -30,
  ...more,
});
const [a, b, c] = [stop("a", 46), stop("b", 46.1), stop("c", 46.2)];
const way: Vertex[] = [
  [46, -30],
  [46.03, -30.02],
  [46.07, -30.02],
  [46.1, -30],
];
/**
 * The numbers in `shallow` are places in `path`: the stretch runs from vertex 1 to vertex 3, at a
 * depth of 1.5.
 */
const routed: RouteLeg = {
  from: "a",
  to: "b",
  path: way,
  unchecked: { start: true },
  routedFor: { draft: 2, ukc: 1, level: 0 },
  shallow: [[1, 3, 1.5]],
};
const planOf = (graph: Plan["graph"]): Plan => ({
  id: "p",
  name: "Home",
  notes: "",
  source: "user",
  createdAt: 1,
  updatedAt: 5,
  graph,
});
const plan = planOf(linearGraph([a, b, c], [routed]));
const wayOf = (of: Plan) =>
  activePath(of)
    .points.map(({ id }) => id)
    .join("");
/** Every edit must give a plan that can be read back. */
const valid = (of: Plan | undefined): Plan => {
  const read = parsePlan(of);
  expect(read, "the edit is taken").toBeDefined();
  return read as Plan;
};

it("the first stop, one at the end, and one on a routed way, whose halves keep what is known of them", () => {
  const one = valid(insertStop(planOf(emptyGraph()), a, null));
  expect(wayOf(valid(insertStop(one, b, "a")))).toBe("ab");
  // x lies exactly on vertex 2, so that vertex becomes the shared end of both halves and is not
  // doubled.
  const split = valid(insertStop(plan, stop("x", 46.07, { lon: -30.02 }), "a", "b", 2));
  expect(wayOf(split)).toBe("axbc");
  const [first, second] = split.graph.legs;
  // The stretch from 1 to 3 is cut at x: 1 to 2 stays here, and the rest is counted anew from x as
  // 0 to 1.
  expect(first).toEqual({ ...routed, to: "x", path: way.slice(0, 3), shallow: [[1, 2, 1.5]] });
  expect(second).toMatchObject({ path: way.slice(2), shallow: [[0, 1, 1.5]] });
  // Only the start of the whole way was unchecked, and that went with the first half.
  expect(second).not.toHaveProperty("unchecked");
});

it("a stop that goes leaves a way past it; a checked way never gives way to a straight line", () => {
  expect(wayOf(valid(deleteStop(plan, "b")))).toBe("ac");
  // Taking away the first stop moves the start to the next one, until none is left and the start
  // is null.
  expect(valid(deleteStop(valid(deleteStop(valid(deleteStop(plan, "a")), "b")), "c")).graph).toEqual(emptyGraph());
  // a to m to b beside the checked way from a to b, with the alternate's legs first.
  const graph = { ...plan.graph, stops: [a, b, c, stop("m", 46.05)] };
  // Without m its legs join into a plain one from a to b, which comes before the routed one with
  // the same ends. The routed one must win and takes the first place.
  const fork = valid(planOf({ ...graph, legs: [{ from: "a", to: "m" }, { from: "m", to: "b" }, ...graph.legs] }));
  expect(valid(deleteStop(fork, "m")).graph.legs[0]).toEqual(routed);
});

it("a moved stop makes the ways at it stale, and refused fields change nothing", () => {
  const moved = valid(replaceStops(plan, [a, { ...b, lat: 46.11 }, c]));
  // Only a leg with a path can go stale; the plain one from b to c has nothing to find anew.
  expect(moved.graph.legs).toEqual([
    { from: "a", to: "b", path: [], stale: true },
    { from: "b", to: "c" },
  ]);
  expect(() => replaceStops(plan, [a, b])).toThrow("use graph insertion/deletion");
  // The name is trimmed, and a note of blanks counts as none.
  const dated = valid(editStop(plan, "b", { name: " Kioni ", note: " ", arrive: "2026-08-02" }));
  expect(dated.graph.stops[1]).toEqual({ ...b, name: "Kioni", arrive: "2026-08-02" });
  // A departure before the arrival is refused, so the edit gives nothing.
  expect(editStop(dated, "b", { depart: "2026-08-01" })).toBeUndefined();
  expect(valid(editStop(dated, "b", { arrive: "" })).graph.stops[1]).toEqual({ ...b, name: "Kioni" });
});

it("turned round twice a plan is what it was; a copy has its shape and no stop of it", () => {
  const back = valid(reversePlan(plan, 0));
  // The clock given is 0, behind the plan's 5, yet the time of change still goes up by one.
  expect([wayOf(back), back.updatedAt]).toEqual(["cba", 6]);
  // On a path whose last vertex is 3, the stretch from 1 to 3 turns into 0 to 2, and the unchecked
  // start becomes the end.
  expect(back.graph.legs[1]).toMatchObject({ unchecked: { end: true }, shallow: [[0, 2, 1.5]] });
  expect(reversePlan(back, 0).graph).toEqual(plan.graph);
  let next = 0;
  const copy = valid(copyPlan(plan, () => `n${next++}`, 9));
  // Stops take their new ids before the plan does, hence n0 to n2 for them.
  expect([copy.name, wayOf(copy)]).toEqual(["Home copy", "n0n1n2"]);
});

it("a found way brings its alternate over the shallows, which replaces the app's own and no other", () => {
  const own = stop("mine", 46.05, { name: "Kioni", note: "the bay inside the point" });
  const forked = valid(
    planOf({
      ...plan.graph,
      stops: [a, b, c, own],
      legs: [...plan.graph.legs, { from: "a", to: "mine" }, { from: "mine", to: "b" }],
    }),
  );
  // The line over the shallows has its middle vertex at the very spot of the user's own stop,
  // which must still be kept apart from the app's alternate.
  const line: RouteLeg = {
    from: "a",
    to: "b",
    path: [
      [46, -30],
      [46.05, -30],
      [46.1, -30],
    ],
    routedFor: { draft: 2, ukc: 1, level: 0 },
    shallow: [[0, 2, 1]],
  };
  let next = 0;
  const naming = { newId: () => `${next++}`, name: "Over the shallows" };
  const once = valid(acceptRoutedLegs(forked, [{ leg: routed, line }], naming));
  expect(viaStop(once.graph, "a", "b")).toMatchObject({ id: "shallow-0", name: "Over the shallows", lat: 46.05 });
  expect(once.graph.stops).toContainEqual(own);
  expect(wayOf(once)).toBe("abc");

  const chosen = valid({ ...once, graph: { ...once.graph, choices: { a: "shallow-0" } } });
  const renamed = valid(editStop(chosen, "shallow-0", { name: "At high water" }));
  const twice = valid(acceptRoutedLegs(renamed, [{ leg: routed, line }], naming));
  // `newId` would give another number by now. The alternate keeps its id, so the choice at a still
  // leads to it, and the user's name for it stays.
  expect(viaStop(twice.graph, "a", "b")).toMatchObject({ id: "shallow-0", name: "At high water" });
  expect(activePath(twice).points[1]?.id).toBe("shallow-0");
  // A found way that comes without such a line takes the alternate away again.
  expect(viaStop(valid(acceptRoutedLegs(twice, [{ leg: routed }], naming)).graph, "a", "b")).toBeUndefined();
});

it("a way is drawn in runs of one look", () => {
  const looks = legRuns(activePath(plan), 1).map(({ path, unchecked, shallow }) => [
    path.length,
    unchecked,
    shallow === true,
  ]);
  // The runs share vertex 1, where the unchecked piece ends and the shallow stretch begins, so
  // four vertices give 2 and 3.
  expect(looks).toEqual([
    [2, true, false],
    [3, false, true],
  ]);
});

it("a plan of an earlier build is read: its line becomes a way, one that ends elsewhere is to be found anew", () => {
  const old = {
    id: "p",
    name: "Home",
    createdAt: 1,
    updatedAt: 2,
    points: [a, { ...stop("v", 46.05), auto: true, approach: true }, b, c],
  };
  // v is the only marked point, so its `approach` leaves both ends unchecked.
  const read = migratePlan(old);
  expect(read?.graph.legs[0]).toEqual({
    from: "a",
    to: "b",
    path: [
      [46, -30],
      [46.05, -30],
      [46.1, -30],
    ],
    unchecked: { start: true, end: true },
  });
  const astray = migratePlan({
    ...old,
    legs: [
      {
        from: "b",
        to: "c",
        path: [
          [46.1, -30],
          [46.3, -30],
        ],
      },
    ],
  });
  // The path ends at 46.3 but c lies at 46.2.
  expect(astray?.graph.legs[1]).toEqual({ from: "b", to: "c", path: [], stale: true });
  // a and c are not neighbours, and such a leg refuses the whole plan.
  expect(migratePlan({ ...old, legs: [{ from: "a", to: "c", path: way }] })).toBeUndefined();
});
