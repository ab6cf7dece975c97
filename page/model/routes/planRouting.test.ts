/*
 * Runs PlanRouting with a real PlanStore and RoutesController, while a stub client answers each
 * leg from a function that the test supplies. The client notes the parameters of every search and
 * can hold its answer back, which lets a test edit, drag or cancel in the middle of one. Results
 * arrive later, so the tests wait for the plan's legs, the status or the notices to change. Boat
 * and answers can be swapped between searches.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test, vi } from "vitest";
import { activePath, hasRoutedPath } from "../../../src/route/activePath.ts";
import type { RouteParams, RoutePoint, RouteResult } from "../../../src/route/autoRouteMessages.ts";
import { editStop, linearGraph } from "../../../src/route/planEdits.ts";
import type { Plan, Vertex } from "../../../src/route/planRecord.ts";
import { PlanRouting, type RoutingBoat } from "./planRouting.ts";
import { openPlanDb, PlanStore } from "./planStore.ts";
import type { RouteFollowing } from "./routeFollowing.ts";
import { RoutesController } from "./routesController.ts";

/**
 * Only the middle one has a name, and the latitudes all differ; answers, notices and the datum
 * below are told apart by that.
 */
const STOPS = [
  { id: "a", name: "", lat: 38.8, lon: 20.7 },
  { id: "b", name: "Fiskardo", lat: 38.46, lon: 20.58 },
  { id: "c", name: "", lat: 38.4, lon: 20.6 },
];

/**
 * "deep" is a leg with a way and nothing to say about it. An object is laid over the leg's result,
 * and one with a message means that no way was found.
 */
type Answer = (from: RoutePoint, to: RoutePoint) => Partial<RouteResult["legs"][number]> | "deep";

let plans = 0;

function madeRouting(answer: Answer = () => "deep") {
  // Each call opens a database of its own name, so no plan is carried from one test to the next.
  plans += 1;
  const store = new PlanStore({ client: {} as never, store: openPlanDb(`routing-${plans}`) });
  // Follows nothing and never reports a change; the controller needs such partners, but these
  // tests do not use them.
  const nobody = { plan: undefined, onChange: () => () => {}, readout: () => null, course: () => null };
  const routes = new RoutesController(store, nobody as unknown as RouteFollowing, nobody as never);
  // Kept in a box that the routing reads through a function, so a test can give the boat another
  // draft later on.
  const boat: { now: RoutingBoat } = { now: { draft: 2, ukc: 0.5, level: 0, loa: 12, beam: 4 } };
  const asked: RouteParams[] = [];
  let held: (() => void) | null = null;
  const client = {
    warm: () => {},
    cancel: () => {},
    // asked grows by one for each search, however many legs it has. A held search waits until
    // hold.end() is called; setting hold.on to false frees only the searches that come after.
    runLegs: async (lists: readonly (readonly RoutePoint[])[], params: RouteParams): Promise<RouteResult> => {
      asked.push(params);
      if (hold.on) await new Promise<void>((resolve) => (held = resolve));
      const legs = lists.map(([from, to]) => answer(from as RoutePoint, to as RoutePoint));
      return {
        legs: legs.map((leg) => ({ from: 0, to: 1, nm: 1, ...(leg === "deep" ? {} : leg) })),
        paths: lists.map(([from, to], i) => {
          const leg = legs[i];
          if (!from || !to || (leg !== "deep" && leg?.message)) return null;
          // Begins and ends exactly at the two waypoints, with one bend between them.
          const path: Vertex[] = [
            [from.lat, from.lon],
            [38.6, 20.5],
            [to.lat, to.lon],
          ];
          return { from: 0, to: 1, path };
        }),
      };
    },
  };
  const hold = { on: false, end: () => held?.() };
  const routing = new PlanRouting({
    ...{ routes, client, boat: () => boat.now, release: () => "1", preview: () => {} },
    // The latitude serves as the height of the datum, so the z0 that was chosen tells which place
    // it came from.
    datumAt: async ({ lat }) => ({ z0: lat, datum: "LAT" }),
  });
  const made = { id: "p", name: "", notes: "", source: "user", createdAt: 1, updatedAt: 1 } as const;
  store.put({ ...made, graph: linearGraph(STOPS) });
  routes.setOpen("p");
  const plan = () => store.plan("p") as Plan;
  const routed = () => activePath(plan()).legs.map(hasRoutedPath);
  return { store, routes, routing, boat, asked, hold, plan, routed };
}

