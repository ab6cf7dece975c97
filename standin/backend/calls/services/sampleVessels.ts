// Vessels that sail to and fro in the sample waters, the same at the same time for everybody.
import { round } from "../../../../src/numbers.ts";
import { placeOnWay, type SampleWay } from "../../../data/way.ts";
import type { HeardVessel } from "./heardVessel.ts";

/**
 * Turns knots into metres per second, as a nautical mile is 1852 m and an hour 3600 s: 12 knots
 * come to about 6.17 m/s.
 */
const KNOT_MPS = 1852 / 3600;
/** A report comes every ten seconds. */
const REPORT_S = 10;

interface SampleVessel {
  readonly mmsi: number;
  readonly name: string;
  readonly callsign: string;
  readonly type: number;
  /** To bow, stern, port and starboard, in metres. */
  readonly dim: readonly [number, number, number, number];
  readonly cls: "A" | "B";
  readonly knots: number;
  readonly way: SampleWay;
}

const VESSELS: readonly SampleVessel[] = [
  {
    ...{ mmsi: 299_000_101, name: "HOLLIN STAR", callsign: "ZZHS", type: 60, dim: [22, 8, 4, 4], cls: "A", knots: 12 },
    way: [
      [-30.03, 46.828],
      [-30.02, 46.785],
      [-29.84, 46.738],
      [-30.02, 46.785],
    ],
  },
  {
    ...{ mmsi: 299_000_102, name: "MARIGOLD", callsign: "ZZMG", type: 30, dim: [9, 5, 2, 3], cls: "A", knots: 3.5 },
    way: [
      [-29.9, 46.812],
      [-29.86, 46.812],
      [-29.86, 46.788],
      [-29.9, 46.788],
    ],
  },
  {
    ...{
      mmsi: 299_000_103,
      name: "CORRIE TRADER",
      callsign: "ZZCT",
      type: 70,
      dim: [90, 18, 8, 8],
      cls: "A",
      knots: 14,
    },
    way: [
      [-30.22, 46.71],
      [-29.62, 46.7],
    ],
  },
  {
    ...{ mmsi: 299_000_104, name: "WINDHOVER", callsign: "", type: 36, dim: [8, 4, 2, 2], cls: "B", knots: 5 },
    way: [
      [-30.1, 46.85],
      [-30.05, 46.89],
      [-30.14, 46.89],
    ],
  },
  {
    ...{ mmsi: 299_000_105, name: "OLD PATIENCE", callsign: "", type: 36, dim: [7, 4, 2, 2], cls: "B", knots: 0 },
    way: [[-29.8, 46.7465]],
  },
];

/**
 * Works the whole list out from the clock, with nothing kept between calls, so two callers with
 * the same time get the same vessels in the same places.
 */
export function samplesAt(nowMs: number): HeardVessel[] {
  // Rounds down to the last ten-second step: 1,000,019,999 ms gives t = 1,000,010. Calls within
  // one step return equal reports; with a finer time the hash over the relay's answer would change
  // from request to request.
  const t = Math.floor(nowMs / 1000 / REPORT_S) * REPORT_S;
  return VESSELS.map((vessel) => {
    const { lat, lon, cog } = placeOnWay(vessel.way, vessel.knots * KNOT_MPS, t);
    const { mmsi, name, callsign, type, dim, cls, knots } = vessel;
    // Without a course there is no heading either. The remainder matters just below north: a
    // course of 359.7 rounds to 360 and is told as 0.
    const motion = {
      sog: knots,
      cog: cog === null ? null : round(cog, 1),
      hdg: cog === null ? null : Math.round(cog) % 360,
    };
    // Class B gets no `nav` key at all, rather than a null, so the field counts as undefined when
    // the position row is packed.
    const status = cls === "A" ? { nav: knots === 0 ? 1 : 0 } : {};
    return {
      ...{ mmsi, lat: round(lat, 6), lon: round(lon, 6), t, cls, ...motion, ...status, acc: true },
      ...{ name, callsign: callsign || null, type, dim, st: t },
    };
  });
}
