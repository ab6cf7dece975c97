// Keeps all copies of the crew's document equal: digests, answers and parts, under whichever key a member has.
import { recordOf } from "../../../../json.ts";
import { keepRecent } from "../../../../keepRecent.ts";
import type { CrewStepContext } from "../../../context.ts";
import { cell, newerOptionalCell } from "../../document/cell.ts";
import type { MemberStatus } from "../../document/crewDoc.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { docParts, keyEntry, ownEntry } from "../../document/docParts.ts";
import { wasInvitedAgain, withBoxFor } from "../../document/epochCell.ts";
import { FLOOR_HLC, type Hlc } from "../../document/hlc.ts";
import type { Replica } from "../../document/replica.ts";
import { Seen } from "../../seen.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { crewOf, type Link, others, type SendHow } from "../linkState.ts";
import { missedChannels } from "./earlierChannels.ts";
import { isProven, type ProofFields, provenDoc } from "./provenDoc.ts";

const DIGEST_EVERY_MS = 60_000;
/** In every second tick of the grid. */
const GRID_DIGEST_MS = 50_000;
/** The same document is told again to the same member after this, then after twice as long, and so on. */
const RETELL_MS = 60_000;
const RETELL_MAX_MS = 3_600_000;
/** Who speaks under an earlier key, or was removed, is told no more often. */
const NUDGE_EVERY_MS = 30_000;
/** The crew is asked about who speaks on so often, then after twice as often, and so on. */
const ASK_AFTER = 4;
/** Who was silent for longer may have missed something. */
const QUIET_MS = 60_000;
const REFUSALS_KEPT = 64;
const MEMBERS_KEPT = 64;

/** When a member was last told on a channel that it has an earlier key, or is gone, and how often. */
interface Nudge {
  readonly m: number;
  readonly times: number;
  /** When the crew was last asked about it: after so many times, in a write with that stamp. */
  asked?: { readonly times: number; readonly at: Hlc };
}

export interface ExchangeFields extends ProofFields {
  /** Null in no crew. */
  nextDigestM: number | null;
  /** Who gets the digest when it is heard next. */
  readonly toGreet: Set<string>;
  /** The channel of the key that was the present one when each member was last heard under it. */
  readonly heardOn: Map<string, string>;
  /** Of each member that has an earlier key, or is gone, and of the channel on which it speaks. */
  readonly nudges: Map<string, Nudge>;
  /** The device keys that were told under an earlier key, by members that may be unknown here. */
  readonly strangers: Map<string, string>;
  /** Refused frames that were logged, by sender and reason. */
  readonly refusals: Seen;
}

/** `startM`: when the crew began here, and was sent a digest; null in no crew. */
export const newExchangeFields = (startM: number | null): ExchangeFields => ({
  nextDigestM: startM === null ? null : startM + DIGEST_EVERY_MS,
  toGreet: new Set(),
  tagKeys: new Map(),
  heardOn: new Map(),
  nudges: new Map(),
  strangers: new Map(),
  refusals: new Seen(REFUSALS_KEPT),
});

type ExchangeLink = Pick<
  Link,
  | "replica"
  | "leaving"
  | "vault"
  | "othersMemo"
  | "channel"
  | "core"
  | "send"
  | "peer"
  | "write"
  | "docChanged"
  | "onGrid"
> &
  ExchangeFields;

// ---- what goes out

/** The whole document, to one member or to all. */
export function announce(link: ExchangeLink, c: CrewStepContext, to?: string): void {
  const { replica } = link;
  if (!replica) return;
  const how = to === undefined ? {} : { only: to };
  for (const part of docParts(replica.doc, replica.digest)) link.send(c, "doc", part, how);
}

/**
 * This device leaves, and perhaps others with it. Some may have a later key, as after a removal of which it has not heard: they
 * heed under this one only what is proven.
 */
export function sayGone(link: ExchangeLink, c: CrewStepContext): void {
  const { replica } = link;
  if (!replica) return;
  // No key: it may be for whoever was removed.
  const { epoch, ...gone } = keyEntry(replica.doc);
  const goAlso = Object.values(gone.members).flatMap(({ id, status }) =>
    status.v === "removed" && status.by === link.vault.selfId ? [id] : [],
  );
  for (const id of [...others(link), ...goAlso]) link.send(c, "doc", provenDoc(link, id, gone), { only: id });
}

