import { expect, test } from "vitest";
import type { LatLon } from "../../../src/geo.ts";
import { activePath } from "../../../src/route/activePath.ts";
import { emptyGraph, type Plan, parsePlan } from "../../../src/route/planRecord.ts";
import { type EditTap, PlanEditing } from "./planEditing.ts";

function edited() {
  const made = { id: "p", name: "", notes: "", source: "user", createdAt: 0, updatedAt: 0 } as const;
  let held: Plan = { ...made, graph: emptyGraph() };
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
  tap(20.5, { leg: { from, to } });
  expect(way()).toEqual([20, 20.5, 21]);
  // The new one is picked: a tap elsewhere only lets go of it.
  tap(25);
  expect([way(), editing.selected]).toEqual([[20, 20.5, 21], undefined]);

  editing.pick(from);
  editing.rename("  Kastos ");
  editing.move(from, { lat: 38, lon: 19 });
  expect([way(), editing.selected?.name]).toEqual([[19, 20.5, 21], "Kastos"]);
  editing.deleteSelected();
  expect(way()).toEqual([20.5, 21]);
  const undone = [];
  while (editing.canUndo) {
    editing.undo();
    undone.push(way());
  }
  expect(undone).toEqual([[19, 20.5, 21], [20, 20.5, 21], [20, 20.5, 21], [20, 21], [20], []]);
});

test("what another device changed meanwhile is not taken back", () => {
  const { editing, tap, way, store } = edited();
  tap(20);
  const { graph } = store.plan();
  store.put({ ...store.plan(), graph: { ...graph, stops: graph.stops.map((stop) => ({ ...stop, lon: 30 })) } });
  expect(editing.canUndo).toBe(false);
  editing.undo();
  tap(31);
  editing.undo();
  expect([way(), editing.canUndo]).toEqual([[30], false]);
});
