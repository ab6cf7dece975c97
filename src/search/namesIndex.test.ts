/*
 * Checks that an index and a file of rows are taken whole or refused whole, and that a word leads
 * to the right files. `index` wraps bare keys into an otherwise valid index, so that a case varies
 * the keys alone.
 */
import { expect, it } from "vitest";
import { namesFilesFor, parseNamesIndex, parseNamesRows } from "./namesIndex.ts";

const HASH = "0123456789ab";
const index = (keys: Record<string, unknown>) => parseNamesIndex({ v: 1, built: "b", generic: ["bay"], keys });

it("takes only an index whose every key and hash is one", () => {
  expect(index({ we: HASH, san$: HASH, マリーナ: HASH })?.keys.size).toBe(3);
  // In turn: a capital, a single letter, a hash of 11 digits, a second "$", and a hash that is no
  // text.
  for (const bad of [{ We: HASH }, { w: HASH }, { we: HASH.slice(1) }, { we$$: HASH }, { we: 5 }])
    expect(index(bad)).toBeUndefined();
  expect(parseNamesIndex({ v: 2, built: "b", generic: [], keys: {} })).toBeUndefined();
});

it("knows which files hold a word, however the names were shared out", () => {
  const read = index({ we: HASH, sa$: HASH, san: HASH, san$: HASH, sant: HASH, sal: HASH });
  if (!read) throw new Error("no index");
  expect([...read.stems]).toEqual(["sa", "san"]);
  const files = (word: string, isComplete: boolean) =>
    namesFilesFor(read, word, isComplete).map((file) => file.replace(`-${HASH}`, ""));
  expect(files("west", false)).toEqual(["we"]);
  expect(files("sa", true)).toEqual(["sa$"]);
  expect(files("sa", false).sort()).toEqual(["sa$", "sal", "san", "san$", "sant"]);
  // "santa" is no key, so it is cut from its end until "sant" is one; the shorter "san" is then
  // not looked up.
  expect(files("santa", false)).toEqual(["sant"]);
  expect(files("xy", false)).toEqual([]);
});

it("takes a file whole or not at all", () => {
  const row = "West Bay\tbay\t3\t-30.01\t46.8\t";
  expect(parseNamesRows(`${row}\n\n`)).toEqual([
    { name: "West Bay", cls: "bay", rank: 3, lon: -30.01, lat: 46.8, cc: "" },
  ]);
  // The last has a blank longitude, which `Number` alone would turn into 0.
  for (const bad of [`${row}\t`, "A\t\t3\t1\t2\t", "A\tbay\t3\t1\t91\t", "A\tbay\t1.5\t1\t2\t", "A\tbay\t3\t\t2\t"])
    expect(parseNamesRows(`${row}\n${bad}`)).toBeUndefined();
});
