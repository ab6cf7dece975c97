/*
 * Checks the way from logged rows to a sent diary: which process starts count as unexplained, what
 * sanitising leaves of a row, how many page errors are logged, and when a diary is stored. The
 * rows are made by small helpers, and the sending gets its own parts in place of the device and
 * the backend. The bare import stays first, because it runs before the modules under test are
 * loaded.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { type DiaryParts, errorLogger, sendCrashDiary } from "./crashDiary.ts";
import { diaryRowsOf, diaryTrigger, sanitiseDiaryValue, unexplainedRestarts } from "./diaryRows.ts";

const row = (kind: string, data = {}, t = 0) => ({ t, kind, source: "web", data });
/**
 * System version 28 is below 30, from where on such restarts are left to the system's own exit
 * reasons.
 */
const start = (pid: number, sdk = 28) => row("process-start", { pid, sdk });
const resumed = row("watch-gap", { action: "watchResumed" });
const paused = row("watch-gap", { action: "watchPaused" });

// The numbers expected are indexes into the rows: in the first case the second start stands at 2.
// Trim level 10 counts as low memory, while 40 means the background and ends the watching.
test.each([
  ["while the watch ran", [start(1), resumed, start(2)], [2]],
  ["after the watch paused", [start(1), resumed, paused, start(2)], []],
  ["of the same process", [start(1), resumed, start(1)], []],
  ["where the system says why itself", [start(1), resumed, start(2, 34)], []],
  ["while memory was low", [start(1), row("trim-memory", { level: 10 }), start(2)], [2]],
  ["in the background", [start(1), resumed, row("trim-memory", { level: 40 }), start(2)], []],
  ["for the first time", [resumed, start(1)], []],
])("a start %s", (_, rows, found) => {
  expect(unexplainedRestarts(rows)).toEqual(found);
});

test("no position, name or message leaves the device with the diary", () => {
  const data = { lat: 1, position: { x: 1 }, vesselName: "Skerry", note: "hi", radius: 40, far: Infinity, on: true };
  // The value of "c" lies at depth 4, where objects are dropped, so "b" stays as an empty object.
  expect(sanitiseDiaryValue({ ...data, list: Array(80).fill(1), deep: { a: { b: { c: { d: 1 } } } } })).toEqual({
    ...{ radius: 40, far: null, on: true, list: Array(50).fill(1), deep: { a: { b: {} } } },
  });
  expect(sanitiseDiaryValue("x".repeat(600))).toBe(`${"x".repeat(500)}…`);
  expect(
    diaryRowsOf([row("chat-error"), row("crew-alarm"), row("drag-alarm", {}, 2), row("page-error", {}, 1)]),
  ).toEqual([row("page-error", {}, 1), row("drag-alarm", {}, 2)]);
  // A page error alone is no crash and gives no trigger.
  expect([diaryTrigger([row("page-error")], []), diaryTrigger([row("page-lost")], [])]).toEqual([null, "page-lost"]);
});

test("so many page errors of a minute are logged", () => {
  const log = vi.fn();
  const hear = errorLogger(log);
  // All 60 errors, at 0 to 59,000 ms, fall into minute 0: 20 are logged and 40 dropped. The one at
  // 60,000 opens minute 1.
  for (let i = 0; i < 60; i += 1) hear({ t: i * 1000, kind: "error", message: "x" });
  expect(log).toHaveBeenCalledTimes(20);
  hear({ t: 60_000, kind: "error", message: "x" });
  expect(log).toHaveBeenCalledTimes(21);
});

test("the diary goes after a crash, once, and only when the user allows it", async () => {
  const texts = new Map<string, string>();
  const insert = vi.fn(async () => ({ data: null, error: null, status: 200 }));
  const rows = vi.fn(async (since: number) => [row("page-lost", {}, 5)].filter(({ t }) => t > since));
  let isOn = false;
  const parts: DiaryParts = {
    ...{ client: { insert }, account: () => "ann", isOn: () => isOn, rows, device: async () => null },
    texts: {
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => void texts.set(key, text),
      removeItem: (key) => void texts.delete(key),
    },
  };
  // While the switch is off, even a forced sending ends before any row is read.
  expect([await sendCrashDiary(true, parts), rows.mock.calls.length]).toEqual([false, 0]);
  isOn = true;
  expect(await sendCrashDiary(false, parts)).toBe(true);
  expect(insert).toHaveBeenCalledWith(
    "device_diagnostics",
    expect.objectContaining({ trigger: "page-lost", since: null }),
  );
  // The first sending stored its own start as the mark. The row at time 5 is older than that, so
  // nothing is left to trigger a second one.
  expect(await sendCrashDiary(false, parts)).toBe(false);
});
