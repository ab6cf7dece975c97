/*
 * Feeds events to the alarm log's policy and reads back the rows and flags it would have a phone
 * write. The tests cover the exact text of a row, the flags by kind, the thinning of frequent
 * kinds and the handling of positions. Limits and the memory of untimed positions live in the
 * policy, so a test that counts rows keeps one logger throughout.
 */
import { expect, test } from "vitest";
import { AlarmLogPolicy, serviceEvent } from "./alarmLogPolicy.ts";

const T = Date.UTC(2026, 5, 1);

function logged() {
  const policy = new AlarmLogPolicy();
  return (kind: string, more: object = {}) => {
    const entries = serviceEvent(policy, { t: T, m: 5, kind, source: "", ...more });
    return entries.map(({ line, flags }) => ({ ...JSON.parse(line), flags }));
  };
}

test("a row is one line with its keys in order and without secrets", () => {
  const [entry] = serviceEvent(new AlarmLogPolicy(), {
    ...{ t: T, m: 5, kind: "  ", flush: true },
    data: { z: 1, a: [{ d: 1, c: 2 }], apiKey: "x" },
  });
  const data = '{"a":[{"c":2,"d":1}],"apiKey":"[redacted]","z":1}';
  const rest = `"elapsedMs":5,"iso":"2026-06-01T00:00:00.000Z","kind":"event","source":"native","t":${T}`;
  expect(entry).toEqual({ line: `{"data":${data},${rest}}`, flags: 2 });
});

// 1 marks safety and 4 the diary.
test.each([
  ["alarm-raised", 1 + 4],
  ["Anchor-ALARM", 1],
  ["gps-watchdog", 1 + 4],
  ["crew-alarm", 1],
  ["battery", 0],
])("%s has the flags %i", (kind, flags) => {
  expect(logged()(kind)).toMatchObject([{ kind, flags }]);
});

test("of a kind that comes in masses few rows are written, and the rest is counted", () => {
  const log = logged();
  // Time stands still, so all 250 fall in one window: 120 are written, and the 120th dropped row,
  // number 240, brings a count.
  const counts = Array.from({ length: 250 }, () => log("ping").length);
  expect(counts.flatMap((count, at) => (count === 0 ? [] : at + 1))).toEqual([
    ...Array.from({ length: 120 }, (_, at) => at + 1),
    240,
  ]);
  // The new window first reports all 130 dropped rows, the 120 counted before included.
  const later = log("ping", { t: T + 60_000, summaryM: 9 });
  expect(later).toMatchObject([{ kind: "sampled", elapsedMs: 9, data: { count: 130 }, flags: 3 }, { kind: "ping" }]);
  // Safety kinds skip the limit.
  expect(Array.from({ length: 130 }, () => log("alarm-x").length)).not.toContain(0);
});

test("positions stand with their age, and those without a time are said once", () => {
  const log = logged();
  // The position dates from T - 1000 - 2000, hence the age of 3000; `gpsTime` is passed on but
  // plays no part in it.
  const fix = { lat: 1, lon: 2, takenNs: 9e9, ageNs: 2e9, wallMs: T - 1000, gpsTime: T - 7, acc: 4 };
  const untimed = { data: { fix: { ...fix, takenNs: 0 } } };
  expect([log("fix", untimed), log("fix", untimed)]).toMatchObject([[{ kind: "gps-fix-untimed" }], []]);
  expect(log("fix", { data: { fix, held: true } })[0].data).toEqual({
    ...{ fixTime: T - 7, receiveTime: T, elapsedRealtimeAgeMs: 3000, lat: 1, lon: 2 },
    ...{ accuracy: 4, speed: null, bearing: null, held: true },
  });
  // The timed position in between lets the notice be written again.
  expect(log("fix", untimed)).toHaveLength(1);
  expect(log("battery", { data: { status: 5 } })[0].data).toEqual({ status: 5, charging: true });
});
