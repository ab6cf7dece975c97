// The crew of a vessel that now belongs to this account: who had her before is taken off, and has her key no more.
import type { CrewStepContext } from "../../../context.ts";
import { activeMembers, knownOwner, memberOf } from "../../document/crewRoles.ts";
import { nextKeyCell } from "../../document/epochCell.ts";
import { compareHlc } from "../../document/hlc.ts";
import { crewOf, type Link } from "../linkState.ts";

/** A device that slept hears first what the others of its account have done. */
const HEAR_FIRST_MS = 60_000;

export interface OwnerFields {
  /** When the crew is taken over; null while it need not be, or she lies at anchor. */
  takeOverM: number | null;
}

type OwnersLink = Pick<Link, "replica" | "leaving" | "vault" | "write" | "removeMembers"> & OwnerFields;

export function takeOver(link: OwnersLink, c: CrewStepContext): void {
  const replica = crewOf(link);
  const seller = replica?.record.seller;
  // At anchor her watch may rest on the seller's devices.
  if (!replica || seller === undefined || replica.doc.anchor?.v) {
    link.takeOverM = null;
    return;
  }
  link.takeOverM ??= c.m + HEAR_FIRST_MS;
  if (c.m < link.takeOverM) return;
  link.takeOverM = c.m + HEAR_FIRST_MS;
  const { doc } = replica;
  const told = memberOf(doc, link.vault.selfId)?.owner;
  const account = told?.v.account;
  if (!account || knownOwner(doc, told.v.vessel, account, told.at) === account) {
    replica.setSeller(c, null);
    return;
  }
  // Who was invited since is a guest.
  const theirs = activeMembers(doc).filter((member) => {
    return member.account?.v === seller && compareHlc(member.status.at, told.at) < 0;
  });
  if (theirs.length === 0) {
    link.write(c, { t: "epoch", ...nextKeyCell((count) => c.rand(count), doc, replica.epoch).cell });
  } else {
    link.removeMembers(
      c,
      theirs.map(({ id }) => id),
    );
  }
  // A store that refuses is asked again.
  if (replica.doc.epoch !== doc.epoch) replica.setSeller(c, null);
}
