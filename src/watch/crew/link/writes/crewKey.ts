// The crew's key: this device takes the one that the document gives it, and makes the next when that falls to it.
import { stableStringify } from "../../../../canonicalText.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import { wasRemoved } from "../../document/crewRoles.ts";
import {
  goneHolders,
  keyIn,
  leftUnheard,
  letInByRemoved,
  needsNextKey,
  nextKeyCell,
} from "../../document/epochCell.ts";
import type { Replica } from "../../document/replica.ts";
import { crewRemovedTokens } from "../../sealing/crewKeys.ts";
import { crewOf, type Link } from "../linkState.ts";

/** How long frames under the key before are still opened. */
const GRACE_MS = 86_400_000;
/**
 * Whoever removes a member makes a new key in the same moment. While none comes, and after a member left by itself, the
 * others wait so long, and once more.
 */
const NEXT_KEY_WAIT_MS = 5000;
const HEARD_MS = 120_000;

export interface KeyFields {
  /** This device's box as it was last opened, which takes a while. */
  openedBox: string | null;
  /** When it is looked again whether the next key falls to this device; null while none is needed. */
  nextKeyM: number | null;
  /** The others were asked first for what this device may have missed. */
  askedFirst: boolean;
  /** The server says that a sale ended this key, and that this account is to make the next one. */
  isKeyOver: boolean;
  /** Who left, as the server says. */
  left: unknown;
}

export const newKeyFields = (): KeyFields => ({
  ...{ openedBox: null, nextKeyM: null, askedFirst: false, isKeyOver: false, left: null },
});

export type KeyLink = Pick<
  Link,
  "replica" | "leaving" | "vault" | "channel" | "transport" | "ends" | "write" | "announce" | "sendDigest"
> &
  KeyFields;

/** After each change of the document, and each word of the server. */
export function takeKey(link: KeyLink, c: CrewStepContext): void {
  const replica = crewOf(link);
  if (!replica) return;
  openKey(link, c, replica);
  const { doc } = replica;
  const { selfId } = link.vault;
  const gone = [...goneHolders(doc, selfId), ...leftUnheard(doc, link.left), ...letInByRemoved(doc, selfId)];
  const isOwed = link.isKeyOver || gone.length > 0;
  if (isOwed) link.nextKeyM ??= c.m + NEXT_KEY_WAIT_MS;
  else Object.assign(link, { nextKeyM: null, askedFirst: false });
}

function openKey(link: KeyLink, c: CrewStepContext, replica: Replica): void {
  const { selfId, devicePriv } = link.vault;
  const box = stableStringify(ownBox(replica.doc, selfId));
  if (box === link.openedBox) return;
  link.openedBox = box;
  const given = keyIn(replica.doc, selfId, devicePriv);
  if (!given || given.key === replica.key) return;
  // Also when it could not be stored: the others speak under it from now on.
  replica.rekey(c, given.key, given.epoch, GRACE_MS);
  link.isKeyOver = false;
  link.channel.setEpochs(replica.epochKeys(c.t));
  c.log("crew-doc", { action: "epoch", epoch: given.epoch });
  link.announce(c);
}

const ownBox = ({ epoch }: CrewDoc, selfId: string): unknown =>
  epoch && Object.hasOwn(epoch.v.keys, selfId) ? epoch.v.keys[selfId] : null;

export function nextKeyStep(link: KeyLink, c: CrewStepContext): void {
  const replica = crewOf(link);
  if (!replica || link.nextKeyM === null || c.m < link.nextKeyM) return;
  link.nextKeyM = c.m + NEXT_KEY_WAIT_MS;
  // By a key of its own a device that was removed would stay aboard.
  if (link.ends.isToldOver) return;
  if (!link.askedFirst) {
    // Whoever is gone may have been invited again meanwhile.
    link.askedFirst = true;
    link.sendDigest(c);
    return;
  }
  const { selfId } = link.vault;
  const isHeard = (member: string) => (link.transport.link(c, member).quietMs ?? Number.POSITIVE_INFINITY) <= HEARD_MS;
  for (const id of leftUnheard(replica.doc, link.left)) {
    if (id !== selfId && !isHeard(id)) link.write(c, { t: "member", id, status: "left" });
  }
  for (const id of letInByRemoved(replica.doc, selfId)) link.write(c, { t: "member", id, status: "removed" });
  const { doc } = replica;
  if (!link.isKeyOver && !needsNextKey(doc, selfId, isHeard)) return;
  const removed = goneHolders(doc, selfId).filter((id) => wasRemoved(doc, id));
  const keys = replica.epochKeys(c.t);
  const { cell } = nextKeyCell((count) => c.rand(count), doc, replica.epoch);
  if (!link.write(c, { t: "epoch", ...cell })) return;
  link.ends.ended(c, crewRemovedTokens(keys, removed));
}
