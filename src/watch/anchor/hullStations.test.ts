/*
 * Checks where the bow is placed from a GPS antenna's fix, how a stored antenna place is parsed,
 * and which heel and trim reading is paired with a fix. The bow cases go through judgedBoatGps,
 * which subtracts the antenna's lever from half the hull's length along the heading. Without a
 * heading it keeps the antenna's position and gives only a distance.
 */
import { describe, expect, it } from "vitest";
import { localOffsetM } from "../../geo.ts";
import {
  ANTENNA_UNSET,
  type AntennaHull,
  freshInstrumentAttitude,
  judgedBoatGps,
  parseAntenna,
} from "./hullStations.ts";

const ANTENNA = { lat: 10, lon: -60 };

/**
 * By default the antenna is on the centreline at the water, where heel and trim have no effect.
 */
function hull(fromBow: number | null, starboard = 0, height = 0, loa = 10): AntennaHull {
  return { loa, gpsAntennaFromBow: fromBow, gpsAntennaStarboard: starboard, gpsAntennaHeight: height };
}

describe("the bow lies from the antenna", () => {
  const heeled = { heelDeg: 10, trimDeg: 0 };
  // The last two numbers are metres east and north from antenna to bow. With 10° of heel, an
  // antenna 10 m up swings 10 × sin 10° = 1.7365 m to starboard, so the bow lies that far to port
  // of it.
  it.each<[string, AntennaHull, number, object | null, number, number]>([
    ["ahead", hull(4), 0, null, 0, 4],
    ["ahead, to the east", hull(4), 90, null, 4, 0],
    ["ahead and to port", hull(5, 1), 0, null, -1, 5],
    ["no further to port than half the beam", hull(5, 3), 0, null, -1.5625, 5],
    ["no further ahead than the whole hull", hull(12), 0, null, 0, 10],
    ["to port, as the mast leans to starboard", hull(5, 0, 10), 0, heeled, -1.7365, 5],
    ["as if upright, with the antenna on the water", hull(5), 0, heeled, 0, 5],
    ["as if upright, without a trim", hull(5, 0, 10), 0, { heelDeg: 10, trimDeg: Number.NaN }, 0, 5],
    ["further ahead, as the mast leans aft", hull(5, 0, 10), 0, { heelDeg: 0, trimDeg: 10 }, 0, 6.7365],
    ["only by the lean of a hull without a length", hull(4, 1, 10, 0), 0, heeled, -1.7365, 0],
  ])("%s", (_, boat, heading, attitude, east, north) => {
    const offset = localOffsetM(ANTENNA, judgedBoatGps(ANTENNA, heading, boat, attitude));
    expect(offset.east).toBeCloseTo(east, 3);
    expect(offset.north).toBeCloseTo(north, 3);
  });
});

it("lies on the other side of 180° and is still a place", () => {
  // Four metres east is about 0.0000376° here, which passes 180° and has to wrap to a negative
  // longitude.
  const { lon } = judgedBoatGps({ lat: -17, lon: 179.99999 }, 90, hull(4), null);
  expect(lon).toBeCloseTo(-179.99997, 5);
});

it("is not guessed without a heading: the antenna says how far off it lies", () => {
  const { withinM, ...place } = judgedBoatGps({ lat: 50, lon: 0 }, null, hull(4), null);
  expect(place).toEqual({ lat: 50, lon: 0 });
  expect(withinM).toBeCloseTo(3.9988, 4);
  // An antenna right at the bow is zero metres off, so withinM is left out.
  expect(judgedBoatGps(ANTENNA, null, hull(0), null)).toEqual(ANTENNA);
});

it.each([null, 45])("is the antenna itself while nobody has said where that stands (heading %s)", (heading) => {
  expect(judgedBoatGps(ANTENNA, heading, { loa: 10, ...ANTENNA_UNSET }, null)).toEqual(ANTENNA);
});

it("takes an antenna's place whole or not at all", () => {
  expect(parseAntenna({ ...ANTENNA_UNSET, more: 1 })).toEqual(ANTENNA_UNSET);
  // A missing distance from the bow is refused; only an explicit null means unset.
  expect(parseAntenna({ gpsAntennaStarboard: 0, gpsAntennaHeight: 0 })).toBeNull();
  expect(parseAntenna({ ...ANTENNA_UNSET, gpsAntennaHeight: "3" })).toBeNull();
});

it("pairs a fix with the heel of the same second", () => {
  const reading = { source: "XDR", talker: "YX", heelDeg: 5, trimDeg: 1 };
  const position = { source: "GGA", talker: "GP", time: 10_000, ...ANTENNA };
  const attitude = { ...reading, time: 10_900 };
  const before = { ...reading, time: 9800 };
  // The earlier reading is 200 ms from the fix and the later one 900 ms, so the nearer wins.
  expect(freshInstrumentAttitude({ attitude, _attitudeHistory: [before] }, position)).toBe(before);
  expect(freshInstrumentAttitude({ attitude }, position)).toBe(attitude);
  expect(freshInstrumentAttitude({ attitude: { ...attitude, time: 11_001 } }, position)).toBeNull();
});
