// What a device says about being aboard: to its crew, and to the page.
import { parsePlace } from "../../geo.ts";
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { Ground } from "./groundAround.ts";

/** Where the boat was when a device left her. */
export interface SteppedSpot {
  readonly lat: number;
  readonly lon: number;
  /** Wall ms. */
  readonly at: number;
  /** The boat rests there. */
  readonly stopped: boolean;
}

/** A device's own verdict, as the crew holds it. */
export interface CrewAboard {
  readonly ashore: boolean;
  readonly spot: SteppedSpot | null;
}

/** Why a device counts as aboard or ashore. */
export const WHYS = ["tap", "land", "circle", "crew", "away", "boat", "instruments", "water"] as const;
export type AboardWhy = (typeof WHYS)[number];

/** The verdict on this device, the sources that may be the boat, and where she is. */
export interface AboardView {
  readonly ashore: boolean;
  /** Null before any evidence: aboard by default. */
  readonly why: AboardWhy | null;
  readonly eligible: readonly string[];
  readonly grounds: Readonly<Record<string, Ground | null>>;
  readonly boat:
    | (SteppedSpot & {
        readonly acc: number;
        /** Some source tells her position now. */
        readonly live: boolean;
      })
    | null;
}

export function parseCrewAboard(value: unknown): CrewAboard | undefined {
  if (!isRecord(value) || typeof value.ashore !== "boolean") return undefined;
  return { ashore: value.ashore, spot: parseSteppedSpot(value.spot) };
}

export function parseSteppedSpot(value: unknown): SteppedSpot | null {
  const place = parsePlace(value);
  if (!place || !isRecord(value) || !isFiniteNumber(value.at)) return null;
  return { ...place, at: value.at, stopped: value.stopped === true };
}
