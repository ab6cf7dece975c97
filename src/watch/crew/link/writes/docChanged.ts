// What a changed document means on this device: the crew may have ended, or have another captain, key or member.
import type { CrewStepContext } from "../../../context.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import { activeMembers, crewCaptainId, memberOf, removedBy } from "../../document/crewRoles.ts";
import { crewOf, type Link } from "../linkState.ts";
import { notice } from "../notices.ts";
import { type KeyFields, takeKey } from "./crewKey.ts";
import type { ExchangeFields } from "./docExchange.ts";

export interface ChangeFields {
  lastCaptain: string | null;
  /** The device key of each other member as it was last seen; null before the first look. */
  memberKeys: ReadonlyMap<string, string> | null;
}

export const newChangeFields = (): ChangeFields => ({ lastCaptain: null, memberKeys: null });

type ChangedLink = Link & KeyFields & ChangeFields & Pick<ExchangeFields, "toGreet">;

export function docChanged(link: ChangedLink, c: CrewStepContext): void {
  const replica = crewOf(link);
  if (!replica) return;
  link.viewDirty = true;
  const { selfId } = link.vault;
  const by = disbandedBy(replica.doc, selfId);
  if (by !== null) {
    link.disbanded(c, by, true);
    return;
  }
  lookAtCaptain(link, c, replica.doc);
  takeKey(link, c);
  if (memberOf(replica.doc, selfId)?.status.v === "removed") {
    link.dropCrew(c, "removed");
    return;
  }
  lookAtMembers(link, replica.doc);
  link.silencesMayDiffer(c);
}

/** Who removed this device with everybody else. A person that leaves with all of its devices does not end the crew. */
const disbandedBy = (doc: CrewDoc, selfId: string): string | null =>
  activeMembers(doc).length > 0 ? null : removedBy(doc, selfId);

function lookAtCaptain(link: ChangedLink, c: CrewStepContext, doc: CrewDoc): void {
  const captainId = crewCaptainId(doc);
  const isOther = link.lastCaptain !== null && link.lastCaptain !== captainId;
  link.lastCaptain = captainId;
  if (isOther) notice(link, c, { kind: "captain", captainId, automatic: doc.captainId.v !== captainId });
}

function lookAtMembers(link: ChangedLink, doc: CrewDoc): void {
  const before = link.memberKeys;
  const keys = new Map(before);
  for (const { id, key } of activeMembers(doc)) {
    if (id === link.vault.selfId || !key || keys.get(id) === key.v) continue;
    if (before) link.toGreet.add(id);
    // The member is another device now: what the one before sent tells nothing of it.
    if (keys.has(id)) link.forgetMembers(id);
    keys.set(id, key.v);
  }
  link.memberKeys = keys;
}
