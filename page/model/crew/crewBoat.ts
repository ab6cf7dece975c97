// The crew's boat, as the list of vessels follows her.
import { personName } from "../../../src/deviceNames.ts";
import { syncedParams } from "../../../src/settings/settingsRecord.ts";
import type { CrewFacts } from "../../../src/settings/vessels/vesselsState.ts";
import type { CrewView } from "../../../src/watch/crew/crewView.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";

/** Null without a crew. */
export function crewBoat({ crew, self, members }: CrewView): CrewFacts | null {
  if (!crew) return null;
  const { crewId, captainId, vessel } = crew;
  const values = vessel?.values ?? {};
  return {
    crewId,
    name: vessel?.name ?? "",
    captain: personName((self.captain ? self : members.find(({ id }) => id === captainId))?.name),
    isCaptain: self.captain,
    mayEdit: vessel ? vessel.editable : self.captain,
    owned: vessel?.owned ?? false,
    vesselId: vessel?.id ?? null,
    // A boat that was only named has no values yet.
    ...(Object.keys(values).length > 0 && { vessel: syncedParams(values) }),
    at: vessel?.at ?? null,
    edit: vessel?.edit ?? "",
  };
}

/**
 * Whether the vessel in use may follow the crew's now. An anchor alarm goes by the settings that it began with; a depth
 * alarm has to go by the draft of the boat that it is on.
 */
export function mayFollowCrew(boat: CrewFacts | null, { armed, drag }: Pick<WatchState, "armed" | "drag">): boolean {
  const isMember = boat !== null && !boat.isCaptain;
  // The crew's anchor lies there for all its devices; each has an alarm of its own.
  return !armed?.anchor || (isMember && drag?.alarmOff === true);
}
