/*
 * Pins down how the core reads raw inputs: the shift for time spent in the queue, the log rows of
 * host reports, the fields of debugging commands, and the rows that thrown errors become. The
 * inputs are plain objects, and no core or parts are made. The shared host record supplies a lag
 * of 300 ms to the timing cases and goes through unchanged into a log row.
 */
import { expect, test } from "vitest";
import type { CoreInput, HostFacts } from "../input.ts";
import { errorText, guarded } from "./guarded.ts";
import { caughtUp, debugCrew, hostLogRows, inputKind, wakeFromCommand } from "./inputFacts.ts";

const HOST: HostFacts = {
  receiptWallMs: 1000,
  receiptMonotonicMs: 10,
  inputClass: "reading",
  coreLagMs: 300,
  queueDepth: 1,
  bulkDepth: 0,
  oldestKind: "nmea",
  droppedByKind: {},
  coalescedByKind: {},
  lastStepMs: 0,
  lastStepKind: "",
  maxStepMsByKind: {},
};

test("an input that waited is judged at the time it runs; a sentence keeps its receipt", () => {
  // The lag is added to both clocks, 1000 + 300 and 10 + 300, while receivedAt falls back to the
  // unshifted t.
  expect(caughtUp({ kind: "nmea", t: 1000, m: 10, host: HOST })).toMatchObject({ t: 1300, m: 310, receivedAt: 1000 });
  expect(caughtUp({ kind: "nmea", t: 1000, m: 10, receivedAt: 900, host: HOST }).receivedAt).toBe(900);
  expect(caughtUp({ kind: "fix", t: 1000, m: 10, host: HOST })).not.toHaveProperty("receivedAt");
  // A negative lag is raised to 0, and toBe checks that the very same object comes back, not a
  // copy.
  const early: CoreInput = { kind: "wake", t: 1000, m: 10, host: { ...HOST, coreLagMs: -5 } };
  expect(caughtUp(early)).toBe(early);
});

test("what a host reports is logged with the queue's facts and without its power record", () => {
  // An event that is not text gives the row kind "host-event", yet the field itself keeps its 7.
  const input = { kind: "host", event: 7, store: "kv", power: { front: true }, host: HOST };
  expect(hostLogRows(input)).toEqual([{ kind: "host-event", event: 7, store: "kv", host: HOST }]);
  expect(hostLogRows({ kind: "host", event: "storage-kept" })).toEqual([
    { kind: "host-storage-kept", event: "storage-kept" },
  ]);
  expect(hostLogRows({ kind: "wake", host: HOST })).toEqual([]);
});

test("debugging commands are read field by field", () => {
  const command = (type: string, fields: object): CoreInput => ({ kind: "command", cmd: { type, ...fields } });
  expect(wakeFromCommand(command("watch-core.debug-wake", { wakeAt: 5 }))).toBe(5);
  expect(wakeFromCommand(command("watch-core.debug-wake", { wakeAt: "5" }))).toBeNull();
  // Only the first entry survives: the second has no time, and the others are no facts at all.
  const requests = [{ kind: "crew-raise", at: 5 }, { kind: "crew-raise" }, [], {}, null, { kind: 4 }];
  expect(debugCrew(command("watch-core.debug-crew", { requests }))).toEqual([
    { kind: "crew-raise", from: "", name: "", at: 5 },
  ]);
  expect(debugCrew(command("watch-core.debug-crew", { requests: "x" }))).toEqual([]);
  // Parsed JSON gets a wrongly typed kind past the compiler.
  expect(inputKind(JSON.parse('{"kind":3}'))).toBe("unknown");
});

test("a throw becomes one row with the wording asked for", () => {
  const logs: { kind: string; message?: unknown }[] = [];
  guarded(logs, "tide-error", () => {
    throw new Error("no tide");
  });
  guarded(logs, "x-error", () => {
    throw "x";
  });
  expect(logs).toEqual([
    { kind: "tide-error", message: "no tide" },
    { kind: "x-error", message: "x" },
  ]);
  // 700 characters go in and 600 come out: long messages are cut.
  expect(errorText(new Error("m".repeat(700)))).toHaveLength(600);
});
