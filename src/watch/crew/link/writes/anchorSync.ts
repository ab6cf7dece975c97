// The anchor watch of this device and the crew's anchor agree after every step.
import { t } from "../../../../i18n/index.ts";
import type { SharedAnchor } from "../../../anchor/sharedAnchor.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { AgreedAnchor } from "../../../core/crewContracts.ts";
import { anchorRaisedT, memberName } from "../../document/crewRoles.ts";
import { crewOf, type Link } from "../linkState.ts";

export interface AnchorFields {
  /** An edit that the store refuses, with the time when the crew's anchor was set; null there: she had none. */
  refusedEdit: { readonly setAt: number | null } | null;
}

type AnchorLink = Pick<Link, "replica" | "leaving" | "write" | "docChanged" | "announce"> & AnchorFields;

/** `local`: the anchor of this device's watch. `changed`: it was edited here, and the crew has not heard of it. */
export function syncAnchor(
  link: AnchorLink,
  c: CrewStepContext,
  local: SharedAnchor | null,
  changed: boolean,
  alarmOn: boolean,
): AgreedAnchor | null {
  const replica = crewOf(link);
  if (!replica) return null;
  const setAt = replica.doc.anchor?.v?.setAt ?? null;
  const { refusedEdit } = link;
  // The crew has raised the anchor that the edit was for, or dropped another one since.
  const isOutdated =
    refusedEdit !== null && refusedEdit.setAt !== setAt && (local === null || local.setAt === refusedEdit.setAt);
  const accepted = !changed || isOutdated || link.write(c, { t: "anchor", anchor: local });
  link.refusedEdit = accepted ? null : { setAt };
  if (!changed && replica.isRaiseLost) link.write(c, { t: "anchor", anchor: null });
  if (!changed && local && isSeed(local, alarmOn, replica.doc.anchor !== undefined) && replica.seedAnchor(c, local)) {
    link.docChanged(c);
    link.announce(c);
  }
  // Either may have ended the crew.
  if (crewOf(link) !== replica) return null;
  const { anchor } = replica.doc;
  return {
    anchor: anchor?.v ?? null,
    accepted,
    changedAt: anchorRaisedT(replica.doc) ?? anchor?.at.wall ?? c.t,
    by: (anchor && memberName(replica.doc, anchor.by)) || t("core.anotherCrewDevice"),
  };
}

/** The crew may take over this device's own anchor. */
const isSeed = ({ migrated }: SharedAnchor, alarmOn: boolean, hasAnchor: boolean): boolean =>
  migrated ? alarmOn : !hasAnchor;
