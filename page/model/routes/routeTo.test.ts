import { expect, test } from "vitest";
import { plans as words } from "../../../src/i18n/en/plans.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { planRouteTo } from "./routeTo.ts";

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
  expect(first).toMatchObject({ name: "To Kioni", graph: { stops: [boat, { lat: 38.4, lon: -159.5 }] } });
  const second = routeTo("Vathi");
  expect([second.id, second.createdAt, second.name]).toEqual([first.id, first.createdAt, "To Vathi"]);
  plans.set(second.id, { ...second, updatedAt: second.updatedAt + 1 });
  const third = routeTo("Kioni");
  expect(third.id).not.toBe(second.id);
  following.plan = third;
  expect(routeTo("Vathi").id).not.toBe(third.id);
  expect(plans.size).toBe(3);
});
