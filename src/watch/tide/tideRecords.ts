// What a tide source says at its place, as the page sends it and the store keeps it.
import type { LatLon } from "../../geo.ts";
import { asText, isRecord, recordOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import type { TideConstituent, TideModel, TideOrigin } from "../../tide/tideModel.ts";
import type { CoreHost } from "../context.ts";

export type TideSource =
  | { readonly state: "known"; readonly model: TideModel }
  | { readonly state: "none" }
  | { readonly state: "unknown"; readonly why: "pending" | "failed" };

export type TidePlace = readonly [lon: number, lat: number];

/** The page's word on the tide. */
export interface TideFact {
  readonly place: TidePlace;
  readonly source: TideSource;
  /** The hours over which the lowest and the highest water are taken. */
  readonly stayHours: number;
  /** Added to every moment at which a model is asked: a page that looks ahead asks the watch to. */
  readonly clockOffsetMs: number;
}

export const STAY_DEFAULT_H = 24;
/** Every ten minutes of a stay are worked out in one step: a month of them takes some 30 ms. */
const STAY_MAX_H = 31 * 24;
const CONS_MAX = 256;

export function modelFrom(value: unknown): TideModel | null {
  if (!isRecord(value) || !isFiniteNumber(value.z0)) return null;
  const { kind, z0, datum } = value;
  if (kind === "uk-envelope") return { kind, z0 };
  const cons = constituentsFrom(value.cons);
  if (kind !== "harmonic" || typeof datum !== "string" || !cons) return null;
  return { kind, cons, z0, datum, origin: originFrom(value.origin), obtainedAt: finiteOrNull(value.obtainedAt) };
}

function originFrom(value: unknown): TideOrigin | null {
  const { station, distanceM } = recordOf(value);
  return isFiniteNumber(distanceM) ? { station: asText(station), distanceM } : null;
}

function constituentsFrom(value: unknown): readonly TideConstituent[] | null {
  if (!Array.isArray(value) || value.length > CONS_MAX) return null;
  const cons = value.flatMap((item) => constituentFrom(item) ?? []);
  return cons.length === value.length ? cons : null;
}

function constituentFrom(value: unknown): TideConstituent | null {
  if (!isRecord(value)) return null;
  const { name, H, g, nodal } = value;
  if (typeof name !== "string" || !isFiniteNumber(H) || H < 0 || !isFiniteNumber(g)) return null;
  return nodal === "year" || nodal === "moment" ? { name, H, g, nodal } : null;
}

/** What cannot be read is a failed source. */
export function sourceFrom(value: unknown): TideSource {
  if (isRecord(value)) {
    const model = value.state === "known" ? modelFrom(value.model) : null;
    if (model) return { state: "known", model };
    if (value.state === "none") return { state: "none" };
    if (value.state === "unknown" && value.why === "pending") return { state: "unknown", why: "pending" };
  }
  return { state: "unknown", why: "failed" };
}

export function placeFrom(value: unknown): TidePlace | null {
  if (!Array.isArray(value) || value.length !== 2) return null;
  const [lon, lat]: unknown[] = value;
  return isFiniteNumber(lon) && isFiniteNumber(lat) && Math.abs(lat) <= 90 ? [lon, lat] : null;
}

export function tideFactFrom(value: unknown): TideFact | null {
  const fact = recordOf(value);
  const place = placeFrom(fact.place);
  if (!place) return null;
  return {
    place,
    source: sourceFrom(fact.source),
    stayHours: isPositiveNumber(fact.stayHours) ? Math.min(fact.stayHours, STAY_MAX_H) : STAY_DEFAULT_H,
    clockOffsetMs: finiteOrNull(fact.clockOffsetMs) ?? 0,
  };
}

export const latLonOf = ([lon, lat]: TidePlace): LatLon => ({ lat, lon });

/** Whether the store kept the record. One that throws did not. */
export function keeps(store: Pick<CoreHost, "kvPut">, key: string, record: object): boolean {
  try {
    return store.kvPut(key, JSON.stringify(record));
  } catch {
    return false;
  }
}
