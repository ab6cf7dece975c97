/*
 * Checks a received schema table at three depths. `readTable` judges a whole text, `wellFormed`
 * judges one type against a set of known names, and `shallow` follows the references from type to
 * type. The refusal rows each break one rule and keep the rest sound, so a failure points at that
 * rule. No state is shared beyond a few constant fixtures.
 */
import { describe, expect, it } from "vitest";
import { DEPTH_MAX, readTable, shallow, wellFormed } from "./schemaChecks.ts";
import { OWN_TABLE, tableText, WIRE_PAST } from "./schemaTable.ts";
import type { WireType } from "./wireType.ts";

/**
 * The smallest row `readTable` insists on: a table needs a "Frame", and it must be a "seq". It has
 * no spaces because the text must equal what `tableText` would write.
 */
const FRAME = '["Frame",{"t":"seq","root":[],"ext":true,"add":[]}]';
const bool = { t: "bool" };
/**
 * `wellFormed` only looks a reference up here, so "Known" needs no type behind it.
 */
const names = new Set(["Known"]);

describe("a table from another device", () => {
  it("is taken as it was sent", () => {
    for (const { types } of [...WIRE_PAST, OWN_TABLE]) expect(readTable(tableText(types))).toEqual(types);
    expect(readTable(`[${FRAME}]`)?.size).toBe(1);
  });

  it.each([
    ["no JSON", "["],
    ["no list", "{}"],
    ["no frame", '[["Other",{"t":"bool"}]]'],
    ["a frame that is no record", '[["Frame",{"t":"bool"}]]'],
    ["a name twice", `[${FRAME},${FRAME}]`],
    ["a small name", `[${FRAME},["other",{"t":"bool"}]]`],
    ["a space", `[${FRAME}, ["Other",{"t":"bool"}]]`],
    ["a number written otherwise", `[${FRAME},["Other",{"t":"int","lb":0,"ub":1e2}]]`],
    ["a key twice", `[${FRAME},["Other",{"t":"bool","t":"bool"}]]`],
    ["a type that holds itself", `[${FRAME},["Other",{"t":"seqOf","lb":0,"ub":1,"of":{"t":"ref","name":"Other"}}]]`],
    ["too many characters", `[${FRAME},["A${"a".repeat(65_536)}",{"t":"bool"}]]`],
  ])("is refused for %s", (_, text) => expect(readTable(text)).toBeNull());
});

const seq = (root: unknown, add: unknown = [], ext = true) => ({ t: "seq", root, ext, add });
const choice = (root: unknown, add: unknown = [], ext = true) => ({ t: "choice", root, ext, add });

/**
 * One level is the bare `bool`, and each round wraps one list around it. `nested(49)` is thus 48
 * lists with the `bool` on level 49, one past `DEPTH_MAX`.
 */
function nested(levels: number): unknown {
  let type: unknown = bool;
  for (let level = 1; level < levels; level += 1) type = { t: "seqOf", lb: 0, ub: 1, of: type };
  return type;
}

it.each<[string, unknown]>([
  ["false where only true may stand", { t: "int", lb: 0, ub: 1, ext: false }],
  ["a capital name", { t: "int", lb: 0, ub: 1, names: { Dbt: 1 } }],
  ["a range upside down", { t: "int", lb: 1, ub: 0 }],
  ["a range of too many values", { t: "int", lb: -1, ub: Number.MAX_SAFE_INTEGER }],
  ["too many octets", { t: "octets", lb: 0, ub: 65_536 }],
  ["less than none", { t: "octets", lb: -1, ub: 1 }],
  ["a member more", { t: "bool", lb: 0 }],
  ["an unknown kind", { t: "real" }],
  ["a type that the table lacks", { t: "ref", name: "Unknown" }],
  ["additions to what is closed", seq([], [{ group: false, fields: [["a", bool, true]] }], false)],
  [
    "two fields in one addition",
    seq(
      [],
      [
        {
          group: false,
          fields: [
            ["a", bool, true],
            ["b", bool, true],
          ],
        },
      ],
    ),
  ],
  ["an empty addition", seq([], [{ group: true, fields: [] }])],
  ["a field twice", seq([["a", bool, false]], [{ group: false, fields: [["a", bool, true]] }])],
  ["a field without its flag", seq([["a", bool]])],
  ["no alternative", choice([])],
  ["an alternative twice", choice([["a", bool]], [["a", bool]])],
  ["49 levels", nested(DEPTH_MAX + 1)],
])("refuses %s", (_, type) => expect(wellFormed(type, names)).toBe(false));

it("takes what is allowed", () => {
  // Two fields in one addition are allowed only because `group` is true; the same pair with
  // `group: false` is refused above.
  const group = {
    group: true,
    fields: [
      ["b", { t: "ref", name: "Known" }, false],
      ["c", bool, true],
    ],
  };
  for (const type of [nested(DEPTH_MAX), seq([["a", bool, true]], [group]), choice([["a", bool]], [["b", bool]])]) {
    expect(wellFormed(type, names)).toBe(true);
  }
});

it("follows references, but not too deep and never round", () => {
  const ref = (name: string): WireType => ({ t: "ref", name });
  const list = (name: string): WireType => ({ t: "seqOf", lb: 0, ub: 1, of: ref(name) });
  // The first type lies on level 2, and each list takes two levels more: itself, and the reference in it.
  const chain = (lists: number) =>
    new Map<string, WireType>([
      ...Array.from({ length: lists }, (_, i) => [`T${i}`, list(`T${i + 1}`)] as const),
      [`T${lists}`, { t: "bool" }],
    ]);
  // With 23 lists the last type has height 1 and each list adds 2, so T0 has height 47 and, with
  // the level above it, just reaches 48. With 24 lists the sum is 50.
  expect([shallow(chain(23)), shallow(chain(24))]).toEqual([true, false]);
  // Whichever end it begins at.
  expect(shallow(new Map([...chain(24)].reverse()))).toBe(false);
  // While A is being walked its height is endless, so B, which leads back to A, becomes endless
  // too and the walk stops.
  expect(
    shallow(
      new Map([
        ["A", list("B")],
        ["B", list("A")],
      ]),
    ),
  ).toBe(false);
  // Three fields naming the same type are no circle: B's height is settled after the first and
  // reused for the others.
  const shared = ["a", "b", "c"].map((name) => [name, ref("B"), false] as const);
  expect(
    shallow(
      new Map([
        ["A", { t: "seq", root: shared, ext: false, add: [] }],
        ["B", { t: "bool" }],
      ]),
    ),
  ).toBe(true);
});
