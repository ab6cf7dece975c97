// Sends the AIS that this device hears. Every receiver hears other ships, so all share and the crew joins them.
import type { AisObservation } from "../../../../data/ais/aisTarget.ts";
import { AisShare } from "../../../ais/aisShare.ts";
import type { CrewStepContext } from "../../../context.ts";
import { isAshore } from "../../document/crewRoles.ts";
import { crewOf, type Link } from "../linkState.ts";

export interface AisFields {
  readonly aisShare: AisShare;
  /** Who got it when it was last looked at. */
  aisTakers: ReadonlySet<string>;
}

export const newAisFields = (): AisFields => ({ aisShare: new AisShare(), aisTakers: new Set() });

type AisLink = Link & AisFields;

/** Without GPS time the crew could not tell how old a report is. */
export function hearAis(link: AisLink, { m }: CrewStepContext, observations: readonly AisObservation[]): void {
  if (!link.clock.now(m)) return;
  for (const observation of observations) link.aisShare.add(observation, m);
}

/** What is new. A moored ship reports every few minutes, so who has just come gets all that was heard lately instead. */
export function shareAis(link: AisLink, c: CrewStepContext): void {
  const news = link.aisShare.take();
  const before = link.aisTakers;
  const takers = aisTakers(link, c);
  link.aisTakers = new Set(takers);
  const newcomers = takers.filter((id) => !before.has(id));
  if (newcomers.length > 0) for (const body of link.aisShare.table(c.m)) link.send(c, "ais", body, { to: newcomers });
  for (const body of news) link.send(c, "ais", body, { to: takers.filter((id) => before.has(id)) });
}

function aisTakers(link: AisLink, c: CrewStepContext): readonly string[] {
  const doc = crewOf(link)?.doc;
  if (!doc) return [];
  return link
    .wanting(c)
    .filter(({ id, wants }) => wants.live || !isAshore(doc, id))
    .map(({ id }) => id);
}
