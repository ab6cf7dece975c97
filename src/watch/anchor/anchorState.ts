// What the modules of the anchor watch share.
import type { Units } from "../../units.ts";
import type { DragWatch } from "./dragJudge.ts";
import type { AntennaPlace } from "./hullStations.ts";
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
