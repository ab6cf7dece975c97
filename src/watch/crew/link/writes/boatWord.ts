// What the server says of the crew's boat. Who had her before her owner is taken off, and has the crew's key no more.
import { stableStringify } from "../../../../canonicalText.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { BoatWord } from "../../boatLive/serviceControl.ts";
import { sinceOf } from "../../document/cell.ts";
import { activeMembers, crewVesselOwner, knownOwner, memberOf, wasRemoved } from "../../document/crewRoles.ts";
import { compareHlc } from "../../document/hlc.ts";
import { crewOf, type Link } from "../linkState.ts";
import { type KeyLink, takeKey } from "./crewKey.ts";
import { takePassedKeys } from "./passedKey.ts";
import type { ProofFields } from "./provenDoc.ts";

/** A device that slept hears first what the others of its account have done. */
const HEAR_FIRST_MS = 60_000;

export interface OwnerFields {
  /** As it was taken last. */
  boatWord: BoatWord | null;
  /** When, monotonic ms; null while none was. */
  boatWordM: number | null;
  /** Not before then is the crew taken over; null while it need not be. */
  takeOverM: number | null;
}

type OwnersLink = KeyLink & Pick<Link, "removeMembers" | "docFrame"> & OwnerFields & ProofFields;

/** Each answer once: a device that has no part in her any more would contradict her owner's for ever. */
export function hearBoat(
  link: OwnersLink,
  c: CrewStepContext,
  { vessel, account }: Readonly<Record<"vessel" | "account", string>>,
  word: BoatWord,
): void {
  if (!crewOf(link) || word === link.boatWord) return;
  Object.assign(link, { boatWord: word, boatWordM: c.m });
  // First of all: whoever is gone may be so already, under a key that this device slept over.
  takePassedKeys(link, c, word.keys);
  const replica = crewOf(link);
  if (!replica) return;
  const { doc } = replica;
  const { selfId } = link.vault;
  const owner = { vessel, account: word.owner };
  const isOwn = word.owner === account;
  const own = memberOf(doc, selfId);
  // Whoever comes aboard again tells it anew, which shows that they had a seat since.
  const isTold =
    own?.owner !== undefined &&
    compareHlc(own.owner.at, own.status.at) > 0 &&
    stableStringify(own.owner.v) === stableStringify(owner);
  // She may be back from somebody whom the crew takes for her owner.
  if (!isTold || (isOwn && crewVesselOwner(doc, vessel) !== account)) {
    const before = knownOwner(doc, vessel, account);
    replica.setSeller(c, isOwn && before !== account ? before : null);
    link.takeOverM = null;
    link.write(c, { t: "member", id: selfId, owner });
  }
  link.isKeyOver = isOwn && word.key_over === true;
  link.left = word.left;
  takeKey(link, c);
  if (isOwn) takeOver(link, c, Number(word.sold_at));
}

/** With an answer that she is this account's still: whoever gave her back since hears none, and takes nobody off. */
function takeOver(link: OwnersLink, c: CrewStepContext, soldAt: number): void {
  const replica = crewOf(link);
  const seller = replica?.record.seller;
  if (!replica || seller === undefined) return;
  link.takeOverM ??= c.m + HEAR_FIRST_MS;
  // At anchor her watch may rest on the seller's devices.
  if (c.m < link.takeOverM || replica.doc.anchor?.v) return;
  link.takeOverM = null;
  // Who was invited since is a guest.
  const theirs = activeMembers(replica.doc).flatMap(({ id, account, status }) =>
    account?.v === seller && sinceOf(status) < soldAt ? id : [],
  );
  link.removeMembers(c, theirs);
  // A store that refuses is asked again.
  if (theirs.every((id) => wasRemoved(replica.doc, id))) replica.setSeller(c, null);
}
