// Asks the crew for a reading before this device's own goes stale, so that an alarm never waits for it.
import { bit, RELAY_GROUPS, type RelayGroup } from "../../../../crew/relayGroups.ts";
import { earliest } from "../../../../numbers.ts";
import { FRESHNESS_MS } from "../../../../time/freshness.ts";
import type { StepClock } from "../../../context.ts";
import { isAshore } from "../../document/crewRoles.ts";
import { STANDBY_FRACTION } from "../../instruments/crewDemand.ts";
import { type Link, others, type Standby } from "../linkState.ts";

/** The crew is asked for this long after it was last needed: a reading that comes and goes makes no new advert each time. */
const STANDBY_HOLD_MS = 10_000;
const FIX_STEADY_MS = STANDBY_FRACTION * FRESHNESS_MS.position;

export interface StandbyFields {
  /** What the crew is asked for now, as bits of groups, and whether for its members' GPS. */
  standbyGroups: number;
  standbyFix: boolean;
  /** Until when each is asked for. */
  readonly standbyUntilM: Map<RelayGroup | "fix", number>;
}

export const newStandby = (): StandbyFields => ({ standbyGroups: 0, standbyFix: false, standbyUntilM: new Map() });

type StandbyLink = Pick<Link, "replica" | "vault" | "othersMemo" | "demand" | "lastOwnFix"> & StandbyFields;

/** `steady`: the groups whose own reading is young. */
export function standbyStep(link: StandbyLink, { m }: StepClock, steady: number): Standby {
  const { demand, lastOwnFix, standbyUntilM } = link;
  const isAsked = (what: RelayGroup | "fix", isNeeded: boolean): boolean => {
    if (isNeeded) standbyUntilM.set(what, m + STANDBY_HOLD_MS);
    if ((standbyUntilM.get(what) ?? m) > m) return true;
    standbyUntilM.delete(what);
    return false;
  };
  const unsteady = demand.standby & ~steady;
  const asked = RELAY_GROUPS.filter((group) => isAsked(group, (unsteady & bit(group)) !== 0));
  link.standbyGroups = demand.standby & asked.reduce((sum, group) => sum | bit(group), 0);

  const steadyUntilM = (lastOwnFix?.atM ?? Number.NEGATIVE_INFINITY) + FIX_STEADY_MS;
  link.standbyFix = isAsked("fix", demand.standbyFix && m >= steadyUntilM);
  return {
    groups: link.standbyGroups,
    fixFrom: fixFrom(link),
    dueM: earliest(...standbyUntilM.values(), demand.standbyFix && steadyUntilM > m ? steadyUntilM : null) ?? null,
  };
}

/** For an own GPS that fails, any other aboard will do. */
function fixFrom(link: StandbyLink): readonly string[] {
  const { demand, replica, standbyFix } = link;
  if (!standbyFix || !replica) return demand.fixFrom;
  const aboard = others(link).filter((id) => !isAshore(replica.doc, id));
  return [...new Set([...demand.fixFrom, ...aboard])].sort();
}