export function sendDigest(link: ExchangeLink, c: CrewStepContext, how: SendHow = {}): void {
  const { replica } = link;
  if (!replica) return;
  const digest = { kind: "digest", d: replica.digest } as const;
  link.send(c, "doc", digest, how);
  if (how.to || how.only !== undefined || how.channel !== undefined) return;
  // A member that was away has a key of before, and hears nothing else.
  const known = { ...digest, key: link.vault.devicePub };
  for (const channel of missedChannels(link)) link.send(c, "doc", known, { channel, urgent: false });
}

/** Unless the grid does it. */
export function digestStep(link: ExchangeLink, c: CrewStepContext): void {
  const dueM = digestDue(link);
  if (dueM === null || c.m < dueM) return;
  link.nextDigestM = c.m + DIGEST_EVERY_MS;
  sendDigest(link, c, { urgent: false });
}

export const digestDue = (link: ExchangeLink): number | null =>
  others(link).some((id) => link.onGrid(id)) ? null : link.nextDigestM;

export function gridDigest(link: ExchangeLink, c: CrewStepContext): void {
  link.nextDigestM = c.m + GRID_DIGEST_MS;
  sendDigest(link, c, { grid: true });
}

// ---- what comes in

export function docFrame(link: ExchangeLink, c: CrewStepContext, { sender, seq, body }: HeardItem): void {
  const receipt = crewOf(link)?.receive(c, sender, body, link.core.trackAboardAt());
  if (!receipt) return;
  if (!receipt.taken) {
    const { reason } = receipt;
    const isNew = link.refusals.fresh(`${sender} ${reason}`);
    if (isNew) c.log("crew-doc", { action: "receive-refused", reason, from: sender, seq });
    return;
  }
  if (receipt.answer) answer(link, c, sender);
  if (receipt.changed) link.docChanged(c);
}

/** Two documents may stay different, since builds differ: the same is told ever more rarely. */
function answer(link: ExchangeLink, c: CrewStepContext, to: string): void {
  const digest = link.replica?.digest ?? "";
  const record = link.peer(to);
  const isSame = record.told?.digest === digest;
  if (record.told && isSame && c.m - record.told.m < record.told.againMs) return;
  const againMs = record.told && isSame ? Math.min(2 * record.told.againMs, RETELL_MAX_MS) : RETELL_MS;
  record.told = { digest, m: c.m, againMs };
  announce(link, c, to);
}

/** Under an earlier key only a member that proves itself is heard, and it says no more than which key is the present one. */
export function leadFrame(link: ExchangeLink, c: CrewStepContext, item: HeardItem): boolean {
  const { key } = recordOf(item.body);
  if (typeof key === "string") keepRecent(link.strangers, item.sender, key, MEMBERS_KEPT);
  const isLed = item.kind === "doc" && isProven(link, item.sender, item.body);
  if (isLed) docFrame(link, c, item);
  return isLed;
}

export function greet(link: ExchangeLink, c: CrewStepContext, member: string, channel: string, quietMs: number): void {
  const crew = crewOf(link);
  if (!crew) return;
  const isCurrent = channel === link.channel.open[0]?.channel;
  const status = memberOf(crew.doc, member)?.status.v;
  if (status === "removed") {
    greetRemoved(link, c, member, channel);
  } else if (!isCurrent) {
    if (status !== "active") turnAway(link, c, member, channel);
    else if (nextNudge(link, c, member, channel)) handKey(link, c, member, channel);
  } else {
    keepRecent(link.heardOn, member, channel, MEMBERS_KEPT);
    if (status === "active") giveBox(link, c, member);
    if (!link.toGreet.delete(member) && quietMs <= QUIET_MS) return;
    link.peer(member).told = null;
    sendDigest(link, c, { only: member });
  }
}

