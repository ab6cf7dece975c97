// Commands that are the captain's, or the owner's: who is captain, the crew's settings, and her vessel.
import { t } from "../../../../i18n/index.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewCommand } from "../../crewCommand.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import {
  activeMembers,
  crewCaptainId,
  crewVessel,
  crewVesselOwner,
  memberName,
  vesselEditor,
} from "../../document/crewRoles.ts";
import { crewOf, type Link } from "../linkState.ts";
import { captainName, notCaptain, refuse } from "../notices.ts";

/**
 * The rights check comes first and isGone runs only when it gives null, so a mate who names a
 * device that has left hears who is captain, not that the device is gone.
 */
export function makeCaptain(link: Link, c: CrewStepContext, { type, id }: CrewCommand<"crew.make-captain">): void {
  const why = notCaptain(link, "captain") ?? isGone(crewOf(link)?.doc, id);
  if (why !== null) refuse(link, c, type, why);
  else link.write(c, { t: "captain", id });
}

/**
 * Without a document it has no objection, so the refusal for being in no crew has to come from the
 * check before it.
 */
function isGone(doc: CrewDoc | undefined, id: string): string | null {
  if (!doc || activeMembers(doc).some((member) => member.id === id)) return null;
  return t("crewCore.refuse.gone", { device: memberName(doc, id) || t("crewCore.thatDevice") });
}

export function captainSettings(
  link: Link,
  c: CrewStepContext,
  { type, values }: CrewCommand<"crew.captain-settings">,
): void {
  const why = notCaptain(link, "settings");
  if (why !== null) refuse(link, c, type, why);
  else link.write(c, { t: "captain-settings", values });
}

/**
 * Taking type off leaves just the vessel's own fields to write. They go under this device's own
 * member entry, even when another member owns the vessel.
 */
export function editVessel(link: Link, c: CrewStepContext, { type, ...vessel }: CrewCommand<"crew.vessel">): void {
  const { selfId } = link.vault;
  const why = mayNotEdit(crewOf(link)?.doc, vessel.id, selfId);
  if (why !== null) refuse(link, c, type, why);
  else link.write(c, { t: "member", id: selfId, vessel });
}

function mayNotEdit(doc: CrewDoc | undefined, vesselId: string, selfId: string): string | null {
  if (!doc) return t("crewCore.refuse.vesselNoCrew");
  // An edit begun on v2 is refused once the crew sails v1, before any rights are looked at. A crew
  // without a vessel ends here too, as undefined matches no id.
  if (crewVessel(doc)?.edit.id !== vesselId) return t("crewCore.refuse.vesselChanged");
  if (vesselEditor(doc, vesselId, selfId) || crewCaptainId(doc) === selfId) return null;
  if (crewVesselOwner(doc, vesselId)) return t("crewCore.refuse.vesselOwner");
  return t("crewCore.refuse.vesselCaptain", { captain: captainName(doc) });
}
