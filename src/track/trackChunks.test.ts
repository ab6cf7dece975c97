/*
 * Writes fixes and observations into chunks, reads them back and compares the result with what
 * went in. Damaged input must fail with an error and not give wrong data: chunks are cut short or
 * have bytes changed, and a phone's fix lines are altered. Two further tests merge observations
 * and sum them up by the minute, with expected values that can be worked out by hand. The tests
 * share constant fixes and series but change none of them, so they can run in any order.
 */
import { expect, test } from "vitest";
import { utf8 } from "../bytes.ts";
import { crc32 } from "../crc32.ts";
import { ChunkReader, ChunkWriter } from "./chunkBytes.ts";
import { readFixLine } from "./hostFixLine.ts";
import { readObservationChunk, writeObservationChunk } from "./observationChunk.ts";
import type { ObservationSeries } from "./observationSeries.ts";
import { mergeObservations } from "./observationSeries.ts";
import { summariseObservations } from "./observationSummary.ts";
import { quantizeFix, type TrackFix } from "./trackFix.ts";
import { readTrackFixChunk, writeTrackFixChunk } from "./trackFixChunk.ts";

/**
 * A whole minute, which the summary test relies on: offsets below 60,000 fall in one minute, and
 * 60,000 begins the next.
 */
const START = 1_767_225_600_000;

/**
 * Out of order on purpose, with values at the edges: a pole, the 180° line, a latitude just below
 * zero and a vessel id beyond ASCII. Two of them share the time START + 2500 once quantized. They
 * are quantized beforehand because a chunk can give back exactly just what it can hold.
 */
const FIXES: readonly TrackFix[] = [
  { t: START + 2500.4, lat: 46.83000012345, lon: -179.99999996, accuracy: 4.8999, speed: 0.1234, course: 359 },
  { t: START + 1000, lat: -0.00000004, lon: 180, accuracy: null, speed: null, course: null, vesselId: "skerry-ö" },
  { t: START + 599_999, lat: 90, lon: 0, accuracy: 12, speed: 3, course: 1, heading: 359.9999, aboard: false },
  { t: START + 2500, lat: 46.8, lon: 8, accuracy: 5, speed: 0, course: 0.5, vesselId: "b", aboard: true },
].map(quantizeFix);

test("fixes come back from a chunk exactly, ordered by time, vessels of one time apart", () => {
  // The sort is stable, so the two fixes of one time keep their order from the list, and the chunk
  // must keep it too.
  const sorted = FIXES.toSorted((a, b) => a.t - b.t);
  for (const version of [3, 4] as const) {
    expect(readTrackFixChunk(writeTrackFixChunk(START, FIXES, version))).toEqual(sorted);
  }
  // The second fix by time shows the coarser steps of version 1: an accuracy of 4.8999 comes back
  // as 4.9, and a speed of 0.1234 as 0.12.
  const [, coarse] = readTrackFixChunk(writeTrackFixChunk(START, FIXES, 1));
  expect(coarse).toEqual({ t: START + 2500, lat: 46.8300001, lon: -180, accuracy: 4.9, speed: 0.12, course: 359 });
});

test("a newest chunk's closing list is passed over", () => {
  const writer = new ChunkWriter();
  writer.text("someone");
  writer.unsigned(3);
  writer.unsigned(1);
  writer.times(START, [START, START + 5]);
  const list = [1, ...writer.finish()];
  const chunk = writeTrackFixChunk(START, FIXES, 4);
  // The list takes the place of the chunk's last byte. The four fixes before it must still be
  // found, and the bytes of the list must not count as trailing ones.
  expect(readTrackFixChunk(Uint8Array.from([...chunk.slice(0, -1), ...list]))).toHaveLength(4);
});

test("damaged and newer chunks are refused with their reason", () => {
  const chunk = writeTrackFixChunk(START, FIXES);
  // `with` gives a changed copy, so one case does not damage the chunk for the next.
  const changed = (at: number, byte: number) => chunk.with(at, byte);
  // Byte 0 belongs to the magic and byte 4 is the version, so a 9 there is named in the message.
  // In the last case seven bytes of 255 each say that the number goes on, which makes it longer
  // than the reader accepts.
  const cases: [Uint8Array, string][] = [
    [changed(0, 0), "bad track-fix chunk magic"],
    [changed(4, 9), "unsupported track-fix chunk v9"],
    [Uint8Array.from([...chunk, 0]), "trailing track-fix chunk bytes"],
    [chunk.subarray(0, 3), "unexpected end of chunk"],
    [chunk.subarray(0, 7), "varint cut short or too large"],
    [Uint8Array.from([...chunk.subarray(0, 5), ...new Array(7).fill(255), 1]), "varint cut short or too large"],
  ];
  for (const [bytes, message] of cases) expect(() => readTrackFixChunk(bytes)).toThrow(message);
  // Each shorter beginning of the chunk must fail, the empty one included, so a broken transfer
  // cannot pass for a chunk with fewer fixes.
  for (let end = 0; end < chunk.length; end += 1) expect(() => readTrackFixChunk(chunk.subarray(0, end))).toThrow();
});

