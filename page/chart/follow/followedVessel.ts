// Keeps another vessel and the own boat in sight together, until the user moves the chart or leaves her.
import { type LatLon, padBbox } from "../../../src/geo.ts";
import type { FollowMode } from "../../model/followMode.ts";

/** Kept in sight around both: who passes close by is seen with her surroundings. */
const ROOM_M = 200;

interface FollowedVesselParts {
  readonly follow: Pick<FollowMode, "isTaken" | "mode" | "placed" | "setMode">;
  /** She and the own boat as they are now; null: nobody hears her any more. */
  readonly places: (mmsi: number) => readonly LatLon[] | null;
  readonly isInSight: (at: LatLon) => boolean;
  readonly showAll: (places: readonly LatLon[]) => void;
}

export class FollowedVessel {
  private readonly parts: FollowedVesselParts;
  private mmsi: number | null = null;

  constructor(parts: FollowedVesselParts) {
    this.parts = parts;
  }

  start(mmsi: number): void {
    const { showAll, follow, places } = this.parts;
    const at = places(mmsi);
    if (!at) return;
    this.mmsi = mmsi;
    follow.setMode("free");
    follow.placed();
    showAll(at.flatMap(around));
  }

  stop(): void {
    this.mmsi = null;
  }

  /** The chart moves only when one of the two has left it: who looks at them sees where they go. */
  refresh(): void {
    const { showAll, follow, isInSight, places } = this.parts;
    if (this.mmsi === null) return;
    const at = places(this.mmsi);
    if (!at || follow.isTaken || follow.mode !== "free") this.stop();
    else if (!at.every(isInSight)) showAll(at.flatMap(around));
  }
}

function around({ lat, lon }: LatLon): readonly LatLon[] {
  const [west, south, east, north] = padBbox([lon, lat, lon, lat], ROOM_M);
  return [
    { lat: south, lon: west },
    { lat: north, lon: east },
  ];
}
