/*
 * Drives PlanEditing by taps, picks, moves and deletions against a small store that holds one
 * plan, and reads the result back as the longitudes along the active path. The fixed cases cover
 * the order of waypoints, Undo, an emptied plan and a change from elsewhere. The seeded test then
 * makes random edits, checks the plan after each one, and walks back through the states it noted.
 */
import { expect, test } from "vitest";
import type { LatLon } from "../../../src/geo.ts";
import { activePath } from "../../../src/route/activePath.ts";
import { withAlternate } from "../../../src/route/planForks.ts";
import { type Plan, parsePlan, type RouteLeg, type RouteStop } from "../../../src/route/planRecord.ts";
import { madePlan } from "../../../test/made/madePlan.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { type EditTap, PlanEditing } from "./planEditing.ts";

/**
 * The store must hand out the same object from plan() that put() answered, since canUndo compares
 * the two by identity. An invalid plan leaves the held one as it was.
 */
function edited() {
  let held = madePlan();
  const store = {
    plan: () => held,
    put: (plan: Plan) => {
      held = parsePlan(plan) ?? held;
      return held;
    },
  };
  const editing = new PlanEditing(store, "p", () => {});
  const tap = (lon: number, more: Partial<EditTap> = {}) =>
    editing.tap({ at: { lat: 38, lon }, stopId: null, leg: null, ...more });
  const way = () => activePath(held).points.map(({ lon }: LatLon) => lon);
  return { editing, tap, way, store };
}

test("taps add waypoints at the end and on a line, and Undo takes each back", () => {
  const { editing, tap, way, store } = edited();
  tap(20);
  tap(21);
  const [from, to] = activePath(store.plan()).points.map(({ id }) => id) as [string, string];
  // With a leg given, the waypoint goes between that leg's ends, and is picked at once.
  tap(20.5, { leg: { from, to } });
  expect(way()).toEqual([20, 20.5, 21]);
  // The new one is picked: a tap elsewhere only lets go of it.
  tap(25);
  expect([way(), editing.selected]).toEqual([[20, 20.5, 21], undefined]);

  editing.pick(from);
  editing.rename("  Kastos ");
  editing.move(from, { lat: 38, lon: 19 });
  // A second finger called a drag off: Undo must not stop at what did not change.
  editing.move(from, { lat: 38, lon: 19 });
  expect([way(), editing.selected?.name]).toEqual([[19, 20.5, 21], "Kastos"]);
  editing.deleteSelected();
  expect(way()).toEqual([20.5, 21]);
  // Six edits make six steps: three taps, the rename, the first move and the deletion. Undoing the
  // rename changes no longitude, which is why [20, 20.5, 21] stands there twice.
  const undone = [];
  while (editing.canUndo) {
    editing.undo();
    undone.push(way());
  }
  expect(undone).toEqual([[19, 20.5, 21], [20, 20.5, 21], [20, 20.5, 21], [20, 21], [20], []]);
});

test("a plan that was emptied and is kept has all its waypoints again", () => {
  const { tap, way, store } = edited();
  for (const lon of [20, 21, 22]) tap(lon);
  // A fresh editor begins with three waypoints and no steps, so the earliest graph it remembers is
  // the full one, and bringBack looks for just that.
  const editing = new PlanEditing(store, "p", () => {});
  // The loop runs over the list as it was at the start; deletions put new graphs in the store and
  // do not shorten it.
  for (const { id } of store.plan().graph.stops) {
    editing.pick(id);
    editing.deleteSelected();
  }
  expect(way()).toEqual([]);
  editing.bringBack();
  expect(way()).toEqual([20, 21, 22]);
});

test("what another device changed meanwhile is not taken back", () => {
  const { editing, tap, way, store } = edited();
  tap(20);
  const { graph } = store.plan();
  // Puts a new object past the editor, as a sync would. The editor's latest plan is then no longer
  // the held one, and its steps are blocked.
  store.put({ ...store.plan(), graph: { ...graph, stops: graph.stops.map((stop) => ({ ...stop, lon: 30 })) } });
  expect(editing.canUndo).toBe(false);
  editing.undo();
  // This edit starts a new history with one step, so the next Undo stops at [30] and nothing older
  // can be reached.
  tap(31);
  editing.undo();
  expect([way(), editing.canUndo]).toEqual([[30], false]);
});

test.each([1, 2, 3, 4, 5, 6])(
  "seed %i: any series of edits leaves a valid plan, and Undo gives back each state before",
  (seed) => {
    const random = new SeededRandom(seed);
    const { store } = edited();
    // Longitudes span the full range, so legs across the 180° meridian come up too.
    const place = () => ({ lat: random.between(37, 39), lon: random.between(-180, 180) });
    const graphOf = () => JSON.stringify(store.plan().graph);
    const editing = new PlanEditing(store, "p", () => {}, { endsFirst: random.chance(0.3) });
    const forked = () => {
      const { points } = activePath(store.plan());
      const [first] = points;
      const plan = first && withAlternate(store.plan(), random.pick([first, ...points]).id, `fork-${seed}`);
      if (plan) store.put(plan);
    };
    const before: string[] = [];
    // 150 edits stay below the 200 steps that the editor remembers, so none of them falls out of
    // the history.
    for (let i = 0; i < 150; i++) {
      // What comes from the waypoint's card is no edit of the chart's: it ends what can be taken back.
      if (i === 40) {
        forked();
        before.length = 0;
      }
      const { stops, legs } = store.plan().graph;
      const [stop] = stops.length > 0 ? [random.pick(stops as [RouteStop, ...RouteStop[]])] : [];
      const [leg] = legs.length > 0 ? [random.pick(legs as [RouteLeg, ...RouteLeg[]])] : [];
      const was = graphOf();
      const edit = random.pick([
        () => editing.tap({ at: place(), stopId: null, leg: null }),
        () => editing.tap({ at: place(), stopId: null, leg: leg ?? null }),
        () => leg && editing.hold(place(), leg),
        () => stop && editing.pick(stop.id),
        () => stop && editing.move(stop.id, place()),
        () => editing.rename(`Name ${i}`),
        () => editing.deleteSelected(),
      ]);
      edit();
      expect(parsePlan(store.plan())).toEqual(store.plan());
      // A pick, or an edit that was refused, leaves the graph's text alone and is no step for
      // Undo.
      if (graphOf() !== was) before.push(was);
    }
    // Guards the test itself: a series that hardly changed anything would prove little.
    expect(before.length).toBeGreaterThan(20);
    // Newest first, in the order in which Undo gives the states back.
    for (const graph of before.toReversed()) {
      editing.undo();
      expect(graphOf()).toBe(graph);
    }
  },
);
