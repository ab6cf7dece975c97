import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { BackendError } from "../../backend/backendError.ts";
import { BoatSharingState, RATE_LIMIT_MS, SHARING_POLL_MS } from "./boatSharingState.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function made() {
  const now = { answer: { share: "crew", editor: true } as unknown };
  const asked: string[] = [];
  const sharing = new BoatSharingState(async (_, args) => {
    asked.push((args as { p_vessel: string }).p_vessel);
    const { answer } = now;
    return answer instanceof BackendError ? { data: null, problem: answer } : { data: answer, problem: null };
  });
  sharing.setAccount("ann");
  return { now, sharing, asked: () => asked.splice(0) };
}

it("reads once for all lines that show a boat, again and again until the last one goes", async () => {
  const { sharing, asked } = made();
  const ends = [1, 2].map(() => sharing.follow(() => "a")(() => {}));
  await vi.advanceTimersByTimeAsync(0);
  expect([asked(), sharing.lineOf("a")]).toMatchObject([["a"], { k: "shown", to: "crew", owner: false }]);
  await vi.advanceTimersByTimeAsync(SHARING_POLL_MS);
  expect(asked()).toEqual(["a"]);
  for (const end of ends) end();
  await vi.advanceTimersByTimeAsync(10 * SHARING_POLL_MS);
  expect(asked()).toEqual([]);
});

it("keeps what it read while reads fail, pauses after too many, and forgets it with the account", async () => {
  const { now, sharing, asked } = made();
  const end = sharing.follow(() => "a")(() => {});
  await vi.advanceTimersByTimeAsync(0);
  now.answer = new BackendError("too many", 429, "P0001", "rate_limited");
  await vi.advanceTimersByTimeAsync(SHARING_POLL_MS);
  expect(sharing.of("a")).toMatchObject({ state: "ready", isStale: true, status: { share: "crew" } });
  asked();
  await vi.advanceTimersByTimeAsync(RATE_LIMIT_MS - 1000);
  expect(asked()).toEqual([]);
  sharing.setAccount("ben");
  await vi.advanceTimersByTimeAsync(0);
  expect([asked(), sharing.lineOf("a")]).toEqual([["a"], { k: "failed" }]);
  end();
});

it("tells of a boat that the backend does not know how she begins, unless it knows her with another crew", async () => {
  const sharing = new BoatSharingState(
    async () => ({ data: null, problem: null }),
    (vessel) => vessel === "sold",
  );
  sharing.setAccount("ann");
  await Promise.all(["new", "sold"].map((vessel) => sharing.read(vessel)));
  expect([sharing.lineOf("new"), sharing.lineOf("sold")]).toMatchObject([{ to: "nearby" }, { k: "otherCrew" }]);
});
