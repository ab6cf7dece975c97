// The anchor watch of this device and the crew's anchor agree after every step.
import { t } from "../../../../i18n/index.ts";
import type { SharedAnchor } from "../../../anchor/sharedAnchor.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { AgreedAnchor } from "../../../core/crewContracts.ts";
import { memberName } from "../../document/crewRoles.ts";
import { crewOf, type Link } from "../linkState.ts";

type AnchorLink = Pick<Link, "replica" | "leaving" | "write" | "docChanged" | "announce">;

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
  const accepted = !changed || link.write(c, { t: "anchor", anchor: local });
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
    changedAt: anchor?.at.wall ?? c.t,
    by: (anchor && memberName(replica.doc, anchor.by)) || t("core.anotherCrewDevice"),
  };
}

/** The crew may take over this device's own anchor. */
const isSeed = ({ migrated }: SharedAnchor, alarmOn: boolean, hasAnchor: boolean): boolean =>
  migrated ? alarmOn : !hasAnchor;
