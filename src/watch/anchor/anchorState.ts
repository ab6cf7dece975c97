// What the modules of the anchor watch share.
import type { JsonRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { sirenLevelOf } from "../../sound/alarmSounds.ts";
import { DEFAULT_UNITS, type Units, unitsOf } from "../../units.ts";
import type { DragWatch } from "./dragWatch.ts";
import { ANTENNA_UNSET, type AntennaPlace, parseAntenna } from "./hullStations.ts";
import type { SharedAnchor } from "./sharedAnchor.ts";

export interface AnchorState extends CirclePlacing {
  /** Judges the positions against this device's circle. */
  readonly drag: DragWatch;
  /** The boat's anchor as this device holds it. */
  shared: SharedAnchor | null;
  settings: AnchorSettings;
  /** Something changed outside the judge that a restart must know. */
  dirty: boolean;
}

/** How this device's circle goes with the boat's anchor. */
export interface CirclePlacing {
  /** The circle's centre is the anchor. */
  followsAnchor: boolean;
  /** The radius was set on this device. */
  radiusCustomized: boolean;
}

export interface AnchorSettings {
  /** The vessel's length overall in metres. */
  readonly hullM: number;
  readonly units: Units;
  /** The siren's level on this device. */
  readonly volume: number;
  readonly antenna: AntennaPlace;
}

const NEVER_SET: AnchorSettings = { hullM: 0, units: DEFAULT_UNITS, volume: 1, antenna: ANTENNA_UNSET };

/** Out of a command or a restart record. What is missing or malformed stays as it was; a unit takes its default. */
export function readAnchorSettings(
  { hullM, units, volume, antenna }: JsonRecord,
  before: AnchorSettings = NEVER_SET,
): AnchorSettings {
  return {
    hullM: isFiniteNumber(hullM) && hullM >= 0 ? hullM : before.hullM,
    units: unitsOf(units),
    volume: volume === undefined ? before.volume : sirenLevelOf(volume),
    antenna: parseAntenna(antenna) ?? before.antenna,
  };
}
