/*
 * Drives a `SamplePublisher` with fake timers, an in-memory queue and a backend whose answers each
 * test sets. Readings go in second by second, a finished minute becomes a queued row, and `sent`
 * records what the backend accepted. The tests cover how a minute is summed up, and when rows are
 * sent, held back, retried or dropped.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import { parseBoatSampleRow, sampleDepthM } from "../../../src/social/boatSample.ts";
import { madeKv } from "../../../test/made/madeKv.ts";
import { BackendError } from "../../backend/backendError.ts";
import { SamplePublisher } from "./samplePublisher.ts";

const NOON = Date.parse("2026-05-01T12:00:00Z");
const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers({ now: NOON }));
afterEach(() => void vi.useRealTimers());

function made() {
  // Read anew at each call, so a test can change boat, account or answers midway. A vessel without
  // an entry in `answers` has all her rows accepted.
  const now = { vessel: "a" as string | null, account: "ann", answers: {} as Record<string, BackendError | number> };
  const sent: { vessel: string; rows: readonly Record<string, unknown>[] }[] = [];
  const queue = madeKv();
  const publisher = new SamplePublisher({
    ...{ account: () => now.account, vesselId: () => now.vessel, deviceId: () => "d", isPublisher: () => true, queue },
    call: async (_, args) => {
      const { p_vessel: vessel, p_samples: rows } = args as { p_vessel: string; p_samples: Record<string, unknown>[] };
      const answer = now.answers[vessel] ?? rows.length;
      if (answer instanceof BackendError) return { data: null, problem: answer };
      sent.push({ vessel, rows });
      return { data: answer, problem: null };
    },
  });
  /** So many seconds with the same readings, each of that second. */
  const sail = async (seconds: number, readings: object) => {
    for (let s = 0; s < seconds; s += 1) {
      const common = { time: Date.now(), source: "X", talker: "" };
      // The reading's own fields come last, so a test can override the time, as `time: 0` does.
      const stamped = Object.entries(readings).map(([key, value]) => [key, { ...common, ...value }]);
      publisher.observe(Object.fromEntries(stamped) as InstrumentSnapshot);
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  return { now, sent, publisher, sail, queue };
}

it("sends a row for each minute: medians, means of angles across north, and no bottom", async () => {
  const { sail, sent } = made();
  await sail(30, { position: { lat: 10, lon: 179.9999 }, depth: { depthBelowTransducerM: 4, offsetM: 0.5 } });
  await sail(30, {
    position: { lat: 10, lon: -179.9999 },
    motion: { sogMps: 2, cogTrueDeg: 350 },
    depth: { noBottom: true },
  });
  // The first of these is of second 60 and closes the first minute. Course 10 and longitude 20
  // therefore belong to the next one and must not show in the row that was sent.
  await sail(31, { motion: { sogMps: 2, cogTrueDeg: 10 }, position: { lat: 10, lon: 20, time: 0 } });
  const sample = parseBoatSampleRow({ ...sent[0]?.rows[0], vessel_id: "a" });
  expect(sample).toMatchObject({ at: NOON, sogMps: 2, cogTrueDeg: 350, depthNoBottom: true, heelDeg: null });
  // The two halves lie on either side of the 180th meridian, where a plain mean would give 0. The
  // sign is dropped because 180 and -180 are the same place.
  expect(Math.abs(sample?.position?.lon ?? 0)).toBeCloseTo(180, 3);
  expect(sample && sampleDepthM(sample)).toBe(4.5);
  // The minute that is not over yet waits.
  expect(sent).toHaveLength(1);
});

it("is not held up by a boat that refuses her readings, nor by a clock that was set back", async () => {
  const { now, publisher, sail, sent, queue } = made();
  now.answers.a = new BackendError("not yours", 403, "42501");
  await sail(61, { motion: { sogMps: 1 } });
  now.vessel = "b";
  await sail(61, { motion: { sogMps: 1 } });
  // Both rows still queued are of boat a: her first minute, and the single second of the next that
  // the change to b closed.
  expect([sent.map(({ vessel }) => vessel), (await queue.keys()).length]).toEqual([["b"], 2]);
  vi.setSystemTime(NOON - 60 * MINUTE);
  await sail(61, { motion: { sogMps: 1 } });
  expect(sent.length).toBeGreaterThan(1);
  // Ann may speak for her again.
  now.answers.a = 2;
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(sent.some(({ vessel }) => vessel === "a")).toBe(true);
  now.answers.b = new BackendError("offline");
  await sail(61, { motion: { sogMps: 1 } });
  await publisher.dropQueue();
  expect(await queue.keys()).toEqual([]);
});

it("sends what waits every five minutes while nobody looks at the page", async () => {
  const { sail, sent } = made();
  await sail(61, { motion: { sogMps: 1 } });
  vi.stubGlobal("document", { visibilityState: "hidden" });
  await sail(10 * 60, { motion: { sogMps: 1 } });
  vi.unstubAllGlobals();
  // The first row goes at 60 seconds. At 360 the four closed at 120, 180, 240 and 300 go, just
  // before that second's reading closes another; at 660 there are five.
  expect(sent.map(({ rows }) => rows.length)).toEqual([1, 4, 5]);
});

it("sends no rows under the account that signs in while they are looked up", async () => {
  const { now, publisher, sail, sent } = made();
  // Offline, `flush` returns early, so the row stays queued for the call below.
  vi.stubGlobal("navigator", { onLine: false });
  await sail(61, { motion: { sogMps: 1 } });
  vi.unstubAllGlobals();
  const sending = publisher.flush();
  now.account = "ben";
  await sending;
  expect(sent).toEqual([]);
});

it("does not send the same rows all the time where the disk can't forget them", async () => {
  const { sail, sent, queue } = made();
  queue.delete = async () => false;
  await sail(61, { motion: { sogMps: 1 } });
  // Rows that can't be deleted count as a failure, so the pauses grow. At a steady ten seconds an
  // hour would bring some 360 sends.
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  expect(sent.length).toBeLessThan(15);
});
