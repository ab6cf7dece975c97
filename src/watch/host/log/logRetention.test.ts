/*
 * Runs the pruning rules and the upload ledger against a phone made of an in-memory store and
 * lists of file names, sizes and ages. The helper phone() builds one ledger and a prune function
 * that makes a new LogRetention for each call, so receipts last from call to call while the list
 * of lost files does not. The other tests cover how often a prune is due, the list of logs and the
 * stray folders.
 */
import { expect, test } from "vitest";
import { type LogHandleKind, LogRetention, strayDirectories } from "./logRetention.ts";
import { UploadLedger } from "./uploadLedger.ts";

const MIB = 1024 * 1024;
const DAY = 86_400_000;
const NOW = Date.UTC(2026, 5, 20, 12);

function phone(...switches: ("uploads" | "tapes")[]) {
  const store = new Map<string, string>();
  const ledger = new UploadLedger({
    kvGet: (key) => store.get(key),
    kvPut: (key, value) => Boolean(store.set(key, value ?? "")),
    // Bytes that are all 255 make the device id predictable for the test of the list.
    random: (count) => new Uint8Array(count).fill(255),
  });
  // Each switch turns on the keeping of unsent files: "uploads" for alarm and NMEA logs, "tapes"
  // for tapes.
  for (const day of switches) ledger.mark("upload-policy", day, { state: "keep-unsent" });
  const prune = (kind: LogHandleKind, files: [name: string, mib: number, daysOld?: number][], more: object = {}) => {
    const retention = new LogRetention(kind);
    const listed = files.map(([name, mib, age = 0]) => ({ name, bytes: mib * MIB, modified: NOW - age * DAY }));
    // The last file listed counts as the one being written, and prepared skips the question
    // whether a prune is due. A case can override any field through more.
    const request = {
      now: NOW,
      active: files.at(-1)?.[0] ?? "",
      files: listed,
      prepared: true,
      freeBytes: -1,
      ...more,
    };
    // The names to delete, and how many of them were reported as lost.
    return [retention.prune(ledger, request), retention.lossLines().length];
  };
  return { ledger, prune, store };
}

const day = (n: number, end: string) => `2026-06-${String(n).padStart(2, "0")}${end}`;
const segments = (count: number, prefix: string, mib: number, end = ".jsonl"): [string, number, number][] =>
  Array.from({ length: count }, (_, at) => [`${prefix}-${String(at).padStart(3, "0")}${end}`, mib, 1]);

test("old logs go by age and size; unsent ones only when there is no room at all", () => {
  const { prune } = phone();
  // Only the first is past the seven days. notes.txt is older and far larger, but it is not an
  // NMEA log, so it is neither deleted nor counted.
  const nmea: [string, number, number][] = [
    [day(11, "-001.nmea"), 1, 8],
    [day(13, "-001.nmea"), 1, 6],
    ["notes.txt", 900, 90],
    [day(20, "-001.nmea"), 1, 0],
  ];
  expect(prune("nmea", nmea)).toEqual([[day(11, "-001.nmea")], 0]);
  const keeping = phone("uploads", "tapes");
  expect(keeping.prune("nmea", nmea)).toEqual([[], 0]);
  // A receipt lets the file go at once, though it is only six days old; the older one without a
  // receipt stays.
  keeping.ledger.mark("nmea", day(13, "-001"), { sourceSize: MIB, sha256: "aa" });
  expect(keeping.prune("nmea", nmea)).toEqual([[day(13, "-001.nmea")], 0]);
  // 60 pieces of 10 MiB and the active one make 610 MiB. Ten must go to get to 510, below the last
  // resort of 512, and each gets a loss line.
  const unsent = segments(60, day(18, ""), 10, ".nmea");
  expect(keeping.prune("nmea", [...unsent, [day(20, "-001.nmea"), 10]])).toEqual([
    unsent.slice(0, 10).map(([name]) => name),
    10,
  ]);
});

test("alarm logs keep to their size, and the day in hand stays", () => {
  const { prune } = phone();
  // The first goes by age. The other three hold 78 MiB, over the cap of 64, so the 18th goes too
  // and 38 remain. The last is active, and the first file of its day is spared with it.
  const files: [string, number][] = [
    [day(1, ".jsonl"), 1],
    [day(18, ".jsonl"), 40],
    [day(20, ".jsonl"), 30],
    [day(20, "-001.jsonl"), 8],
  ];
  expect(prune("alarm", files)).toEqual([[day(1, ".jsonl"), day(18, ".jsonl")], 0]);
  expect(prune("alarm", [[day(20, ".jsonl"), 100]])).toEqual([[], 0]);
  // A quarter of the cap on a device that is nearly full.
  expect(
    prune(
      "alarm",
      [
        [day(19, ".jsonl"), 9],
        [day(20, ".jsonl"), 8],
      ],
      { freeBytes: 300 * MIB },
    ),
  ).toEqual([[day(19, ".jsonl")], 0]);
});

test("a busy day's tape loses its oldest pieces", () => {
  const { prune } = phone();
  // 70 MiB in one day against a cap of 64: dropping one piece leaves 63.
  const today = segments(10, day(20, ""), 7);
  expect(prune("tape", today)).toEqual([[today[0]?.[0]], 0]);
  expect(phone("tapes").prune("tape", today)).toEqual([[], 0]);
});

test("alarm logs are looked at once a minute", () => {
  const alarm = new LogRetention("alarm");
  // The third time is before the first, as when the clock is set back: an alarm log waits on, an
  // NMEA log is looked at right away.
  expect([0, 30_000, -5000, 60_000].map((ms) => alarm.due(NOW + ms))).toEqual([true, false, false, true]);
  const nmea = new LogRetention("nmea");
  expect([0, 30_000, -5000].map((ms) => nmea.due(NOW + ms))).toEqual([true, false, true]);
});

test("the list of logs names this phone, and each log's receipt", () => {
  const { ledger } = phone();
  const file = (kind: string, name: string) => ({ kind, name, bytes: 5, modified: 7 });
  // A step without a kind lands on the NMEA log of that day and segment, as the list below shows.
  ledger.ledger({ day: "2026-06-01", segment: "002", value: '{"state":"s"}' });
  const files = [
    file("tape", "b.jsonl"),
    file("alarm-log", "2026-06-02-001.jsonl"),
    file("alarm-log", "other.jsonl"),
    file("nmea", "2026-06-01-0010.nmea"),
    file("nmea", "2026-06-01-002.nmea"),
  ];
  const { deviceId, days } = ledger.list(files);
  expect(deviceId).toBe("ffffffff-ffff-4fff-bfff-ffffffffffff");
  // Segments go by number: "002" comes before "0010", which plain text order would turn round. An
  // alarm log without a date in its name is left out.
  expect(days.map(({ day, segment, ledger: state }) => [day, segment, state])).toEqual([
    ["2026-06-01", "002", "s"],
    ["2026-06-01", "0010", undefined],
    ["2026-06-02-001", undefined, undefined],
    ["b", undefined, undefined],
  ]);
  // A store that refuses to write must lead to an error, not to an id or a receipt that is gone
  // the next time.
  const refusing = new UploadLedger({ kvGet: () => null, kvPut: () => false, random: () => new Uint8Array(16) });
  expect(() => refusing.list([])).toThrow("log device id not kept");
  expect(() => refusing.mark("tape", "b", {})).toThrow("log upload receipt not kept");
  const entries = [true, false].map((isDir) => ({ name: "alarm-log-oversize", isDir }));
  expect(strayDirectories([...entries, { name: "photos", isDir: true }])).toEqual(["alarm-log-oversize"]);
});
