// What a restarted core must still know of the GPS sources. Its times are monotonic, by the clock of the run that kept it.
import { parsePlace } from "../../geo.ts";
import { isRecord, type JsonRecord, listOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import type { PositionRun } from "../../position/gpsTrust.ts";
import { type KnownPlaces, parseKnownPlaces } from "../../position/leaptGps.ts";
import type { StepClock } from "../context.ts";
import type { OtherBoat } from "./standIns.ts";

export interface SourceMemory {
  /** When it was kept, by both clocks. */
  readonly savedAt: number;
  readonly savedM: number;
  /** When the watched source last told a place, and this device was last inside the circle; null for never. */
  readonly toldM: number;
  readonly insideM: number | null;
  /** This device's own GPS finds that she drags. */
  readonly standsIn?: true;
  /** The address that stood in for the boat's GPS when the watch began. */
  readonly standIn?: string;
  /** The other boats that speak, by their addresses. */
  readonly otherBoats?: readonly (readonly [address: string, boat: OtherBoat])[];
  /** The places of the watched source, and of this device. */
  readonly told: KnownPlaces | null;
  readonly own: KnownPlaces | null;
  /** The place that the boat's GPS repeats. */
  readonly boatRun: PositionRun | null;
}

export function parseSourceMemory(value: unknown): SourceMemory | null {
  if (!isRecord(value)) return null;
  const { savedAt, savedM, toldM, insideM, standsIn, standIn, otherBoats, told, own, boatRun } = value;
  if (!isFiniteNumber(savedAt) || !isFiniteNumber(savedM) || !isFiniteNumber(toldM)) return null;
  return {
    ...{ savedAt, savedM, toldM },
    insideM: finiteOrNull(insideM),
    ...(standsIn === true && { standsIn }),
    ...(typeof standIn === "string" && { standIn }),
    otherBoats: listOf(otherBoats).flatMap(parseOtherBoat),
    ...{ told: parseKnownPlaces(told), own: parseKnownPlaces(own) },
    boatRun: isRecord(boatRun) ? parseRun(boatRun) : null,
  };
}

/** Earlier builds kept less: there the boat is told apart anew. */
function parseOtherBoat(value: unknown): (readonly [string, OtherBoat])[] {
  const [address, boat]: readonly unknown[] = listOf(value);
  const place = parsePlace(boat);
  if (typeof address !== "string" || !place || !isRecord(boat) || typeof boat.isForGood !== "boolean") return [];
  return [[address, { ...place, isForGood: boat.isForGood, ...(boat.isNear === true && { isNear: true }) }]];
}

export function parseRun({ lat, lon, since }: JsonRecord): PositionRun | null {
  return isFiniteNumber(lat) && isFiniteNumber(lon) && isFiniteNumber(since) ? { lat, lon, since } : null;
}

/**
 * The same by this run's clock, as if there had been no break: while no core ran it heard nobody, and nobody was silent.
 * Only the boat may have gone on.
 */
export function broughtTo({ t, m }: StepClock, memory: SourceMemory): SourceMemory {
  const { savedAt, savedM, toldM, insideM, told, own, boatRun } = memory;
  const byMs = m - savedM;
  const downMs = Math.max(0, t - savedAt);
  const places = (known: KnownPlaces | null) =>
    known && {
      ...known,
      sinceM: known.sinceM + byMs - downMs,
      otherM: known.otherM + byMs - downMs,
      leap: known.leap && { ...known.leap, sinceM: known.leap.sinceM + byMs },
    };
  return {
    ...memory,
    ...{ savedAt: t, savedM: m, toldM: toldM + byMs },
    insideM: insideM === null ? null : insideM + byMs,
    ...{ told: places(told), own: places(own) },
    boatRun: boatRun && { ...boatRun, since: boatRun.since + byMs },
  };
}
