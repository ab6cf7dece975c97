/*
 * Plays through an offer to come aboard where another device sits, from its showing to its end
 * when that device leaves. The backend, the account and the dialog are replaced, while the offer's
 * own logic and joinSeats run as they are. The test feeds inbox states through the captured
 * listener, changes the list of seats between them and moves fake time on. What it checks is the
 * abort signal that joinSeats handed to the dialog.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, expect, test, vi } from "vitest";
import type { PageParts } from "../pageParts.ts";
import { joinSeats } from "./joinSeats.ts";

/**
 * Vitest lifts vi.mock above the imports, so what the factories share has to be lifted with them.
 */
const made = vi.hoisted(() => ({ seats: [] as object[], signal: undefined as AbortSignal | undefined }));
vi.mock("../../backend/backendCall.ts", async (actual) => ({
  ...(await actual<object>()),
  callBackend: async () => ({ data: made.seats, problem: null }),
}));
vi.mock("../../model/account/accountStore.ts", () => ({
  accountStore: { snapshot: { user: { id: "ann" } }, subscribe() {} },
}));
vi.mock("./joinVessels.ts", () => ({ boardOrSay() {} }));
vi.mock("../../elements/dialogs.ts", () => ({
  // Stands for a dialog that nobody answers: it settles on the abort alone, with null.
  confirmDialog: ({ signal }: { signal: AbortSignal }) => {
    made.signal = signal;
    return new Promise((resolve) => signal.addEventListener("abort", () => resolve(null)));
  },
}));
afterEach(() => {
  vi.useRealTimers();
});

test("an offer to come aboard too is taken back once the other device has left", async () => {
  vi.useFakeTimers();
  // joinSeats holds an offer back while a modal is open; null says that none is.
  vi.stubGlobal("document", { querySelector: () => null });
  // Replaced by the listener that joinSeats passes to onWatchState, so calling it plays a new
  // watch state.
  let hear = (_: object) => {};
  const view = { crew: null, members: [], self: { id: "0a0a0a0a0a0a" } };
  joinSeats({
    crew: { isKnown: true, view, subscribe() {} },
    settings: { vessels: { get: () => ({ name: "Gannet" }) } },
    watch: { core: { onWatchState: (take: typeof hear) => (hear = take) } },
    crewActions: {},
  } as unknown as PageParts);
  const inbox = { account: "ann", joined: true, frames: [] };
  hear({ inbox: { ...inbox, generation: 1 } });
  // Moves no time, but lets the pending promises of the first, empty answer settle before a seat
  // is added.
  await vi.advanceTimersByTimeAsync(0);
  made.seats.push({ vessel: "v1", device: "0b0b0b0b0b0b", device_name: "iPad" });
  hear({ inbox: { ...inbox, generation: 2 } });
  // Joined seats are read again at intervals of 30 seconds while the dialog is open, so a minute
  // has room for such reads. The seat is still there, and the offer must stand.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(made.signal?.aborted).toBe(false);
  made.seats.pop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(made.signal?.aborted).toBe(true);
  // The interval has to end with the dialog, or it would go on asking the backend.
  expect(vi.getTimerCount()).toBe(0);
});
