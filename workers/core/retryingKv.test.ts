/*
 * Drives RetryingKv over a store in memory that can be made to refuse writes, and checks what is
 * read back, what is written again, and what `outcome` tells.
 */
import { expect, test } from "vitest";
import { RetryingKv } from "./retryingKv.ts";

class MadeStore {
  readonly kept = new Map<string, string>();
  /**
   * Refused writes count too.
   */
  puts = 0;
  isFull = false;

  get(key: string): string | undefined {
    return this.kept.get(key);
  }

  put(key: string, value: string | null): boolean {
    this.puts += 1;
    if (this.isFull) return false;
    if (value === null) this.kept.delete(key);
    else this.kept.set(key, value);
    return true;
  }
}

test("only a failure and its end are told, and what was refused is kept with the next write", async () => {
  const store = new MadeStore();
  const kv = new RetryingKv(store);
  // The second put finds its value already held, so the store is written once.
  expect([kv.put("a", "1"), kv.put("a", "1"), store.puts, kv.outcome()]).toEqual([true, true, 1, undefined]);
  store.isFull = true;
  expect([kv.put("session", "old"), kv.put("session", "new"), kv.get("session")]).toEqual([false, false, "new"]);
  // A refused deletion already reads as gone, though the store still has the old value.
  expect([kv.put("a", null), kv.get("a")]).toEqual([false, undefined]);
  // The error names the key that has waited longest.
  await expect(kv.outcome()).rejects.toThrow("watch core kv not kept: session");
  // Each piece of news is handed out once.
  expect(kv.outcome()).toBeUndefined();
  store.isFull = false;
  expect(kv.put("b", "2")).toBe(true);
  // The write of b succeeds first, then the waiting ones follow in order: session is set and a is
  // deleted.
  expect([...store.kept]).toEqual([
    ["b", "2"],
    ["session", "new"],
  ]);
  await expect(kv.outcome()).resolves.toBeUndefined();
});

test("another writer's success brings the refused values back", async () => {
  const store = new MadeStore();
  const kv = new RetryingKv(store);
  store.isFull = true;
  kv.put("a", "1");
  kv.worked();
  await expect(kv.outcome()).rejects.toThrow();
  store.isFull = false;
  kv.worked();
  expect(store.kept.get("a")).toBe("1");
  await expect(kv.outcome()).resolves.toBeUndefined();
});

test("a value that cannot be read is written anew", () => {
  const store = new MadeStore();
  const kv = new RetryingKv(store);
  store.get = () => {
    throw new Error("unreadable");
  };
  kv.put("old", "2");
  expect(store.kept.get("old")).toBe("2");
});
