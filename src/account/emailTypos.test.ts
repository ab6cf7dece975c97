/*
 * Pins which typed addresses get a suggestion and which get null, and the edit distance on which
 * the guesses rest.
 */
import { expect, test } from "vitest";
import { editDistance, suggestEmail } from "./emailTypos.ts";

test.each([
  ["Ann@gmial.com", "Ann@gmail.com"],
  ["ann@gmail.con", "ann@gmail.com"],
  ["ann@gmail", "ann@gmail.com"],
  ["ann@harbour.con", "ann@harbour.com"],
  ["ann@hotmial.co.uk", "ann@hotmail.co.uk"],
  ["ann@yahoo.cim", "ann@yahoo.com"],
  ["a@b@outlok.com", "a@b@outlook.com"],
  ["ann@GMail.com", null],
  ["ann@gmail.com.", null],
  ["ann@harbour.example", null],
  ["ann@gmx.ch", null],
  ["@gmial.com", null],
  ["ann@", null],
  ["ann", null],
])("%s: %s", (typed, meant) => {
  expect(suggestEmail(typed)).toBe(meant);
});

// "ca" to "abc" costs 3, not 2: letters that were swapped can't have another put in between them.
test.each([
  ["", "abc", 3],
  ["abcd", "acbd", 1],
  ["ca", "abc", 3],
  ["kitten", "sitting", 3],
])("%s and %s are %i apart", (a, b, distance) => {
  expect(editDistance(a, b)).toBe(distance);
});
