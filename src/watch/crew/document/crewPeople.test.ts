import { expect, test } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import type { Absence, CrewDoc, MemberStatus } from "./crewDoc.ts";
import { crewPeople } from "./crewPeople.ts";

const BEGUN = Object.entries({ ann: "A", ben: "B", bens: "B" }).reduce(
  (doc, [id, account], i) => wrote(doc, id, { account }, 10 + i),
  madeCrewDoc("ann", "guest", "ben", "bens"),
);

/** By whom, of whom, and what. */
type Word = readonly [by: string, id: string, status: MemberStatus];

const after = (...words: readonly Word[]): CrewDoc =>
  words.reduce((doc, [by, id, status], i) => written(doc, { t: "member", id, status }, 20 + i, by), BEGUN);

test.each<[string, readonly Word[], string, number, Absence?]>([
  ["is aboard with one device left", [["ann", "ben", "removed"]], "aboard", 3],
  [
    "was taken off with the last",
    [
      ["ann", "ben", "removed"],
      ["guest", "bens", "removed"],
    ],
    "off",
    21,
  ],
  [
    "left with the last",
    [
      ["ann", "ben", "removed"],
      ["bens", "bens", "left"],
    ],
    "left",
    21,
  ],
  [
    "took his own devices off",
    [
      ["ben", "bens", "removed"],
      ["ben", "ben", "left"],
    ],
    "left",
    21,
  ],
  [
    "was taken off and invited again",
    [
      ["ann", "ben", "removed"],
      ["ann", "bens", "removed"],
      ["ann", "ben", "active"],
    ],
    "aboard",
    22,
    { from: 21, until: 22 },
  ],
  [
    "came back with one device after the other, and was invited once more",
    [
      ["ben", "bens", "removed"],
      ["ben", "ben", "left"],
      ["ann", "ben", "active"],
      ["ann", "bens", "active"],
      ["ann", "ben", "active"],
    ],
    "aboard",
    23,
    { from: 21, until: 22 },
  ],
  [
    "went on with one device while the other was away",
    [
      ["ann", "ben", "removed"],
      ["ann", "ben", "active"],
    ],
    "aboard",
    3,
  ],
])("who %s", (_, words, word, since, away) => {
  const people = [...crewPeople(after(...words))].sort((a, b) => a.account.localeCompare(b.account));
  expect(people).toEqual([
    { account: "A", word: "aboard", since: 0 },
    { account: "B", word, since, ...(away && { away }) },
  ]);
});