test("a sparse column takes one byte when empty, and an angle goes the short way round", () => {
  // With a whole turn in mind, 359 is one step back from 0, and 1 is two steps on from 359. Signed
  // steps are folded into unsigned numbers, so -1 is written as 1 and +2 as 4.
  const angle = { scale: 1, isAngle: true };
  const bytesOf = (values: (number | undefined)[]) => {
    const writer = new ChunkWriter();
    writer.sparse(values, angle);
    return writer.finish();
  };
  expect([...bytesOf([undefined, undefined])]).toEqual([0]);
  // There are runs; a present one of two; a step of -1 from 0, and one of +2.
  expect([...bytesOf([359, 1])]).toEqual([1, 1, 2, 1, 4]);
  // A gap between two angles must not disturb the count: the last one comes back as 1, not as 361.
  expect(new ChunkReader(bytesOf([359, undefined, 1])).sparse(3, angle)).toEqual([359, undefined, 1]);
  // A run of length 0 would bring the reader no further, and in the next line a run of 3 is more
  // than the two values asked for.
  expect(() => new ChunkReader(Uint8Array.of(1, 1, 0)).sparse(2, angle)).toThrow("bad sparse run");
  expect(() => new ChunkReader(Uint8Array.of(1, 0, 3)).sparse(2, angle)).toThrow("bad sparse run");
});

/**
 * Frames and events are out of order, the depths already in order. One depth has a source in free
 * words, and the anchor was set before the chunk starts.
 */
const SERIES: ObservationSeries = {
  frames: [
    { t: START + 70_000, stwKt: 4.2, headingDeg: 359, headingTrue: false, pressureHpa: 1013.2 },
    {
      t: START + 10_000,
      ...{ trueWindMeanKt: 12.5, trueWindGustKt: 18, trueWindDirDeg: 350, trueWindSource: "MWD" },
      ...{ heelDeg: -8, trimDeg: 1, waterTempC: -0.5, apparentWindSpeedKt: 9, apparentWindAngleDeg: 330 },
    },
  ],
  depths: [
    { t: START + 1000, depthM: 5.1, source: "DPT" },
    { t: START + 3000, noBottom: true, source: "a sounder of its own" },
  ],
  events: [
    { t: START + 4000, kind: "alarm-sounded", alarm: "drag" },
    { t: START, kind: "anchor-set", who: "Åsa", anchor: { lat: 46.83, lon: -29.993, radiusM: 42.5, setAt: START - 9 } },
  ],
};
/**
 * What the reader should give back: frames and events by time. The depths are passed on as they
 * are, since they are listed in order.
 */
const ordered = (series: ObservationSeries) => ({
  frames: series.frames.toSorted((a, b) => a.t - b.t),
  depths: series.depths,
  events: series.events.toSorted((a, b) => a.t - b.t),
});

test("observations come back from a chunk, with the places of depths where there are any", () => {
  const written = writeObservationChunk(START, SERIES);
  // The writer may give undefined, so this also narrows the type for the lines below.
  if (!written) throw new Error("nothing written");
  expect(readObservationChunk(written.bytes)).toEqual({ start: START, end: START + 70_000, ...ordered(SERIES) });
  expect([written.start, written.end]).toEqual([START, START + 70_000]);

  // One depth with a place among others without: the places must not get lost or move to another
  // depth.
  const placed = { ...SERIES, depths: [{ t: START, depthM: 3, lat: 46.8, lon: -30 }, ...SERIES.depths] };
  expect(readObservationChunk(writeObservationChunk(START, placed)?.bytes ?? new Uint8Array())).toMatchObject({
    depths: placed.depths,
  });
  // A frame without a valid time and a depth with neither a number nor a lost bottom leave nothing
  // to write, so there is no chunk rather than an empty one.
  const empty = { frames: [{ t: Number.NaN }], depths: [{ t: START }], events: [] };
  expect(writeObservationChunk(START, empty)).toBeUndefined();
  // Cuts of four bytes or fewer are not tried here.
  for (let end = 0; end < written.bytes.length - 4; end += 1) {
    expect(() => readObservationChunk(written.bytes.subarray(0, end))).toThrow();
  }
});

