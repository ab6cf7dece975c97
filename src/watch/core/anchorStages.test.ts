/*
 * Checks which commands leave a log row when they set an anchor watch on a source judged ashore.
 * The table runs noteAshoreSource against a watch with no anchor down; the last test drops an
 * anchor first, so that a source already being judged can be told from a new one.
 */
import { expect, test } from "vitest";
import { AnchorWatch } from "../anchor/anchorWatch.ts";
import type { CoreLogRow } from "../request.ts";
import { noteAshoreSource } from "./anchorStages.ts";
import type { CrewDocument } from "./crewContracts.ts";

const at = { wall: 0, logical: 0, actor: "a" };
const cell = <T>(v: T) => ({ v, at, by: "a" });
const ashore = { id: "phone", joinedAt: at, name: cell("Ada"), status: cell("active" as const) };
/**
 * The phone has a verdict of ashore. The tablet has no verdict at all, which must count as not
 * ashore.
 */
const DOC: CrewDocument = {
  crewId: "crew",
  members: { phone: { ...ashore, aboard: cell({ ashore: true, spot: null }) }, tablet: { ...ashore, id: "tablet" } },
};
const PHONE = { kind: "device", id: "phone" };
const PLACE = { lat: 43.5, lon: 16.25, radius: 35 };

// The last column is the source in the expected row, null for no row. A drop without a source
// falls back to the watch's own, here "self". A restore does too, although the command carries
// "boat", because its source field is not read.
test.each<[string, object, string | null]>([
  ["anchor.drop", { ...PLACE, source: PHONE }, "phone"],
  ["anchor.drop", { ...PLACE }, "self"],
  ["anchor.source", { source: { kind: "device", id: "tablet" } }, null],
  ["anchor.source", { source: { kind: "boat" } }, null],
  ["anchor.restore", { source: { kind: "boat" } }, "self"],
  ["anchor.alarm", { on: true }, "self"],
  ["anchor.alarm", { on: false }, null],
  ["anchor.raise", {}, null],
])("%s with %j while this device is ashore notes %s", (type, fields, source) => {
  const rows: CoreLogRow[] = [];
  const input = { kind: "command", cmd: { type, ...fields } };
  noteAshoreSource(input, new AnchorWatch(null), true, DOC, rows);
  expect(rows).toEqual(source === null ? [] : [{ kind: "anchor-source-ashore", command: type, source }]);
});

test("the source that the alarm already judges is not noted again", () => {
  const rows: CoreLogRow[] = [];
  const anchor = new AnchorWatch(null);
  anchor.step({ t: 1000, m: 10 }, { kind: "command", cmd: { type: "anchor.drop", ...PLACE } });
  // The watch is not stepped between the two commands, so it stays on "self" throughout: naming
  // "self" changes nothing, naming the phone does.
  for (const source of [{ kind: "self" }, PHONE]) {
    noteAshoreSource({ kind: "command", cmd: { type: "anchor.source", source } }, anchor, true, DOC, rows);
  }
  expect(rows.map((row) => row.source)).toEqual(["phone"]);
});