test("all legs are routed for the boat and the highest datum; one without a way is told with its ends", async () => {
  // Goes by the name of the leg's start: "a" has none and gets a way, while "b" is Fiskardo, so
  // the leg from there to "c" fails.
  const { routing, asked, plan, routed } = madeRouting(({ name }) =>
    name ? { message: "no water path through the available depth data" } : "deep",
  );
  routing.autoRoute("p");
  expect(routing.status("p")).toBe("Auto route");
  await vi.waitFor(() => expect(routed()).toEqual([true, false]));
  // The leg without a way is marked, so that it can be told from one that was not searched.
  expect(plan().graph.legs[1]?.stale).toBe(true);
  // 38.8 is the latitude of "a", the highest of the three. Both legs went out in a single search.
  expect(asked).toMatchObject([{ draft: 2, alarmUkc: 0.5, z0: 38.8, datum: "LAT" }]);
  expect(plan().graph.legs[0]?.routedFor).toEqual({ draft: 2, ukc: 0.5, level: 0 });
  // A waypoint without a name is called by its number in the plan, here 3 for "c".
  expect(routing.notices("p").map(({ message }) => message)).toEqual([
    "Fiskardo → 3: no water path through the available depth data",
  ]);
});

test("after an edit the search begins anew, and a moved waypoint's legs are found by themselves; Undo takes back the move", async () => {
  const { routes, routing, asked, hold, routed } = madeRouting();
  hold.on = true;
  routing.autoRoute("p");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  routes.edit("p");
  // Changes the plan while the first search is still held, so that search's answer no longer fits
  // it. The request itself stays open.
  routes.editing?.move("c", { lat: 38.3, lon: 20.6 });
  expect(routing.isAsked("p")).toBe(true);
  hold.on = false;
  hold.end();
  await vi.waitFor(() => expect(routed()).toEqual([true, true]));

  routes.editing?.move("c", { lat: 38.2, lon: 20.6 });
  expect(routed()).toEqual([true, false]);
  await vi.waitFor(() => expect(routed()).toEqual([true, true]));
  // The held search, the one begun anew after the first move, and the one for the second move.
  expect(asked).toHaveLength(3);
  // Ways that were found are no step of their own, so one Undo goes back past them to the place
  // before the second move. That graph had its ways already, and both legs are routed again at
  // once.
  routes.editing?.undo();
  expect(routes.open?.graph.stops.find(({ id }) => id === "c")?.lat).toBe(38.3);
  expect(routed()).toEqual([true, true]);
});

// The second column is where the waypoint ends up. 38.4 is the latitude that "c" began with, so
// that drag changes nothing. The third tells whether the user cancels during the drag.
test.each([
  ["let go elsewhere", { lat: 38.3, lon: 20.6 }, false],
  ["called off", { lat: 38.4, lon: 20.6 }, false],
  ["called off after the user's Cancel", { lat: 38.4, lon: 20.6 }, true],
])("a waypoint that is dragged while all ways are searched, and %s", async (_, end, isCancelled) => {
  const { routes, routing, asked, hold, routed } = madeRouting();
  hold.on = true;
  routing.autoRoute("p");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  routes.edit("p");
  // moved() only answers a changed plan, which is shown during the drag; the store keeps the old
  // one until move() is called.
  routing.dragged(routes.editing?.moved("c", { lat: 38.2, lon: 20.6 }) as Plan, "c");
  expect(routing.status("p")).toBe("Auto route");
  // Called a second time while the search is under way, autoRoute cancels it.
  if (isCancelled) routing.autoRoute("p");
  hold.on = false;
  hold.end();
  // The move comes before dragEnded(), so the routing finds the final place in the store when it
  // goes on.
  routes.editing?.move("c", end);
  routing.dragEnded();
  await vi.waitFor(() => expect([routing.isAsked("p"), routing.status("p")]).toEqual([false, null]));
  // Whether let go elsewhere or called off, the drag does not lose the search for all legs; only
  // the Cancel leaves them without ways.
  expect(routed()).toEqual([!isCancelled, !isCancelled]);
});

