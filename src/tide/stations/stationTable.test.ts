// The built-in stations against the printed tables that they come from, and against gauges of other services.
import { type Station, stationsById } from "@neaps/tide-database";
import { expect, test } from "vitest";
import { tideExtremes } from "../tideExtremes.ts";
import type { TideConstituent } from "../tideModel.ts";
import { subordinate } from "./stationBlend.ts";
import { type StationRow, type SubordinateRow, stations } from "./stationTable.ts";

/**
 * Only the length tells the two kinds of row apart: nine entries for a subordinate station, four
 * for a reference.
 */
const isSubordinate = (row: StationRow): row is SubordinateRow => row.length === 9;
const rows = new Map(
  stations()
    .filter(isSubordinate)
    .map((row) => [row[0], row]),
);
/**
 * The built-in table writes NOAA ids bare while the database prefixes them, so an id without a
 * slash gets the prefix. A missing station throws, so that it cannot pass as one with nothing to
 * check.
 */
const stationOf = (id: string): Station => {
  const station = stationsById.get(id.includes("/") ? id : `noaa/${id}`);
  if (!station) throw new Error(`no station ${id}`);
  return station;
};
const consOf = ({ harmonic_constituents }: Station): TideConstituent[] =>
  harmonic_constituents.map(({ name, amplitude, phase }) => ({ name, H: amplitude, g: phase, nodal: "year" }));
/**
 * Months count from zero here, so the span is the whole of March, 31 days.
 */
const [from, to] = [Date.UTC(2027, 2, 1), Date.UTC(2027, 3, 1)];

const turnsOf = new Map<string, ReturnType<typeof tideExtremes>>();
/**
 * Heights are above mean lower low water, as the printed offsets are applied to them. The turns
 * are kept by reference, because many subordinate stations share one and working out a month is
 * repeated work.
 */
function referenceTurns(ref: string) {
  const station = stationOf(ref);
  const { MSL = 0, MLLW = 0 } = station.datums ?? {};
  const turns = turnsOf.get(ref) ?? tideExtremes(consOf(station), MSL - MLLW, from, to);
  turnsOf.set(ref, turns);
  return turns;
}

test("no water of a subordinate station comes out higher than its printed rule gives", { timeout: 120_000 }, () => {
  let checked = 0;
  for (const [id, [, , , name, ref, , a, b]] of rows) {
    const { height } = stationOf(id).offsets ?? {};
    if (!height) continue;
    for (const { kind, h } of referenceTurns(ref)) {
      const offset = kind === "low" ? height.low : height.high;
      // A printed offset is either a factor or a number of metres to add. With a factor of 0.8, a
      // reference height of 2 m gives 1.6 m.
      const printed = height.type === "ratio" ? h * offset : h + offset;
      checked += 1;
      // Only a height above the printed one fails, with 3 cm to spare: against a printed 1.6 m,
      // 1.62 m passes and 1.64 m does not.
      if (a + b * h > printed + 0.03) throw new Error(`${name}: ${kind} ${a + b * h}, printed ${printed}`);
    }
  }
  // Stations without printed heights are skipped, so this count keeps the test from passing with
  // hardly anything compared.
  expect(checked).toBeGreaterThan(100_000);
});

test.each(["9455742", "9465342", "9466079"])(
  "nor does low water at %s, whose rise and fall take different times",
  (id) => {
    const [, , , , ref, , a, b, skew] = rows.get(id) ?? [];
    const station = stationOf(`${ref}`);
    const { MSL = 0, MLLW = 0 } = station.datums ?? {};
    const record = { cons: consOf(station), z0: MSL - MLLW, obtainedAt: 0 };
    // The delay is left out, so that the station's low waters fall near those of its reference and
    // can be paired by time. The skew stays in, since its effect on the heights is what is tested.
    const via = { ref: `${ref}`, minutes: 0, a: Number(a), b: Number(b), skew: Number(skew) };
    const { cons, z0 } = subordinate(record, via);
    const lows = tideExtremes(cons, z0, from, to).filter(({ kind }) => kind === "low");
    const { height } = stationOf(id).offsets ?? {};
    if (!height) throw new Error("no offsets");
    for (const { kind, t, h } of referenceTurns(`${ref}`)) {
      if (kind === "high") continue;
      const printed = height.type === "ratio" ? h * height.low : h + height.low;
      // Three hours to either side is far less than the half day or so between low waters, so a
      // low is not compared with its neighbour's height.
      const near = lows.filter((low) => Math.abs(low.t - t) < 3 * 3_600_000);
      for (const low of near) expect(low.h).toBeLessThan(printed + 0.03);
    }
    expect(lows.length).toBeGreaterThan(50);
  },
);

// Both clocks, the station's and its reference's, stand behind a printed time difference.
test.each([
  ["Kumeon Bay", "8218361", "Port Simpson"],
  ["Mazatlan", "TWC0385", "Mazatlan"],
  ["Puerto Vallarta", "TWC0381", "Vallarta"],
  ["Guantanamo Bay", "TEC4667", "Guantanamo Bay"],
  ["Belize City", "TEC5647", "Belize"],
  ["Avarua", "TPT2853", "Rarotonga"],
  ["Palmyra Island", "TPT2739", "Palmyra Island"],
])("the tide at %s comes when a gauge nearby has it", (_, id, gauge) => {
  const row = rows.get(id);
  // A name alone may fit several stations, so the gauge must also be a reference station within
  // half a degree of latitude of the row.
  const near = [...stationsById.values()].find(
    ({ name, type, latitude }) => name === gauge && type === "reference" && Math.abs(latitude - Number(row?.[1])) < 0.5,
  );
  if (!row || !near) throw new Error("not there");
  const [, , , , ref, minutes, a, b, skew] = row;
  const record = { cons: consOf(stationOf(ref)), z0: 1, obtainedAt: 0 };
  // Without an M2 the phase is not a number, and the comparison below then fails instead of
  // passing.
  const phaseOf = (cons: readonly TideConstituent[]) => cons.find(({ name }) => name === "M2")?.g ?? Number.NaN;
  // The raw difference may be off by a full turn, so the check below folds it: 358 gives (358 +
  // 540) % 360 - 180 = -2, which is 2° apart and not 358.
  const degrees = phaseOf(subordinate(record, { ref, minutes, a, b, skew }).cons) - phaseOf(consOf(near));
  // A degree is two minutes.
  expect(Math.abs(((degrees + 540) % 360) - 180)).toBeLessThan(10);
});
