/*
 * Drives the store against a made step whose writes can be refused, and loads a second store from
 * the same step to see what a restart would find. The tests cover messages spread over two shards,
 * writes that fail and are repeated, and lines dated ahead of the clock. Each begins with an empty
 * step and store.
 */
import { beforeEach, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import type { ChatEntry } from "./chatEntry.ts";
import { ChatStore } from "./chatStore.ts";

const THREAD = "c:v1";
let c: MadeStep;
let store: ChatStore;

beforeEach(() => {
  c = new MadeStep();
  store = ChatStore.load(c);
});

const add = (i: string, fields: Partial<ChatEntry> = {}) =>
  store.add(c, { i, h: THREAD, s: c.t, ...fields }, { f: null, b: `body of ${i}` });

test("what was kept is there after a restart, and what was released is known", () => {
  add("1", { p: 1, o: ["ada", "ben"], c: c.t + 5 });
  add("2", { m: 1, w: "length" });
  for (let i = 3; i <= 1001; i += 1) add(String(i));
  // Number 2 stays live, as its `w` outlasts the release; the others leave `live` and remain only
  // in `ids`.
  for (let i = 2; i <= 1001; i += 1) store.release(c, String(i));
  store.set("wr", ["d:1"]);
  // The first 1000 entries fill shard 0 and the last opens shard 1.
  expect([store.flush(c), store.shardCount]).toEqual([true, 2]);

  const again = ChatStore.load(c);
  expect([...again.live.values()]).toEqual([
    { i: "1", h: THREAD, s: c.t, c: c.t + 5, o: ["ada", "ben"], p: 1, b: 1 },
    { i: "2", h: THREAD, s: c.t, m: 1, w: "length" },
  ]);
  expect([again.record(c, "1")?.b, again.get("wr"), again.ids.size]).toEqual(["body of 1", ["d:1"], 1001]);
  expect(again.add(c, { i: "900", h: THREAD, s: 1 }, { f: null, b: "again" })).toBe(false);
  again.clear(c);
  expect([...c.store.keys()]).toEqual([]);
});

test("a refused write changes nothing, and is made up for", () => {
  c.storing = false;
  expect([add("1"), store.ids.size]).toEqual([false, 0]);
  c.storing = true;
  add("1", { p: 1 });
  c.storing = false;
  expect(store.flush(c)).toBe(false);
  c.storing = true;
  expect([store.flush(c), ChatStore.load(c).live.size]).toEqual([true, 1]);
  store.undo(c, "1");
  store.flush(c);
  // `undo` forgets the id as well, so the same message can be added anew.
  expect([ChatStore.load(c).ids.size, add("1")]).toEqual([0, true]);
});

test("a line of the future is not the newest before its time", () => {
  add("2");
  // Thirty days is far beyond the hour that `of` allows by default.
  add("9", { s: c.t + 30 * 86_400_000 });
  expect([store.newest.of(THREAD, c.t).i, store.newest.of(THREAD, c.t + 31 * 86_400_000).i]).toEqual(["2", "9"]);
});