/** Nothing that it says is taken: it could take itself back into the crew. */
function greetRemoved(link: ExchangeLink, c: CrewStepContext, member: string, channel: string): void {
  const { replica } = link;
  if (!replica) return;
  if (channel === link.channel.open[0]?.channel && wasInvitedAgain(replica.doc, member)) {
    link.write(c, { t: "member", id: member, status: "active" });
    return;
  }
  tellGone(link, c, member, channel);
}

/**
 * It is unknown, or had left: somebody invited it who was late as well, or removed. While nobody who is heard says so, it is
 * no member, and would never learn of it: neither side hears the other's alarms.
 */
function turnAway(link: ExchangeLink, c: CrewStepContext, member: string, channel: string): void {
  // Who has the present key, too, was invited by a member, whose word is still to come.
  if (link.heardOn.get(member) !== link.channel.open[0]?.channel) tellGone(link, c, member, channel);
}

/**
 * Who was invited by somebody who is gone takes itself for a member until it hears of a later removal. But this device may have
 * missed an invitation by the crew, and whoever was removed can repeat the word after one. So the crew is asked first, and the
 * word is as old as the question: who is invited after it stays, whatever the clocks say.
 */
function tellGone(link: ExchangeLink, c: CrewStepContext, member: string, channel: string): void {
  const crew = crewOf(link);
  const nudge = crew && nextNudge(link, c, member, channel);
  if (!crew || !nudge) return;
  const { asked, times } = nudge;
  const held = memberOf(crew.doc, member)?.status;
  const removal = held?.v === "removed" ? held : undefined;
  const status = newerOptionalCell<MemberStatus>(removal, asked && cell("removed", asked.at));
  if (status) {
    // In a document of the crew it could read on: it gets one that holds its own entry alone.
    const gone = { id: member, joinedAt: status.at, name: cell("", FLOOR_HLC), status };
    const told = ownEntry({ ...crew.doc, members: { [member]: gone } }, member);
    const deviceKey = removal ? undefined : link.strangers.get(member);
    const word = provenDoc(link, member, told, deviceKey);
    link.send(c, "doc", word, { only: member, channel });
    // Nobody who was late takes it for a member by the earlier invitation.
    if (removal && status !== removal) crew.receive(c, link.vault.selfId, word, null);
  }
  if (times >= (asked ? 2 * asked.times : ASK_AFTER)) nudge.asked = { times, at: askCrew(link, c, crew) };
}

/**
 * Whoever has heard of an invitation sends its document. Answers the stamp of the write that goes with the question: one for all
 * that speak at the same time, since whoever was removed can do so in any number of names.
 */
function askCrew(link: ExchangeLink, c: CrewStepContext, crew: Replica): Hlc {
  const { selfId, self } = link.vault;
  if (nextNudge(link, c, selfId, "")) {
    link.write(c, { t: "member", id: selfId, name: self.name });
    sendDigest(link, c);
  }
  return memberOf(crew.doc, selfId)?.name.at ?? FLOOR_HLC;
}

/** Whoever it was that spoke: the present key is sealed to the device that the document lists. */
function handKey(link: ExchangeLink, c: CrewStepContext, member: string, channel: string): void {
  giveBox(link, c, member);
  const crew = crewOf(link);
  if (crew) link.send(c, "doc", provenDoc(link, member, keyEntry(crew.doc)), { only: member, channel });
}

/** Whoever has the key has a box in the document: by that all know whom a removal must take it from. */
function giveBox(link: ExchangeLink, c: CrewStepContext, member: string): void {
  const { replica, vault } = link;
  if (!replica) return;
  const epoch = withBoxFor((count) => c.rand(count), replica.doc, member, { id: vault.selfId, key: replica.key });
  if (epoch) link.write(c, { t: "epoch", ...epoch });
}

/** Null when the last one was just now. Somebody removed who speaks in its name under another key does not use up its turn. */
function nextNudge({ nudges }: ExchangeFields, { m }: CrewStepContext, member: string, channel: string): Nudge | null {
  const under = `${member} ${channel}`;
  const last = nudges.get(under);
  if (last && m - last.m < NUDGE_EVERY_MS) return null;
  const nudge: Nudge = { ...last, m, times: (last?.times ?? 0) + 1 };
  keepRecent(nudges, under, nudge, MEMBERS_KEPT);
  return nudge;
}
