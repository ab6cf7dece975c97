/*
 * Plays a device's restarts by making one Vault after another over the same made step context, so
 * that a later one knows only what the store kept. Each test begins with a fresh context, and some
 * switch its storing off or swap its reading to see what the vault does when the store refuses or
 * throws. The parsers are also fed malformed records directly.
 */
import { beforeEach, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { CREW_KV } from "../storeKeys.ts";
import { newSelf, parseSelf } from "./selfRecord.ts";
import { parseHighWaters, Vault } from "./vault.ts";

let c: MadeStep;
beforeEach(() => {
  c = new MadeStep();
});

const stored = (key: string): unknown => JSON.parse(c.store.get(key) ?? "null");

test("a device is the same after a restart, and its frame numbers only grow", () => {
  const first = new Vault(c);
  expect([...c.store.keys()]).toEqual([CREW_KV.self, CREW_KV.device]);
  expect([1, 2, 3].map(() => first.takeSeq(c))).toEqual([1, 2, 3]);
  expect(stored(CREW_KV.self)).toMatchObject({ seq: 1000 });

  c.storing = false;
  const second = new Vault(c);
  expect([second.selfId, second.dev, second.devicePub]).toEqual([first.selfId, first.dev, first.devicePub]);
  expect(c.logs).toEqual([]);
  expect([second.takeSeq(c), second.takeSeq(c)]).toEqual([0, 0]);
  c.storing = true;
  // Each refused write gives up its block: the stored record stood at 1000, the two calls that
  // answered 0 moved it on to 2000 and 3000 in memory, and so this block runs from 3001 to 4000.
  // The 999 calls below use it up, and the one after them reserves up to 5000.
  expect(second.takeSeq(c)).toBe(3001);
  for (let i = 1; i < 1000; i += 1) second.takeSeq(c);
  expect([second.takeSeq(c), stored(CREW_KV.self)]).toMatchObject([4001, { seq: 5000 }]);
});

test("a store that does not answer is no new device; a text that is no record is one", () => {
  const { selfId } = new Vault(c);
  const { kvGet } = c;
  c.kvGet = () => {
    throw new Error("disk");
  };
  expect(() => new Vault(c)).toThrow("disk");
  c.kvGet = kvGet;
  expect(new Vault(c).selfId).toBe(selfId);
  c.store.set(CREW_KV.self, "{torn");
  expect(new Vault(c).selfId).not.toBe(selfId);
});

test("what the store refused is told, and written with the next change", () => {
  c.storing = false;
  const vault = new Vault(c);
  expect(vault.problem).not.toBeNull();
  c.storing = true;
  // One update writes every refused text, so the key pair made while the store refused is kept as
  // well.
  expect(vault.update(c, { name: "Ann" })).toBe(true);
  expect([vault.problem, vault.update(c, { name: "Ann" })]).toEqual([null, false]);
  expect([new Vault(c).devicePub, new Vault(c).self.name]).toEqual([vault.devicePub, "Ann"]);
});

test("a stored record is read field by field", () => {
  const id = "0a0a0a0a0a0a";
  // A text is not false, so sharing the track stays on; a 1 is not true, so the cameras stay off.
  const odd = { id, name: "  Ann   B ", kind: 7, trackShare: "no", cameraShare: 1, seq: -4, fromBow: { drop: "x" } };
  expect(parseSelf(odd)).toEqual({ ...newSelf(id), name: "Ann B" });
  expect(parseSelf({ ...odd, id: "0A0A0A0A0A0A" })).toBeNull();
});

test("the last frame numbers of 64 devices are kept", () => {
  const device = (i: number) => `0a0a0a0a0a0a.${i.toString(16).padStart(16, "0")}`;
  const many = Object.fromEntries(Array.from({ length: 70 }, (_, i) => [device(i), i]));
  expect(Object.keys(parseHighWaters(many))).toEqual(Array.from({ length: 64 }, (_, i) => device(i + 6)));
  const good = { [device(2)]: 7, [`${device(2)}.${"0c".repeat(16)}`]: 8 };
  expect(parseHighWaters({ [device(10).toUpperCase()]: 5, [device(1)]: 0, [`${device(1)}.0c`]: 5, ...good })).toEqual(
    good,
  );
  expect(parseHighWaters("x")).toEqual({});
});
