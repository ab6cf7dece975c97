/*
 * Checks the rendered tones by their samples and header fields, without playing anything. Lengths
 * are compared as exact sample counts at 22 050 a second, which also pins how the renderer rounds
 * up.
 */
import { expect, test } from "vitest";
import { envelope, osc, renderPcm, sirenSampleWav, type Tone, toneWav, WAV_HEADER_BYTES, wav } from "./alarmTones.ts";

const samplesOf = (bytes: Uint8Array) => (bytes.length - WAV_HEADER_BYTES) / 2;

// Counts are seconds times the rate, rounded up: siren 0.76 s gives 16 758, weather 1.815 s gives
// 40 021. Chime and hazard end with their last note at 0.345 s, hence 7608.
test.each<[Tone, number, boolean]>([
  ["chime", 7608, false],
  ["hazard", 7608, false],
  ["vessel", 31_753, false],
  ["siren", 16_758, true],
  ["weather", 40_021, true],
  ["depth", 28_665, true],
])("the %s tone has %i samples", (tone, count, loops) => {
  const file = toneWav(tone, 1);
  expect([samplesOf(file.bytes), file.loops]).toEqual([count, loops]);
});

// Note i ends at i * 0.38 + 0.32 s. So 319 ms hold none, 700 ms exactly two, and 10 000 ms 26, the
// last ending at 9.82 s.
test.each([
  [0, 0, 0],
  [319, 7034, 0],
  [700, 15_435, 2],
  [10_000, 220_500, 26],
])("a siren sample of %i ms", (ms, count, notes) => {
  const { bytes } = sirenSampleWav(1, ms);
  expect(samplesOf(bytes)).toBe(count);
  const pcm = new Int16Array(bytes.buffer, WAV_HEADER_BYTES);
  // A note is loudest just after its attack, 0.38 s after the one before.
  const loud = Array.from({ length: notes + 1 }, (_, i) => Math.abs(pcm[Math.ceil((i * 0.38 + 0.013) * 22_050)] ?? 0));
  // The one extra place, where the next note would start, must be quiet.
  expect(loud.map((value) => value > 10_000)).toEqual([...Array(notes).fill(true), false]);
});

test("loud notes that overlap clamp instead of wrapping", () => {
  const note = { freq: 100, dur: 0.5, vol: 1, at: 0, wave: "square", decay: false } as const;
  const pcm = renderPcm([note, note], 0, 1);
  expect([pcm[0], Math.max(...pcm), Math.min(...pcm)]).toEqual([0, 32_767, -32_768]);
});

test("the envelope rises, holds or decays, and ends", () => {
  const held = { dur: 0.1, vol: 0.5, decay: false };
  const at = [-0.001, 0, 0.006, 0.05, 0.09, 0.1].map((s) => envelope(held, s));
  // 0.006 s is halfway up the attack and 0.09 s halfway down the release, so both give half of
  // 0.5.
  for (const [i, value] of [0, 0, 0.25, 0.5, 0.25, 0].entries()) expect(at[i]).toBeCloseTo(value, 9);
  expect(envelope({ ...held, decay: true }, 0.0999999)).toBeCloseTo(0.0008, 5);
  expect(osc("triangle", 3.5)).toBe(0);
  // An unknown wave name falls to the sawtooth: 2 * 0.75 - 1.
  expect(osc("anything", 0.75)).toBe(0.5);
});

test("the file is 16-bit mono PCM", () => {
  const header = Buffer.from(wav(new Int16Array([1, -2])));
  expect(header.toString("latin1", 0, 4) + header.toString("latin1", 8, 16)).toBe("RIFFWAVEfmt ");
  const numbers = [4, 16, 24, 28, 40].map((at) => header.readUInt32LE(at));
  expect(numbers).toEqual([40, 16, 22_050, 44_100, 4]);
  expect([20, 22, 32, 34].map((at) => header.readUInt16LE(at))).toEqual([1, 1, 2, 16]);
  expect([header.readInt16LE(44), header.readInt16LE(46)]).toEqual([1, -2]);
});
