/*
 * Drives a `HistoryRelay` through its page-facing cycle: rows and texts are added, a tick shows
 * them once they are due, and `seen` acknowledges them by number. The made step `c` holds both
 * clock and store, so a second relay built on the same `c` plays a restart. Own rows come back
 * from the store then, whereas relayed rows and texts live only in memory.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { historyPageKey } from "../storeKeys.ts";
import { HistoryRelay, historyTextFits, type NewHistoryRow } from "./historyRelay.ts";

let c: MadeStep;
let relay: HistoryRelay;
beforeEach(() => {
  c = new MadeStep();
  relay = new HistoryRelay(c);
});

const fix = (more: Partial<NewHistoryRow> = {}): NewHistoryRow => ({
  ...{ kind: 0, member: "ben", fixTime: c.t, lat: 54, lon: -9, accM: 3, sogMps: 0, cogDeg: null, headingDeg: null },
  ...more,
});
/** So many of this device's own, a second apart. */
const keepOwn = (count: number, more: Partial<NewHistoryRow> = {}) => {
  for (let i = 0; i < count; i += 1) relay.addFix(c.pass(1000), fix({ scope: { vesselId: "v1" }, ...more }));
};
const tick = (ms: number) => relay.tick(c.pass(ms).m);
const shown = () => relay.view.fixes.map(([n]) => n);
const from = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, i) => first + i);

describe("what the page hears", () => {
  it("comes in one piece: texts within a quarter second, fixes within five, the boat under way at once", () => {
    relay.addFix(c, fix());
    tick(4999);
    expect([relay.view.fixes, relay.due()]).toEqual([[], c.m + 1]);
    relay.addMsg(c.m, "ben", "hello");
    // The text would be due at 5249, but the fix's earlier 5000 stands, and one show brings both.
    tick(1);
    expect(relay.view).toEqual({ fixes: [expect.any(Array)], msgs: [{ n: 1, from: "ben", b: "hello" }] });
    const before = relay.view;
    keepOwn(1, { sogMps: 0.4 });
    expect([relay.view === before, relay.due()]).toEqual([true, c.m + 5000]);
    keepOwn(1, { sogMps: 0.5 });
    expect([shown(), relay.due()]).toEqual([[1, 2, 3], null]);
  });

  it("is dropped once the page has it, as far as it was shown", () => {
    relay.addFix(c, fix());
    tick(5000);
    relay.addFix(c, fix());
    // 99 is cut down to 1, the highest fix shown, so fix 2 survives and is shown at once.
    relay.seen(c, 99, 0);
    expect(shown()).toEqual([2]);
    const before = relay.view;
    relay.seen(c, Number.NaN, 0);
    expect(relay.view).toBe(before);
  });

  it("has a limit, and the oldest go first", () => {
    for (let i = 0; i < 401; i += 1) relay.addFix(c, fix());
    for (let i = 0; i < 49; i += 1) relay.addMsg(c.m, "ben", `${i}`);
    relay.addMsg(c.m, "ben", 7);
    tick(250);
    // One fix of 401 and one text of 49 fell out, hence 2 lost; the number 7 is no text and pushes
    // nothing out.
    expect([relay.view.lost, shown().length, shown()[0], relay.view.msgs[0]?.b]).toEqual([2, 400, 2, "1"]);
  });
});

describe("this device's own positions", () => {
  it("outlive a restart, page for page, and none is passed over", () => {
    keepOwn(41);
    relay.addFix(c, fix());
    relay = new HistoryRelay(c);
    tick(0);
    expect(shown()).toEqual(from(1, 40));
    // It takes number 42, as the relayed 42 before the restart was never stored. It must wait
    // while 41 lies on the second page, or acknowledging 42 would pass 41 over.
    relay.addFix(c, fix());
    relay.seen(c, 10, 0);
    expect(shown()).toEqual(from(11, 40));
    relay.seen(c, 40, 0);
    expect([shown(), c.store.has(historyPageKey(0))]).toEqual([[41, 42], false]);
    relay.seen(c, 42, 0);
    keepOwn(1);
    tick(5000);
    expect(shown()).toEqual([43]);
  });

  it("are stored once each; a store that refuses one says so", () => {
    relay.addFix(c, fix({ scope: { vesselId: "v1" } }));
    relay.addFix(c, fix({ scope: { vesselId: "v1" } }));
    // `aboard` is part of the key, so this is a new fix. The refused repeat has used up number 2.
    relay.addFix(c, fix({ scope: { vesselId: "v1", aboard: true } }));
    tick(5000);
    expect(shown()).toEqual([1, 3]);
    c.storing = false;
    expect(() => keepOwn(1)).toThrow("Could not keep");
    // The store is written before the rows in memory change, so a refusal leaves the view as it
    // was.
    expect(() => relay.seen(c, 3, 0)).toThrow("Could not keep");
    expect(shown()).toEqual([1, 3]);
  });

  it("behind a damaged page are not lost", () => {
    keepOwn(90);
    c.store.set(historyPageKey(0), "{torn");
    relay = new HistoryRelay(c);
    tick(0);
    // Page 0 held 1 to 40; the relay moves on to page 1.
    expect(shown()).toEqual(from(41, 80));
    relay.seen(c, 80, 0);
    expect(shown()).toEqual(from(81, 90));
    // Valid JSON, yet neither entry is a row, so the page counts as empty.
    c.store.set(historyPageKey(2), "[1, [2]]");
    relay = new HistoryRelay(c);
    tick(0);
    expect(shown()).toEqual([]);
  });
});

it("lets four texts go at once, then one a second, and none that a line cannot carry", () => {
  const afford = () => [1, 2, 3, 4, 5].filter(() => relay.mayAfford(c.m)).length;
  expect([afford(), afford()]).toEqual([4, 0]);
  // Only whole seconds refill, so 1999 ms bring one text, not two.
  c.pass(1999);
  expect(afford()).toBe(1);
  expect([historyTextFits("x".repeat(11_980)), historyTextFits("x".repeat(11_981))]).toEqual([true, false]);
});
