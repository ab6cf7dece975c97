// What the crew's screens tell once: what others did, and why a command given here cannot be carried out.
import { t } from "../../../i18n/index.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CrewCommandType } from "../crewCommand.ts";
import type { NoticeBody } from "../crewView.ts";
import type { CrewDoc } from "../document/crewDoc.ts";
import { crewCaptainId, memberName } from "../document/crewRoles.ts";
import { randomId } from "../randomId.ts";
import { crewOf, type LinkState } from "./linkState.ts";

const NOTICES_KEPT = 16;

type Noticing = Pick<LinkState, "notices" | "viewDirty">;

export function notice(link: Noticing, c: CrewStepContext, body: NoticeBody): void {
  link.notices = [...link.notices, { id: randomId(c), ...body }].slice(-NOTICES_KEPT);
  link.viewDirty = true;
}

/** A command that cannot be carried out is never dropped without a word. `why`: in words. */
export function refuse(link: Noticing, c: CrewStepContext, command: CrewCommandType, why: string): void {
  notice(link, c, { kind: "refused", command, why });
  c.log("crew-refused", { command, why });
}

/** Why this device may not do what is the captain's, in words. Null: it may. */
export function notCaptain(
  link: Pick<LinkState, "replica" | "leaving" | "vault">,
  what: "captain" | "settings",
): string | null {
  const doc = crewOf(link)?.doc;
  if (!doc) return t(`crewCore.refuse.noCrew.${what}`);
  if (crewCaptainId(doc) === link.vault.selfId) return null;
  return t(`crewCore.refuse.notCaptain.${what}`, { captain: captainName(doc) });
}

export const captainName = (doc: CrewDoc): string => memberName(doc, crewCaptainId(doc)) || t("crewCore.anotherDevice");
