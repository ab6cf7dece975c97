// Who may remove members or end the crew, and what that would stop.
import { t } from "../../../i18n/index.ts";
import type { CrewDoc, CrewMember } from "./crewDoc.ts";
import { activeMembers, crewVessel, crewVesselOwner, memberOf } from "./crewRoles.ts";

/** The account that the crew's vessel belongs to; null when she belongs to none. */
export function ownerOf(doc: CrewDoc): string | null {
  const vessel = crewVessel(doc);
  return (vessel && crewVesselOwner(doc, vessel.edit.id)) ?? null;
}

export const accountOf = (doc: CrewDoc, member: string): string | null => memberOf(doc, member)?.account?.v || null;

/** Only the owner's devices may, if there is an owner. */
export function mayDisband(doc: CrewDoc, selfId: string): boolean {
  const owner = ownerOf(doc);
  return owner === null || accountOf(doc, selfId) === owner;
}

/** The owner's devices are removed by the owner's only, all others by anyone. */
export const mayRemove = (doc: CrewDoc, selfId: string, member: string): boolean =>
  mayDisband(doc, selfId) || accountOf(doc, member) !== ownerOf(doc);

/** The other devices of this device's account: they leave together with it. */
export function disembarkAlso(doc: CrewDoc, selfId: string): readonly string[] {
  const account = accountOf(doc, selfId);
  if (account === null) return [];
  return activeMembers(doc).flatMap(({ id }) => (id !== selfId && accountOf(doc, id) === account ? [id] : []));
}

/** What the end of the crew stops, a line each. `nameOf`: as said to a person, empty for nobody. */
export function disbandStops(doc: CrewDoc, selfId: string, nameOf: (member: string) => string): readonly string[] {
  const linesOf = (stop: "anchor" | "depth", isStopped: (member: CrewMember) => boolean) =>
    activeMembers(doc)
      .filter(isStopped)
      .map(({ id }) => {
        if (id === selfId) return t(`crewCore.disband.${stop}Self`);
        const name = nameOf(id);
        return name ? t(`crewCore.disband.${stop}`, { name }) : t(`crewCore.disband.${stop}Unnamed`);
      });
  return [...linesOf("anchor", watchesAnchor), ...linesOf("depth", readsDepthOfOthers)];
}

const watchesAnchor = ({ alarm }: CrewMember): boolean => alarm?.v != null && alarm.v.off !== true;

function readsDepthOfOthers({ id, alarmSources }: CrewMember): boolean {
  const { grounding = [], sounder = [] } = alarmSources?.v ?? {};
  return [...grounding, ...sounder].some((input) => input.startsWith("device:") && input !== `device:${id}`);
}
