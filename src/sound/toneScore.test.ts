/*
 * Checks tones by rendering their notes to samples and counting or measuring these, then checks
 * the envelope and the wave shapes by themselves.
 */
import { expect, test } from "vitest";
import { cycleScore, envelope, osc, renderPcm, sirenSampleScore, type ToneScore, toneScore } from "./toneScore.ts";

const samples = ({ notes, lengthS }: ToneScore) => renderPcm(notes, lengthS, 1).length;

// Counts are seconds times 22,050, rounded up. The chime has no length of its own and ends with
// its last note at 0.345 s, so 7607.25 becomes 7608.
test.each<[string, number, boolean]>([
  ["chime", 7608, false],
  ["hazard", 7608, false],
  ["vessel", 31_753, false],
  ["siren", 16_758, true],
  ["weather", 40_021, true],
  ["depth", 28_665, true],
])("the %s tone has %i samples", (tone, count, loops) => {
  const score = toneScore(tone);
  expect([samples(score), score.loops]).toEqual([count, loops]);
});

test("the siren with room for its words has one period", () => {
  expect(samples(cycleScore())).toBe(121_275);
});

// Note i needs i * 380 + 320 ms. So 319 ms holds none, 700 ms exactly two, and 10,000 ms 26.
test.each([
  [0, 0, 0],
  [319, 7034, 0],
  [700, 15_435, 2],
  [10_000, 220_500, 26],
])("a siren sample of %i ms", (ms, count, sounded) => {
  const score = sirenSampleScore(ms);
  expect([samples(score), score.notes.length]).toEqual([count, sounded]);
  const pcm = renderPcm(score.notes, score.lengthS, 1);
  // A note is loudest just after its attack, 0.38 s after the one before.
  const loud = Array.from({ length: sounded + 1 }, (_, i) =>
    Math.abs(pcm[Math.ceil((i * 0.38 + 0.013) * 22_050)] ?? 0),
  );
  // One place more than there are notes is probed, and that last one must be quiet or past the
  // end.
  expect(loud.map((value) => value > 10_000)).toEqual([...Array(sounded).fill(true), false]);
});

test("the depth beeper's silence shrinks with its urgency", () => {
  expect(toneScore("depth", 0).lengthS).toBe(1.3);
  expect(toneScore("depth", 1).lengthS).toBeCloseTo(0.09);
});

test("loud notes clamp, and a note begins and ends silent", () => {
  // At 1 Hz for 0.2 s the phase stays under a quarter cycle, so the square is only positive and
  // the sawtooth only negative. Two such notes add up beyond 16 bits, and a sum that wrapped round
  // would show the wrong sign.
  const loud = { freq: 1, dur: 0.2, vol: 1, at: 0, decay: false } as const;
  const up = renderPcm(
    [loud, loud].map((note) => ({ ...note, wave: "square" })),
    0,
    1,
  );
  expect([up[0], Math.max(...up), Math.min(...up)]).toEqual([0, 32_767, 0]);
  const down = renderPcm(
    [loud, loud].map((note) => ({ ...note, wave: "sawtooth" })),
    0,
    1,
  );
  expect(Math.min(...down)).toBe(-32_768);
  // Half the attack and half the release each give half the volume; the end itself is already
  // silent.
  expect([-0.001, 0, 0.006, 0.1, 0.19, 0.2].map((s) => envelope(loud, s))).toEqual([
    0,
    0,
    0.5,
    1,
    expect.closeTo(0.5),
    0,
  ]);
  expect(envelope({ ...loud, decay: true }, 0.1999999)).toBeCloseTo(0.0008, 5);
});

test("the waves", () => {
  // Phase 1.25 must equal 0.25, since only the fraction counts.
  const at = (wave: Parameters<typeof osc>[0]) => [0, 0.25, 0.5, 0.75, 1.25].map((phase) => osc(wave, phase));
  expect(osc("triangle", 3.5)).toBe(0);
  expect(at("square")).toEqual([1, 1, -1, -1, 1]);
  expect(at("triangle")).toEqual([0, 1, 0, -1, 1]);
  expect(at("sawtooth")).toEqual([-1, -0.5, 0, 0.5, -0.5]);
  expect(at("sine")[1]).toBeCloseTo(1);
});
