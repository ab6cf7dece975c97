/*
 * Checks that a new `keptTideFirst` answers its first question from the device's texts if the
 * place fits, and looks up otherwise. Each test first fills the texts through one instance and
 * then asks another, as only a new one has its first question left.
 */
import { expect, it, vi } from "vitest";
import { madeTexts } from "../../../test/made/madeTexts.ts";
import { keptTideFirst } from "./keptTide.ts";

const { signal } = new AbortController();

/**
 * `z0` tells the answers apart: 1 was kept, 2 is looked up.
 */
const model = (z0: number) =>
  ({ kind: "harmonic", cons: [], z0, datum: "LAT", origin: null, obtainedAt: null }) as const;

// At 46° north, 0.001° of longitude is some 77 m, and a whole degree some 77 km, too far for the
// kept model.
it.each([
  ["where the chart was left", 2.001, [1, 2]],
  ["elsewhere", 3, [2, 2]],
])("%s the first tide is told by what was kept, and looked up from then on", async (_, lon, told) => {
  const texts = madeTexts();
  await keptTideFirst(async () => model(1), texts)(2, 46, signal);
  const look = vi.fn(async () => model(2));
  const tideAt = keptTideFirst(look, texts);
  const answers = [await tideAt(lon, 46, signal), await tideAt(lon, 46, signal)];
  expect(answers.map((answer) => answer?.z0)).toEqual(told);
});

it("a place without a tide is kept as one, and what cannot be read is looked up", async () => {
  const texts = madeTexts();
  await keptTideFirst(async () => null, texts)(2, 46, signal);
  const look = vi.fn(async () => model(2));
  expect(await keptTideFirst(look, texts)(2, 46, signal)).toBeNull();
  expect(look).not.toHaveBeenCalled();
  // The place fits but the model is incomplete, which counts as nothing known, unlike a kept null.
  texts.setItem("quillomarn:tide", '{"place":[2,46],"model":{"kind":"harmonic"}}');
  expect(await keptTideFirst(look, texts)(2, 46, signal)).toMatchObject({ z0: 2 });
});
