// What this device's armed watches, its track and its notices want of the crew.
import { ALL_GROUPS, bit, type RelayGroup } from "../../../crew/relayGroups.ts";
import type { AlarmSources } from "../../alarms/crewFeeds.ts";

export interface CrewDemand {
  /** The screen is on: it shows everything. */
  readonly live: boolean;
  /** The groups of readings that are taken from the crew, as bits. */
  readonly groups: number;
  /** The members whose own GPS is taken at the full rate, in text order. */
  readonly fixFrom: readonly string[];
  /** Groups that are judged on this device's own instruments: the crew is asked once such a reading grows old. */
  readonly standby: number;
  /** The same for this device's own GPS. */
  readonly standbyFix: boolean;
}

/** How much of its time a device's own reading may use up before the crew is asked. */
export const STANDBY_FRACTION = 0.5;

export const NO_DEMAND: CrewDemand = { live: true, groups: 0, fixFrom: [], standby: 0, standbyFix: false };

export interface DemandFacts {
  /** This device records the boat's track. */
  readonly tracking: boolean;
  readonly ashore: boolean;
  /** The track takes the boat's position even while this device is ashore. */
  readonly trackFromBoat: boolean;
  /** What lately told where the boat is: "boat-gps", "self", "anchor", "tap" or a member's id. */
  readonly boatFrom: readonly string[];
  readonly live: boolean;
  /** The groups that the spoken callouts read. */
  readonly speech: number;
  /** The squall judge is armed. */
  readonly weather: boolean;
  /** The collision watch or the hazard notices are armed. */
  readonly notices: boolean;
}

const mask = (...groups: readonly RelayGroup[]): number => groups.reduce((sum, group) => sum | bit(group), 0);

const WEATHER_GROUPS = mask("apparentWind", "trueWindAngle", "trueWindDirection", "pressure", "position");

/** What each watch reads. */
const JUDGED_GROUPS = {
  anchor: mask("position", "heading", "attitude"),
  grounding: mask("position"),
  sounder: mask("position", "depth"),
} as const;
const WATCHES = ["anchor", "grounding", "sounder"] as const;

const DEVICE = "device:";
/** Where the boat's position may come from beside a member. */
const NO_MEMBER: ReadonlySet<string> = new Set(["", "self", "boat-gps", "anchor", "tap"]);

export function demandOf(sources: AlarmSources, facts: DemandFacts): CrewDemand {
  const { boatFrom, live } = facts;
  const isTrackFed = facts.tracking && (!facts.ashore || facts.trackFromBoat);
  let groups = (isTrackFed ? ALL_GROUPS : 0) | facts.speech | (facts.weather ? WEATHER_GROUPS : 0);
  let standby = 0;
  let standbyFix = false;
  const fixFrom = new Set<string>();
  for (const watch of WATCHES) {
    for (const input of sources[watch]) {
      if (input === "instruments") standby |= JUDGED_GROUPS[watch];
      else if (input === "gps") standbyFix ||= watch !== "anchor";
      else {
        groups |= JUDGED_GROUPS[watch];
        if (input.startsWith(DEVICE)) fixFrom.add(input.slice(DEVICE.length));
      }
    }
  }
  const isNoticing = facts.notices && !facts.ashore;
  if (isNoticing && boatFrom.includes("boat-gps")) groups |= bit("position");
  if (live || isNoticing) for (const id of boatFrom) if (!NO_MEMBER.has(id)) fixFrom.add(id);
  return { live, groups, fixFrom: [...fixFrom].sort(), standby, standbyFix };
}
