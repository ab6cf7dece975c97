/*
 * Asks for routes to places one after another and compares plan ids to see whether the last plan
 * was made anew or a further one was added. Plans and device texts are plain maps, so the note
 * that `planRouteTo` leaves in the texts is what links one call to the next. The steps build on
 * each other and cannot be reordered.
 */
import { expect, test } from "vitest";
import { plans as words } from "../../../src/i18n/en/plans.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { noteFoundWay, planRouteTo } from "./routeTo.ts";

useEnglish([words]);

test("a route to another place takes the place of the last one, unless that was edited or is followed", () => {
  const plans = new Map<string, Plan>();
  const kept = new Map<string, string>();
  const texts = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  };
  const following: { plan: Plan | undefined } = { plan: undefined };
  const store = {
    plan: (id: string) => plans.get(id),
    put: (plan: Plan) => {
      plans.set(plan.id, plan);
      return plan;
    },
  };
  const routes = { store, following, editing: null, endEdit: () => {} };
  const boat = { lat: 38.7, lon: 20.7 };
  const routeTo = (name: string) => {
    const plan = planRouteTo(routes, texts, boat, { name, lat: 38.4, lon: 200.5 });
    if (!plan) throw new Error("no plan");
    return plan;
  };
  const first = routeTo("Kioni");
  // The longitude 200.5 is wrapped to 200.5 - 360 = -159.5.
  expect(first).toMatchObject({ name: "To Kioni", graph: { stops: [boat, { lat: 38.4, lon: -159.5 }] } });
  const second = routeTo("Vathi");
  expect([second.id, second.createdAt, second.name]).toEqual([first.id, first.createdAt, "To Vathi"]);
  // Plays a finished search for a way: the stored plan gets a later `updatedAt`, which would count
  // as an edit if `noteFoundWay` did not note the new time.
  const searched = (made: Plan, [start, end] = made.graph.stops) => {
    const stops = [start, end].flatMap((stop) => stop ?? []);
    const found = { ...made, graph: { ...made.graph, stops }, updatedAt: made.updatedAt + 1 };
    plans.set(made.id, found);
    noteFoundWay(texts, made, found);
  };
  searched(second);
  const again = routeTo("Kioni");
  expect(again.id).toBe(second.id);
  // The user moved its end meanwhile.
  const [start, end] = again.graph.stops;
  if (!start || !end) throw new Error("no stops");
  // With the end moved, `noteFoundWay` notes nothing; the old time stays noted and no longer fits
  // the plan.
  searched(again, [start, { ...end, lat: 38.5 }]);
  const third = routeTo("Kioni");
  expect(third.id).not.toBe(second.id);
  following.plan = third;
  expect(routeTo("Vathi").id).not.toBe(third.id);
  // The first three routes share one id; the third plan and the one made while it was followed add
  // two.
  expect(plans.size).toBe(3);
});
