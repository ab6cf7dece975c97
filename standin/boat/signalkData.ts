// What the boat's Signal K server tells of her.
import { DEG } from "../../src/geo.ts";
import type { BoatNow } from "./simulatedBoat.ts";

export interface PathValue {
  readonly path: string;
  readonly value: unknown;
}

/** Of the sounder, below the surface. */
export const TRANSDUCER_M = 0.5;
/**
 * Added to degrees Celsius, since Signal K tells temperatures in kelvin.
 */
const KELVIN = 273.15;
const SOURCE = "boat.SIM";

export const SELF = "urn:mrn:signalk:uuid:6f1d2c3e-8a4b-4c5d-9e6f-7a8b9c0d1e2f";
export const SELF_CONTEXT = `vessels.${SELF}`;
const NAME = "Sample Boat";

/**
 * Signal K wants SI units, so angles become radians, temperature kelvin and pressure pascal: 1014
 * hPa is 101400. The stream and the full model both take their values from here and can't differ
 * in them.
 */
export function valuesOf(boat: BoatNow): PathValue[] {
  const { wind, trueWind } = boat;
  // From 0 to 360 degrees to either side of the bow, with port negative: 350 becomes -10, while
  // 180 stays 180.
  const windAngle = wind.angleDeg > 180 ? wind.angleDeg - 360 : wind.angleDeg;
  const values = {
    "navigation.position": { latitude: boat.lat, longitude: boat.lon },
    "navigation.speedOverGround": boat.speedMps,
    "navigation.courseOverGroundTrue": boat.courseDeg * DEG,
    "navigation.headingTrue": boat.headingDeg * DEG,
    "navigation.datetime": new Date(boat.timeMs).toISOString(),
    "navigation.gnss.methodQuality": "GNSS Fix",
    "navigation.gnss.satellites": 9,
    "navigation.gnss.horizontalDilution": 0.9,
    "environment.depth.belowTransducer": boat.depthM - TRANSDUCER_M,
    "environment.depth.belowSurface": boat.depthM,
    "environment.wind.angleApparent": windAngle * DEG,
    "environment.wind.speedApparent": wind.speedMps,
    "environment.wind.directionTrue": trueWind.fromDeg * DEG,
    "environment.wind.speedTrue": trueWind.speedMps,
    "environment.water.temperature": boat.waterC + KELVIN,
    "environment.outside.pressure": boat.pressureHpa * 100,
  };
  return Object.entries(values).map(([path, value]) => ({ path, value }));
}

/**
 * Stamped with the time of the boat's state, not with the moment of sending.
 */
export function deltaOf(boat: BoatNow, values: readonly PathValue[]): object {
  const timestamp = new Date(boat.timeMs).toISOString();
  return { context: SELF_CONTEXT, updates: [{ $source: SOURCE, timestamp, values }] };
}

interface Branch {
  [name: string]: unknown;
}

/** All of it at once, each value at its place in the tree. */
export function fullModelOf(boat: BoatNow): object {
  const timestamp = new Date(boat.timeMs).toISOString();
  const vessel: Branch = { uuid: SELF, name: NAME };
  for (const { path, value } of valuesOf(boat)) {
    // Starts again at the vessel for each path and walks down name by name. Branches that exist
    // are kept, so "environment.wind.speedTrue" joins "environment.wind.angleApparent" under the
    // same "wind".
    let branch = vessel;
    for (const name of path.split(".")) {
      branch[name] ??= {};
      branch = branch[name] as Branch;
    }
    // The last branch becomes the leaf and holds the value beside its source and time. No path may
    // therefore be the beginning of another, or the two would mix.
    Object.assign(branch, { value, $source: SOURCE, timestamp });
  }
  const sources = { boat: { label: "boat", type: "NMEA0183", SIM: { talker: "SIM", sentences: {} } } };
  return { version: "1.7.0", self: SELF_CONTEXT, vessels: { [SELF]: vessel }, sources };
}

/** Which values a client asked for: paths with "*" for any end. */
export class Subscription {
  /** Also what other vessels tell. */
  hasOthers = false;
  private readonly paths = new Set<string>();

  /** Takes one message of the client. */
  take(message: unknown): void {
    // Object() turns null or a bare number into an object without these fields, so such a message
    // changes nothing instead of throwing.
    const { context, subscribe, unsubscribe } = Object(message) as Readonly<Record<string, unknown>>;
    // Any list here drops all paths, whichever it names. It is handled before subscribe, so one
    // message can replace the whole choice.
    if (Array.isArray(unsubscribe)) {
      this.paths.clear();
      this.hasOthers = false;
    }
    if (!Array.isArray(subscribe) || !isOwn(context)) return;
    // The context alone decides about other vessels; the paths below choose only among the boat's
    // own values.
    if (context === "*" || context === "vessels.*") this.hasOthers = true;
    // At most 100 rows of a message count, and the set keeps a repeated path once.
    for (const row of subscribe.slice(0, 100)) {
      const path: unknown = Object(row).path;
      if (typeof path === "string") this.paths.add(path);
    }
  }

  /**
   * A value that several paths match still comes once.
   */
  of(values: readonly PathValue[]): PathValue[] {
    return values.filter(({ path }) => [...this.paths].some((wanted) => isWithin(path, wanted)));
  }
}

const isOwn = (context: unknown) =>
  typeof context === "string" && [SELF_CONTEXT, "vessels.self", "self", "vessels.*", "*"].includes(context);

/**
 * "navigation.*" matches whatever begins with "navigation.", and "*" alone leaves an empty
 * beginning that matches everything. A star elsewhere than at the end is an ordinary character.
 */
const isWithin = (path: string, wanted: string) =>
  wanted.endsWith("*") ? path.startsWith(wanted.slice(0, -1)) : path === wanted;
