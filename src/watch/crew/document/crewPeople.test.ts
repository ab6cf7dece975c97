import { expect, test } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import type { CrewDoc, MemberStatus } from "./crewDoc.ts";
import { crewPeople } from "./crewPeople.ts";

const at = (wall: number, by: string) => `${String(wall).padStart(16, "0")} ${"0".repeat(16)} ${by}`;

const BEGUN = Object.entries({ ann: "A", ben: "B", bens: "B" }).reduce(
  (doc, [id, account], i) => wrote(doc, id, { account }, 10 + i),
  madeCrewDoc("ann", "guest", "ben", "bens"),
);

/** By whom, of whom, and what. */
type Word = readonly [by: string, id: string, status: MemberStatus];

const after = (...words: readonly Word[]): CrewDoc =>
  words.reduce((doc, [by, id, status], i) => written(doc, { t: "member", id, status }, 20 + i, by), BEGUN);

test.each<[string, readonly Word[], object | undefined]>([
  ["is aboard with one device left", [["ann", "ben", "removed"]], { aboard: true, at: at(3, "ann") }],
  [
    "was taken off with the last",
    [
      ["ann", "ben", "removed"],
      ["guest", "bens", "removed"],
    ],
    { aboard: false, at: at(21, "guest") },
  ],
  [
    "left with the last",
    [
      ["ann", "ben", "removed"],
      ["bens", "bens", "left"],
    ],
    undefined,
  ],
  [
    "took his own devices off",
    [
      ["ben", "bens", "removed"],
      ["ben", "ben", "left"],
    ],
    undefined,
  ],
])("who %s", (_, words, told) => {
  const people = crewPeople(after(...words));
  expect(people.find(({ account }) => account === "B")).toEqual(told && { account: "B", ...told });
  expect(people.find(({ account }) => account === "A")).toEqual({ account: "A", aboard: true, at: "" });
});
