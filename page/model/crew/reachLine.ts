// Why no other device of the crew can be reached, and what would help.
import { t } from "../../../src/i18n/index.ts";
import type { CrewView } from "../../../src/watch/crew/crewView.ts";

/** Phones can make a network of their own for the others to join. */
const NO_PATH = new Map([
  ["iPhone", "crew.reach.noPathIosHotspot"],
  ["Android phone", "crew.reach.noPathHotspot"],
] as const);

/** Empty while somebody is heard, or there is nobody to hear. */
export function reachLine({ crew, members, self, session, internetOnline }: CrewView): string {
  const isHeard = members.some(({ live, path }) => live && path !== null) || crew?.anyPathUp === true;
  if (members.length === 0 || isHeard) return "";
  if (internetOnline === false) return t(NO_PATH.get(self.kind as "iPhone") ?? "crew.reach.noPath");
  if (session === null) return t("crew.reach.signIn");
  return t(internetOnline ? "crew.reach.othersOffline" : "crew.cantReach");
}
