/*
 * Plays short runs of sentences into a snapshot and checks which source ends up supplying each
 * value, and what remains in the source tables. Each body is stamped with a time, parsed and
 * folded into the snapshot that the one before it left, so the order of the lines is part of a
 * case. The table of cases covers holding on to a source, withdrawal and ageing; the single tests
 * after it look at rank, the tables themselves, untouched input and the size limit.
 */
import { expect, test } from "vitest";
import { ObservationClock } from "../time/observationClock.ts";
import { applyNmeaReading } from "./applyReading.ts";
import type { InstrumentSnapshot, SentenceReading } from "./reading.ts";
import { parseNmeaSentence } from "./sentences/parseSentence.ts";

/**
 * Months count from 0 here, so 5 is June. Noon keeps the offsets of a few seconds far from
 * midnight, where a sentence with only a time of day would change its date.
 */
const T = Date.UTC(2026, 5, 1, 12);

type Lines = readonly (readonly [atMs: number, body: string])[];

/** Applies sentences, each with the milliseconds at which it came. UTC fields written as "@" say just that time. */
function after(...lines: Lines): InstrumentSnapshot {
  // One clock for the whole run; the default in read would start a new one for each sentence.
  const clock = new ObservationClock();
  return lines.reduce<InstrumentSnapshot>((snapshot, [atMs, body]) => {
    // At 900 ms this cuts "12:00:00.900" out of the ISO text and leaves "120000.900", the form of
    // an NMEA time field.
    const utc = new Date(T + atMs).toISOString().slice(11, 23).replaceAll(":", "");
    return applyNmeaReading(snapshot, read(`$${body.replace("@", utc)}`, T + atMs, clock));
  }, {});
}

function read(line: string, time: number, clock = new ObservationClock()): SentenceReading {
  const result = parseNmeaSentence(line, time, { clock, monotonicMs: time });
  // A mistyped sentence fails loudly here, instead of passing as one that changed nothing.
  if (!result.ok) throw new Error(`${line}: ${result.error.reason}`);
  return result.reading;
}

const DBT = "SDDBT,,f,10,M,,F";
const DPT = "IIDPT,12,";
/**
 * Cases derive variants with replace, which changes the first match only: the first "R" must stay
 * the reference field, and the first ",A" the status.
 */
const MWV = "WIMWV,45,R,10,N,A";
const RMC = "GPRMC,@,A,1000.0,N,06000.0,W,5,90,,,,A";
const GGA = "GPGGA,@,1000.0,N,06000.0,W,1,09,0.9";

test.each<[string, Lines, keyof InstrumentSnapshot, string | undefined]>([
  [
    "the depth in use stays while another is 250 ms newer",
    [
      [0, DBT],
      [250, DPT],
    ],
    "depth",
    "SDDBT",
  ],
  [
    "another depth is taken when it is 251 ms newer",
    [
      [0, DBT],
      [251, DPT],
    ],
    "depth",
    "IIDPT",
  ],
  [
    "the source in use keeps giving its own latest",
    [
      [0, DBT],
      [200, DPT],
      [400, DBT],
      [600, DPT],
    ],
    "depth",
    "SDDBT",
  ],
  [
    "MWV before VWR at the same time",
    [
      [0, "WIVWR,45,R,9,N,,,,"],
      [300, "WIVWR,45,R,9,N,,,,"],
      [300, MWV],
    ],
    "apparentWind",
    "WIVWR",
  ],
  [
    "a position of the same receiver, 900 ms newer",
    [
      [0, RMC],
      [900, GGA],
    ],
    "position",
    "GPRMC",
  ],
  [
    "a position of another receiver, 300 ms newer",
    [
      [0, GGA],
      [300, RMC.replace("GP", "GN")],
    ],
    "position",
    "GNRMC",
  ],
  [
    "a receiver that lost its fix withdraws at once",
    [
      [0, RMC],
      [100, GGA],
      [200, RMC.replace(",A,", ",V,")],
    ],
    "position",
    "GPGGA",
  ],
  [
    "a wind sensor that reports itself invalid",
    [
      [0, MWV],
      [100, MWV.replace(",A", ",V")],
    ],
    "apparentWind",
    undefined,
  ],
  [
    "apparent wind withdraws no true wind",
    [
      [0, MWV.replace("R", "T")],
      [1, MWV],
      [2, MWV.replace(",A", ",V")],
    ],
    "trueWindAngle",
    "WIMWV",
  ],
  [
    "a depth that is 5 s old when anything comes",
    [
      [0, DBT],
      [5000, "HCHDT,10,T"],
    ],
    "depth",
    undefined,
  ],
  [
    "a depth just under 5 s old",
    [
      [0, DBT],
      [4999, "HCHDT,10,T"],
    ],
    "depth",
    "SDDBT",
  ],
  [
    "a heading changes no choice",
    [
      [0, RMC],
      [500, "HCHDT,10,T"],
    ],
    "position",
    "GPRMC",
  ],
  [
    "the speed of the receiver that gives the position stays",
    [
      [0, RMC],
      [100, "IIVTG,80,T,,M,4,N,,K,A"],
    ],
    "motion",
    "GPRMC",
  ],
  [
    "the speed of the same receiver replaces it",
    [
      [0, RMC],
      [100, "GPVTG,80,T,,M,4,N,,K,A"],
    ],
    "motion",
    "GPVTG",
  ],
  [
    "the speed of another, once the old one is stale",
    [
      [0, RMC],
      [5000, GGA],
      [5100, "IIVTG,80,T,,M,4,N,,K,A"],
    ],
    "motion",
    "IIVTG",
  ],
])("%s", (_, lines, key, chosen) => {
  // Works only for keys whose value carries a talker and a source; a missing value stays
  // undefined, which is how a case expects a withdrawal.
  const value = after(...lines)[key] as { talker: string; source: string } | undefined;
  expect(value && value.talker + value.source).toBe(chosen);
});

