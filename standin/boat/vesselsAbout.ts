// The vessels that the sample boat's AIS receiver hears: those that sail the sample waters, and one that comes at her.
import { bearing, DEG, distanceM, type LatLon, localDestination } from "../../src/geo.ts";
import type { JsonRecord } from "../../src/json.ts";
import { encodeAisMessage } from "../../src/nmea/ais/aisEncode.ts";
import type { AisDimensions } from "../../src/nmea/aisRecord.ts";
import { round } from "../../src/numbers.ts";
import { KNOT_MPS } from "../../src/units.ts";
import { samplesAt } from "../backend/calls/services/sampleVessels.ts";
import { aisSentences } from "./sentences.ts";

/** How far a masthead antenna hears. */
const HEARD_M = 20_000;
const REPORT_S = 10;
/** A ship that is faster than this reports more often. */
const FAST_KN = 23;
const FAST_REPORT_S = 2;
const NAMED_S = 60;
/** Where the ship that comes at her starts. */
const AWAY_M = 2500;
const SHIP = { mmsi: 299_000_190, name: "BOLD AURORA", callsign: "ZZBA", type: 70 } as const;
const SHIP_SIZE: AisDimensions = [70, 15, 7, 7];

interface Coming {
  readonly from: LatLon;
  readonly course: number;
  readonly speedMps: number;
  readonly sinceMs: number;
}

interface Vessel extends LatLon {
  readonly mmsi: number;
  readonly cls: "A" | "B" | null;
  readonly sog: number;
  readonly cog: number | null;
  readonly name: string;
  readonly callsign: string | null;
  readonly type: number;
  readonly dim: AisDimensions;
}

export class VesselsAbout {
  private coming: Coming | null = null;

  /** A ship steers at where the boat is now, and goes on beyond it. */
  sendShip(boat: LatLon, knots: number, nowMs: number): void {
    const from = localDestination(boat.lat, boat.lon, AWAY_M, 250);
    const course = bearing(from.lat, from.lon, boat.lat, boat.lon);
    this.coming = { from, course, speedMps: knots * KNOT_MPS, sinceMs: nowMs };
  }

  /** What the receiver says in this second. */
  sentences(boat: LatLon, nowMs: number): string[] {
    return this.heard(boat, nowMs).flatMap(({ vessel, isNamed, id }) => {
      const { mmsi, lat, lon, cls, sog, cog, name, type, dim } = vessel;
      const position = { lat, lon, cls, sog, cog, hdg: headingOf(vessel), accurate: true, status: sog === 0 ? 1 : 0 };
      const utcSecond = Math.floor(nowMs / 1000) % 60;
      const report = { messageType: cls === "A" ? 1 : 18, mmsi, own: false, utcSecond, position };
      const said = { name, callsign: vessel.callsign ?? "", type, dim };
      return encodeAisMessage({ ...report, ...(isNamed && { static: said }) }).flatMap(({ payload, fill }) =>
        aisSentences(payload, fill, id % 10),
      );
    });
  }

  /** The same as a Signal K server tells it. */
  deltas(boat: LatLon, nowMs: number): JsonRecord[] {
    return this.heard(boat, nowMs).map(({ vessel }) => {
      const { mmsi, lat, lon, cls, sog, cog, name, callsign, type } = vessel;
      const heading = headingOf(vessel);
      const values = {
        "navigation.position": { latitude: lat, longitude: lon },
        "navigation.speedOverGround": sog * KNOT_MPS,
        ...(cog !== null && { "navigation.courseOverGroundTrue": cog * DEG }),
        ...(heading !== null && { "navigation.headingTrue": heading * DEG }),
        "sensors.ais.class": cls,
        "design.aisShipType": { id: type },
        ...(callsign && { "communication.callsignVhf": callsign }),
        "": { name },
      };
      const timestamp = new Date(nowMs).toISOString();
      const told = Object.entries(values).map(([path, value]) => ({ path, value }));
      return {
        context: `vessels.urn:mrn:imo:mmsi:${mmsi}`,
        updates: [{ $source: "ais.SIM", timestamp, values: told }],
      };
    });
  }

  /** Most vessels report every ten seconds, and their names every minute. They do not all speak at once. */
  private heard(boat: LatLon, nowMs: number): { vessel: Vessel; isNamed: boolean; id: number }[] {
    return this.vesselsAt(nowMs).flatMap((vessel, id) => {
      const turn = (Math.floor(nowMs / 1000) + 3 * id) % NAMED_S;
      const reportS = vessel.sog > FAST_KN ? FAST_REPORT_S : REPORT_S;
      if (turn % reportS !== 0 || distanceM(boat, vessel) > HEARD_M) return [];
      return [{ vessel, id, isNamed: turn < reportS }];
    });
  }

  private vesselsAt(nowMs: number): Vessel[] {
    const others = samplesAt(nowMs) as unknown as Vessel[];
    const { coming } = this;
    if (!coming) return others;
    const { from, course, speedMps, sinceMs } = coming;
    const at = localDestination(from.lat, from.lon, (speedMps * (nowMs - sinceMs)) / 1000, course);
    const sog = round(speedMps / KNOT_MPS, 1);
    return [...others, { ...SHIP, ...at, dim: SHIP_SIZE, cls: "A", sog, cog: round(course, 1) }];
  }
}

const headingOf = ({ cog }: Vessel): number | null => (cog === null ? null : Math.round(cog) % 360);
