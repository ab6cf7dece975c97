/*
 * Hands values to the reader of the cell they belong to and pins what comes back. One group is
 * kept, some of it trimmed or completed on the way; a second group is refused with undefined. The
 * camera list is read through parseCameraShare itself, which answers null for a refusal.
 */
import { expect, test } from "vitest";
import { MEMBER_CELLS, type MemberCellName, parseCameraShare } from "./memberCells.ts";

/**
 * `other` is a field that the check never looks at. It is expected back all the same, since
 * asGiven hands on the value that it was given.
 */
const SOURCES = { anchor: ["gps", "device:0a-1_B"], grounding: [], sounder: ["boat"], weather: ["network"], other: 1 };
const VESSEL = { id: "v1", name: "Wild Duck", values: { draft: 1.2, "keel.type": null }, at: "2026" };

test.each<[MemberCellName, unknown, unknown]>([
  ["alarm", { off: false, extra: 1 }, {}],
  ["alarm", { off: true }, { off: true }],
  ["alarm", null, null],
  ["alarmSources", SOURCES, SOURCES],
  ["watch", [{ from: 1, to: null, src: "boat", extra: 1 }], [{ from: 1, to: null, src: "boat", extra: 1 }]],
  ["aboard", null, null],
  ["aboard", { ashore: true }, { ashore: true, spot: null }],
  ["owner", { vessel: "v1", account: null }, { vessel: "v1", account: null }],
  ["vessel", VESSEL, VESSEL],
  ["contacts", { methods: 5 }, { methods: [], emergency: null }],
  ["caps", ["call-core"], ["call-core"]],
])("a member's %s of %j is kept as %j", (name, value, kept) => {
  expect(MEMBER_CELLS[name].read(value)).toEqual(kept);
});

// Several rows lie one past a limit: five inputs where four may stand, 33 characters for 32, 17
// entries for 16, 1001 for 1000. The five equal inputs fail by their number, not because they
// repeat.
test.each<[MemberCellName, unknown]>([
  ["status", "gone"],
  ["name", 5],
  ["alarm", []],
  ["alarm", { off: 1 }],
  ["alarmSources", { ...SOURCES, weather: ["device:"] }],
  ["alarmSources", { ...SOURCES, anchor: ["gps", "gps", "gps", "gps", "gps"] }],
  ["contacts", null],
  ["caps", ["x".repeat(33)]],
  ["caps", Array.from({ length: 17 }, () => "x")],
  ["account", ""],
  ["owner", { vessel: "", account: null }],
  ["vessel", { ...VESSEL, values: { name: "x".repeat(41) } }],
  ["fromBow", { drop: 1001, set: null }],
  ["battery", { pct: 101, charging: true }],
])("a member's %s of %j is none", (name, value) => {
  expect(MEMBER_CELLS[name].read(value)).toBeUndefined();
});

test("one malformed camera refuses all that a device offers", () => {
  const camera = { id: "c1", label: "Mast", facing: "back" };
  const share = { cameras: [camera, { ...camera, facing: "up", more: 1 }], paused: false };
  // An unknown `facing` costs the second camera only that field, and `more` is dropped. An empty
  // id or a ninth camera costs the whole list.
  expect(parseCameraShare(share)).toEqual({ cameras: [camera, { id: "c1", label: "Mast" }], paused: false });
  expect(parseCameraShare({ ...share, cameras: [camera, { id: "", label: "" }] })).toBeNull();
  expect(parseCameraShare({ cameras: Array.from({ length: 9 }, () => camera), paused: false })).toBeNull();
});
