/*
 * Takes one settled document through JSON text and reads it back, whole or with some of its fields
 * replaced. A malformed head must give null, while a malformed part further down must vanish
 * without taking its neighbours along.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { parseCrewDoc } from "./readCrewDoc.ts";

const ANCHOR = { lat: 50, lon: -1, radiusM: 30, setAt: 100 };
const settled = written(
  written(
    wrote(madeCrewDoc("a", "b"), "b", { battery: { pct: 50, charging: false }, alarm: {} }, 10),
    { t: "anchor", anchor: ANCHOR },
    20,
  ),
  { t: "captain-settings", values: { vesselId: "v1", draft: 1.5 } },
  30,
);
/**
 * The trip through text gives fresh objects and drops undefined fields, as a store would.
 * `changes` replaces whole top-level fields.
 */
const read = (changes: object) => parseCrewDoc(JSON.parse(JSON.stringify({ ...settled, ...changes })));

test("a document is read as it was written", () => {
  expect(read({})).toEqual(settled);
});

test.each([{ schema: 2 }, { crewId: "" }, { createdAt: { wall: 1 } }, { captainId: "a" }])(
  "with %j it is none",
  (head) => {
    expect(read(head)).toBeNull();
  },
);

test("what is malformed is left out by itself", () => {
  const { a, b } = settled.members;
  // a claims another id than its key and goes entirely. b loses just the alarm and the fields that
  // do not read. c goes because a member needs a readable status.
  const members = {
    a: { ...a, id: "other" },
    b: { ...b, alarm: { ...b?.alarm, v: [] }, trackShare: { v: true, by: "b" }, extra: 1 },
    c: { ...b, id: "c", status: { ...b?.status, v: "gone" } },
  };
  // Stamp and writer are in order, so it is the value 5 that each field has to refuse.
  const bad = { at: stampAt(1), by: "a", v: 5 };
  const seen = { ...settled.seen, a: { seq: 0.5, at: stampAt(1) } };
  const doc = read({
    members,
    seen,
    anchor: bad,
    epoch: bad,
    track: bad,
    trackStart: bad,
    trackList: [bad],
    settings: bad,
  });
  const { alarm, ...rest } = b ?? {};
  // `toEqual` takes an undefined anchor for an absent one.
  expect(doc).toEqual({
    ...settled,
    anchor: undefined,
    members: { b: rest },
    seen: { b: settled.seen.b },
    settings: {},
  });
});

test("a name that every object has is a name like any other", () => {
  // `JSON.parse` makes "__proto__" an own key. Copying entries by plain assignment would set the
  // prototype instead and lose the member.
  const text = JSON.stringify(settled).replaceAll('"b":', '"__proto__":').replace('"id":"b"', '"id":"__proto__"');
  const doc = parseCrewDoc(JSON.parse(text));
  expect(Object.keys(doc?.members ?? {})).toEqual(["a", "__proto__"]);
  expect(JSON.parse(JSON.stringify(doc))).toEqual(JSON.parse(text));
});
