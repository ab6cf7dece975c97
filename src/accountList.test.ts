/*
 * Drives `LatestRead` and `AccountList` with promises that the test settles by hand, so answers
 * can arrive late, out of order or after the account has changed. Each call of `ask` adds one
 * entry to `asked`, and the index there tells which read or send is being answered.
 */
import { expect, test, vi } from "vitest";
import { AccountList } from "./accountList.ts";
import { LatestRead } from "./latestRead.ts";

/**
 * Returns a new array: the `rows` getter applies pending changes anew at each access, so a change
 * must not alter its input.
 */
const add = (name: string) => (rows: readonly string[]) => [...rows, name];

/** Answers that come when the test says so, in its order. */
function later<T>() {
  const asked: { resolve: (value: T) => void; reject: (error: Error) => void }[] = [];
  const ask = () => new Promise<T>((resolve, reject) => asked.push({ resolve, reject }));
  return { ask, asked };
}

/**
 * A timer fires after the promise callbacks that are already queued, so the list has taken in an
 * answer by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 0));

test("only the newest read counts, and what was read stays when a later read fails", async () => {
  const { ask, asked } = later<string>();
  const read = new LatestRead<string>(() => {});
  void read.read(ask);
  const second = read.read(ask);
  asked[1]?.resolve("new");
  // The older read answers last and must not replace "new".
  asked[0]?.resolve("old");
  expect(await second).toBe(true);
  expect([read.value, read.state, read.busy]).toEqual(["new", "ready", false]);

  const third = read.read(ask);
  asked[2]?.reject(new Error("offline"));
  expect(await third).toBe(false);
  expect([read.value, read.state, read.failure]).toEqual(["new", "ready", new Error("offline")]);

  // Without a value to fall back on, the next failure shows as "failed" instead of "ready".
  read.forget();
  const fourth = read.read(ask);
  asked[3]?.reject(new Error("offline"));
  await fourth;
  expect(read.state).toBe("failed");
  void read.read(ask);
  expect(read.state).toBe("reading");
});

test("a refused change alone is taken back, and a read from before a kept one is asked again", async () => {
  const reads = later<readonly string[]>();
  const sends = later<void>();
  const list = new AccountList(reads.ask, () => {});
  list.setAccount("me");
  reads.asked[0]?.resolve(["a"]);
  await settled();

  const kept = list.change(add("b"), sends.ask);
  const refused = list.change(add("c"), sends.ask);
  // Both changes show before any answer, since `change` runs up to its first await at once.
  expect(list.rows).toEqual(["a", "b", "c"]);
  void list.read();
  sends.asked[1]?.reject(new Error("no"));
  await expect(refused).rejects.toThrow("no");
  expect(list.rows).toEqual(["a", "b"]);
  sends.asked[0]?.resolve();
  await kept;
  // This read was asked before "b" was kept, so its answer lacks it. Keeping "b" while the read
  // was busy started a third one, answered below.
  reads.asked[1]?.resolve(["a"]);
  await settled();
  expect(list.rows).toEqual(["a", "b"]);
  reads.asked[2]?.resolve(["a", "b", "d"]);
  await settled();
  expect(list.rows).toEqual(["a", "b", "d"]);
});

test("nothing of one account reaches the next", async () => {
  const reads = later<readonly string[]>();
  const sends = later<void>();
  const changed = vi.fn();
  const list = new AccountList(reads.ask, changed);
  list.setAccount("me");
  const change = list.change(add("mine"), sends.ask);
  list.setAccount("other");
  reads.asked[0]?.resolve(["old"]);
  // `setAccount` has emptied the set of pending changes, so this success finds nothing to keep and
  // "mine" stays out of the other list.
  sends.asked[0]?.resolve();
  await change;
  expect(list.rows).toEqual([]);
  reads.asked[1]?.resolve(["theirs"]);
  await settled();
  expect(list.rows).toEqual(["theirs"]);
  list.setAccount(null);
  expect(list.rows).toEqual([]);
  expect(await list.read()).toBe(false);
});
