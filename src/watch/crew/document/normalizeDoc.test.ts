/*
 * Pins down the bounds of a crew document: which members, swings, settings and seen entries stay
 * once there are too many. The first three tests build their documents through the made helpers,
 * change by change, so they show the bounds as they hold after each write. The last two hand plain
 * values straight to the compacting functions.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import type { SwingGrid } from "../../swing/swingGrids.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { compactCaptainSettings, compactSeen } from "./normalizeDoc.ts";

/**
 * The count includes "a", so 33 gives "a" and m01 to m32. The numbers are padded so that the order
 * of the names is the order of the numbers.
 */
const crewOf = (count: number) =>
  madeCrewDoc("a", ...Array.from({ length: count - 1 }, (_, i) => `m${String(i + 1).padStart(2, "0")}`));
const idsOf = ({ members }: CrewDoc) => Object.keys(members);

test("of more than 32 aboard the last to join is dropped", () => {
  expect(idsOf(crewOf(32))).toHaveLength(32);
  // m32 is the one that goes, and the order of the others is unchanged.
  expect(idsOf(crewOf(33))).toEqual(idsOf(crewOf(32)));
});

test("32 of those that are gone are remembered, the latest ones, without their contact details", () => {
  const contacts = { methods: [{ kind: "vhf", value: "AB1", label: "" }], emergency: null } as const;
  // m0 gets contacts and a label before it goes, so that the loop can show that the label outlives
  // its status change and the contacts do not.
  let doc = wrote(madeCrewDoc("a", "m0"), "m0", { contacts, label: "Pixel" }, 50);
  for (let i = 0; i < 33; i += 1) {
    const joined = wrote(doc, `m${i}`, { name: "x", joinedAt: stampAt(60 + i) }, 60 + i);
    // Each goes one stamp later than the one before, so m0 is the first to have gone and the one
    // to fall out when the 33rd goes.
    doc = wrote(joined, `m${i}`, { status: i % 2 ? "left" : "removed" }, 100 + i);
    if (i === 0) expect(doc.members.m0).toMatchObject({ label: { v: "Pixel" }, status: { v: "removed" } });
    if (i === 0) expect(doc.members.m0).not.toHaveProperty("contacts");
  }
  // "a" and the 32 that are remembered.
  expect(idsOf(doc)).toHaveLength(33);
  // Forgetting a member drops its seen entry as well, since only kept members may have one.
  expect([doc.members, doc.seen].map((kept) => "m0" in kept)).toEqual([false, false]);
});

test("swings stay only under the anchor as it is set, and only the four that cover most", () => {
  const grid = (cov: number): SwingGrid => ({
    ...{ src: "own", set: 100, lat: 50, lon: -1, m: 1, cov, long: 0, run: 0, acc: null, last: 0, end: [50, -1] },
    h: "AQAAAAU",
  });
  const anchor = (setAt: number) => ({ lat: 50, lon: -1, radiusM: 30, setAt });
  const ids = ["a", "b", "c", "d", "e"] as const;
  const set = written(madeCrewDoc(...ids), { t: "anchor", anchor: anchor(100) }, 100);
  // b covers 1 and the others 9. Nothing is dropped until e writes the fifth swing; then b has the
  // least.
  const swinging = ids.reduce((doc, id, i) => wrote(doc, id, { swing: [grid(i === 1 ? 1 : 9)] }, 200 + i), set);
  const withSwing = (doc: CrewDoc) => ids.filter((id) => doc.members[id]?.swing);
  expect(withSwing(swinging)).toEqual(["a", "c", "d", "e"]);
  // Another radius with the same `setAt` is still the same anchor to the swings. A `setAt` of 101
  // no longer matches the grids' 100, and without an anchor nothing matches.
  expect(withSwing(written(swinging, { t: "anchor", anchor: { ...anchor(100), radiusM: 40 } }, 300))).toHaveLength(4);
  expect(withSwing(written(swinging, { t: "anchor", anchor: anchor(101) }, 300))).toEqual([]);
  expect(withSwing(written(swinging, { t: "anchor", anchor: null }, 300))).toEqual([]);
});

test("of the captain's settings whatever is one stays, by name as far as there is room", () => {
  // "a b" fails for its space, the record and the list are no setting values, and NaN is not
  // finite. The long text is cut, not refused.
  const values = { "a b": 1, nested: {}, list: [], "keel.type": "x".repeat(300), b: null, c: true, d: Number.NaN };
  expect(compactCaptainSettings(values)).toEqual({ "keel.type": "x".repeat(240), b: null, c: true });
  const many = Object.fromEntries(Array.from({ length: 40 }, (_, i) => [`s${10 + i}`, "x".repeat(240)]));
  const kept = compactCaptainSettings(many);
  expect(Object.keys(kept)).toEqual(Object.keys(many).slice(0, 32));
  // Each takes 249 characters, so 224 are left: 7 of them are the next one's name, quotes, colon and comma.
  expect(compactCaptainSettings({ ...kept, s42: "x".repeat(214) })).toHaveProperty("s42");
  // With 214 characters s42 adds 223: the starting 1, 32 times 249 and 223 make 8192, which still
  // fits. One character more does not.
  expect(compactCaptainSettings({ ...kept, s42: "x".repeat(215) })).not.toHaveProperty("s42");
});

test("of more writers than there is room for the latest are remembered", () => {
  const ids = Array.from({ length: 97 }, (_, i) => `m${i}`);
  const seen = Object.fromEntries(ids.map((id, i) => [id, { seq: 1, at: stampAt(i) }]));
  // Only the ids matter here, because `compactSeen` asks no more of the members than whether they
  // are there.
  const members = Object.fromEntries(ids.map((id) => [id, { id }])) as unknown as CrewDoc["members"];
  // m0 has the oldest stamp and goes. Both sides are sorted because the kept entries come latest
  // first.
  expect(Object.keys(compactSeen(seen, members)).sort()).toEqual(ids.slice(1).sort());
});