test("a plan that is named meanwhile, and a waypoint with a note and a day, get their ways and keep their words", async () => {
  const { store, routes, routing, asked, hold, plan, routed } = madeRouting();
  hold.on = true;
  routing.autoRoute("p");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  routes.rename(plan(), "Lee side");
  // Name, note and day change while the waypoint stays where it is, so the ways that are being
  // searched still fit.
  const noted = editStop(plan(), "b", { name: "Quay", note: "Moor stern to", arrive: "2026-08-02" });
  store.put(noted as Plan);
  hold.end();
  await vi.waitFor(() => expect(routed()).toEqual([true, true]));
  expect(plan().name).toBe("Lee side");
  expect(plan().graph.stops[1]).toMatchObject({ name: "Quay", note: "Moor stern to", arrive: "2026-08-02" });
  // One search was enough: the words that changed did not start another.
  expect(asked).toHaveLength(1);
});

test("charts that change in the middle end a search with a word, and one that began by itself begins anew", async () => {
  // Counts the failures still to come. At 1 the next leg takes it to 0 and throws, which ends that
  // search; the leg after that takes it to -1 and gets its way.
  let changes = 1;
  const { routes, routing, routed } = madeRouting(() => {
    changes -= 1;
    if (changes >= 0) throw new Error("Chart depth changed; run Auto route again");
    return "deep";
  });
  routing.autoRoute("p");
  // A search that the user asked for is not repeated after the failure: it leaves a notice and
  // waits to be asked again.
  await vi.waitFor(() => expect(routing.notices("p")).toHaveLength(1));
  routing.autoRoute("p");
  await vi.waitFor(() => expect(routed()).toEqual([true, true]));
  // Lets the next search fail once more. This one is started by the move, so it is tried again
  // without a word, and no notice is left.
  changes = 1;
  routes.edit("p");
  routes.editing?.move("c", { lat: 38.2, lon: 20.6 });
  await vi.waitFor(() => expect(routed()).toEqual([true, true]));
  expect(routing.notices("p")).toEqual([]);
});

test("a pair that failed is tried again when the boat needs other water, and a plan that is too shallow when it is opened", async () => {
  let hasWay = false;
  const { routes, routing, boat, asked, routed } = madeRouting(() => (hasWay ? "deep" : { message: "no way" }));
  hasWay = true;
  routing.autoRoute("p");
  await vi.waitFor(() => expect(routed()).toEqual([true, true]));
  hasWay = false;
  routes.edit("p");
  routes.editing?.move("c", { lat: 38.2, lon: 20.6 });
  await vi.waitFor(() => expect(routing.notices("p")).toHaveLength(1));
  routing.look();
  // The first search and the one after the move. With the same boat, look() does not ask again for
  // a pair that has failed.
  expect(asked).toHaveLength(2);
  hasWay = true;
  // A deeper draft makes the earlier failure void, and the next look() searches the pair again.
  boat.now = { ...boat.now, draft: 3 };
  routing.look();
  await vi.waitFor(() => expect(routed()).toEqual([true, true]));

  // Her other leg was found for less water.
  expect(
    routing.drawn({ route: routes.open as Plan, target: null, editing: false, selectedId: null }).unchecked,
  ).toEqual(["a>b"]);
  routes.endEdit();
  // Closing and opening the plan makes the routing check it afresh: the leg from "a" to "b", found
  // for a draft of 2, is searched again for 3.
  routes.setOpen(null);
  routes.setOpen("p");
  await vi.waitFor(() => expect(routes.open?.graph.legs.map(({ routedFor }) => routedFor?.draft)).toEqual([3, 3]));
});
