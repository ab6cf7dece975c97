/*
 * Checks how a sentence gets its time, first for single sentences and then over a simulated five
 * minutes. Single sentences go through the real parser with a chosen receipt and observation
 * clock, and the stamps on the values are compared. The simulation keeps wall time, monotonic
 * time, GPS time and the receiver's UTC apart, feeds one shared clock second by second, and counts
 * the seconds without a fresh position. Each weather row bends one or more of these times and says
 * how many blind seconds it allows.
 */
import { describe, expect, test } from "vitest";
import { observationFresh } from "../../time/freshness.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import { parseNmeaSentence } from "./parseSentence.ts";

const T = Date.UTC(2026, 5, 1, 12);

/**
 * Monotonic zero lies at T unless the caller says otherwise. A sentence that fails to parse throws
 * its reason, so a test never goes on with an empty reading.
 */
function read(line: string, time: number, clock: ObservationClock, monotonicMs = time - T) {
  const result = parseNmeaSentence(line, time, { source: "usb", clock, monotonicMs });
  if (!result.ok) throw new Error(result.error.reason);
  return result.reading;
}

const rmc = (at: number) => {
  // Characters 11 to 21 of the ISO text are the time down to hundredths, so T - 300 becomes
  // 115959.70. The date field stays the same for every call.
  const time = new Date(at).toISOString().slice(11, 22).replaceAll(":", "");
  return `$GPRMC,${time},A,1000.000,N,06000.000,W,5.0,90.0,010626,,,A`;
};

test("a sentence without UTC is stamped at its receipt, with twice the clock's error", () => {
  const clock = new ObservationClock();
  expect(read("$IIHDT,45.0,T", T, clock).heading).toMatchObject({ time: T });
  expect(read("$IIHDT,45.0,T", T, clock).heading).not.toHaveProperty("observedAt");
  clock.discipline(T + 700, 0, 100);
  const reading = read("$IIHDT,45.0,T", T, clock);
  // The sentence is placed at GPS time T + 700. Its age counts the 100 ms error of the stamp and
  // that of the present time, so the value is dated 200 ms before its receipt.
  expect(reading.heading).toMatchObject({ observedAt: T + 700, uncertaintyMs: 100, time: T - 200 });
  expect(reading.clock).toEqual({ gpsTime: T + 700, uncertaintyMs: 100 });
});

test("all values of a labelled sentence carry its label", () => {
  const reading = read(rmc(T - 300), T, new ObservationClock());
  // The age of 1301 ms is the 300 ms since the label, 1 ms for the label and 1000 ms for a clock
  // that has no GPS time.
  const stamp = { observedAt: T - 300, uncertaintyMs: 1, time: T - 1301 };
  expect(reading.position).toMatchObject(stamp);
  expect(reading.motion).toMatchObject(stamp);
  expect(reading.time).toBe(T);
});

/** One night's GPS, computer and link: each clock may be off, and nobody knows by how much. */
interface Weather {
  /** What the receiver's UTC and this computer's clock are ahead of the truth. */
  readonly utcAheadMs?: (s: number) => number;
  readonly wallAheadMs?: (s: number) => number;
  /** How certain the GPS time is that this device has beside the boat's GPS: a browser's is its own clock. */
  readonly gpsTime?: "exact" | "browser";
  readonly everyS?: number;
  /** When the link hands over what was sent in that second. */
  readonly arrivesS?: (s: number) => number;
}

/** For how long the boat had no fresh position within five minutes, seconds. */
function blindS({ utcAheadMs, wallAheadMs, gpsTime, everyS = 1, arrivesS = (s) => s }: Weather): number {
  const clock = new ObservationClock();
  let position: Parameters<typeof observationFresh>[0];
  let blind = 0;
  for (let s = 0; s < 300; s += 1) {
    const m = s * 1000;
    const wall = T + m + (wallAheadMs?.(s) ?? 0);
    // The order within a second matters: the clock learns wall and monotonic time first, then any
    // GPS time, then the sentences arrive, and only then is freshness judged.
    clock.step({ t: wall, m });
    if (gpsTime === "exact") clock.discipline(T + m, m, 100);
    if (gpsTime === "browser" && s % 10 === 5) clock.disciplineFix({ gpsTime: wall, fixTime: wall, wall, m });
    for (let sent = 0; sent <= s; sent += everyS) {
      if (arrivesS(sent) !== s) continue;
      // The label is 200 ms older than the sending, and carries the receiver's error as it was
      // when sent, not when it arrives.
      const heard = read(rmc(T + sent * 1000 - 200 + (utcAheadMs?.(sent) ?? 0)), wall, clock, m).position;
      position = heard && { ...heard, deviceId: "@local" };
    }
    if (!observationFresh(position, wall, 6000, clock.now(m))) blind += 1;
  }
  return blind;
}

const always = (ms: number) => () => ms;

describe("the boat's GPS is not lost", () => {
  test.each<[string, Weather, blindS?: number]>([
    ["on a computer whose clock is 5 s fast", { wallAheadMs: always(5000) }],
    ["on one 8 s slow, with a sentence every five seconds", { wallAheadMs: always(-8000), everyS: 5 }],
    ["on one 30 s slow, with a sentence every 12 seconds", { wallAheadMs: always(-30_000), everyS: 12 }, 150],
    ["when a browser takes a wrong clock for GPS time", { wallAheadMs: always(60_000), gpsTime: "browser" }],
    ["when the computer's clock is set right", { wallAheadMs: (s) => (s < 40 ? -30_000 : 0) }],
    ["when that clock was GPS time, too", { wallAheadMs: (s) => (s < 40 ? 7000 : 0), gpsTime: "browser" }],
    ["with a receiver that knows no leap seconds", { utcAheadMs: always(18_000), gpsTime: "exact" }],
    ["with one that is 2 s ahead of GPS time", { utcAheadMs: always(2000), gpsTime: "exact" }],
    ["with one that is 6 s behind", { utcAheadMs: always(-6000), gpsTime: "exact" }],
    ["with one a day behind", { utcAheadMs: always(-86_400_000), gpsTime: "exact" }],
    ["with one that learns the leap seconds", { utcAheadMs: (s) => (s < 40 ? 18_000 : 0), gpsTime: "exact" }, 3],
  ])("%s", (_, weather, mostS = 0) => {
    // A row without a number allows no blind second. Sentences 12 s apart under the 6 s limit may
    // leave 6 s of each round blind, and 25 rounds in 300 s make 150.
    expect(blindS(weather)).toBeLessThanOrEqual(mostS);
  });
});
