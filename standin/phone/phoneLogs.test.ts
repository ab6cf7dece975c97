/*
 * Runs the phone's logs against the real log policy and real files, in a folder made before each
 * test. Requests and answers pass through `ask` as JSON texts, and the clock starts at 0, so file
 * names begin with 1970-01-01. Warnings gather in `warned`, which must be empty when a test ends;
 * a test that expects one takes it out with `splice(0)`. A local server keeps the bodies it
 * receives, for the upload test.
 */
import { readdirSync, readFileSync, renameSync, truncateSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type JsonRecord, recordOf } from "../../src/json.ts";
import { LOG_LIMITS } from "../../src/watch/host/log/logLimits.ts";
import { createLogPolicy } from "../../src/watch/host/log/logPolicy.ts";
import { WatchTapeReader } from "../../src/watch/host/log/watchTape.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { closeServer, listen } from "../localServer.ts";
import { PhoneLogs } from "./phoneLogs.ts";

let folder = "";
let logs: PhoneLogs;
let warned: string[];
const stored: string[] = [];
const storage = createServer((request, response) => {
  request.setEncoding("utf8").on("data", (text: string) => stored.push(text));
  request.on("end", () => response.end());
});

beforeEach(() => {
  folder = madeFolder();
  warned = [];
  const store = new Map<string, string>();
  const policy = createLogPolicy({
    kvGet: (key) => store.get(key),
    // `Map.set` returns the map, so each put answers true.
    kvPut: (key, value) => Boolean(store.set(key, value ?? "")),
    random: (count) => new Uint8Array(count),
  });
  // Only texts cross between the phone and its scripts.
  const ask = (request: JsonRecord) => {
    // On a full phone the logs give way.
    if (request.op === "prune") expect(request.freeBytes).toBeGreaterThan(0);
    // An answer of undefined has to become null here: `JSON.stringify` would give undefined for
    // it, and `JSON.parse` would throw on that.
    return JSON.parse(JSON.stringify(policy(JSON.parse(JSON.stringify(request))) ?? null));
  };
  logs = new PhoneLogs({ ask, folder, clock: new MadeClock(0), warn: (words) => warned.push(words) });
});

// An expectation that fails inside `ask` during a guarded write is caught there and becomes a
// warning, so this check is what lets it fail the test.
afterEach(() => {
  expect(warned).toEqual([]);
});

/**
 * Reads only the first name in the folder, so it suits a log that has a single file.
 */
function linesOf(log: string): string[] {
  const [name = ""] = readdirSync(join(folder, log));
  return readFileSync(join(folder, log, name), "utf8")
    .trimEnd()
    .split("\n");
}

test("a tape read back gives the steps that were taken", () => {
  const inputs = [1, 2, 3].map((t) => ({ kind: "nmea", t, sentence: `$GPRMC,${t}*00` }));
  for (const input of inputs) logs.step(JSON.stringify(input), '{"state":{},"wakeAt":5}', null);
  const reader = new WatchTapeReader();
  const rows = linesOf("tape").map((line) => reader.read(JSON.parse(line)));
  expect(rows.map(({ input }) => input)).toEqual(inputs);
  expect(rows[2]?.output).toEqual({ wakeAt: 5 });
});

test("a tape goes on whole after a step that could not be written", () => {
  const step = (kind: string) => logs.step(JSON.stringify({ kind }), null, null);
  step("wake");
  const [tape, away] = [join(folder, "tape"), join(folder, "away")];
  // The open file is remembered, so the next step gets as far as its line and fails only in the
  // append. The policy must then forget that line, or the following row would tell only changes
  // from a row that was never written.
  renameSync(tape, away);
  step("fix");
  renameSync(away, tape);
  step("fix");
  expect(warned.splice(0)).toHaveLength(1);
  const reader = new WatchTapeReader();
  const inputs = linesOf("tape").map((line) => reader.read(JSON.parse(line)).input);
  expect(inputs).toEqual([{ kind: "wake" }, { kind: "fix" }]);
});

test("the alarm log names a tape that had to go before it was sent", async () => {
  const opts = { kind: "upload-policy", day: "tapes", action: "ledger", value: '{"state":"keep-unsent"}' };
  await logs.upload({ action: "day", opts });
  // Takes piece 001 of the clock's day, so the step below begins 002 and prunes with this file as
  // an old one.
  const old = join(folder, "tape", "1970-01-01-001.jsonl");
  writeFileSync(old, "");
  // Truncating to a greater length extends the file: it measures one byte over the limit without
  // that much being written.
  truncateSync(old, LOG_LIMITS.tapeLastResortBytes + 1);
  logs.step('{"kind":"wake"}', null, null);
  expect(warned.splice(0)).toEqual(linesOf("alarm-log"));
  expect(JSON.parse(linesOf("alarm-log")[0] ?? "")).toMatchObject({
    kind: "log-unsent-deleted",
    data: { file: "1970-01-01-001.jsonl", log: "tape" },
  });
});

test("a log is listed, measured, put and marked as sent", async () => {
  const url = `http://127.0.0.1:${await listen(storage)}/part`;
  // `JSON.parse` makes `__proto__` a key of its own, where an object literal would set the
  // prototype.
  logs.event("alarm-raised", JSON.parse('{"token":"s","__proto__":{"a":1}}'));
  logs.sentence("$GPRMC,1*00");
  const [row = ""] = linesOf("alarm-log");
  expect(row).toContain('"__proto__":{"a":1}');
  expect(JSON.parse(row)).toMatchObject({ kind: "alarm-raised", data: { token: "[redacted]" } });
  const list = async () => recordOf((await logs.upload({ action: "list" })).result).days;
  const [sentences, alarms] = (await list()) as { day: string; name: string; sourceSize: number; kind: string }[];
  expect([sentences?.kind, alarms?.kind, alarms?.sourceSize]).toEqual(["nmea", "alarm-log", row.length + 1]);
  const take = (more: object) => logs.upload({ action: "day", id: "a", opts: { ...alarms, ...more } });
  const range = { offset: 0, length: row.length + 1 };
  const { result } = await take({ action: "prepare", ...range });
  // The line end is at index `row.length` of the range, and `lastNewline` is the position after
  // it.
  expect(recordOf(result).meta).toMatchObject({ lastNewline: row.length + 1 });
  expect(await take({ action: "put", ...range, url, headers: {}, timeoutMs: 60_000 })).toMatchObject({ ok: true });
  expect(stored.join("")).toBe(`${row}\n`);
  await take({ action: "ledger", value: '{"state":"sent"}' });
  expect(await list()).toMatchObject([{}, { ledger: "sent" }]);
  // An unlisted name throws inside `upload`, which answers `ok: false` instead of rejecting.
  expect(await take({ action: "prepare", ...range, name: "../store/0" })).toMatchObject({ ok: false });
  await closeServer(storage);
});
