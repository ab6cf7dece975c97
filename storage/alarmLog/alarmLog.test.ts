/*
 * Checks that the alarm log gives back its rows newest first, once each, wherever they are kept:
 * in a database, in memory or in a host's daily files. Most cases record rows under a fixed clock
 * and then follow the page marks to the end, with rows of equal time placed where a page or a
 * store changes. The others cover what happens when the clock jumps, the database fails, a host's
 * lines are uploaded or a step hangs.
 */
import "../../test/made/madeDatabases.ts";
import { afterEach, expect, test, vi } from "vitest";
import { AlarmLog, type LoggingHost, runStepWithDeadline, usePageAlarmLog } from "./alarmLog.ts";
import type { AlarmLogEvent, LogPage, LogWindow } from "./alarmLogPages.ts";
import { databaseRows, memoryRows } from "./alarmLogRows.ts";
import { HostAlarmLog, type ReadLog } from "./hostAlarmLog.ts";

const NOW = Date.parse("2026-03-08T12:00:00Z");
const HOUR = 3_600_000;
const names = (page: Pick<LogPage, "entries">) => page.entries.map(({ kind }) => kind);

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A host's files, read as a phone reads them. */
function madeFiles(files: Record<string, string[]>): ReadLog {
  return async ({ name, from, back, lines = 9999, lineBytes = 9999 }) => {
    if (name === undefined) return { names: Object.keys(files) };
    const all = (files[name] ?? []).map((line) => `${line}\n`);
    // Offsets count the line breaks too: lines of 7, 6 and 7 characters start at 0, 8 and 15, and
    // the size is 23. Reading back from 15 with one line gives the second, with start 8, end 15
    // and more before it.
    const starts = all.map((_, i) => all.slice(0, i).join("").length);
    const size = all.join("").length;
    const within = back
      ? all
          .map((_, i) => i)
          .filter((i) => (starts[i] ?? 0) < (from ?? size))
          .slice(-lines)
      : all
          .map((_, i) => i)
          .filter((i) => (starts[i] ?? 0) >= (from ?? 0))
          .slice(0, lines);
    const [first = 0, last = 0] = [within[0], within.at(-1)];
    return {
      lines: within.map((i) => files[name]?.[i] ?? "").filter((line) => line.length <= lineBytes),
      start: starts[first] ?? 0,
      end: (starts[last] ?? 0) + (all[last]?.length ?? 0),
      more: back ? first > 0 : last < all.length - 1,
    };
  };
}

/**
 * The data carries a t of its own. A reader that took it for the row's time would put the row in
 * 1970, far outside the window.
 */
const lineOf = (kind: string, t: number) => JSON.stringify({ data: { t: 5 }, elapsedMs: 1, kind, source: "host", t });
const times = [5, 4, 3, 3, 3, 2, 1];
/**
 * k0 is one hour old and k6 five; k2, k3 and k4 share one time, three hours ago. Reversed, the
 * oldest comes first, as a log grows.
 */
const rowsOf = (): AlarmLogEvent[] =>
  times.map((hour, i) => ({ t: NOW - (6 - hour) * HOUR, kind: `k${i}`, source: "test", data: {} })).reverse();

async function allPages(read: (window: LogWindow) => Promise<LogPage>, limit: number): Promise<string[][]> {
  const pages: string[][] = [];
  let window: LogWindow = { limit };
  for (;;) {
    const page = await read(window);
    pages.push(names(page));
    if (!page.hasMore) return pages;
    const { nextBeforeTime: beforeTime, nextBeforeTimeSkip: beforeTimeSkip, nextAt } = page;
    window = {
      limit,
      ...(beforeTime && { beforeTime }),
      ...(beforeTimeSkip && { beforeTimeSkip }),
      ...(nextAt && { nextAt }),
    };
  }
}

test.each([
  ["a database", () => databaseRows(`log-${Math.random()}`)],
  ["memory", memoryRows],
])("a clock that ran ahead for a moment leaves what %s holds", async (_, makeRows) => {
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  const log = new AlarmLog(undefined, makeRows());
  await log.record({ kind: "siren", source: "test" });
  // Recording now prunes with a limit of 9000 - 168 = 8832 hours after NOW. AlarmLog passes that
  // limit on as it is, so the rows themselves must keep the siren.
  vi.setSystemTime(NOW + 9000 * HOUR);
  await log.record({ kind: "ahead", source: "test" });
  vi.setSystemTime(NOW + HOUR);
  expect(names(await log.entriesPage({}))).toContain("siren");
});

