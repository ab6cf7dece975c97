// What each member wants of this device, and which of them speak with it only once in a tick of the grid.
import { bit } from "../../../../crew/relayGroups.ts";
import type { CrewStepContext } from "../../../context.ts";
import { isAshore } from "../../document/crewRoles.ts";
import type { MemberWants } from "../../instruments/relayAdvert.ts";
import { type Link, others, type WantingMember } from "../linkState.ts";
import type { StandbyFields } from "./standby.ts";

/** A member that was not heard for so long wants nothing until it speaks again. */
const WANTS_STALE_MS = 60_000;
/** The same for one whose judges this device feeds. */
const ALARM_FED_SILENCE_MS = 120_000;

export type WantsLink = Pick<
  Link,
  "replica" | "vault" | "othersMemo" | "transport" | "instRelay" | "relayNow" | "demand" | "lastOwnFix"
> &
  StandbyFields;

/** Something that the crew sends is judged here. */
export const alarmFed = ({ demand, standbyGroups, standbyFix }: WantsLink): boolean =>
  demand.groups !== 0 || demand.fixFrom.length > 0 || standbyGroups !== 0 || standbyFix;

/** This device's screen is off, and it takes nothing from anybody. */
const selfQuiet = (link: WantsLink): boolean => !link.demand.live && !alarmFed(link);

const wantsOf = ({ instRelay, vault }: WantsLink, member: string): MemberWants =>
  instRelay.wantsOf(member, vault.selfId);

const ashore = ({ replica }: WantsLink, member: string): boolean => replica !== null && isAshore(replica.doc, member);

/** In the order in which they joined. */
export function wanting(link: WantsLink, c: CrewStepContext): readonly WantingMember[] {
  return others(link)
    .map((id) => ({ id, wants: wantsOf(link, id) }))
    .filter(({ id, wants }) => {
      if (!link.instRelay.speaks(id)) return true;
      return !isSilent(link, c, id, isFed(link, id, wants) ? ALARM_FED_SILENCE_MS : WANTS_STALE_MS);
    });
}

/** One that was never heard is not: it may just have started. */
function isSilent({ transport }: WantsLink, c: CrewStepContext, member: string, afterMs: number): boolean {
  const { quietMs } = transport.link(c, member);
  return quietMs !== null && quietMs >= afterMs;
}

/** Something that this device sends is judged there. */
const isFed = ({ instRelay, vault }: WantsLink, member: string, { live, groups, fix }: MemberWants): boolean =>
  fix || (!live && groups !== 0) || instRelay.fedBy(member, vault.selfId);

/** Those fed by this device that have been silent for long: they are not spoken to until they are heard. */
export const goneFed = (link: WantsLink, c: CrewStepContext): ReadonlySet<string> =>
  new Set(
    others(link).filter(
      (id) =>
        link.instRelay.speaks(id) && isSilent(link, c, id, ALARM_FED_SILENCE_MS) && isFed(link, id, wantsOf(link, id)),
    ),
  );

/** A screen shows where everybody is; of somebody ashore with a dark screen it is enough to know now and then. */
export const takesFull = (link: WantsLink, { live, fix }: MemberWants): boolean =>
  fix || (live && (link.demand.live || !ashore(link, link.vault.selfId)));

export const wantsPos = (link: WantsLink, member: string, { live, groups, fix }: MemberWants): boolean =>
  live || fix || (groups & bit("position")) !== 0 || !ashore(link, member);

export const fixTakers = (link: WantsLink, c: CrewStepContext): readonly string[] =>
  wanting(link, c)
    .filter(({ wants }) => takesFull(link, wants))
    .map(({ id }) => id);

const takesSlowly = (link: WantsLink, { id, wants }: WantingMember): boolean =>
  !takesFull(link, wants) && wantsPos(link, id, wants);

/** Those that get this device's position in each tick of the grid. */
export const slowTakers = (link: WantsLink, c: CrewStepContext): readonly string[] =>
  wanting(link, c)
    .filter((member) => takesSlowly(link, member))
    .map(({ id }) => id);

/** There may be such a member: the tick must come. */
export const hasSlowTaker = (link: WantsLink): boolean =>
  link.lastOwnFix !== null && others(link).some((id) => takesSlowly(link, { id, wants: wantsOf(link, id) }));

/** An older build knows no grid, and one that was not heard yet may be of one. */
export const onGrid = (link: WantsLink, member: string): boolean =>
  link.instRelay.speaks(member) && (selfQuiet(link) || link.instRelay.quiet(member)) && !takesFromEvery(link, member);

export const gridMembers = (link: WantsLink): readonly string[] => others(link).filter((id) => onGrid(link, id));

/**
 * This device takes all that the member sends. Even a quiet one is then spoken to often: by the answers it tells whether
 * they share the local network.
 */
function takesFromEvery(link: WantsLink, member: string): boolean {
  const { demand, instRelay, relayNow } = link;
  if (selfQuiet(link)) return false;
  if (demand.fixFrom.includes(member)) return true;
  if (demand.live && !(instRelay.screenOff(member) && ashore(link, member))) return true;
  return relayNow !== null && [...relayNow.chosen.values()].includes(member);
}

/** The transport waits longer for those that speak seldom. */
export function tellQuiet(link: WantsLink): void {
  const quiet = others(link).filter((id) => link.instRelay.quiet(id));
  link.transport.setQuiet(new Set(quiet), selfQuiet(link));
}
