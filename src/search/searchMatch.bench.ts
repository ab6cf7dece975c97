// A key typed in the search, over 20,000 charted names and as many places of sailors.
import { bench, describe } from "vitest";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { nameItem } from "./nameItem.ts";
import type { SearchItem } from "./searchItem.ts";
import { rankSearchItems } from "./searchMatch.ts";
import { searchWords } from "./searchWords.ts";

const SYLLABLES = [
  "we",
  "st",
  "ster",
  "ha",
  "ven",
  "pol",
  "lin",
  "ka",
  "ros",
  "mar",
  "ton",
  "bel",
  "san",
  "to",
  "ri",
  "ne",
];
const KINDS = ["bay", "island", "cape", "reef", "harbour"];
const COMMON = new Set(KINDS);
const NAMES = 20_000;
const PLACES = 20_000;

const random = new SeededRandom(1);
const pick = (list: readonly string[]) => list[Math.floor(random.between(0, list.length))] ?? "";
/**
 * Three of 16 syllables and one of five kinds make at most 16 × 16 × 16 × 5 = 20,480 names, so
 * some of the 20,000 drawn are bound to look alike.
 */
const madeName = (): SearchItem => {
  const cls = pick(KINDS);
  const name = `${pick(SYLLABLES)}${pick(SYLLABLES)}${pick(SYLLABLES)} ${cls}`;
  return nameItem({ name, cls, rank: 3, lon: random.between(10, 30), lat: random.between(30, 45) }, COMMON, true);
};
/**
 * Made once and kept: `rankSearchItems` remembers what it works out for a list by the array
 * itself, so new arrays in each run would measure the building of the word index, not a key typed.
 */
const lists = [
  Array.from({ length: NAMES }, madeName),
  Array.from({ length: PLACES }, (): SearchItem => ({ ...madeName(), kind: "place", source: "places" })),
];
const here = { lat: 38, lon: 20, kind: "boat" } as const;

describe(`${NAMES} names and ${PLACES} places`, () => {
  for (const [what, text] of [
    ["two letters", "we"],
    ["a word", "wester"],
    ["a slip in the word", "wsethaven"],
    ["two words, one with a slip", "polilnka bay"],
    ["a kind that thousands have", "bay"],
  ] as const) {
    // Cut outside the measured function, so that only matching and ranking count.
    const query = { text, words: searchWords(text), common: COMMON, here };
    bench(what, () => {
      rankSearchItems(lists, query);
    });
  }
});
