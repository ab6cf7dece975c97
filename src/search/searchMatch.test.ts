/*
 * Checks how typed text is cut, matched and ranked. `item` lays things due east of `HERE`, so that
 * the metres in a case decide which step of distance a thing falls in and which things are close
 * enough to be one. `ask` and `item` cut their texts with the same function and the same common
 * words.
 */
import { describe, expect, it } from "vitest";
import { localDestination } from "../geo.ts";
import { M_PER_NM } from "../units.ts";
import type { SearchItem, SearchQuery } from "./searchItem.ts";
import { matchSearchItem, rankSearchItems } from "./searchMatch.ts";
import { firstWordOf, nearMiss, searchWords } from "./searchWords.ts";

const HERE = { lat: 38, lon: 20, kind: "boat" } as const;
const COMMON = new Set(["bay", "the", "of"]);

const ask = (text: string): SearchQuery => ({ text, words: searchWords(text), common: COMMON, here: HERE });

function item(title: string, metres: number, more: Partial<SearchItem> = {}): SearchItem {
  const words = searchWords(title);
  return {
    ...{ key: `${title} ${metres}`, kind: "name", source: "names", title, line: [], words, importance: 0, cls: "bay" },
    ...{ at: localDestination(HERE.lat, HERE.lon, metres, 90), firstWord: firstWordOf(words, COMMON), drawn: false },
    ...more,
  };
}

const titles = (items: readonly SearchItem[], text: string) =>
  rankSearchItems([items], ask(text)).map(({ title, key }) => (key.startsWith(title) ? key : title));

it("finds names whatever accents they are written with", () => {
  expect(searchWords("Çeşme, Ærø & L’Île-Rousse")).toEqual(["cesme", "aero", "l", "ile", "rousse"]);
  expect(searchWords("Λιμένας")).toEqual(searchWords("ΛΙΜΕΝΑΣ"));
});

it.each([
  ["west", "The West Bay", "starts"],
  ["west b", "West Bay", "starts"],
  ["bay", "Great West Bay", "word"],
  ["bay we", "West Bay", "word"],
  ["wset", "West Bay", "slip"],
  ["ewst", "West Bay", "slip"],
  ["amstredan", "Amsterdam", "slip"],
  ["wesst bay", "West Bay", "slip"],
  ["st malo", "Saint-Malo", "word"],
  ["stmal", "Saint-Malo", "word"],
  ["saint johns", "St. John’s", "word"],
  ["capetown", "Cape Town", "word"],
  ["l'orient", "Lorient", "word"],
  ["hollinhav", "Hollin Haven", "word"],
  ["westham", "West Bay", null],
  ["we stham", "West Bay", null],
  ["eat", "West Bay", null],
  ["west ham", "West Bay", null],
  ["", "West Bay", null],
])("%s against %s: %s", (text, title, level) => {
  expect(matchSearchItem({ title, words: searchWords(title) }, ask(text))).toBe(level);
});

it("allows more slips in longer words, and none in short ones", () => {
  // Three letters allow no slip, four allow one, and "pelt" is two away from "palm".
  expect([nearMiss("pel", "pal"), nearMiss("pell", "pall"), nearMiss("pelt", "palm")]).toEqual([false, true, false]);
  // Eight letters allow two slips: an f for the v and an h too many. Seven allow one, and
  // "levkads" needs two.
  expect([nearMiss("lefkadha", "levkada"), nearMiss("lefkada", "levkads")]).toEqual([true, false]);
});

describe("rows", () => {
  it("come as a sailor needs them: what is right before slips, near before far, beginnings and own things first", () => {
    const far = item("West Bay", 100 * M_PER_NM);
    const near = item("Little West", 20 * M_PER_NM);
    const starts = item("West Point", 30 * M_PER_NM);
    const slip = item("Vest Island", 500);
    const wrong = item("Wst Rock", 500);
    const route = item("To West Bay", 0, { source: "yours", kind: "route", at: null });
    const place = item("Weston", 40 * M_PER_NM, { source: "places", kind: "place" });
    const position = item("38° N", 0, { kind: "position", source: "yours", words: [] });
    const all = [far, wrong, near, slip, starts, route, place, position];
    // In units of `MAX_IMPORTANCE` the ranks are 1 for `place`, 3 for `starts`, 4 for `route`, 7
    // for `near`, 11 for `far`, which lies beyond 50 miles, and 31 for `wrong` with its slip.
    // `slip` is missing: a wrong first letter is no near miss unless the first two are swapped.
    expect(rankSearchItems([all], ask("west"))).toEqual([position, place, starts, route, near, far, wrong]);
    expect(rankSearchItems([all], ask("w"))).toEqual([position]);
  });

  it("name a bay once: as the place that it is, or nearest to the boat", () => {
    const place = item("West Anchorage", 5000, { source: "places", kind: "place" });
    // The bay at 5800 lies 800 m from the place with the same first word and is dropped. The one
    // at 6200 is 1200 m from the place, too far to be it, and a name that is dropped itself does
    // not hide another.
    expect(titles([place, item("West Bay", 5800), item("West Bay", 6200)], "west")).toEqual([
      "West Anchorage 5000",
      "West Bay 6200",
    ]);
    const both = [item("West Bay", 2900), item("West Bay", 1000), item("West Bay", 3100)];
    // 2900 is within 2000 m of the nearer 1000 and goes; 3100 is 2100 m from it and stays, though
    // the dropped one is only 200 m away.
    expect(titles(both, "west")).toEqual(["West Bay 1000", "West Bay 3100"]);
    expect(titles([item("West Bay", 1000), item("West Bay", 1000, { cls: "town" })], "west")).toHaveLength(2);
  });

  it("are never more than anybody reads", () => {
    // At 3000 m from each other none can repeat another, so the limit alone shortens the list.
    const many = Array.from({ length: 100 }, (_, i) => item(`West ${i}`, i * 3000));
    expect(rankSearchItems([many], ask("west"))).toHaveLength(40);
  });
});
