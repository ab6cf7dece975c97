/*
 * Pins down the lengths, the levels and the wave shapes of the rendered alarm tones. Scores are
 * rendered to samples and counted, or envelope and osc are called directly at chosen moments. The
 * expected numbers are exact sample counts, so a change of rate, rounding or note length shows
 * here.
 */
import { expect, test } from "vitest";
import { cycleScore, envelope, osc, renderPcm, sirenSampleScore, type ToneScore, toneScore } from "./toneScore.ts";

const samples = ({ notes, lengthS }: ToneScore) => renderPcm(notes, lengthS, 1).length;

test("every tone has its length to the sample", () => {
  expect([samples(toneScore("chime")), samples(toneScore("hazard")), samples(toneScore("vessel"))]).toEqual([
    7608, 7608, 31_753,
  ]);
  expect([samples(toneScore("siren")), samples(cycleScore())]).toEqual([16_758, 121_275]);
  const sampled = [0, 319, 700, 10_000].map((ms) => sirenSampleScore(ms));
  expect(sampled.map(({ notes }) => notes.length)).toEqual([0, 0, 2, 26]);
  // A score without notes is still rendered as silence: 319 ms give 7034 samples, about 22,050 a
  // second.
  expect(sampled.slice(0, 2).map(samples)).toEqual([0, 7034]);
});

test("the depth beeper's silence shrinks with its urgency", () => {
  expect(toneScore("depth", 0).lengthS).toBe(1.3);
  expect(toneScore("depth", 1).lengthS).toBeCloseTo(0.09);
});

test("loud notes clamp, and a note begins and ends silent", () => {
  // Two such notes at once add up to twice full scale. At 1 Hz, 0.2 s stays in the square's upper
  // half and the sawtooth's lower one, so each render meets one limit.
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
  expect([0, 0.006, 0.1, 0.19, 0.2].map((s) => envelope(loud, s))).toEqual([0, 0.5, 1, expect.closeTo(0.5), 0]);
  expect(envelope({ ...loud, decay: true }, 0.19999)).toBeLessThan(0.001);
});

test("the waves", () => {
  // Phase counts whole turns, so 1.25 must give what 0.25 gives.
  const at = (wave: Parameters<typeof osc>[0]) => [0, 0.25, 0.5, 0.75, 1.25].map((phase) => osc(wave, phase));
  expect(at("square")).toEqual([1, 1, -1, -1, 1]);
  expect(at("triangle")).toEqual([0, 1, 0, -1, 1]);
  expect(at("sawtooth")).toEqual([-1, -0.5, 0, 0.5, -0.5]);
  expect(at("sine")[1]).toBeCloseTo(1);
});
