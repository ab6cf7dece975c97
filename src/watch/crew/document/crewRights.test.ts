/*
 * Checks who may end the crew or remove a member, who leaves together, and what the end would
 * stop. The cases build on one crew in which ann and anns share account A, ben has B and the guest
 * has none. The vessel's owner is whatever ben's device reports.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { disbandStops, disembarkAlso, mayDisband, mayRemove } from "./crewRights.ts";

const accounts = { ann: "A", anns: "A", ben: "B" };
const signedIn = Object.entries(accounts).reduce(
  (doc, [id, account], i) => wrote(doc, id, { account }, 10 + i),
  madeCrewDoc("ann", "ben", "anns", "guest"),
);
const aboard = written(signedIn, { t: "captain-settings", values: { vesselId: "v1" } }, 20, "ann");
const owned = (account: string | null) => wrote(aboard, "ben", { owner: { vessel: "v1", account } }, 21);

test("a vessel that nobody owns is everybody's; else her owner's devices end the crew, and are safe from others", () => {
  // A row per document, a column per question. With A as owner the guest may still remove ben,
  // whose account is not the owner's.
  const rights = [aboard, owned(null), owned("A")].map((doc) => [
    mayDisband(doc, "guest"),
    mayRemove(doc, "guest", "ann"),
    mayRemove(doc, "guest", "ben"),
    mayDisband(doc, "anns") && mayRemove(doc, "anns", "ann"),
  ]);
  expect(rights).toEqual([
    [true, true, true, true],
    [true, true, true, true],
    [false, false, true, true],
  ]);
});

test("the devices of one account leave together", () => {
  expect(["ann", "anns", "guest"].map((id) => disembarkAlso(aboard, id))).toEqual([["anns"], ["ann"], []]);
});

test("the end of the crew names every watch that it stops", () => {
  // Ann reads her own depth, which gives no line; ben reads hers, which does. His anchor alarm is
  // off, so the second line is the guest's, without a name. Anchor lines come before depth lines.
  const sources = (...grounding: string[]) => ({ anchor: [], grounding, sounder: [], weather: [] });
  let doc = wrote(aboard, "ann", { alarm: {}, alarmSources: sources("device:ann") }, 30);
  doc = wrote(doc, "ben", { alarm: { off: true }, alarmSources: sources("gps", "device:ann") }, 31);
  doc = wrote(doc, "guest", { alarm: {} }, 32);
  expect(disbandStops(doc, "ann", (id) => (id === "ben" ? "Ben" : ""))).toEqual([
    "This device’s anchor alarm is on: it stops.",
    expect.not.stringContaining("Ben"),
    expect.stringContaining("Ben"),
  ]);
});
