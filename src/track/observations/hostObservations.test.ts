/*
 * Checks how a stream of readings becomes the rows to keep. Each test gets its own host from
 * recorded() and feeds it second by second, so the calls within a test build on each other and
 * their order matters. The rows returned by each call are compared, an empty list meaning that
 * nothing was worth keeping.
 */
import { expect, test } from "vitest";
import { HostObservations, type ObservationInput } from "./hostObservations.ts";
import { closeWindow, openWindow } from "./observationFrame.ts";

/**
 * A multiple of ten seconds, so seconds 0 to 9 share one stretch of ten.
 */
const START = 1_767_225_600_000;
const BOAT = { draft: 1.8, transducerDepth: 0.5 };

function recorded() {
  const host = new HostObservations();
  // `more` is spread last, so a test can override the boat's measures.
  const apply = (second: number, more: Partial<ObservationInput> = {}) =>
    host.apply({ t: START + second * 1000, ...BOAT, ...more });
  const read = (second: number, key: string, reading: object) =>
    apply(second, { instruments: { [key]: { time: START + second * 1000, source: "X", ...reading } } });
  return { apply, read };
}

test("depths are kept when they move, and every five seconds", () => {
  const { read } = recorded();
  const depth = (second: number, m: number) =>
    read(second, "depth", { depthBelowTransducerM: m, reference: "surface" });
  // The index is the second. 5.05 is too close to 5, 5.12 has moved far enough, and then the same
  // depth returns at second 7, five seconds after it was last kept.
  const kept = [5, 5.05, 5.12, 5.12, 5.12, 5.12, 5.12, 5.12].map((m, second) => depth(second, m).length);
  expect(kept).toEqual([1, 0, 1, 0, 0, 0, 0, 1]);
  // Second 7 was already read, so even a very different depth with that time gives nothing.
  expect(depth(7, 9)).toEqual([]);
  const lost = read(8, "depth", { noBottom: true });
  const t = START + 8000;
  expect(lost).toEqual([
    { t, kind: "event", event: { t, kind: "no-bottom-start" } },
    { t, kind: "depth", depth: { t, noBottom: true, source: "DBT" } },
  ]);
  // 3 m below the transducer and its 0.5 m under the surface make 3.5.
  expect(read(9, "depth", { depthBelowTransducerM: 3, offsetM: 0 })[1]).toMatchObject({
    depth: { depthM: 3.5, source: "DPT" },
  });
});

test("a frame closes with the next window, at its newest reading, and holds only what moved", () => {
  const { apply, read } = recorded();
  const wind = (second: number, speedKt: number) =>
    read(second, "trueWindDirection", { speedKt, directionTrueDeg: 350 });
  for (const [second, speed] of [
    [1, 10],
    [2, 12],
    [3, 20],
    [7, 11],
  ] as const)
    expect(wind(second, speed)).toEqual([]);
  read(8, "heading", { magneticDeg: 90 });
  read(8.5, "heading", { trueDeg: 350 });
  read(9, "heading", { trueDeg: 10 });
  // The reading at 12 closes the window before it. Its mean is (10 + 12 + 20 + 11) / 4 = 13.25,
  // and the lone 20 is not taken as the gust.
  const [row] = wind(12, 13.25);
  const frame = { trueWindMeanKt: 13.25, trueWindGustKt: 12, trueWindSource: "X", headingTrue: true };
  expect(row).toMatchObject({ t: START + 9000, kind: "frame", frame });
  // 350 and 10 meet at 0 across north, and the magnetic 90 is not mixed in.
  expect(row?.kind === "frame" && row.frame.headingDeg).toBeCloseTo(0);
  wind(13, 13.25);
  // The mean is the same, the gust is not.
  expect(apply(14, { op: "flush" })).toMatchObject([{ frame: { trueWindGustKt: 13.25 } }]);
  wind(21, 13.25);
  expect(apply(22, { op: "flush" })).toEqual([]);
  // Unchanged wind is told again after about a minute.
  wind(80, 13.25);
  expect(apply(81, { op: "flush" })).toHaveLength(1);
});

test("the drag alarm is told when it turns, also across a fresh start", () => {
  const { apply } = recorded();
  expect(apply(0, { drag: { dragging: false } })).toEqual([]);
  expect(apply(1, { drag: { dragging: true } })).toMatchObject([{ event: { kind: "alarm-sounded", alarm: "drag" } }]);
  expect(apply(2, { op: "reset" })).toEqual([]);
  // The reset did not forget that the alarm was on, so it is not told twice.
  expect(apply(3, { drag: { dragging: true } })).toEqual([]);
  expect(apply(4, { drag: {} })).toMatchObject([{ event: { kind: "alarm-stood-down" } }]);
  expect(closeWindow(openWindow(0), {})).toBeUndefined();
});

test("after the clock was set back an hour the instruments are recorded on", () => {
  const { apply, read } = recorded();
  const sound = (second: number) => read(second, "depth", { depthBelowTransducerM: 5, reference: "surface" });
  const steer = (second: number) => read(second, "heading", { trueDeg: 90 });
  expect(sound(3600)).toHaveLength(1);
  steer(3600);
  expect(apply(3601, { op: "flush" })).toHaveLength(1);
  expect(sound(0)).toHaveLength(1);
  // The heading only opens a window here; the flush then tells it, although it is still 90.
  expect(steer(0)).toEqual([]);
  expect(apply(1, { op: "flush" })).toHaveLength(1);
  // A reading that is only late is none.
  sound(20);
  // Eight seconds back counts as late, while the hour above counted as a new clock.
  expect(sound(12)).toEqual([]);
});
