import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { latestDocHlc, mergeCrewDocs, seedCrewAnchor } from "./mergeDocs.ts";
import { parseCrewDoc } from "./readCrewDoc.ts";

const doc = madeCrewDoc("a", "b");
const ANCHOR = { lat: 50, lon: -1, radiusM: 30, setAt: 100 };
const copy = (of: CrewDoc): CrewDoc => structuredClone(of);

test("two copies come to the same from either side, with what each alone knew", () => {
  const here = wrote(written(doc, { t: "anchor", anchor: ANCHOR }, 100), "a", { label: "Mast" }, 101);
  const joined = { t: "member", id: "c", name: "Cy", invitedBy: "b", joinedAt: stampAt(99) } as const;
  const there = written(written(doc, { t: "anchor", anchor: null }, 99, "b"), joined, 102, "b");
  const merged = mergeCrewDocs(here, there);
  expect(merged).toEqual(mergeCrewDocs(there, here));
  expect(merged.anchor).toBe(here.anchor);
  expect(merged.members).toMatchObject({ a: { label: { v: "Mast" } }, c: { invitedBy: "b" } });
});

test("who left and was invited again was away until the first invitation, also if its writer had not heard of the leaving", () => {
  const left = wrote(doc, "b", { status: "left" }, 10);
  const invited = written(doc, { t: "member", id: "b", status: "active" }, 20);
  const again = written(invited, { t: "member", id: "b", status: "active" }, 30);
  const copies = [mergeCrewDocs(left, again), mergeCrewDocs(invited, left)] as const;
  const merged = [mergeCrewDocs(...copies), mergeCrewDocs(copies[1], copies[0])];
  expect(merged.map(({ members }) => members.b?.away)).toEqual([0, 1].map(() => ({ from: 10, until: 20 })));
  expect(parseCrewDoc(copy(copies[1]))).toEqual(copies[1]);
});

test("a copy that tells nothing new changes nothing: the document stays the same object", () => {
  const open = written(doc, { t: "track", track: { id: "t1", start: 1, by: "a" } }, 50);
  const full = written(open, { t: "track", track: { id: "t1", start: 1, by: "a", end: 60 } }, 60);
  expect(mergeCrewDocs(full, copy(full))).toBe(full);
  expect(mergeCrewDocs(full, copy(open))).toBe(full);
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
  expect(seedCrewAnchor(seeded, { ...ANCHOR, setAt: 101 }, "a").anchor?.v?.setAt).toBe(101);
  for (const anchor of [null, ANCHOR]) {
    const set = written(doc, { t: "anchor", anchor }, 10);
    expect(seedCrewAnchor(set, { ...ANCHOR, setAt: 999 }, "b")).toBe(set);
  }
});
