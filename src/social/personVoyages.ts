// Where somebody sailed, and aboard which boats, as the backend tells those who may see it.
import { asText, isRecord, recordOf, recordsOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { type TripPoint, tripSketch } from "./pastTrip.ts";

/**
 * A stay aboard one boat. `boatOf` makes it from a row, and the list is sorted by `toMs`, then by
 * `fromMs`.
 */
export interface SailedBoat {
  readonly vessel: string;
  readonly name: string;
  readonly cover: string | null;
  /** Wall ms. */
  readonly fromMs: number;
  /** Null: still aboard. */
  readonly toMs: number | null;
  readonly hidden: boolean;
}

export interface PersonTrip {
  readonly id: string;
  readonly vessel: string;
  readonly startMs: number;
  readonly endMs: number;
  /**
   * Stretches of points that are not joined to each other: [[1, 2], [3, 4, 1]] gives two of one
   * point each.
   */
  readonly sketch: readonly (readonly TripPoint[])[];
  readonly hidden: boolean;
}

export interface PersonVoyages {
  /** The one that the person is aboard now first, then the one left last. */
  readonly boats: readonly SailedBoat[];
  readonly trips: readonly PersonTrip[];
  /** Of boats, by vessel. */
  readonly names: ReadonlyMap<string, string>;
  /**
   * Passed in by the caller and handed on unchanged; no clock is read here.
   */
  readonly readAtMs: number;
}

/** Null: they are not for this account. */
export function parsePersonVoyages(boats: unknown, trips: unknown, readAtMs: number): PersonVoyages | null {
  // Only null itself means a refusal. An empty object for `trips` still gives a result, with no
  // trips in it.
  if (boats === null || trips === null) return null;
  const answer = recordOf(trips);
  return {
    boats: recordsOf(boats)
      .flatMap(boatOf)
      .sort((a, b) => endOf(b) - endOf(a) || b.fromMs - a.fromMs),
    trips: recordsOf(answer.trips).flatMap(tripOf),
    names: new Map(
      Object.entries(isRecord(answer.boats) ? answer.boats : {}).flatMap(([vessel, name]) =>
        typeof name === "string" ? [[vessel, name]] : [],
      ),
    ),
    readAtMs,
  };
}

/**
 * A boat still aboard counts as left later than any other. Two such boats differ by 0 here, and
 * then the later `fromMs` comes first.
 */
const endOf = ({ toMs }: SailedBoat): number => toMs ?? Number.MAX_SAFE_INTEGER;

/**
 * Gives a list of one or of none, so that `flatMap` drops a row without a vessel or a start. A
 * `to_ms` that is no finite number becomes null, which reads as still aboard.
 */
function boatOf({ vessel, name, cover, from_ms, to_ms, hidden }: Readonly<Record<string, unknown>>): SailedBoat[] {
  if (typeof vessel !== "string" || !isFiniteNumber(from_ms)) return [];
  return [
    {
      ...{ vessel, name: asText(name)?.trim() ?? "", cover: asText(cover), hidden: hidden === true },
      ...{ fromMs: from_ms, toMs: isFiniteNumber(to_ms) ? to_ms : null },
    },
  ];
}

/**
 * Needs an id and both times. A trip without a vessel is kept, since its line and times can still
 * be shown.
 */
function tripOf(row: Readonly<Record<string, unknown>>): PersonTrip[] {
  const { id, start_ms, end_ms, hidden } = row;
  if (typeof id !== "string" || !isFiniteNumber(start_ms) || !isFiniteNumber(end_ms)) return [];
  const [startMs, endMs] = [start_ms, end_ms];
  return [
    {
      ...{ id, vessel: asText(row.vessel) ?? "", startMs, endMs },
      ...{ sketch: tripSketch(row.sketch), hidden: hidden === true },
    },
  ];
}
