// Commands for the boat's track: on and off, an earlier start, and going on with a past one.
import { t } from "../../../../i18n/index.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewCommand } from "../../crewCommand.ts";
import { type BoatTrack, newTrack, parseBoatTrack, sessionStart, trackGaps } from "../../document/boatTrack.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import { crewVessel } from "../../document/crewRoles.ts";
import { crewOf, type Link } from "../linkState.ts";
import { refuse } from "../notices.ts";

/** One with as many is not gone on with: a new one begins. */
const GAPS_MAX = 3;

type TrackLink = Pick<Link, "replica" | "leaving" | "vault" | "write" | "notices" | "viewDirty" | "boatSoldAt">;

export function switchTrack(link: TrackLink, c: CrewStepContext, { on, start }: CrewCommand<"crew.track">): void {
  const doc = crewOf(link)?.doc;
  if (!doc) return;
  const { selfId } = link.vault;
  const track = doc.track?.v;
  if (on && start !== undefined) {
    link.write(c, { t: "track", track: newTrack(c, selfId, crewVessel(doc)?.edit.id, start) });
  } else if (!on && track && track.end === undefined) {
    const end = Math.max(track.start, Math.floor(c.t));
    link.write(c, { t: "track", track: { ...track, end, endBy: selfId } });
  }
}

/** Only ever earlier. What her seller sailed is no part of it: a device that was aboard then may have brought it along. */
export function moveStart(
  link: TrackLink,
  c: CrewStepContext,
  { type, id, start }: CrewCommand<"crew.track-start">,
): void {
  const doc = crewOf(link)?.doc;
  const track = doc?.track?.v;
  const from = Math.max(start, link.boatSoldAt() ?? 0);
  if (track?.id !== id) refuse(link, c, type, t("crewCore.refuse.trackMoved"));
  else if (from <= sessionStart(track, doc?.trackStart, doc?.trackList))
    link.write(c, { t: "track-start", id, start: from });
}

/** The track that is open meanwhile is replaced, and listed unless it was short. */
export function goOnWithTrack(link: TrackLink, c: CrewStepContext, command: CrewCommand<"crew.track-restart">): void {
  const doc = crewOf(link)?.doc;
  if (!doc) {
    refuse(link, c, command.type, t("crewCore.refuse.trackNoCrew"));
    return;
  }
  const { selfId } = link.vault;
  const vessel = crewVessel(doc)?.edit.id;
  const past = pastTrack(doc, command, vessel, selfId);
  if (!past && doc.track && doc.track.v.end === undefined) {
    refuse(link, c, command.type, t("crewCore.refuse.trackOn"));
    return;
  }
  // It is on. Its row in the list may still tell how it ended before: what was sailed since is no gap.
  const isOn = past?.id === doc.track?.v.id && doc.track?.v.end === undefined;
  if (past && (past.end === undefined || isOn)) return;
  const track = past && (past.gaps ?? []).length < GAPS_MAX ? goneOn(doc, past, command.from, selfId) : null;
  link.write(c, { t: "track", track: track ?? newTrack(c, selfId, vessel) }, true);
}

/** By the crew's list, else by the page's own copy. Null: nobody knows it any more, or it is another vessel's. */
function pastTrack(
  { trackList }: CrewDoc,
  { id, saved }: CrewCommand<"crew.track-restart">,
  vessel: string | undefined,
  selfId: string,
): BoatTrack | null {
  const isOurs = saved !== null && vessel !== undefined && saved.vessel === vessel;
  const track =
    trackList.find((row) => row.id === id) ?? (isOurs ? parseBoatTrack({ ...saved, id, by: selfId }) : null);
  return track && (track.vessel === undefined || track.vessel === vessel) ? track : null;
}

/** Open again, with the time in which nobody recorded it. */
function goneOn(doc: CrewDoc, past: BoatTrack, from: number, selfId: string): BoatTrack {
  const { id, end = from, vessel } = past;
  const gaps = trackGaps(past.gaps, from > end ? [[end, from]] : []);
  const start = sessionStart(past, doc.trackStart, doc.trackList);
  return { id, start, by: selfId, ...(gaps.length > 0 && { gaps }), ...(vessel !== undefined && { vessel }) };
}
