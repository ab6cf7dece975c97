// How a crew ends on this device: it leaves, is removed, or the crew ends.
import { t } from "../../../../i18n/index.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import { forgetCrew } from "../../document/crewRecord.ts";
import { disembarkAlso } from "../../document/crewRights.ts";
import { activeMembers, crewVessel, memberName, removedBy, wasRemoved } from "../../document/crewRoles.ts";
import type { Replica } from "../../document/replica.ts";
import { crewEndToken, crewRemovedTokens } from "../../sealing/crewKeys.ts";
import { crewOf, type Link } from "../linkState.ts";
import { notice } from "../notices.ts";
import { deviceClock } from "./deviceClock.ts";
import { farewellTo, partingFrom } from "./farewell.ts";

const FORGET_AGAIN_MS = 30_000;

export function leave(link: Link, c: CrewStepContext): void {
  const replica = crewOf(link);
  if (!replica) return;
  const isWritten = link.write(c, { t: "member", id: link.vault.selfId, status: "left" });
  // What the store refuses is not in the document that is sent again and again.
  if (!isWritten) link.farewell = farewellTo(link, c, replica.departure(c));
  part(link, c);
}

/**
 * The others of this account may no longer hold the key: whoever has the phone that stays could go on reading. Those that stay
 * make the next one: this device may not know who was removed since.
 */
export function disembark(link: Link, c: CrewStepContext): void {
  const replica = crewOf(link);
  if (!replica) return;
  const also = disembarkAlso(replica.doc, link.vault.selfId);
  for (const id of also) link.write(c, { t: "member", id, status: "removed" });
  link.ends.ended(c, crewRemovedTokens(replica.epochKeys(c.t), also));
  link.leave(c);
}

/** Everybody goes in one document: nobody who hears a part of it stays behind in a crew of one. */
export function disband(link: Link, c: CrewStepContext): void {
  const replica = crewOf(link);
  if (!replica) return;
  const { selfId } = link.vault;
  const { doc } = replica;
  const track = doc.track?.v;
  if (track && track.end === undefined) {
    const end = Math.max(track.start, Math.floor(c.t));
    replica.update(c, { t: "track", track: { ...track, end, endBy: selfId } });
  }
  const removed = activeMembers(doc).filter(({ id }) => id !== selfId);
  for (const { id } of removed) replica.update(c, { t: "member", id, status: "removed" });
  replica.update(c, { t: "member", id: selfId, status: "left" });
  link.announce(c);
  tellEnd(link, c, replica);
  part(link, c);
  notice(link, c, { kind: "disbanded", by: null, boat: boatOf(doc) });
  c.log("crew-doc", { action: "disband", members: removed.length });
}

export function disbanded(link: Link, c: CrewStepContext, by: string | null, tell: boolean): void {
  const { replica } = link;
  if (!replica) return;
  const { doc } = replica;
  const name = by === null || by === link.vault.selfId ? "" : memberName(doc, by);
  if (tell) tellEnd(link, c, replica);
  link.dropCrew(c, "ended");
  notice(link, c, { kind: "disbanded", by: name || t("core.source.crew"), boat: boatOf(doc), ...anchorOf(doc) });
  c.log("crew-doc", { action: "disbanded", by, server: !tell });
}

const anchorOf = (doc: CrewDoc) => (doc.anchor?.v ? ({ anchor: true } as const) : {});

const boatOf = (doc: CrewDoc): string => crewVessel(doc)?.edit.name ?? "";

/** Members that are switched off now ask the server, under whichever key they have. */
function tellEnd({ ends }: Link, c: CrewStepContext, replica: Replica): void {
  ends.ended(
    c,
    replica.epochKeys(c.t).map(({ key }) => crewEndToken(key)),
  );
}

/** The crew and its key are forgotten now, so a restart does not bring them back; in memory they stay to say farewell. */
function part(link: Link, c: CrewStepContext): void {
  link.sayGone(c);
  keepClock(link, c);
  forget(link, c);
  link.leaving = partingFrom(c.m, false);
  link.viewDirty = true;
}

/** It goes with the crew's record. */
const keepClock = (link: Link, c: CrewStepContext) => link.vault.update(c, { clock: deviceClock(link, c) });

export function dropCrew(link: Link, c: CrewStepContext, why: "left" | "removed" | "ended", isForgotten = true): void {
  const { replica } = link;
  const doc = replica?.doc;
  keepClock(link, c);
  link.channel.flush(c);
  link.replica = null;
  link.leaving = null;
  if (isForgotten) forget(link, c);
  link.channel.setEpochs([]);
  link.forgetMembers();
  for (const folder of link.folders) folder.crewDropped?.(c);
  link.viewDirty = true;
  c.log("crew-doc", { action: why });
  if (why !== "removed" || !doc) return;
  const { selfId } = link.vault;
  const isOwnDoing = wasRemoved(doc, selfId) && removedBy(doc, selfId) === null;
  // A watch that stops is news, whoever did it.
  if (!isOwnDoing || doc.anchor?.v) notice(link, c, { kind: "removed", ...anchorOf(doc) });
}

/** A store that refuses is asked again: its record would bring the device back into the crew at the next start. */
function forget(link: Link, c: CrewStepContext): void {
  const isForgotten = forgetCrew(c);
  link.forgetAtM = isForgotten ? null : c.m + FORGET_AGAIN_MS;
  if (!isForgotten) c.log("crew-doc", { action: "forget-failed" });
}

/** A crew that began since has taken the record's place. */
export function forgetAgain(link: Link, c: CrewStepContext): void {
  if (link.forgetAtM === null || c.m < link.forgetAtM) return;
  if (crewOf(link)) link.forgetAtM = null;
  else forget(link, c);
}
