/*
 * Holds back the backend's answers to see which voyage opens once they arrive. Of two questions
 * only the later one opens its voyage, and a change of task in the meantime keeps the card shut.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { backendClient } from "../../backend/backendClient.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinPastTrips } from "./pastWays.ts";

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs this function by
 * then.
 */
const opened = vi.hoisted(() => vi.fn());
vi.mock("../../screens/social/boatCard/pastTripCard.ts", () => ({
  PastTripCard: class {
    open = opened;
  },
}));

test("a past voyage opens for whoever still waits for it, and never over what they do meanwhile", async () => {
  const answers: (() => void)[] = [];
  const data = { start: 1, end: 2, name: "Gannet", crew: [], line: [] };
  vi.spyOn(backendClient, "rpc").mockImplementation(
    () => new Promise((resolve) => answers.push(() => resolve({ data, error: null, status: 200 }))),
  );
  const answered = async () => {
    // Taking all answers out of the list releases each one once; the timer then lets the waiting
    // promises finish.
    for (const answer of answers.splice(0)) answer();
    await new Promise((done) => setTimeout(done));
    return opened.mock.calls.map(([id]) => id);
  };
  const tasks = { current: "person" };
  const screen = { tasks, openers: {}, linkOpeners: {} } as unknown as ChartScreen;
  joinPastTrips(screen, vi.fn(), vi.fn());

  screen.openers.trip?.("first");
  screen.openers.trip?.("second");
  expect(await answered()).toEqual(["second"]);
  screen.openers.trip?.("third");
  tasks.current = "anchoring";
  expect(await answered()).toEqual(["second"]);
});
