/*
 * Asks for the picture of each subject in both looks and both themes, and checks that the 13 × 2 ×
 * 2 addresses are webp files and all differ.
 */
import { expect, test } from "vitest";
import { ANCHORING_SUBJECTS, anchoringPicture } from "./anchoringPictures.ts";

test("every subject has a picture of its own for each look, by day and by night", () => {
  const pictures = ANCHORING_SUBJECTS.flatMap((subject) =>
    (["standard", "traditional"] as const).flatMap((look) =>
      (["day", "night"] as const).map((theme) => anchoringPicture(subject, look, theme)),
    ),
  );
  expect(pictures.filter((address) => !address.includes(".webp"))).toEqual([]);
  expect(new Set(pictures).size).toBe(52);
});
