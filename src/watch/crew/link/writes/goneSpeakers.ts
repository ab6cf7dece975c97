// Who speaks on though it is gone from the crew, or never was of it: it is told so once nobody who is asked says otherwise.
import { keepRecent } from "../../../../keepRecent.ts";
import type { CrewStepContext } from "../../../context.ts";
import { cell, newerOptionalCell, sinceOf } from "../../document/cell.ts";
import type { MemberStatus } from "../../document/crewDoc.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { statusEntry } from "../../document/docParts.ts";
import { FLOOR_HLC, type Hlc } from "../../document/hlc.ts";
import type { Replica } from "../../document/replica.ts";
import { crewOf, type Link } from "../linkState.ts";
import { type ProvingLink, provenDoc } from "./provenDoc.ts";

/** Who speaks under an earlier key, or is gone, is told no more often. */
const NUDGE_EVERY_MS = 30_000;
/** The crew is asked about who speaks on so often, then after twice as often, and so on. */
const ASK_AFTER = 4;
const MEMBERS_KEPT = 64;

/** When a member was last told on a channel that it has an earlier key, or is gone, and how often. */
interface Nudge {
  readonly m: number;
  readonly times: number;
  /** When the crew was last asked about it: after so many times, in a write with that stamp. */
  asked?: { readonly times: number; readonly at: Hlc };
}

export interface GoneFields {
  /** Of each member that has an earlier key, or is gone, and of the channel on which it speaks. */
  readonly nudges: Map<string, Nudge>;
  /** The device keys that were told under an earlier key, by members that may be unknown here. */
  readonly strangers: Map<string, string>;
}

export const newGoneFields = (): GoneFields => ({ nudges: new Map(), strangers: new Map() });

type GoneLink = ProvingLink & GoneFields & Pick<Link, "send" | "write" | "sendDigest">;

/** Whoever has the device of that key is the sender, as far as it says itself. */
export const hearStranger = ({ strangers }: GoneFields, sender: string, key: unknown): void => {
  if (typeof key === "string") keepRecent(strangers, sender, key, MEMBERS_KEPT);
};

/**
 * Who was invited by somebody who is gone takes itself for a member until it hears of a later removal. But this device may have
 * missed an invitation by the crew, and whoever was removed can repeat the word after one. So the crew is asked first, and the
 * word is as old as the question: who is invited after it stays, whatever the clocks say.
 */
export function tellGone(link: GoneLink, c: CrewStepContext, member: string, channel: string): void {
  const crew = crewOf(link);
  const nudge = crew && nextNudge(link, c, member, channel);
  if (!crew || !nudge) return;
  const { asked, times } = nudge;
  const known = memberOf(crew.doc, member)?.status;
  const removal = known?.v === "removed" ? known : undefined;
  const word = newerOptionalCell<MemberStatus>(removal, asked && cell("removed", asked.at));
  if (word) {
    // In a document of the crew it could read on.
    const told = provenDoc(link, member, statusEntry(crew.doc, member, word), link.strangers.get(member));
    link.send(c, "doc", told, { only: member, channel });
  }
  // Nobody who was late takes it for a member by the earlier invitation.
  if (known && asked) crew.restate(c, member, { ...known, at: asked.at, since: sinceOf(known) });
  if (times >= (asked ? 2 * asked.times : ASK_AFTER)) nudge.asked = { times, at: askCrew(link, c, crew) };
}

/**
 * Whoever has heard of an invitation sends its document. Answers the stamp of the write that goes with the question: one for all
 * that speak at the same time, since whoever was removed can do so in any number of names.
 */
function askCrew(link: GoneLink, c: CrewStepContext, crew: Replica): Hlc {
  const { selfId, self } = link.vault;
  if (nextNudge(link, c, selfId, "")) {
    link.write(c, { t: "member", id: selfId, name: self.name });
    link.sendDigest(c);
  }
  return memberOf(crew.doc, selfId)?.name.at ?? FLOOR_HLC;
}

/** Null when the last one was just now. Somebody removed who speaks in its name under another key does not use up its turn. */
export function nextNudge(
  { nudges }: GoneFields,
  { m }: CrewStepContext,
  member: string,
  channel: string,
): Nudge | null {
  const under = `${member} ${channel}`;
  const last = nudges.get(under);
  if (last && m - last.m < NUDGE_EVERY_MS) return null;
  const nudge: Nudge = { ...last, m, times: (last?.times ?? 0) + 1 };
  keepRecent(nudges, under, nudge, MEMBERS_KEPT);
  return nudge;
}