test("the higher rank is chosen among new sources of one time", () => {
  const vwr = read("$WIVWR,45,R,9,N,,,,", T);
  // Both winds are now in the table with the time T, whichever of them is in use.
  const stale = { ...after([0, "WIVWR,45,R,9,N,,,,"], [0, MWV]) };
  // Without a value in use nothing holds on to the first.
  const { apparentWind: _, ...none } = stale;
  expect(applyNmeaReading(none, { ...vwr, sentence: { ...vwr.sentence, type: "ZDA" } }).apparentWind?.source).toBe(
    "MWV",
  );
});

test("a sounder that loses the bottom drops its own older soundings", () => {
  const snapshot = after([0, DBT], [10, "SDDBS,,f,11,M,,F"], [20, DPT], [400, "SDDPT,,0.5"]);
  // Spreading the keys also pins their order: SDDBT and SDDBS are gone, and SDDPT comes after
  // IIDPT.
  expect([...(snapshot._depthSources?.keys() ?? [])]).toEqual(["IIDPT", "SDDPT"]);
  expect(snapshot.depth).toMatchObject({ noBottom: true, offsetM: 0.5 });
});

test("stale sources stay in their table, and what was given is never changed", () => {
  const first = after([0, DBT]);
  // A deep copy, since a shallow one would share the source tables and hide a change made inside
  // them.
  const copy = structuredClone(first);
  const second = applyNmeaReading(first, read("$HCHDT,10,T", T + 9000));
  expect(first).toEqual(copy);
  expect(second).toMatchObject({ heading: { trueDeg: 10 }, _depthSources: first._depthSources });
  // The member must be absent altogether; one set to undefined would fail here.
  expect(second).not.toHaveProperty("depth");
  expect(applyNmeaReading(second, read("$GPZDA", T + 9000))).not.toBe(second);
});

test("only a dilution above 0 is kept, with its receiver", () => {
  // The second of the three dilutions is the horizontal one, hence 1.3.
  expect(after([0, "GPGSA,A,3,,,,,,,,,,,,,2.5,1.3,2.1"]).hdop).toEqual({ hdop: 1.3, talker: "GP", time: T });
  expect(after([0, "GPGSA,A,3,,,,,,,,,,,,,2.5,0,2.1"])).toEqual({});
});

test("made-up talkers do not pile up", () => {
  // 100 to 599 in base 36 run from "2S" to "GN", always two characters like a talker. At 1 ms
  // apart all 500 fall within half a second, so it is the limit on entries that keeps the table at
  // 64, not age.
  const lines = Array.from({ length: 500 }, (_, i) => [i, `${(i + 100).toString(36)}DPT,12,`.toUpperCase()] as const);
  const snapshot = after(...lines.filter(([, body]) => body.length === DPT.length));
  expect(snapshot._depthSources?.size).toBe(64);
});
