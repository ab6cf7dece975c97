/*
 * Checks how the comings and goings of single devices add up to one person's stays and last word.
 * A case replays its changes of status, in order, on a common starting crew and compares what
 * `crewPeople` makes of the result. The changes touch only account B, who has two devices and so
 * is gone only once both are. Account A stays aboard throughout.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import type { CrewDoc, MemberStatus } from "./crewDoc.ts";
import { crewPeople } from "./crewPeople.ts";

/**
 * The guest gets no account, so `crewPeople` skips it and the results hold A and B alone.
 */
const BEGUN = Object.entries({ ann: "A", ben: "B", bens: "B" }).reduce(
  (doc, [id, account], i) => wrote(doc, id, { account }, 10 + i),
  madeCrewDoc("ann", "guest", "ben", "bens"),
);

/** By whom, of whom, and what. */
type Word = readonly [by: string, id: string, status: MemberStatus];

/**
 * The first word is stamped 20, the next 21 and so on: an end of 21 is the second word of its
 * case.
 */
const after = (...words: readonly Word[]): CrewDoc =>
  words.reduce((doc, [by, id, status], i) => written(doc, { t: "member", id, status }, 20 + i, by), BEGUN);

// In the last case the repeated invitations at 23 and 26 leave the stays begun at 22 and 25 as
// they are.
test.each<[string, readonly Word[], string, ...(readonly [from: number, until: number | null])[]]>([
  ["is aboard with one device left", [["ann", "ben", "removed"]], "aboard", [2, null]],
  [
    "was taken off with the last",
    [
      ["ann", "ben", "removed"],
      ["guest", "bens", "removed"],
    ],
    "off",
    [2, 21],
  ],
  [
    "left with the last",
    [
      ["ann", "ben", "removed"],
      ["bens", "bens", "left"],
    ],
    "left",
    [2, 21],
  ],
  [
    "took his own devices off",
    [
      ["ben", "bens", "removed"],
      ["ben", "ben", "left"],
    ],
    "left",
    [2, 21],
  ],
  [
    "was taken off and invited again",
    [
      ["ann", "ben", "removed"],
      ["ann", "bens", "removed"],
      ["ann", "ben", "active"],
    ],
    "aboard",
    [2, 21],
    [22, null],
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
    [2, 21],
    [22, null],
  ],
  [
    "went on with one device while the other was away",
    [
      ["ann", "ben", "removed"],
      ["ann", "ben", "active"],
    ],
    "aboard",
    [2, null],
  ],
  [
    "came back twice, and was invited once more each time",
    [
      ["ann", "ben", "removed"],
      ["ann", "bens", "removed"],
      ["ann", "ben", "active"],
      ["ann", "ben", "active"],
      ["ben", "ben", "left"],
      ["ann", "ben", "active"],
      ["ann", "ben", "active"],
    ],
    "aboard",
    [2, 21],
    [22, 24],
    [25, null],
  ],
])("who %s", (_, words, word, ...stays) => {
  // `crewPeople` puts those aboard last, so B comes before A once he has gone; sorting gives one
  // order for all cases.
  const people = [...crewPeople(after(...words))].sort((a, b) => a.account.localeCompare(b.account));
  expect(people).toEqual([
    { account: "A", word: "aboard", stays: [{ from: 0, until: null }] },
    { account: "B", word, stays: stays.map(([from, until]) => ({ from, until })) },
  ]);
});