test.each([
  ["a database", () => databaseRows(`log-${Math.random()}`)],
  ["memory", memoryRows],
])("pages out of %s show every row once, also several of one time", async (_, makeRows) => {
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  const log = new AlarmLog(undefined, makeRows());
  // One hour beyond the 168 that are kept, so neither the pages nor the export may show it.
  const old = { t: NOW - 169 * HOUR, kind: "old", source: "test", data: {} };
  // Nothing is awaited: record chains its write before it first yields, so the order of calls
  // holds, and entriesPage waits for the chain.
  for (const event of [old, ...rowsOf()]) void log.record(event);
  // The second page ends at k3, so the mark is that hour with a skip of 2. The third passes over
  // k2 and k3 and begins with k4, which a mark of time alone would lose or repeat.
  const expected = [["k0", "k1"], ["k2", "k3"], ["k4", "k5"], ["k6"]];
  expect(await allPages((window) => log.entriesPage(window, NOW), 2)).toEqual(expected);
  expect(names(await log.entriesPage({ sinceTime: NOW - 2 * HOUR }, NOW))).toEqual(["k0", "k1"]);
  // No row fits into 10 bytes, yet the first comes alone; otherwise paging could never get on.
  expect(names(await log.entriesPage({ maxBytes: 10 }, NOW))).toEqual(["k0"]);
  const file = await log.exportJson(NOW);
  expect(file.name).toBe("quillomarn-alarm-log-2026-03-08T12-00-00-000Z.json");
  expect(JSON.parse(file.text)).toMatchObject({ retentionHours: 168, truncated: false, events: { length: 7 } });
});

test("a host's daily files read as one log, through their segments", async () => {
  const rows = rowsOf().map(({ kind, t }) => lineOf(kind, t));
  // The base file holds k6 to k4 and segment 001 the newer k3 to k0, so the three rows of one time
  // lie across both. Sorted as plain text the segment would come first, because "-" is before ".".
  // The damaged line must be passed over without ending a page.
  const readLog = vi.fn(
    madeFiles({
      "2026-03-08-001.jsonl": [...rows.slice(3, 6), "damaged", ...rows.slice(6)],
      "2026-03-08.jsonl": rows.slice(0, 3),
      "2026-02-01.jsonl": [lineOf("ancient", NOW - 900 * HOUR)],
    }),
  );
  const host: LoggingHost = { readLog, logEvent: vi.fn(async () => undefined) };
  const log = new AlarmLog(host);
  for (const limit of [1, 2, 3, 9]) {
    const pages = await allPages((window) => log.entriesPage(window, NOW), limit);
    expect(pages.flat()).toEqual(["k0", "k1", "k2", "k3", "k4", "k5", "k6"]);
  }
  expect(readLog.mock.calls.some(([{ name }]) => name === "2026-02-01.jsonl")).toBe(false);

  // NaN is not a finite time, so the row gets the present one. The token is redacted before the
  // host sees it, and this kind alone is sent with flush.
  await log.record({ t: Number.NaN, kind: "bug-report-send", source: "web-ui", data: { accessToken: "abc" } });
  const told = { kind: "bug-report-send", t: expect.any(Number), data: { accessToken: "[redacted]" }, flush: true };
  expect(host.logEvent).toHaveBeenCalledWith(expect.objectContaining(told));
  await expect(new HostAlarmLog(readLog).add()).rejects.toThrow("The host writes this log");
});

test("an upload names exactly the lines that were read", async () => {
  const log = new HostAlarmLog(madeFiles({ day: ['{"a":1}', "no row", '{"a":2}'] }));
  const { rows, ack } = await log.exportForUpload("day", 2, 9999);
  expect(rows).toEqual([{ a: 1 }]);
  // 15 is the offset behind the second line, 8 + 7: the line that is no row was read too and
  // counts. The whole file ends at 23.
  expect(ack).toMatch(/^15:[0-9a-f]{8};1$/);
  const whole = await log.exportForUpload("day", 9, 9999);
  expect([whole.rows.length, whole.ack.slice(0, 3), whole.ack === ack]).toEqual([2, "23:", false]);
});

test("a database that fails is told once, and the log goes on in memory", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  const rows = memoryRows();
  const log = new AlarmLog(undefined, rows);
  const record = (kind: string, hoursAgo: number) => log.record({ kind, source: "test", t: NOW - hoursAgo * HOUR });
  await record("before", 3);
  await record("also before", 2);
  // Breaks the very object that the log holds, so the first two rows stay readable. The next one,
  // "a", has the same time as "also before", and pages of one row must cross from memory to the
  // older rows between them.
  rows.add = async () => Promise.reject(new Error("disk"));
  await record("a", 2);
  await record("b", 1);
  expect(names({ entries: await log.entries(NOW) })).toEqual(["b", "a", "also before", "before"]);
  const pages = await allPages((window) => log.entriesPage(window, NOW), 1);
  expect(pages).toEqual([["b"], ["a"], ["also before"], ["before"]]);
  expect(warn.mock.calls.map(([text]) => text)).toEqual(["alarm log unavailable"]);
});

test("a step that hangs fails in time and leaves a row", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const log = new AlarmLog(undefined, memoryRows());
  // runStepWithDeadline logs to the page's own log, so this one has to take its place first.
  usePageAlarmLog(log);
  const never = () => new Promise<never>(() => undefined);
  await expect(runStepWithDeadline("track read", { from: 1 }, never, 20)).rejects.toThrow("timed out after 0.02 s");
  expect(await runStepWithDeadline("quick", {}, async () => 7, 1000)).toBe(7);
  // The failed step did not wait for its row, but entries does. An empty rest shows that the quick
  // step left none.
  const [row, ...others] = await log.entries();
  expect(others).toEqual([]);
  expect(row).toMatchObject({
    ...{ kind: "track-observations", source: "web-ui" },
    data: { from: 1, operation: "track read", result: "error", timeoutMs: 20, elapsedMs: expect.any(Number) },
  });
});
