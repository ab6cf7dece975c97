// Every armed anchor watch of the boat with its source, on whichever device it ran.
import type { AnchorWatch } from "../anchor/anchorWatch.ts";
import type { BoatWatchSpan, WatchSpan } from "../anchor/watchSpans.ts";
import { anchorRaisedT } from "../crew/document/crewRoles.ts";
import type { CrewDocument } from "./crewContracts.ts";

export function boatWatch(
  { watchSpans, heardRaises }: Pick<AnchorWatch, "watchSpans" | "heardRaises">,
  doc: CrewDocument | null,
  selfId: string,
): BoatWatchSpan[] {
  const spans = watchSpans.map((span) => ({ ...span, by: selfId }));
  const raisedAt = doc && anchorRaisedT(doc);
  for (const { id, status, watch } of Object.values(doc?.members ?? {})) {
    if (id === selfId || status.v !== "active") continue;
    for (const span of watch?.v ?? []) spans.push({ ...span, to: endOf(span, raisedAt, heardRaises), by: id });
  }
  return spans.sort((a, b) => a.from - b.from || (a.by < b.by ? -1 : a.by > b.by ? 1 : 0));
}

/** A member that was away when the anchor was raised has not closed its span: the Raise ends it. */
function endOf({ from, to }: WatchSpan, raisedAt: number | null, heardRaises: readonly number[]): number | null {
  let end = to ?? (raisedAt !== null && from < raisedAt ? raisedAt : null);
  for (const at of heardRaises) if (at > from && (end === null || at < end)) end = at;
  return end;
}

export function sameWatch(a: readonly BoatWatchSpan[], b: readonly BoatWatchSpan[]): boolean {
  return a.length === b.length && a.every((span, i) => isSame(span, b[i]));
}

const isSame = (a: BoatWatchSpan, b: BoatWatchSpan | undefined) =>
  a.from === b?.from && a.to === b.to && a.src === b.src && a.by === b.by;
