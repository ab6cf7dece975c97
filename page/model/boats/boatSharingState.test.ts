/*
 * Drives BoatSharingState with fake timers and a backend whose answer a test swaps between reads,
 * then looks at the boats asked for and at what `lineOf` says. `saidOf` looks twice, before and
 * after a pending read can settle, which tells a kept answer from one that had to be fetched. The
 * tests call `sync` or `renew` themselves after they change what is on the screen or what the
 * backend would say.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { BackendError } from "../../backend/backendError.ts";
import { BoatSharingState, type BoatStanding, RATE_LIMIT_MS, SHARING_POLL_MS } from "./boatSharingState.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * `answer` is looked up at each call, so a new one counts from the next read on. `asked()` empties
 * its list and tells only of reads since it was last called. Without an account, `read` would
 * return before it asks.
 */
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
  // The first line reads "a" at once; the second finds it asked for already. They share one timer,
  // which stops only with the second release.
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
  // A second of the pause is left, but another account clears it along with the boats, so "a" is
  // asked for at once. That read fails with no earlier value to fall back on, hence "failed" and
  // not a stale line.
  sharing.setAccount("ben");
  await vi.advanceTimersByTimeAsync(0);
  expect([asked(), sharing.lineOf("a")]).toEqual([["a"], { k: "failed" }]);
  end();
});

/** What is said of a boat at first, and once the backend has answered. */
async function saidOf(sharing: BoatSharingState, vessel: string) {
  const now = () => {
    const line = sharing.lineOf(vessel);
    if (line.k !== "shown") return line.k;
    return line.readAt === null ? line.to : `${line.to} ${Date.now() - line.readAt} ms ago`;
  };
  const first = now();
  await vi.advanceTimersByTimeAsync(0);
  return [first, now()];
}

/**
 * No hook restores this, so a row that hides the page must end with it visible, or `shown` would
 * name no boat in later tests.
 */
const sight = (visibilityState: string) => Object.assign(document, { visibilityState });

it.each<[string, (shown: { vessel: string | null }) => unknown, (shown: { vessel: string | null }) => unknown]>([
  ["page", (shown) => (shown.vessel = null), (shown) => (shown.vessel = "a")],
  ["boat", (shown) => (shown.vessel = "b"), (shown) => (shown.vessel = "a")],
  ["window", () => sight("hidden"), () => sight("visible")],
])("says nothing by what was read before the user looked at another %s", async (_, leave, comeBack) => {
  const { now, sharing } = made();
  const shown: { vessel: string | null } = { vessel: "a" };
  now.answer = { share: "everyone" };
  const end = sharing.follow(() => shown.vessel)(() => {});
  expect(await saidOf(sharing, "a")).toEqual(["checking", "everyone"]);
  leave(shown);
  sharing.sync();
  // With the read at 0 s and the return at 30 s, `countsFromMs` becomes 25 s: "everyone" is too
  // old to show, and "a" is read anew.
  await vi.advanceTimersByTimeAsync(30_000);
  now.answer = { share: "crew" };
  comeBack(shown);
  sharing.sync();
  expect(await saidOf(sharing, "a")).toEqual(["checking", "crew"]);
  end();
});

it("forgets what it read once a boat was sold, and tells how old it is where nothing newer can be had", async () => {
  const { now, sharing } = made();
  const look = async () => {
    const end = sharing.follow(() => "a")(() => {});
    const said = await saidOf(sharing, "a");
    end();
    return said;
  };
  await look();
  now.answer = { share: "friends" };
  // Back within 5 s she is not read again, so "friends" stays unheard until `renew` drops her.
  expect(await look()).toEqual(["crew", "crew"]);
  sharing.renew();
  expect(await look()).toEqual(["checking", "friends"]);
  await vi.advanceTimersByTimeAsync(30_000);
  now.answer = new BackendError("offline");
  expect(await look()).toEqual(["checking", "friends 30000 ms ago"]);
  sharing.renew();
  expect(await look()).toEqual(["checking", "failed"]);
  now.answer = { share: "everyone" };
  const end = sharing.follow(() => "a")(() => {});
  await saidOf(sharing, "a");
  now.answer = { share: "crew" };
  // Named as sold, she is dropped although a line shows her, and the `sync` inside `renew` reads
  // her from nothing.
  sharing.renew("a");
  expect(await saidOf(sharing, "a")).toEqual(["checking", "crew"]);
  end();
});

it("says of a boat that the backend does not know how she begins, unless it knew her before", async () => {
  // An answer with neither data nor problem is a boat the backend does not know. The id doubles as
  // her standing, so each boat takes another branch of `of`.
  const sharing = new BoatSharingState(
    async () => ({ data: null, problem: null }),
    (vessel) => vessel as BoatStanding,
  );
  sharing.setAccount("ann");
  const boats: readonly BoatStanding[] = ["new", "otherCrew", "known"];
  await Promise.all(boats.map((vessel) => sharing.read(vessel)));
  expect(boats.map((vessel) => sharing.lineOf(vessel))).toMatchObject([
    { to: "nearby" },
    { k: "otherCrew" },
    { k: "checking" },
  ]);
});
