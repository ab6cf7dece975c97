/*
 * Checks what a device aboard no vessel is told, without drawing the card. The mocked board class
 * keeps the callbacks and facts it is given in `shown`, and the test reads and calls them from
 * there. The callbacks arrive when the board is made, the facts only when the returned function
 * runs.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import type { NoVesselCallbacks, NoVesselFacts } from "../../screens/watchNotes/noVesselBoard.ts";
import type { ChartScreen } from "../pageParts.ts";
import { boardOf } from "./joinBoat.ts";

/**
 * Vitest moves `vi.mock` calls above the imports, so what the mocks write to is hoisted with them.
 */
const shown = vi.hoisted(() => ({}) as { callbacks: NoVesselCallbacks; facts: NoVesselFacts });
vi.mock("../../backend/backendCall.ts", () => ({ callBackend: vi.fn(), callWithDeadline: vi.fn() }));
vi.mock("../../screens/watchNotes/noVesselBoard.ts", () => ({
  NoVesselBoard: class {
    constructor(callbacks: NoVesselCallbacks) {
      shown.callbacks = callbacks;
    }
    set(facts: NoVesselFacts) {
      shown.facts = facts;
    }
  },
}));

test("aboard no vessel, the card knows of an anchor that is being set, and a boat that cannot be boarded says why", async () => {
  const show = vi.fn();
  // There is no `drag` in the watch state, so `anchoring` can come true only through `occupied`.
  const screen = {
    settings: { vessels: { active: undefined, get: () => undefined }, params: {} },
    watch: { core: { watchState: { armed: { anchor: true } } } },
    toaster: { show },
    occupied: [() => true],
  } as unknown as ChartScreen;
  boardOf(screen)();
  expect(shown.facts.anchoring).toBe(true);
  shown.callbacks.board("hers");
  // Boarding is started without being awaited, so the toast is polled for.
  await vi.waitFor(() => expect(show).toHaveBeenCalledWith(expect.stringContaining("End it"), { tone: "warn" }));
});
