// Keeps the boat's track open while there is a crew, and hands on her positions as members relay them.
import type { LatLon } from "../../../../geo.ts";
import { finiteOrNull } from "../../../../numbers.ts";
import type { CrewStepContext } from "../../../context.ts";
import { newTrack } from "../../document/boatTrack.ts";
import { crewVessel } from "../../document/crewRoles.ts";
import { crewOf, type HeardReading, type Link } from "../linkState.ts";

const DAY_MS = 86_400_000;
/** A fix that lay further ahead came from a wrong clock, and holds up no other. */
const SKEW_MS = 60_000;

export interface BoatFields {
  /** Time of the latest fix that the history got, wall ms: several members may relay the same. */
  lastBoatFix: number;
}

export function keepBoatTrack(
  link: Pick<Link, "replica" | "leaving" | "vault" | "write">,
  c: CrewStepContext,
  position: boolean,
): void {
  const doc = crewOf(link)?.doc;
  if (!position || !doc || (doc.track && doc.track.v.end === undefined)) return;
  link.write(c, { t: "track", track: newTrack(c, link.vault.selfId, crewVessel(doc)?.edit.id) });
}

export function keepBoat(
  link: Pick<Link, "peers" | "hist"> & BoatFields,
  c: CrewStepContext,
  from: string,
  position: LatLon & HeardReading,
  ageMs: number,
): void {
  const { observedAt, lat, lon, errorM } = position;
  const fixTime = Math.round(Math.abs(observedAt - c.t) < DAY_MS ? observedAt : c.t - ageMs);
  if (fixTime <= link.lastBoatFix && link.lastBoatFix <= c.t + SKEW_MS) return;
  link.lastBoatFix = fixTime;
  const headingDeg = finiteOrNull(link.peers.get(from)?.inst?.readings.heading?.trueDeg);
  const fix = { kind: 1, member: from, fixTime, lat, lon, accM: finiteOrNull(errorM) } as const;
  link.hist.addFix(c, { ...fix, sogMps: null, cogDeg: null, headingDeg });
}
