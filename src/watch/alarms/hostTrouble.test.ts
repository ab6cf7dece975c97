/*
 * Feeds hand-made host facts, storage events and loss keys to the three trackers and compares what
 * each then shows, owes and logs. Time is passed in as plain milliseconds, and each step builds on
 * the state left by those before it. An owed chime stays owed until it is answered, which is why
 * hold and heard stand between the steps.
 */
import { expect, test } from "vitest";
import type { GroundVerdict } from "../../compute/courseJudgement.ts";
import type { HostFacts } from "../input.ts";
import type { CoreLogRow } from "../request.ts";
import { DataLoss, dataLossKey } from "./dataLoss.ts";
import { CoreLag, StorageFailures } from "./hostTrouble.ts";

const facts = (coreLagMs: number, fields: Partial<HostFacts> = {}): HostFacts => ({
  receiptWallMs: 0,
  receiptMonotonicMs: 0,
  inputClass: "reading",
  coreLagMs,
  queueDepth: 1,
  bulkDepth: 0,
  oldestKind: "fix",
  droppedByKind: {},
  coalescedByKind: {},
  lastStepMs: 1,
  lastStepKind: "fix",
  maxStepMsByKind: {},
  ...fields,
});

test("a core that runs behind is told from 5 s on, chimes from 10 s on, and once until it has caught up", () => {
  const lag = new CoreLag();
  const rows: CoreLogRow[] = [];
  const take = (second: number, lagMs: number, fields?: Partial<HostFacts>) => {
    const m = second * 1000;
    // Wall time runs a million ms ahead of the monotonic one, so the lag that rises at second 1
    // must report 1,001,000 as its start.
    lag.take({ t: 1_000_000 + m, m }, facts(lagMs, fields), rows);
    return [lag.level, lag.owed];
  };
  expect(take(0, 4999)).toEqual(["ok", false]);
  expect(take(1, 5000)).toEqual(["warning", false]);
  // A bulk input is dropped before anything is counted, so its 60 s neither raise the level nor
  // reach the minute's maximum below.
  expect(take(2, 60_000, { inputClass: "bulk" })).toEqual(["warning", false]);
  // The level stays the same, but 6 s have passed since the last row, more than the 5 s between
  // repeats, so a second warning is logged.
  expect(take(7, 9999)).toEqual(["warning", false]);
  expect(take(8, 10_000)).toEqual(["loud", true]);
  expect(lag.line()).toBe("The background process is running behind -- 10 s");
  expect(lag.since).toBe(1_001_000);
  lag.hold();
  // Nine inputs still wait, so the level is ok but the hold stays, and the loud lag one second
  // later owes nothing. Second 11, with a queue of 1, lifts it.
  expect(take(9, 4000, { queueDepth: 9 })).toEqual(["ok", false]);
  expect(take(10, 12_000)).toEqual(["loud", false]);
  take(11, 0);
  expect(take(12, 12_000)).toEqual(["loud", true]);
  expect(rows.map(({ level }) => level)).toEqual(["warning", "warning", "loud", "ok", "loud", "ok", "loud"]);
  // The minute's row is pushed before the row of the level change, hence at(-2). Ten inputs came,
  // and without the bulk one 9 steps remain.
  take(60, 0);
  expect(rows.at(-2)).toEqual({
    kind: "core-lag-minute",
    maxLagMs: 12_000,
    maxQueueDepth: 9,
    steps: 9,
    spanMs: 60_000,
  });
});

test("a store that fails is told until it keeps again", () => {
  const stores = new StorageFailures();
  const rows: CoreLogRow[] = [];
  const hear = (event: string, fields: object = {}) => stores.take({ kind: "host", event, ...fields }, rows);
  hear("storage-kept", { store: "kv" });
  hear("storage-failed", { store: "kv", message: "full" });
  hear("storage-failed", { store: "kv", message: "full" });
  hear("storage-failed");
  hear("storage-kept", { store: "kv" });
  expect(stores.line()).toMatch(/after a restart nobody watches/);
  hear("storage-kept");
  expect(stores.line()).toBeNull();
  hear("storage-damaged", { store: "snapshot" });
  expect(stores.line()).toMatch(/check the anchor/);
  stores.heard({ type: "anchor.settings" });
  expect(stores.line()).not.toBeNull();
  stores.heard({ type: "anchor.silence" });
  expect(stores.line()).toBeNull();
  expect(rows.map(({ kind, store, message }) => [kind, store, message])).toEqual([
    ["watch-core-storage-failed", "kv", "full"],
    ["watch-core-storage-failed", "snapshot", "storage failed"],
    ["watch-core-storage-kept", "kv", undefined],
    ["watch-core-storage-kept", "snapshot", undefined],
    ["watch-core-storage-damaged", "snapshot", undefined],
  ]);
});

/**
 * Ground judged on failed reads, with no groundGap beside it: a loss while the alarm is pending,
 * none once it is armed.
 */
const failed = { touchSec: 0, bareTouchSec: 0, horizonSec: 1, clear: false, failed: true } as const;

test.each<[string | null, GroundVerdict, "pending" | "armed"]>([
  ["tide-failed", { groundGap: "tide-failed" }, "armed"],
  ["win:1000", { groundGap: "ahead-failed", failedSince: 1000 }, "armed"],
  ["win:unknown", { ground: failed }, "pending"],
  [null, { ground: failed }, "armed"],
  ["no-depths", { groundGap: "no-chart" }, "pending"],
  [null, { groundGap: "depth-loading" }, "pending"],
])("what the grounding alarm lost: %s", (key, verdict, arm) => {
  expect(dataLossKey(verdict, arm)).toBe(key);
});

test("each loss chimes once: a failure streak however often it shows, a lost tide each time", () => {
  const loss = new DataLoss();
  const keys = ["win:1", "win:1", null, "win:1", "win:2", null, "tide-failed", "tide-failed", null, "tide-failed"];
  const chimes = keys.map((key, m) => {
    loss.take(m, key);
    const { owed } = loss;
    loss.heard();
    return owed;
  });
  expect(chimes).toEqual([true, false, false, false, true, false, true, false, false, true]);
});

test("water without depths is told after two minutes, and once however often she comes there", () => {
  const loss = new DataLoss();
  const told: number[] = [];
  for (let m = 0; m <= 600_000; m += 10_000) {
    // Of the three stretches without depths, 0 to 50 s is too short, the one from 110 s reaches
    // two minutes at 230 s, and the one from 410 s reaches them at 530 s with a key that has
    // already chimed.
    const isUncharted = m < 60_000 || (m > 100_000 && m < 300_000) || m > 400_000;
    loss.take(m, isUncharted ? "no-depths" : null);
    if (loss.owed) told.push(m);
    loss.heard();
  }
  expect(told).toEqual([230_000]);
});
