/*
 * Runs pulled and pushed rows through the merge for the account `ME`, with records that share the
 * id "a" unless a case says otherwise. The table sets one local record against one pulled row; the
 * tests after it cover the copy that a conflict leaves, several versions in one pull, and the
 * push. Expected rows come from the same builders as the input, so a case spells out just the
 * fields that matter to it.
 */
import { expect, test } from "vitest";
import { mergePulledRows, mergePushedRows, type SyncedRecord } from "./recordMerge.ts";

interface Note extends SyncedRecord {
  readonly text: string;
}

const ME = "me";
/**
 * A clean, live record of `ME` without a base; `more` is spread last and so overrides the
 * defaults.
 */
const note = (text: string, updatedAt: number, more: Partial<Note> = {}): Note => ({
  ...{ id: "a", text, updatedAt, deleted: false, dirty: false, owner: ME, base: null },
  ...more,
});
/**
 * The fixed time and the id made from the old one let a test name the copy in advance.
 */
const rules = {
  isSame: (a: Note, b: Note) => a.text === b.text,
  copy: (row: Note) => ({ ...row, id: `${row.id}-copy`, updatedAt: 99 }),
};
/**
 * A pulled row as it is stored: its own time becomes its `base`.
 */
const fresh = (text: string, updatedAt: number) => note(text, updatedAt, { base: updatedAt });

test.each([
  ["another account's record stays", note("mine", 1, { owner: "you" }), note("new", 5), [], [], false],
  ["an older row makes ours owed", note("mine", 5), note("old", 1), [note("mine", 5, { dirty: true })], [], false],
  ["an older row leaves an owed one", note("mine", 5, { dirty: true }), note("old", 1), [], [], false],
  ["a new row is taken", undefined, note("new", 5, { owner: null }), [fresh("new", 5)], [], true],
  ["an equal one is not written again", fresh("same", 5), note("same", 5), [], [], false],
  ["a deleted row drops ours", fresh("old", 1), note("", 5, { deleted: true }), [], ["a"], true],
  [
    "a deleted row drops our tombstone",
    note("", 5, { deleted: true }),
    note("", 5, { deleted: true }),
    [],
    ["a"],
    false,
  ],
  ["a deleted row of nothing is nothing", undefined, note("", 5, { deleted: true }), [], [], false],
  [
    "a signed-out record gives way",
    note("mine", 1, { owner: null, dirty: true }),
    note("new", 5),
    [fresh("new", 5)],
    [],
    true,
  ],
] as const)("%s", (_, ours, theirs, put, drop, changed) => {
  // An `undefined` local record becomes an empty store.
  const merged = mergePulledRows(rules, new Map(ours ? [["a", ours]] : []), [theirs], ME);
  expect(merged).toEqual({ change: { put, drop }, changed, copied: false });
});

test("what both changed is kept twice, where the kind wants that", () => {
  const ours = note("mine", 3, { dirty: true, base: 1 });
  const merged = mergePulledRows(rules, new Map([["a", ours]]), [note("theirs", 5)], ME);
  // It comes before the winner in `put` because the merge sets it first, and its `base` is null
  // again.
  const copy = note("mine", 99, { id: "a-copy", dirty: true });
  expect(merged).toEqual({ change: { put: [copy, fresh("theirs", 5)], drop: [] }, changed: true, copied: true });
  const { isSame } = rules;
  // Without `copy` the newer row simply replaces the unpushed one.
  expect(mergePulledRows({ isSame }, new Map([["a", ours]]), [note("theirs", 5)], ME).change.put).toHaveLength(1);
});

test("of several versions in one pull the newest stands", () => {
  // The deletion at 2 moves "a" from `put` to `drop`; the row at 3 takes it out of `drop` and puts
  // it back.
  const rows = [note("one", 1), note("", 2, { deleted: true }), note("three", 3)];
  expect(mergePulledRows(rules, new Map(), rows, ME).change).toEqual({ put: [fresh("three", 3)], drop: [] });
});

test("a push keeps the server's version that it would replace unseen", () => {
  const ours = note("mine", 5, { dirty: true, base: 1 });
  const push = (theirs?: Note) => mergePushedRows(rules, [ours], new Map(), new Map(theirs ? [["a", theirs]] : []), ME);
  const copy = note("theirs", 99, { id: "a-copy", dirty: true });
  // With `base` at 3, a second push against the same server row would find nothing unseen and make
  // no further copy.
  const both = [copy, { ...ours, base: 3 }];
  expect(push(note("theirs", 3))).toEqual({ put: both, list: both });
  // Each breaks one condition of a loss: no server row, one no newer than base 1, one newer than
  // our 5, the same text, a deleted row.
  for (const theirs of [
    undefined,
    note("theirs", 1),
    note("theirs", 9),
    note("mine", 3),
    note("", 3, { deleted: true }),
  ]) {
    expect(push(theirs)).toEqual({ put: [], list: [ours] });
  }
});
