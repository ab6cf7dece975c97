/*
 * Takes OwnHistory through no id, a refusing store and a willing one, calling settled by hand
 * rather than waiting for its timer.
 */
import { expect, test, vi } from "vitest";
import { OwnHistory } from "./historySteps.ts";

test("positions that a full device refuses are said to be in danger until it has taken each of them", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  let isFull = true;
  const kept: number[] = [];
  const history = new OwnHistory({
    append: async (_, fixes) => {
      if (isFull) throw new Error("full");
      kept.push(...fixes.map(({ t }) => t));
    },
  });
  const told: boolean[] = [];
  history.changed.add(() => told.push(history.isFailing));
  const record = (t: number) => history.record("boat", { t, lat: 46, lon: -30, accuracy: null, speed: 2, course: 90 });

  // Before the device has its id they wait, and nothing is wrong.
  record(1000);
  expect(await history.settled()).toBe(false);
  expect(told).toEqual([]);
  history.setDevice({ id: "tablet", name: "" });
  expect(await history.settled()).toBe(false);
  // Comes 1000 ms after the waiting one; under 900 ms record would drop it.
  record(2000);
  expect(await history.settled()).toBe(false);
  // The second refusal tells nothing, as listeners hear only changes.
  expect(told).toEqual([true]);
  isFull = false;
  expect(await history.settled()).toBe(true);
  // The refused position was put back before the newer one, so one write brings both in order.
  expect([told, kept]).toEqual([
    [true, false],
    [1000, 2000],
  ]);
});
