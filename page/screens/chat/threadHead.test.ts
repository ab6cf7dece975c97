/*
 * Checks the titles and the right to write that `threadHead` derives from a thread and one fixed
 * set of facts.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, it } from "vitest";
import { type ThreadFacts, threadHead } from "./threadHead.ts";

const [ANN, BEN, EVE] = [1, 2, 3].map((n) => `00000000-0000-4000-8000-00000000000${n}`) as [string, string, string];
/**
 * ANN's id serves both as the account and as the boat aboard, so `c:` with ANN is the crew's own
 * thread.
 */
const FACTS = {
  account: ANN,
  crew: { crew: { vessel: { id: ANN, name: "Duck" } }, members: [] } as unknown as ThreadFacts["crew"],
  cards: { card: () => null, isNone: (person: string) => person === EVE },
  nameOf: (thread: string) => (thread === `c:${BEN}` ? "Swan" : null),
  isLeft: (thread: string) => thread === `f:${EVE}`,
  commentsOf: () => 0,
};

it.each([
  ["the crew aboard", `c:${ANN}`, { title: "Duck crew", isWritable: true }],
  ["a crew that was left", `c:${BEN}`, { title: "Swan crew", isWritable: false }],
  ["somebody", `d:${ANN}:${BEN}`, { isWritable: true }],
  ["somebody who shows the account nothing, as after a block", `d:${ANN}:${EVE}`, { isWritable: false }],
  ["a flotilla", `f:${BEN}`, { isWritable: true }],
  ["a flotilla that was left", `f:${EVE}`, { isWritable: false }],
])("lets write to whoever hears it: %s", (_, thread, head) => {
  // Compares only the fields named in the row, so other fields of the head may change without
  // failing here.
  expect(threadHead(FACTS, thread)).toMatchObject(head);
});
