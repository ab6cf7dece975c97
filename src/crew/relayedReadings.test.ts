/*
 * Feeds made-up wire objects through crewInstrumentReadingsFromWire and checks which readings and
 * fields come out. A table covers one reading at a time, with the line between refusing a whole
 * reading and dropping one bad field. Further tests cover the stamp and talker, input that holds
 * no reading, and the bits of the relay mask that readings are grouped by.
 */
import { expect, it } from "vitest";
import { crewInstrumentReadingsFromWire } from "./relayedReadings.ts";
import { ALL_GROUPS, BOAT_PRESSURE, bit, groupOf, groupsIn, RELAY_GROUPS, WANT_LIVE } from "./relayGroups.ts";

/**
 * Shared by the table's cases. The source is left to each case, because it decides whether a
 * reader takes the object at all.
 */
const origin = { talker: "II", time: 1000 };

it.each<[what: string, key: string, given: object, expected: object | undefined]>([
  ["a depth keeps its offset", "depth", { source: "DPT", depthBelowTransducerM: 4, offsetM: 1 }, { offsetM: 1 }],
  ["no bottom has none", "depth", { source: "DPT", noBottom: true, offsetM: 1 }, { noBottom: true }],
  ["a depth needs a value", "depth", { source: "DPT", offsetM: 1 }, undefined],
  ["an odd reference is dropped", "depth", { source: "DBT", depthBelowTransducerM: 4, reference: "mast" }, {}],
  ["a heading needs no angle", "heading", { source: "HDG" }, {}],
  ["a heading is no depth", "heading", { source: "DPT", trueDeg: 4 }, undefined],
  ["a wind needs both speeds", "apparentWind", { source: "MWV", speedKt: 4, angleDeg: 30 }, undefined],
  ["a hundredfold HDOP is dropped", "position", { source: "RMC", lat: 1, lon: 2, hdop: 100 }, { lat: 1, lon: 2 }],
  ["so is one of 0", "position", { source: "RMC", lat: 1, lon: 2, hdop: 0, errorM: 900 }, { errorM: 900 }],
  ["a position lies on the globe", "position", { source: "RMC", lat: 91, lon: 2 }, undefined],
  ["a course ends at 360", "motion", { source: "VTG", sogMps: 2, cogTrueDeg: 361 }, { sogMps: 2 }],
  ["no boat makes 201 m/s", "motion", { source: "VTG", sogMps: 201 }, undefined],
  ["an attitude needs an angle", "attitude", { source: "XDR" }, undefined],
  ["a number is no text", "pressure", { source: "MDA", hpa: "1013" }, undefined],
])("%s", (_, key, given, expected) => {
  // When the only reading is refused the whole result is undefined, so the empty object lets the
  // lookup answer undefined instead of throwing.
  const reading = Reflect.get(crewInstrumentReadingsFromWire({ [key]: { ...origin, ...given } }) ?? {}, key);
  if (expected === undefined) expect(reading).toBeUndefined();
  else expect(reading).toMatchObject({ ...origin, ...expected });
  // toMatchObject tolerates extra fields, so a dropped one needs its own check: with hdop 100 the
  // expected object names only lat and lon, and hdop must then be absent.
  for (const field of ["hdop", "offsetM", "reference", "cogTrueDeg"]) {
    if (expected && !(field in expected)) expect(reading).not.toHaveProperty(field);
  }
});

it("keeps a reading's stamp where it is one, and no talker that is too long", () => {
  // An uncertainty below 0 is dropped while the rest of the stamp stays.
  const stamp = { observedAt: 900, uncertaintyMs: -1, deviceId: "0123456789ab" };
  const readings = crewInstrumentReadingsFromWire({
    pressure: { source: "MDA", hpa: 1013, time: 1000, talker: "TOO LONG!", ...stamp },
    extra: { source: "MDA" },
  });
  // "TOO LONG!" has 9 characters and the limit is 8, so the talker becomes empty but the pressure
  // survives. The key `extra` is no known kind and is never looked up.
  expect(readings).toEqual({
    pressure: { source: "MDA", hpa: 1013, time: 1000, talker: "", observedAt: 900, deviceId: "0123456789ab" },
  });
});

// The last case is a good depth without a time, which is enough to refuse it.
it.each([[null], [[]], ["text"], [{}], [{ depth: null }], [{ depth: { source: "DPT", depthBelowTransducerM: 4 } }]])(
  "finds nothing in %j",
  (value) => {
    expect(crewInstrumentReadingsFromWire(value)).toBeUndefined();
  },
);

it("gives each group its bit, below the flags", () => {
  expect(RELAY_GROUPS.map(bit)).toEqual([1, 2, 4, 8, 16, 32, 64, 128, 256, 512]);
  expect([ALL_GROUPS, WANT_LIVE, BOAT_PRESSURE]).toEqual([1023, 1024, 8192]);
  // The mask is 1024 + 1 + 512: the flag names no group, and motion counts as position.
  expect(groupsIn(WANT_LIVE | bit(groupOf("motion")) | bit("attitude"))).toEqual(["position", "attitude"]);
});
