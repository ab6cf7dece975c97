// Another vessel that a Signal K server reports, as an AIS target.
import { isRecord } from "../../json.ts";
import { finiteOrNull } from "../../numbers.ts";
import { MPS_TO_KT } from "../n2k/frame.ts";
import type { Draft } from "../reading.ts";
import {
  degreesValue,
  freshTimed,
  positionValue,
  SIGNALK_FUTURE_SLOP_MS,
  stringValue,
  type TimedTable,
} from "./values.ts";

/** Another vessel's value older than this is dropped. */
export const SIGNALK_AIS_FIELD_STALE_MS = 300_000;
/** Values further from the position than this are not of the same moment. */
const PAIR_MS = SIGNALK_FUTURE_SLOP_MS;

export const VESSEL_PATHS = {
  position: "navigation.position",
  speedOverGround: "navigation.speedOverGround",
  courseOverGroundTrue: "navigation.courseOverGroundTrue",
  headingTrue: "navigation.headingTrue",
  aisClass: "sensors.ais.class",
  name: "name",
  callsignVhf: "communication.callsignVhf",
  callsign: "communication.callsign",
  shipType: "design.aisShipType",
} as const;
const P = VESSEL_PATHS;

/** Another vessel, or with `own` the own boat's identity alone. */
export interface SignalKTarget {
  readonly mmsi: number;
  /** The position's time or that of an older value beside it, in seconds. */
  readonly t?: number;
  readonly own?: true;
  readonly cls?: "A" | "B" | null;
  readonly lat?: number;
  readonly lon?: number;
  /** Knots. */
  readonly sog?: number;
  /** Degrees true. */
  readonly cog?: number;
  readonly hdg?: number;
  readonly name?: string;
  readonly callsign?: string;
  readonly type?: number;
}

/** What is known of the vessel now, or nothing while that is no position, name, call sign or type. */
export function signalKTarget(mmsi: number, table: TimedTable, now: number): SignalKTarget | null {
  const fresh = (path: string) => freshTimed(table, path, now, SIGNALK_AIS_FIELD_STALE_MS);
  const cls = fresh(P.aisClass)?.value;
  const target: Draft<SignalKTarget> = { mmsi, cls: cls === "A" || cls === "B" ? cls : null };

  const held = fresh(P.position);
  const position = positionValue(held?.value);
  if (held && position) {
    target.lat = position.lat;
    target.lon = position.lon;
    let time = held.time;
    const beside = (path: string, read: (value: unknown) => number | null): number | null => {
      const other = fresh(path);
      if (!other || Math.abs(other.time - held.time) > PAIR_MS) return null;
      const value = read(other.value);
      if (value !== null) time = Math.min(time, other.time);
      return value;
    };
    const sogMps = beside(P.speedOverGround, finiteOrNull);
    const cog = beside(P.courseOverGroundTrue, degreesValue);
    const hdg = beside(P.headingTrue, degreesValue);
    if (sogMps !== null) target.sog = sogMps * MPS_TO_KT;
    if (cog !== null) target.cog = cog;
    if (hdg !== null) target.hdg = hdg;
    target.t = time / 1000;
  }

  const name = stringValue(fresh(P.name)?.value);
  const callsign = stringValue(fresh(P.callsignVhf)?.value) ?? stringValue(fresh(P.callsign)?.value);
  const type = shipType(fresh(P.shipType)?.value);
  if (name) target.name = name;
  if (callsign) target.callsign = callsign;
  if (type !== null) target.type = type;
  return position || name || callsign || type !== null ? target : null;
}

/** Servers send the type's number either alone or with its name: {id: 36, name: "Sailing"}. */
function shipType(value: unknown): number | null {
  return finiteOrNull(isRecord(value) ? value.id : value);
}
