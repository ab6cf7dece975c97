/*
 * Checks that copies of a crew document agree on which anchors stand after merging, including
 * copies without named entries. The helpers write drops, raises and changes at chosen stamps. Each
 * case merges two copies both ways, then compares the standing anchors and the single cell that
 * older builds read.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written } from "../../../../test/made/madeCrewDoc.ts";
import { anchorEnd, ENDED_KEPT, standingAnchors } from "./crewAnchors.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { mergeCrewDocs } from "./mergeDocs.ts";

const doc = madeCrewDoc("a", "b", "c");
const anchor = (setAt: number, radiusM = 30) => ({ lat: 50, lon: -1, radiusM, setAt });
/**
 * The number before the colon becomes `setAt`, so "5:x" was set at 5. An anchor handed on without
 * its name is matched to its entry by that number.
 */
const drop = (of: CrewDoc, name: string, at: number, ...ends: string[]) =>
  written(of, { t: "anchor", anchor: anchor(Number.parseInt(name, 10)), name, ends }, at);
const raise = (of: CrewDoc, at: number, ...ends: string[]) => written(of, { t: "anchor", anchor: null, ends }, at);
/**
 * A change by another member: the name and `setAt` stay and only the radius becomes 40, so no
 * second anchor arises.
 */
const longer = (of: CrewDoc, name: string, at: number) =>
  written(of, { t: "anchor", anchor: anchor(Number.parseInt(name, 10), 40), name, ends: [] }, at, "b");
/** What an older build keeps of a document. */
const older = ({ anchors: _, ...of }: CrewDoc): CrewDoc => of;
const stands = (of: CrewDoc) => standingAnchors(of).map(({ name, v }) => `${name} ${v.radiusM}`);

const one = drop(doc, "5:x", 5);
// Columns three and four are merged. An older Raise at 9 names nothing, so it ends each entry
// stamped before it, here the one of 5. An older drop with no matching entry stands under its bare
// time, hence "6 30".
test.each<[what: string, here: CrewDoc, there: CrewDoc, stands: string[]]>([
  ["two that were dropped out of reach both stand, the latest first", one, drop(doc, "6:y", 6), ["6:y 30", "5:x 30"]],
  ["two of one millisecond are two", one, drop(doc, "5:y", 5), ["5:y 30", "5:x 30"]],
  ["a Raise ends those that it names", raise(one, 9, "5:x"), drop(doc, "6:y", 6), ["6:y 30"]],
  ["also before anybody tells of them", raise(doc, 9, "5:x"), one, []],
  ["a raised one stays so whatever is changed later", raise(one, 9, "5:x"), longer(one, "5:x", 20), []],
  ["so does a replaced one", drop(one, "7:z", 9, "5:x"), longer(one, "5:x", 20), ["7:z 30"]],
  ["of two changes the later one counts", longer(one, "5:x", 20), drop(one, "5:x", 9), ["5:x 40"]],
  ["an older build's Raise ends what was set before", one, older(raise(doc, 9)), []],
  ["and its anchor stands beside the others", one, older(drop(doc, "6:y", 6)), ["6 30", "5:x 30"]],
  ["one that came by an older build is the same", older(one), longer(one, "5:x", 20), ["5:x 40"]],
])("%s", (_, here, there, expected) => {
  const merged = mergeCrewDocs(here, there);
  expect(stands(merged)).toEqual(expected);
  expect(mergeCrewDocs(there, here)).toEqual(merged);
  // Older builds read the crew's anchor in the one cell, and take the latest.
  expect(merged.anchor?.v ?? null).toEqual(standingAnchors(merged)[0]?.v ?? null);
  // An older build holding either copy must end up with the merged cell. That is why a cell which
  // differs from the latest one gets a stamp after it.
  for (const before of [here, there]) expect(mergeCrewDocs(older(before), older(merged)).anchor).toEqual(merged.anchor);
});

// The loop runs 33 times, one more than is kept, so the end stamped 10 goes and the one stamped 11
// stays. Both standing anchors have older stamps, 5 and 6, and remain, which makes 34 entries.
test("the ends that came first are forgotten first, and nothing that stands", () => {
  let crowded = drop(one, "1:old", 6);
  for (let i = 0; i <= ENDED_KEPT; i += 1) crowded = raise(crowded, 10 + i, `${10 + i}:e`);
  expect([stands(crowded), Object.keys(crowded.anchors ?? {}).length]).toEqual([
    ["5:x 30", "1:old 30"],
    ENDED_KEPT + 2,
  ]);
  expect(["10:e", "11:e"].map((name) => anchorEnd(crowded, name)?.at)).toEqual([undefined, stampAt(11)]);
});
