// Who speaks on though it is gone from the crew, or never was of it: it is told so, unless somebody knows of its invitation.
import { b64url, utf8 } from "../../../../bytes.ts";
import { sha256 } from "../../../../crypto.ts";
import { listOf, recordOf } from "../../../../json.ts";
import { keepRecent } from "../../../../keepRecent.ts";
import type { CrewStepContext } from "../../../context.ts";
import { cell, sinceOf } from "../../document/cell.ts";
import type { CrewMember } from "../../document/crewDoc.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { statusEntry } from "../../document/docParts.ts";
import { compareHlc, type Hlc, tickHlc } from "../../document/hlc.ts";
import { parseCrewDoc } from "../../document/readCrewDoc.ts";
import { Seen } from "../../seen.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { crewOf, type Link } from "../linkState.ts";
import { type ProvingLink, proofOf, provenDoc } from "./provenDoc.ts";

/** Who speaks under an earlier key, or is gone, is told no more often. */
const NUDGE_EVERY_MS = 30_000;
/** So often it names its invitation before that ends: by then all members that are there have compared their documents. */
const ANSWERS_HEARD = 4;
export const MEMBERS_KEPT = 64;
const QUESTION_BYTES = 9;

/** When a member was last told on a channel that it has an earlier key, or is gone. */
interface Nudge {
  readonly m: number;
  /** Who is gone was also asked by which invitation it is aboard. Another each time: an old answer may be repeated by anybody. */
  question?: string | null;
  /** What it answered, and how often. */
  invited?: { readonly at: Hlc; readonly times: number };
}

/** Comes back with the answer. */
interface Question {
  /** The channel on which the member was heard. */
  readonly on: string;
  readonly question: string;
}

/** Of somebody whom this device's document does not have yet. */
interface EndedInvitation {
  readonly removal: CrewMember["status"];
  /** The device key that proved the answer. Whoever speaks in a member's name has another. */
  readonly key: string | undefined;
}

interface Word {
  readonly asked: Question;
  readonly removal?: CrewMember["status"];
}

export interface GoneFields {
  /** Of each member that has an earlier key, or is gone, and of the channel on which it speaks. */
  readonly nudges: Map<string, Nudge>;
  /** The device keys that were told under an earlier key, by members that may be unknown here. */
  readonly strangers: Map<string, string>;
  /** By member. */
  readonly ended: Map<string, EndedInvitation>;
  /** Questions that this device answered. */
  readonly answered: Seen;
}

export const newGoneFields = (): GoneFields => ({
  nudges: new Map(),
  strangers: new Map(),
  ended: new Map(),
  answered: new Seen(MEMBERS_KEPT),
});

type GoneLink = ProvingLink & GoneFields & Pick<Link, "send" | "channel">;

/** Whoever has the device of that key is the sender, as far as it says itself. */
export const hearStranger = ({ strangers }: GoneFields, sender: string, key: unknown): void => {
  if (typeof key === "string") keepRecent(strangers, sender, key, MEMBERS_KEPT);
};

/**
 * Who was invited by somebody who is gone, or who was late, takes itself for a member. But this device may have missed an
 * invitation, and it may be somebody removed who speaks in the name of who has one. So nobody is told more than its removal
 * until it has proven by which invitation it is aboard.
 */
export function tellGone(link: GoneLink, c: CrewStepContext, member: string, channel: string): void {
  const crew = crewOf(link);
  const nudge = crew && nextNudge(link, c, member, channel);
  if (!crew || !nudge) return;
  const status = memberOf(crew.doc, member)?.status;
  const question = b64url(c.rand(QUESTION_BYTES));
  nudge.question = question;
  tell(link, c, member, { asked: { on: channel, question }, ...(status?.v === "removed" && { removal: status }) });
}

function tell(link: GoneLink, c: CrewStepContext, member: string, { asked, removal }: Word): void {
  const crew = crewOf(link);
  if (!crew) return;
  // In a document of the crew it could read on.
  const doc = { ...statusEntry(crew.doc, member, removal), asked };
  link.send(c, "doc", provenDoc(link, member, doc, link.strangers.get(member)), { only: member, channel: asked.on });
}

