// An hour aboard a boat with fast instruments in a busy fairway, the same for the same seed.
import { localDestination } from "../../src/geo.ts";
import { encodeAisMessage } from "../../src/nmea/ais/aisEncode.ts";
import { KNOT_MPS } from "../../src/units.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import { aisSentences, busSentences, gpsSentences, MadeBoat, sentence } from "../made/madeBoat.ts";
import { SeededRandom } from "../made/seededRandom.ts";

const SHIPS = 60;

export interface TimedInput {
  /** Since the beginning. */
  readonly atMs: number;
  readonly input: CoreInput;
}

export interface BoatHabits {
  /** How often her instruments speak: ten times a second unless told otherwise. */
  readonly tickMs?: number;
  /** She swings at her anchor instead of sailing. */
  readonly isAnchored?: boolean;
  /** Whole sets of heading sensor, anemometer, motion sensor and GPS: one unless told otherwise. */
  readonly sets?: number;
}

export const BUSY_HOME = { lat: 54.32, lon: 10.17 };

/** The sentence as the same instrument of another set says it, under a talker of its own. */
function ofSet(line: string, set: number): string {
  if (set === 0) return line;
  const talker = `Z${String.fromCharCode(64 + set)}`;
  return sentence(talker + line.slice(3, line.lastIndexOf("*")));
}

/** Everything that the host hears, in order. `gpsStart` is GPS time at the beginning. */
export function* busyBoat(
  seed: number,
  durationMs: number,
  gpsStart: number,
  { tickMs = 100, isAnchored = false, sets = 1 }: BoatHabits = {},
): Generator<TimedInput> {
  const random = new SeededRandom(seed);
  const boat = new MadeBoat(BUSY_HOME, isAnchored ? 15 : 0);
  if (!isAnchored) boat.sail(0, 3.2, 40);
  const ships = Array.from({ length: SHIPS }, (_, i) => {
    const at = localDestination(BUSY_HOME.lat, BUSY_HOME.lon, random.between(300, 15_000), random.between(0, 360));
    const ship = new MadeBoat(at, 0);
    ship.sail(0, random.between(0, 8), random.between(0, 360));
    return { ship, mmsi: 211_000_000 + i, name: `SHIP ${i}` };
  });
  for (let atMs = 0; atMs < durationMs; atMs += tickMs) {
    const state = boat.at(atMs);
    const gpsTime = gpsStart + atMs;
    const tick = atMs / tickMs;
    const lines = Array.from({ length: sets }, (_, set) => [
      ofSet(busSentences.hdt(state), set),
      ofSet(busSentences.mwv(40 + random.between(-8, 8), 7 + random.between(-2, 2)), set),
      ofSet(busSentences.xdr(random.between(3, 12), random.between(-2, 2)), set),
      ofSet(gpsSentences.rmc(state, gpsTime), set),
    ]).flat();
    if (tick % 10 === 0) {
      lines.push(gpsSentences.gga(state, gpsTime), gpsSentences.vtg(state), busSentences.vhw(state));
      lines.push(busSentences.dpt(11 + random.between(-1, 1)));
    }
    // Each ship reports every hundredth time, and says who she is every 36th of those.
    const { ship, mmsi, name } = ships[tick % 100] ?? {};
    if (ship !== undefined && mmsi !== undefined && name !== undefined) {
      const { lat, lon, speedMps, courseDeg } = ship.at(atMs);
      const position = { cls: "A" as const, lat, lon, sog: speedMps / KNOT_MPS, cog: courseDeg };
      const says = Math.floor(tick / 100) % 36 === 0 ? { static: { name, type: 70 } } : {};
      for (const raw of encodeAisMessage({ messageType: 1, mmsi, own: false, position, ...says })) {
        lines.push(...aisSentences(raw.payload, raw.fill, tick % 10));
      }
    }
    for (const sentence of lines) yield { atMs, input: { kind: "nmea", sentence, source: "tcp" } };
    if (tick % 10 === 5) {
      const { lat, lon, speedMps: sog, courseDeg: cog } = state;
      yield { atMs, input: { kind: "fix", source: "gps", lat, lon, acc: 4, sog, cog, fixTime: gpsTime } };
    }
  }
}
