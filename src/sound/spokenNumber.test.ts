/*
 * Covers both ways to say a figure, words for "en" and "xx" and digits for other languages, and
 * the empty result for signs and non-numbers.
 */
import { expect, test } from "vitest";
import type { Lang } from "../i18n/index.ts";
import { spokenNumber } from "./spokenNumber.ts";

test.each<[string, Lang, string]>([
  ["3.2", "en", "three point two"],
  ["0.5", "xx", "zero point five"],
  ["105.0", "en", "one hundred five point zero"],
  ["1200.0", "en", "one thousand two hundred point zero"],
  ["42", "en", "forty two"],
  ["2000013", "en", "two million thirteen"],
  ["12.5", "fr", "12,5"],
  ["-1", "en", ""],
  ["NaN", "fr", ""],
])("%s in %s", (figure, lang, words) => {
  expect(spokenNumber(figure, lang)).toBe(words);
});