/** This device was asked: it names its invitation, and the keys that it has. */
export function nameInvitation(link: GoneLink, c: CrewStepContext, { sender, body }: HeardItem): void {
  const crew = crewOf(link);
  const { selfId } = link.vault;
  const status = crew && memberOf(crew.doc, selfId)?.status;
  const { doc, key } = recordOf(body);
  const asked = questionIn(doc);
  if (!crew || status?.v !== "active" || !asked || !link.answered.fresh(asked.question)) return;
  const under = link.channel.open.map(({ channel }) => keyTag(channel, asked));
  const own = { ...statusEntry(crew.doc, selfId, status), asked, under };
  const answer = provenDoc(link, sender, own, typeof key === "string" ? key : undefined);
  link.send(c, "doc", answer, { only: sender, channel: asked.on });
}

/**
 * The answer. An invitation of which nobody who is there has heard ends, and that one alone: whoever is invited again stays,
 * whatever is repeated to whom.
 */
export function hearInvitation(link: GoneLink, c: CrewStepContext, { sender, body }: HeardItem): void {
  const crew = crewOf(link);
  const { doc, proof } = recordOf(body);
  const asked = questionIn(doc);
  const nudge = asked && link.nudges.get(`${sender} ${asked.on}`);
  if (!crew || !nudge || asked.question !== nudge.question) return;
  if (typeof proof !== "string" || proofOf(link, sender, doc, link.strangers.get(sender)) !== proof) return;
  nudge.question = null;
  const at = invitationIn(link, doc, sender, asked);
  const known = memberOf(crew.doc, sender);
  // A stamp that is still to come would soon be the whole crew's.
  if (!at || known?.status.v === "active" || compareHlc(at, tickHlc(crew.record.clock, c.t)) > 0) return;
  const { invited } = nudge;
  const times = invited && compareHlc(invited.at, at) === 0 ? invited.times + 1 : 1;
  nudge.invited = { at, times };
  if (times < ANSWERS_HEARD) return;
  const end = tickHlc(at, 0, link.vault.selfId);
  const removal = cell("removed" as const, end);
  tell(link, c, sender, { asked, removal });
  // Whoever invited it while late, and wakes later, lists it no longer.
  if (known?.key) crew.restate(c, sender, { ...known.status, at: end, since: sinceOf(known.status) });
  else keepRecent(link.ended, sender, { removal, key: link.strangers.get(sender) }, MEMBERS_KEPT);
}

/** Who was late has told of somebody new, whose invitation has ended here. */
export function endLateInvitations(link: GoneLink, c: CrewStepContext): void {
  const crew = crewOf(link);
  for (const [id, { removal, key }] of link.ended) {
    if (!crew || memberOf(crew.doc, id)?.key?.v !== key) continue;
    link.ended.delete(id);
    crew.restate(c, id, removal);
  }
}

function questionIn(doc: unknown): Question | null {
  const { on, question } = recordOf(recordOf(doc).asked);
  return typeof on === "string" && typeof question === "string" ? { on, question } : null;
}

/** Somebody removed reads the answer, and is not to know the channel of a later key. */
const keyTag = (channel: string, { question }: Question): string => b64url(sha256(utf8(`${channel}|${question}`)));

/** Null also when it has the present key, too: it is heard there, and was not the member that spoke under this one. */
function invitationIn({ channel }: GoneLink, doc: unknown, member: string, asked: Question): Hlc | null {
  const { under } = recordOf(doc);
  const told = parseCrewDoc(doc);
  const status = told && memberOf(told, member)?.status;
  const current = channel.open[0]?.channel ?? "";
  const isElsewhere = listOf(under).includes(keyTag(current, asked));
  return status?.v === "active" && !isElsewhere ? status.at : null;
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
  const nudge: Nudge = { ...last, m };
  keepRecent(nudges, under, nudge, MEMBERS_KEPT);
  return nudge;
}
