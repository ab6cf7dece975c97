/*
 * Builds the log script and runs the finished text in a bare engine, so the bundle itself is
 * tested and not its modules. The build happens once; each test then loads the code into a new
 * engine with its own store and policy. Within a test the requests share that policy's state, so
 * their order matters: logs must be open before they are written to, and power and cost counts go
 * on from call to call.
 */
import { createContext, runInContext } from "node:vm";
import { build } from "vite";
import { beforeAll, expect, test } from "vitest";
import { LOG_LIMITS } from "./log/logLimits.ts";

let code = "";
let ask: (request: object) => unknown;

beforeAll(async () => {
  const options = { configFile: "vite.scripts.config.ts", mode: "log", logLevel: "error" } as const;
  // The build may give one result or a list, and by its type also a watcher, which has no
  // `output`; hence the flattening here and the check below. Nothing is written to disk.
  const files = [await build({ ...options, build: { write: false } })].flat();
  for (const file of files.flatMap((result) => ("output" in result ? result.output : []))) {
    if (file.type === "chunk") code = file.code;
  }
}, 120_000);

/** The script in an engine that has nothing but the language. Only texts cross. */
function load() {
  // A new context still has Intl and console from the engine. They are deleted so that a script
  // that leans on them fails here.
  const engine = createContext(Object.create(null));
  runInContext("delete globalThis.Intl; delete globalThis.console;", engine);
  runInContext(code, engine);
  // A missing key must give null, and kvPut must give true, since UploadLedger takes anything
  // falsy for a failed write. Map.set returns the map, which Boolean turns into true.
  const store =
    "const kv = new Map(); const store = { kvGet: (k) => kv.get(k) ?? null, random: (n) => new Uint8Array(n),";
  runInContext(`${store} kvPut: (k, v) => Boolean(kv.set(k, v)) };`, engine);
  runInContext("const policy = QuillomarnWatchCore.createLogPolicy(store);", engine);
  return (request: object) => {
    // JSON.stringify gives undefined for an undefined answer, and the "null" keeps the text
    // parseable. An error thrown by the policy passes through to the caller.
    const answer = runInContext(`JSON.stringify(policy(${JSON.stringify(request)})) ?? "null"`, engine);
    return JSON.parse(answer);
  };
}

test("a phone reads the limits from the script's first line, and asks the rest", () => {
  ask = load();
  // The limits stand in a comment, so they can be read without running the script.
  const [first = ""] = code.split("\n");
  expect(first).toBe(`//${JSON.stringify(LOG_LIMITS)}`);
  expect(ask({ op: "limits" })).toEqual(LOG_LIMITS);
  // A given id is used as it is and leaves the count alone: 1, then 7 as asked, and the next two
  // logs without an id get 2 and 3.
  expect([ask({ op: "open", kind: "alarm" }), ask({ op: "open", id: 7, kind: "tape", maxBytes: 4_000_000 })]).toEqual([
    1, 7,
  ]);
  expect(ask({ op: "open", kind: "tape", maxBytes: 2 })).toBe(2);
  // For log 7 the segment is a quarter of its 4,000,000 bytes. For log 2 a quarter would be half a
  // byte, and the answer is 1.
  expect([1, 7, 2].map((id) => ask({ op: "segmentBytes", id }))).toEqual([8_388_608, 1_000_000, 1]);
  expect(ask({ op: "open" })).toBe(3);
  const event = { op: "event", id: 1, t: 1e12, m: 1, kind: "alarm-raised" };
  expect(ask(event)).toMatchObject([{ flags: 5 }]);
  expect(ask({ op: "tape", id: 7, t: 1, m: 1, input: '{"kind":"wake"}' })).toContain('{"tape":1,');
  expect([ask({ op: "close", id: 1 }), ask({ op: "close", id: 1 })]).toEqual([true, false]);
  expect(() => ask(event)).toThrow("no open log 1");
  // Plain objects inherit "toString", so a bare lookup of the op by name would find a function
  // instead of refusing.
  expect(() => ask({ op: "toString" })).toThrow("unknown log op: toString");
  expect(ask({ op: "dropped", t: 1e12, m: 1, count: 3 })).toContain('"count":3');
  const running = JSON.stringify({ watch: { anchor: true } });
  expect(ask({ op: "system", event: "boot", running, snapshot: '{"lang":"de"}' })).toMatchObject({
    notice: { chime: true },
  });
});

test("power and processor time are counted by kind", () => {
  ask = load();
  expect(ask({ op: "power.sample", why: "tick", m: 1 })).toEqual({ row: null, dueM: null });
  expect(ask({ op: "power.start", m: 0 })).toBe(600_000);
  // Modes 2 and 3 count in the same place of the row: 10 s from 60 to 70 and 110 s from 70 to 180
  // make the 120 expected below.
  ask({ op: "power.hold", key: "gps", mode: 2, m: 60_000 });
  ask({ op: "power.hold", key: "gps", mode: 3, m: 70_000 });
  ask({ op: "power.hold", key: "gps", mode: 0, m: 180_000 });
  const sample = (why: string, m: number, facts: object = {}) => ask({ op: "power.sample", why, m, facts });
  // One millisecond before the due time gives no row and leaves the due time as it was.
  expect(sample("tick", 599_999)).toEqual({ row: null, dueM: 600_000 });
  const row = { why: "tick", dt: 600, gps: [0, 0, 120], alarm: [0, "self"], sound: "off", charging: null };
  expect(sample("tick", 600_000)).toMatchObject({ row, dueM: 1_200_000 });
  // The first word on charging is no change, as nothing was known before, so no row comes. Going
  // from true to false then gives one at once, long before the next is due.
  expect(sample("battery", 600_001, { battery: { charging: true } })).toMatchObject({ row: null });
  const drag = { anchor: {}, source: { kind: "device", id: "d" } };
  expect(sample("battery", 600_002, { battery: { charging: false }, drag })).toMatchObject({
    row: { why: "charge-stop", alarm: [1, "device:d"] },
  });
  expect(sample("stop", 600_003)).toMatchObject({ row: { why: "stop" }, dueM: null });
  expect(sample("tick", 9_000_000)).toEqual({ row: null, dueM: null });

  ask({ op: "open", id: 1, kind: "alarm" });
  const facts = Array.from({ length: LOG_LIMITS.costSlots }, () => [2, 3, 4_500_600]);
  const cost = (m: number, given: unknown = facts) => ask({ op: "cost.sample", id: 1, m, cpu: 5e6, facts: given });
  expect(cost(60_000)).toMatchObject({ row: null });
  expect(ask({ op: "cost.begin", id: 1, m: 0, cpu: 0 })).toBe(60_000);
  // 48 kinds keep their names, k0 to k47; the last two of the 50 share "other".
  const named = Array.from({ length: 50 }, (_, at) => ask({ op: "cost.kind", id: 1, kind: `k${at}` }));
  expect(named.slice(47)).toEqual(["k47", "other", "other"]);
  // The refused sample uses nothing up: the same moment, asked again with full facts, still gives
  // the whole 60,000 ms.
  expect(() => cost(60_000, [])).toThrow("without slot");
  // Times go in as nanoseconds and come out as milliseconds with three decimals: 4,500,600 becomes
  // 4.501, and the 5e6 of processor time becomes 5.
  const stage = [2, 3, 4.501];
  expect(cost(60_000)).toMatchObject({
    row: { dtMs: 60_000, cpuMs: 5, kv: stage, wakes: 3, qMax: 2 },
    nextDueMs: 120_000,
  });
});
