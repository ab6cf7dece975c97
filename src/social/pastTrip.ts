// A voyage of the past, as the backend tells of it to those who may see it.
import { asText, isRecord, listOf, recordsOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import type { BoatPerson } from "./boatProfile.ts";

export type TripPoint = readonly [lon: number, lat: number, breaks?: unknown];

export interface PastTrip {
  /** The boat; null: nobody knows which. */
  readonly vessel: string | null;
  readonly name: string | null;
  readonly cover: string | null;
  readonly crew: readonly BoatPerson[];
  /** Wall ms. */
  readonly start: number;
  readonly end: number;
  readonly line: readonly (readonly TripPoint[])[];
  /** Its owner does not show it on the profile. */
  readonly hidden: boolean;
}

const isPoint = (value: unknown): value is TripPoint =>
  Array.isArray(value) && value.length >= 2 && isFiniteNumber(value[0]) && isFiniteNumber(value[1]);

/** A voyage's line in a few points. A third number begins a new stretch. */
export function tripSketch(value: unknown): TripPoint[][] {
  const stretches: TripPoint[][] = [];
  for (const point of listOf(value).filter(isPoint)) {
    const last = stretches.at(-1);
    if (last && point[2] !== 1) last.push(point);
    else stretches.push([point]);
  }
  return stretches;
}

/** Null: it is not there for this account. */
export function parsePastTrip(value: unknown): PastTrip | null {
  if (!isRecord(value) || !isFiniteNumber(value.start) || !isFiniteNumber(value.end)) return null;
  return {
    ...{ start: value.start, end: value.end, hidden: value.hidden === true },
    ...{ vessel: asText(value.vessel), name: asText(value.name)?.trim() || null, cover: asText(value.cover) },
    crew: recordsOf(value.crew).flatMap(({ id, name, photo }) =>
      typeof id === "string" ? [{ id, name: asText(name), photo: asText(photo) }] : [],
    ),
    line: listOf(value.line).flatMap(tripSketch),
  };
}
