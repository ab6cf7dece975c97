/*
 * Checks how this device's own spans are joined with those that the crew document holds for the
 * others, and where an open or late span is cut.
 */
import { expect, test } from "vitest";
import { boatWatch } from "./boatWatch.ts";
import type { CrewDocument, CrewDocumentMember } from "./crewContracts.ts";

const cell = <T>(v: T, wall = 0) => ({ v, at: { wall, logical: 0, actor: "a" }, by: "a" });
const span = (from: number, to: number | null) => ({ from, to, src: "self" });

function member(
  id: string,
  spans: ReturnType<typeof span>[],
  status: "active" | "left" = "active",
): CrewDocumentMember {
  const { at: joinedAt } = cell(null);
  return { id, joinedAt, name: cell(id), status: cell(status), watch: cell(spans) };
}

test("watches of the whole boat, each ended by the first Raise that followed it", () => {
  const members = [
    member("me", [span(1, 2)]),
    member("b", [span(100, null), span(10, 60)]),
    member("a", [span(10, 30), span(600, null)]),
    member("gone", [span(5, null)], "left"),
  ];
  const doc: CrewDocument = {
    crewId: "crew",
    members: Object.fromEntries(members.map((one) => [one.id, one])),
    anchor: cell(null, 500),
  };
  // b's span 10 to 60 is cut by the raise heard at 40, and its open one from 100 by the document's
  // at 500. a's from 600 began after both and stays open. The document's span for "me" and the
  // member who left are dropped; equal starts sort by id.
  expect(boatWatch({ watchSpans: [span(20, null)], heardRaises: [40] }, doc, "me")).toEqual([
    { ...span(10, 30), by: "a" },
    { ...span(10, 40), by: "b" },
    { ...span(20, null), by: "me" },
    { ...span(100, 500), by: "b" },
    { ...span(600, null), by: "a" },
  ]);
});
