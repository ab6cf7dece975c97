import { describe, expect, test } from "vitest";
import { observationFresh } from "../../time/freshness.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import { parseNmeaSentence } from "./parseSentence.ts";

const T = Date.UTC(2026, 5, 1, 12);

function read(line: string, time: number, clock: ObservationClock, monotonicMs = time - T) {
  const result = parseNmeaSentence(line, time, { source: "usb", clock, monotonicMs });
  if (!result.ok) throw new Error(result.error.reason);
  return result.reading;
}

const rmc = (at: number) => {
  const time = new Date(at).toISOString().slice(11, 22).replaceAll(":", "");
  return `$GPRMC,${time},A,1000.000,N,06000.000,W,5.0,90.0,010626,,,A`;
};

test("a sentence without UTC is stamped at its receipt, with twice the clock's error", () => {
  const clock = new ObservationClock();
  expect(read("$IIHDT,45.0,T", T, clock).heading).toMatchObject({ time: T });
  expect(read("$IIHDT,45.0,T", T, clock).heading).not.toHaveProperty("observedAt");
  clock.discipline(T + 700, 0, 100);
  const reading = read("$IIHDT,45.0,T", T, clock);
  expect(reading.heading).toMatchObject({ observedAt: T + 700, uncertaintyMs: 100, time: T - 200 });
  expect(reading.clock).toEqual({ gpsTime: T + 700, uncertaintyMs: 100 });
});

test("all values of a labelled sentence carry its label", () => {
  const reading = read(rmc(T - 300), T, new ObservationClock());
  const stamp = { observedAt: T - 300, uncertaintyMs: 1, time: T - 1301 };
  expect(reading.position).toMatchObject(stamp);
  expect(reading.motion).toMatchObject(stamp);
  expect(reading.time).toBe(T);
});

test("a label from the future leaves the receipt as the time", () => {
  expect(read(rmc(T + 1000), T, new ObservationClock()).position?.time).toBe(T - 1);
  expect(read(rmc(T + 1010), T, new ObservationClock()).position).toMatchObject({ time: T, observedAt: T + 1010 });
});

/** Whether each of 60 sentences, one a second, gives a fresh position on a computer with such a clock. */
function freshOn(clockErrorMs: (second: number) => number, browserFixes = false) {
  const clock = new ObservationClock();
  return Array.from({ length: 60 }, (_, i) => {
    const wall = T + i * 1000 + clockErrorMs(i);
    if (browserFixes && i % 10 === 5) clock.disciplineFix({ gpsTime: wall, fixTime: wall, wall, m: i * 1000 });
    const { position } = read(rmc(T + i * 1000 - 200), wall, clock, i * 1000);
    const own = position && { ...position, deviceId: "@local" };
    return observationFresh(own, wall, 3000, clock.nowOrDevice(wall, i * 1000));
  });
}

describe("the boat's GPS is kept", () => {
  test.each([4000, 60_000, -30_000])("on a computer whose clock is %d ms off", (errorMs) => {
    expect(freshOn(() => errorMs).slice(15)).not.toContain(false);
  });

  test.each([4000, -30_000])("when the browser takes that clock for GPS time", (errorMs) => {
    expect(freshOn(() => errorMs, true).slice(15)).not.toContain(false);
  });

  test("when the clock is set right", () => {
    expect(freshOn((second) => (second < 40 ? -30_000 : 0)).slice(15)).not.toContain(false);
  });
});
