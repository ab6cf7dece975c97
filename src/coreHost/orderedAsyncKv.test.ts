/*
 * Checks OrderedAsyncKv against a store in memory that logs its writes and can be made to refuse
 * them. The tests put values, wait at the barrier and then compare the log, since the order of the
 * writes matters as much as the values.
 */
import { expect, test } from "vitest";
import { type DurableKv, OrderedAsyncKv } from "./orderedAsyncKv.ts";

class MadeStore implements DurableKv {
  readonly written: string[] = [];
  readonly kept = new Map<string, string>([["old", "1"]]);
  isFull = false;

  get(key: string): string | undefined {
    return this.kept.get(key);
  }

  put(key: string, value: string | null): boolean {
    if (this.isFull) return false;
    this.written.push(`${key}=${value}`);
    if (value === null) this.kept.delete(key);
    else this.kept.set(key, value);
    return true;
  }
}

test("the core reads what it wrote at once; the writes follow in order, before anything else happens", async () => {
  const store = new MadeStore();
  const kv = new OrderedAsyncKv(store);
  expect(kv.barrier()).toBeUndefined();
  // Neither changes anything: "old" is "1" already, and an absent key reads as null. So no write
  // is queued.
  kv.put("old", "1");
  kv.put("none", null);
  expect(kv.barrier()).toBeUndefined();
  kv.put("a", "1");
  kv.put("old", null);
  kv.put("a", "2");
  expect([kv.get("a"), kv.get("old"), store.written]).toEqual(["2", null, []]);
  // Promise callbacks run before setImmediate, so the log taken there shows that no other event
  // came between the writes.
  const nextEvent = new Promise<string[]>((resolve) => setImmediate(() => resolve([...store.written])));
  await kv.barrier();
  expect(await nextEvent).toEqual(["a=1", "old=null", "a=2"]);
  expect(kv.barrier()).toBeUndefined();
});

test("a value that was not kept is written before the next one, whoever writes it", async () => {
  const store = new MadeStore();
  const kv = new OrderedAsyncKv(store);
  store.isFull = true;
  kv.put("session", "new token");
  await expect(kv.barrier()).rejects.toThrow("watch core kv not kept: session");
  kv.put("doc", "2");
  // Both keys are unkept now; the error names the one that has waited longest.
  await expect(kv.barrier()).rejects.toThrow("watch core kv not kept: session");
  store.isFull = false;
  // The same value again queues nothing. It is the write of "other" that takes the two unkept ones
  // along, ahead of itself.
  kv.put("session", "new token");
  expect(kv.barrier()).toBeUndefined();
  kv.put("other", "3");
  await kv.barrier();
  expect(store.written).toEqual(["session=new token", "doc=2", "other=3"]);
  expect(kv.retry()).toBeUndefined();
});

test("a host can have the unkept values tried again without a new write", async () => {
  const store = new MadeStore();
  const kv = new OrderedAsyncKv(store);
  store.isFull = true;
  kv.put("session", "token");
  await expect(kv.barrier()).rejects.toThrow();
  store.isFull = false;
  await kv.retry();
  expect(store.kept.get("session")).toBe("token");
});

test("a value that cannot be read is written anew", async () => {
  const store = new MadeStore();
  const kv = new OrderedAsyncKv(store);
  store.get = () => {
    throw new Error("unreadable");
  };
  kv.put("old", "2");
  await kv.barrier();
  expect(store.kept.get("old")).toBe("2");
});
