// Puts a faulty rule in place of the one by which a crew's anchors are joined.
import { newerOptionalCell } from "../../src/watch/crew/document/cell.ts";
import type { CrewAnchors } from "../../src/watch/crew/document/crewAnchors.ts";

/** Of two anchors the one that loses is forgotten, and so is who knew it. */
export function lastWriteWins(a: CrewAnchors, b: CrewAnchors): CrewAnchors {
  const anchor = newerOptionalCell(a.anchor, b.anchor);
  if (!anchor) return {};
  const { v } = anchor;
  return { anchor, anchors: v ? { [v.setAt]: { ...anchor, v } } : {} };
}
