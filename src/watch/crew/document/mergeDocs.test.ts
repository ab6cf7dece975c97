/*
 * Joins copies of one document that were written apart and checks that the outcome does not depend
 * on the side or the order, and that the first copy comes back as the same object when the other
 * adds nothing. The small numbers passed to the helpers are the times of the writes, so the larger
 * one is the later write. The last tests cover the search for the latest stamp and the takeover of
 * a device's own anchor.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { latestDocHlc, mergeCrewDocs, seedCrewAnchor } from "./mergeDocs.ts";
import { parseCrewDoc } from "./readCrewDoc.ts";

const doc = madeCrewDoc("a", "b");
const ANCHOR = { lat: 50, lon: -1, radiusM: 30, setAt: 100 };
/**
 * Shares no object with its source, so a merge cannot pass as unchanged merely because both sides
 * hold the same references.
 */
const copy = (of: CrewDoc): CrewDoc => structuredClone(of);

test("two copies come to the same from either side, with what each alone knew", () => {
  const here = wrote(written(doc, { t: "anchor", anchor: ANCHOR }, 100), "a", { label: "Mast" }, 101);
  const joined = { t: "member", id: "c", name: "Cy", invitedBy: "b", joinedAt: stampAt(99) } as const;
  const there = written(written(doc, { t: "anchor", anchor: null }, 99, "b"), joined, 102, "b");
  const merged = mergeCrewDocs(here, there);
  expect(merged).toEqual(mergeCrewDocs(there, here));
  // The anchor was raised at 99 and set at 100, so the later cell wins, and it is taken over as it
  // is, not rebuilt.
  expect(merged.anchor).toBe(here.anchor);
  expect(merged.members).toMatchObject({ a: { label: { v: "Mast" } }, c: { invitedBy: "b" } });
});

test("what a member's status was before comes to the same in whatever order copies are joined: the latest ones", () => {
  const words = Array.from(
    { length: 20 },
    (_, i) => ({ status: i % 3 === 0 ? "left" : "active", wall: 10 + i }) as const,
  );
  const copies = words.map(({ status, wall }) => written(doc, { t: "member", id: "b", status }, wall));
  const joined = (some: readonly CrewDoc[]) => some.reduce((a, b) => mergeCrewDocs(a, b));
  const merged = joined(copies);
  const odd = copies.filter((_, i) => i % 2 === 1);
  const even = copies.filter((_, i) => i % 2 === 0).reverse();
  expect([joined([...copies].reverse()), mergeCrewDocs(joined(odd), joined(even))]).toEqual([merged, merged]);
  // The copies are stamped 10 to 29. The one of 29 is the present status, so the twelve kept
  // before it run from 28 down to 17, and older ones fall away.
  expect(merged.members.b?.earlier?.map(({ at }) => at.wall)).toEqual(Array.from({ length: 12 }, (_, i) => 28 - i));
  expect(parseCrewDoc(copy(merged))).toEqual(merged);
  expect(mergeCrewDocs(merged, copy(merged))).toBe(merged);
});

test("a copy that tells nothing new changes nothing: the document stays the same object", () => {
  const open = written(doc, { t: "track", track: { id: "t1", start: 1, by: "a" } }, 50);
  const full = written(open, { t: "track", track: { id: "t1", start: 1, by: "a", end: 60 } }, 60);
  expect(mergeCrewDocs(full, copy(full))).toBe(full);
  expect(mergeCrewDocs(full, copy(open))).toBe(full);
  // Seen from the open track, the end at 60 is news, so the content must match but not the object.
  expect(mergeCrewDocs(open, copy(full))).toEqual(full);
});

test("the latest stamp is found wherever it is", () => {
  expect(latestDocHlc(doc)).toEqual(stampAt(1));
  expect(latestDocHlc(wrote(doc, "b", { trackShare: false }, 70))).toEqual(stampAt(70, "b"));
});

test("the crew takes over a device's own anchor, until one is set or raised through the crew", () => {
  const seeded = seedCrewAnchor(doc, ANCHOR, "b");
  expect(seeded.anchor).toEqual({ v: { ...ANCHOR, migrated: true }, at: stampAt(100, "b"), by: "b" });
  expect(seedCrewAnchor(seeded, ANCHOR, "b")).toBe(seeded);
  expect(seedCrewAnchor(seeded, { ...ANCHOR, setAt: 99 }, "a")).toBe(seeded);
  // Between two seeds the time of setting decides, whichever device brings them: 99 loses to the
  // 100 already there, 101 replaces it.
  expect(seedCrewAnchor(seeded, { ...ANCHOR, setAt: 101 }, "a").anchor?.v?.setAt).toBe(101);
  // Null is an anchor raised through the crew. Either cell is stamped 10, long before 999, and
  // still holds: neither has `migrated`, and seedCrewAnchor returns before it compares stamps.
  for (const anchor of [null, ANCHOR]) {
    const set = written(doc, { t: "anchor", anchor }, 10);
    expect(seedCrewAnchor(set, { ...ANCHOR, setAt: 999 }, "b")).toBe(set);
  }
});
