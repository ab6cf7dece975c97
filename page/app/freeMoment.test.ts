/*
 * Checks that each thing in the table, begun alone on freshly made parts, turns a free moment into
 * an occupied one.
 */
import "../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pushBack } from "../run/backStack.ts";
import { freeMoment } from "./freeMoment.ts";
import type { ChartScreen } from "./pageParts.ts";

vi.stubGlobal("history", { pushState() {}, replaceState() {} });

function made() {
  let tell = (_: object) => {};
  const core = { onHost: (hear: typeof tell) => (tell = hear) };
  const occupied: (() => boolean)[] = [];
  const screen = { layout: { mapWork: { active: false } }, occupied, tasks: { current: null }, watch: { core } };
  // freeMoment runs before tell is read here, so the tell handed out is the hearer it registered
  // and not the empty one.
  return { ...screen, isFree: freeMoment(screen as unknown as ChartScreen), tell };
}

test.each<[string, (parts: ReturnType<typeof made>) => unknown]>([
  ["an alarm", ({ tell }) => tell({ alarm: {} })],
  ["a task", ({ tasks }) => Object.assign(tasks, { current: "anchor" })],
  ["the menu with the ways to anchor", () => pushBack(() => {})],
  ["work on the chart", ({ layout }) => Object.assign(layout.mapWork, { active: true })],
  ["the placing of the anchor", ({ occupied }) => occupied.push(() => true)],
])("nothing opens by itself over %s", (_, begin) => {
  const parts = made();
  expect(parts.isFree()).toBe(true);
  // The back stack outlives a row, so its entry is released; left there, it would fail the next
  // row's first check.
  const release = begin(parts);
  expect(parts.isFree()).toBe(false);
  if (typeof release === "function") release();
});
