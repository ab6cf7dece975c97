// Keeps all copies of the crew's document equal: digests, answers and parts, under whichever key a member has.
import { recordOf } from "../../../../json.ts";
import { keepRecent } from "../../../../keepRecent.ts";
import type { CrewStepContext } from "../../../context.ts";
import { cell } from "../../document/cell.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { docParts, goneEntry, keyEntry } from "../../document/docParts.ts";
import { wasInvitedAgain, withBoxFor } from "../../document/epochCell.ts";
import { type Hlc, tickHlc } from "../../document/hlc.ts";
import { Seen } from "../../seen.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { crewOf, type Link, others, type SendHow } from "../linkState.ts";
import { missedChannels } from "./earlierChannels.ts";
import {
  endLateInvitations,
  type GoneFields,
  hearInvitation,
  hearStranger,
  MEMBERS_KEPT,
  nameInvitation,
  newGoneFields,
  nextNudge,
  tellGone,
} from "./goneSpeakers.ts";
import { isProven, type ProofFields, provenDoc } from "./provenDoc.ts";

const DIGEST_EVERY_MS = 60_000;
/** In every second tick of the grid. */
const GRID_DIGEST_MS = 50_000;
/** The same document is told again to the same member after this, then after twice as long, and so on. */
const RETELL_MS = 60_000;
const RETELL_MAX_MS = 3_600_000;
/** Who was silent for longer may have missed something. */
const QUIET_MS = 60_000;
const REFUSALS_KEPT = 64;

export interface ExchangeFields extends ProofFields, GoneFields {
  /** Null in no crew. */
  nextDigestM: number | null;
  /** Who gets the digest when it is heard next. */
  readonly toGreet: Set<string>;
  /** The channel of the key that was the present one when each member was last heard under it. */
  readonly heardOn: Map<string, string>;
  /** Refused frames that were logged, by sender and reason. */
  readonly refusals: Seen;
}

/** `startM`: when the crew began here, and was sent a digest; null in no crew. */
export const newExchangeFields = (startM: number | null): ExchangeFields => ({
  nextDigestM: startM === null ? null : startM + DIGEST_EVERY_MS,
  toGreet: new Set(),
  tagKeys: new Map(),
  heardOn: new Map(),
  ...newGoneFields(),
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
  | "sendDigest"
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
  const gone = goneEntry(replica.doc);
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

export function docFrame(link: ExchangeLink, c: CrewStepContext, item: HeardItem): void {
  const { sender, seq, body } = item;
  const receipt = crewOf(link)?.receive(c, sender, body, link.core.trackAboardAt());
  if (!receipt) return;
  if (!receipt.taken) {
    const { reason } = receipt;
    const isNew = link.refusals.fresh(`${sender} ${reason}`);
    if (isNew) c.log("crew-doc", { action: "receive-refused", reason, from: sender, seq });
    return;
  }
  if (receipt.answer) answer(link, c, sender);
  if (receipt.changed) {
    endLateInvitations(link, c);
    link.docChanged(c);
  }
  nameInvitation(link, c, item);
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
  hearStranger(link, item.sender, recordOf(item.body).key);
  hearInvitation(link, c, item);
  const isLed = item.kind === "doc" && isProven(link, item.sender, item.body);
  if (isLed) docFrame(link, c, item);
  return isLed;
}

export function greet(link: ExchangeLink, c: CrewStepContext, member: string, channel: string, quietMs: number): void {
  const crew = crewOf(link);
  if (!crew) return;
  const current = link.channel.open[0]?.channel;
  const status = memberOf(crew.doc, member)?.status;
  if (status?.v === "removed") {
    // Nothing that it says is taken: it could take itself back into the crew.
    const isAgain = channel === current && wasInvitedAgain(crew.doc, member, link.vault.selfId);
    if (isAgain) takeBack(link, c, member, status.at);
    else tellGone(link, c, member, channel);
  } else if (channel === current) {
    keepRecent(link.heardOn, member, channel, MEMBERS_KEPT);
    if (status?.v === "active") giveBox(link, c, member);
    if (!link.toGreet.delete(member) && quietMs <= QUIET_MS) return;
    link.peer(member).told = null;
    sendDigest(link, c, { only: member });
  } else if (status?.v === "active") {
    if (nextNudge(link, c, member, channel)) handKey(link, c, member, channel);
  } else if (link.heardOn.get(member) !== current) {
    // Who has the present key, too, was invited by a member, whose word is still to come. Anybody else was invited by somebody
    // who was late as well, or removed: it would never learn of it, and neither side hears the other's alarms.
    tellGone(link, c, member, channel);
  }
}

/** Nobody here knows when it was invited: it is aboard since now, and if it was removed again meanwhile, that counts. */
function takeBack(link: ExchangeLink, c: CrewStepContext, member: string, removed: Hlc): void {
  const at = tickHlc(removed, 0, link.vault.selfId);
  if (crewOf(link)?.restate(c, member, { ...cell("active", at), since: c.now() })) link.docChanged(c);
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