test("of two series the later one counts where both tell of the same", () => {
  const older = { start: 0, end: 9, ...SERIES };
  const anchor = { lat: 46.83, lon: -29.993, radiusM: 50 };
  const merged = mergeObservations(older, {
    start: -5,
    end: 3,
    frames: [{ t: START + 70_000, stwKt: 5 }],
    depths: [{ t: START + 1000, noBottom: true }],
    events: [
      { t: START, kind: "anchor-set", anchor },
      { t: START + 4000, kind: "alarm-sounded", alarm: "grounding" },
    ],
  });
  // The span covers both series: the earlier start, -5, and the later end, 9.
  expect([merged.start, merged.end]).toEqual([-5, 9]);
  // Frames of one time are joined field by field: the speed becomes 5, while heading and pressure
  // stay from the older frame.
  expect(merged.frames[1]).toEqual({ ...SERIES.frames[0], stwKt: 5 });
  // A depth is replaced as a whole, so the older 5.1 m and its source are gone.
  expect(merged.depths[0]).toEqual({ t: START + 1000, noBottom: true });
  // Two alarms of one time stay apart because they are different alarms, while the two anchor
  // events become one.
  expect(merged.events.map(({ kind, alarm }) => alarm ?? kind)).toEqual(["anchor-set", "drag", "grounding"]);
  expect(merged.events[0]?.anchor).toEqual(anchor);
});

test("a minute's summary keeps gusts, turns through north, and the depth that was found", () => {
  const frames = [
    {
      t: START + 1,
      trueWindMeanKt: 10,
      trueWindGustKt: 14,
      headingDeg: 350,
      apparentWindAngleDeg: -20,
      pressureHpa: 1,
    },
    { t: START + 4, trueWindMeanKt: 12, trueWindGustKt: 30, headingDeg: 20, apparentWindAngleDeg: -10, pressureHpa: 9 },
    { t: START + 60_000, headingDeg: 5, headingTrue: true },
  ];
  const depths = [
    { t: START, noBottom: true as const },
    { t: START + 2, depthM: 4 },
    { t: START + 4, depthM: 8 },
    { t: START + 60_000, noBottom: true as const },
  ];
  const summary = summariseObservations({ frames, depths });
  // The mean wind is 11, halfway between 10 and 12, but the gust is the highest, 30, and not a
  // mean. The time is the middle of 1 and 4, rounded to 3.
  expect(summary.frames[0]).toMatchObject({ t: START + 3, trueWindMeanKt: 11, trueWindGustKt: 30, pressureHpa: 5 });
  // From 350 to 20 the way leads through north, so the middle is 5. A plain mean would give 185.
  expect(summary.frames[0]?.headingDeg).toBeCloseTo(5);
  expect(summary.frames[0]?.apparentWindAngleDeg).toBeCloseTo(-15);
  expect(summary.frames[1]).toMatchObject({ headingTrue: true });
  // The lost bottom in the first minute does not count against the depths found, 4 and 8, which
  // give 6. A minute with nothing but a lost bottom says so.
  expect(summary.depths).toEqual([
    { t: START + 2, depthM: 6 },
    { t: START + 60_000, noBottom: true },
  ]);
});

test("a phone's fix lines are read only whole", () => {
  // Builds a line with the right length and checksum for any payload, so a bad payload is refused
  // for what it says and not for its frame. The checksum is padded to eight digits, as a small one
  // would otherwise be shorter.
  const lineOf = (payload: string) => {
    const crc = crc32(utf8(payload)).toString(16).padStart(8, "0");
    return `v1,${payload.length},${payload},${crc}`;
  };
  const line = lineOf("1767225600000,59.50000000,-0.00000000,5.0,,187.5");
  // An empty field comes back as null, not as 0. The minus of the zero longitude is kept, and
  // `toEqual` does tell -0 from 0.
  expect(readFixLine(line)).toEqual({ t: START, lat: 59.5, lon: -0, accuracy: 5, speed: null, course: 187.5 });
  // An accuracy that is no number becomes null and does not spoil the line. The seventh field is
  // optional.
  expect(readFixLine(lineOf("1767225600000,59.5,1,NaN,,,skerry"))).toMatchObject({ accuracy: null, tag: "skerry" });
  // In turn: a digit changed under the old checksum, a character missing, another version, too few
  // fields, too many, a latitude beyond the pole, and a time that is no number.
  const refused = [
    line.replace("59.5", "58.5"),
    line.slice(0, -1),
    line.replace("v1", "v2"),
    lineOf("1,2,3,4,5"),
    lineOf("1,2,3,4,5,6,7,8"),
    lineOf("1,91,0,,,"),
    lineOf("NaN,1,0,,,"),
  ];
  for (const bad of refused) expect(readFixLine(bad)).toBeUndefined();
});
