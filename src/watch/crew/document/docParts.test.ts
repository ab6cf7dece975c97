/*
 * Builds one large crew document and checks that cutting it up loses nothing and that the
 * shortened forms tell no more than they may. The tests split the document with docParts, send
 * each part through JSON text and the parser, and merge the parts back, so equality with the
 * source covers splitting, reading and merging together. The shortened forms are checked for what
 * they leave out as well as for what they hold. Ids and keys come from one seeded generator, so
 * every draw depends on the draws before it.
 */
import { deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { b64url, hex } from "../../../bytes.ts";
import { cell } from "./cell.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { docParts, keyEntry, PART_MAX, smallDoc, statusEntry } from "./docParts.ts";
import { mergeCrewDocs } from "./mergeDocs.ts";
import { parseCrewDoc } from "./readCrewDoc.ts";

const random = new SeededRandom(1);
const id = () => hex(random.bytes(6));
const ids = Array.from({ length: 32 }, id);
const [captain = ""] = ids;
const track = { id: "t1", start: 5, by: captain };
const anchor = { lat: 50, lon: -1, radiusM: 30, setAt: 100 };
const T0 = 1_750_000_000_000;

/** Members that watched all night, and said all that they can. */
function fullCrew(): CrewDoc {
  let doc = madeCrewDoc(captain, ...ids.slice(1));
  doc = written(written(doc, { t: "anchor", anchor }, 100, captain), { t: "track", track }, 101, captain);
  const values = Object.fromEntries(ids.map((name) => [name, "x".repeat(200)]));
  doc = written(doc, { t: "captain-settings", values }, 102, captain);
  // Span i runs from T0 + 2i to T0 + 2i + 1, so neighbours never touch: the first ends at T0 + 1
  // and the second starts at T0 + 2.
  const spans = Array.from({ length: 32 }, (_, i) => ({
    from: T0 + 2 * i,
    to: T0 + 2 * i + 1,
    src: `device:${captain}`,
  }));
  const weather = Array.from({ length: 16 }, () => ({
    k: "warning" as const,
    cell: id().repeat(5),
    stage: ["near" as const],
  }));
  const silenced = Array.from({ length: 4 }, () => ({ id: id(), silence: { drag: null, weather }, set: 100 }));
  ids.forEach((member, i) => {
    // Only the first two members carry the long silences; for the others the spread of false adds
    // nothing.
    doc = wrote(doc, member, { watch: spans, key: b64url(random.bytes(65)), ...(i < 2 && { silenced }) }, 200 + i);
  });
  return doc;
}

/**
 * A part passes through text and parser as it would on another device, so each must be readable by
 * itself, not only after merging.
 */
const asRead = (doc: CrewDoc) => parseCrewDoc(JSON.parse(JSON.stringify(doc))) as CrewDoc;

test("a document that fits goes whole", () => {
  const doc = madeCrewDoc("a", "b");
  expect(docParts(doc, "d")).toEqual([{ kind: "state", doc }]);
});

test("a long one goes in parts that fit, in any order, and whoever has them all has the whole", () => {
  const doc = fullCrew();
  const parts = docParts(doc, "digest");
  expect(parts.length).toBeGreaterThan(5);
  // The last part has no `more`, which reads as undefined here; every part before it has true.
  expect(parts.map(({ more, d }) => [more, d])).toEqual(
    parts.map((_, i) => [i < parts.length - 1 || undefined, "digest"]),
  );
  for (const { doc: part } of parts) expect(JSON.stringify(part).length).toBeLessThanOrEqual(PART_MAX);
  const read = parts.map(({ doc: part }) => asRead(part));
  expect(read.reduce(mergeCrewDocs)).toEqual(doc);
  // Each part carries the head, so any of them can be the one that the merge starts from.
  expect(read.toReversed().reduce(mergeCrewDocs)).toEqual(doc);
});

test("whoever gets the new key learns at once who is gone, and it fits also in the largest crew", () => {
  const gone = Array.from({ length: 32 }, id);
  let doc = fullCrew();
  for (const member of gone)
    doc = written(doc, { t: "member", id: member, name: "Somebody Else", status: "removed" }, T0, captain);
  const box = () => ({ p: b64url(new Uint8Array(65)), n: b64url(random.bytes(12)), x: b64url(random.bytes(59)) });
  doc = written(
    doc,
    { t: "epoch", n: 1, keys: Object.fromEntries(ids.map((member) => [member, box()])) },
    T0 + 1,
    captain,
  );
  // The key piece comes first and is never divided, so this part may be longer than PART_MAX as
  // text; what is bounded below is its packed size.
  const [first, ...others] = docParts(doc, "digest");
  expect(first?.doc.epoch).toEqual(doc.epoch);
  expect(others.some((part) => part.doc.epoch)).toBe(false);
  // A member missing from the first part would also stay in this list, so an empty one proves that
  // all 32 are there and marked as removed.
  expect(gone.filter((member) => first?.doc.members[member]?.status.v !== "removed")).toEqual([]);
  expect(deflateSync(JSON.stringify(first)).length).toBeLessThan(PART_MAX / 2);
  // Whoever has an earlier key may have to seal the next one for all. Others may listen.
  const cells = () => ({ key: b64url(random.bytes(65)), account: "her-account" });
  const led = keyEntry([...gone, ...ids].reduce((all, member) => wrote(all, member, cells(), T0 + 2), doc));
  expect(ids.filter((member) => !led.members[member]?.key)).toEqual([]);
  expect(JSON.stringify(led)).not.toMatch(/Somebody|her-account/);
  // Random octets hardly pack: 64 keys of 65 make 4160, and 32 boxes with 71 each in `n` and `x`
  // make 2272, together 6432 of the 10000 allowed.
  expect(deflateSync(JSON.stringify(led)).length).toBeLessThan(PART_MAX);
});

test("a joiner gets what it would else write anew, and the three that it has to do with", () => {
  const doc = fullCrew();
  const [, inviter = "", joiner = ""] = ids;
  const small = smallDoc(doc, inviter, joiner, false);
  expect(small).toMatchObject({ anchor: doc.anchor, track: doc.track, settings: {}, trackList: [] });
  expect(Object.keys(small.members)).toEqual([captain, inviter, joiner]);
  expect(small.members[joiner]).toHaveProperty("key");
  expect(small.members[joiner]).not.toHaveProperty("watch");
  expect(JSON.stringify(small).length).toBeLessThan(3000);
  // Inviter and joiner may be the same id, and with `rich` the settings are handed on as the same
  // object, not a copy.
  expect(smallDoc(doc, inviter, inviter, true).settings).toBe(doc.settings);
  expect(mergeCrewDocs(asRead(small), doc)).toEqual(doc);
});

test("who was removed is told that, and nothing else of the crew", () => {
  const doc = fullCrew();
  const { createdAt, captainId, crewId } = doc;
  const status = cell("removed" as const, stampAt(3));
  const told = statusEntry(doc, "gone", status);
  expect(told).toMatchObject({ crewId, createdAt, captainId, members: { gone: { status } }, settings: {}, seen: {} });
  expect(Object.keys(told.members)).toEqual(["gone"]);
  // The full crew has an anchor, so this shows that the bare head drops it.
  expect(told).not.toHaveProperty("anchor");
});
