// Finds positions at which the boat cannot be: no boat drags for miles within a second.
import { distanceM, type LatLon, parsePlace } from "../geo.ts";
import { isRecord } from "../json.ts";
import { finiteOrNull, isFiniteNumber, isPositiveNumber } from "../numbers.ts";

/** A receiver that errs among high shores leaps by less, and so does one that stood still while she dragged. */
const LEAP_M = 1000;
/** Faster than she is carried off. */
const FASTEST_MPS = 15;
/** One that is back at once is not worth a chime. */
const STAYS_MS = 10_000;

interface Leap {
  readonly distanceM: number;
  /** Monotonic. */
  readonly sinceM: number;
}

/** Where she was last, since when that place was told, monotonic, and how far she can have come since. */
interface LastPlace extends LatLon {
  readonly sinceM: number;
  /** When another place was last told before it. */
  readonly otherM: number;
  readonly reachM: number;
}

/** What a restarted core must still know. */
export interface KnownPlaces extends LastPlace {
  readonly leap: Leap | null;
}

export function parseKnownPlaces(value: unknown): KnownPlaces | null {
  const place = parsePlace(value);
  if (!place || !isRecord(value)) return null;
  const { sinceM, reachM, otherM, leap } = value;
  if (!isFiniteNumber(sinceM) || !isPositiveNumber(reachM)) return null;
  return { ...place, sinceM, otherM: finiteOrNull(otherM) ?? sinceM, reachM, leap: parseLeap(leap) };
}

function parseLeap(value: unknown): Leap | null {
  if (!isRecord(value)) return null;
  const { distanceM: farM, sinceM } = value;
  return isPositiveNumber(farM) && isFiniteNumber(sinceM) ? { distanceM: farM, sinceM } : null;
}

export class LeaptGps {
  leap: Leap | null = null;
  /** It is no matter of a moment. */
  stays = false;
  private last: LastPlace | null = null;
  /** When a place was last believed, monotonic. */
  private heardM: number | null = null;

  /** When, monotonic, it last told another place than now: one that stands still tells none. Null before the first. */
  get otherM(): number | null {
    return this.last?.otherM ?? null;
  }

  get known(): KnownPlaces | null {
    return this.last && { ...this.last, leap: this.leap };
  }

  /** After a restart it goes on from there. */
  goOn(known: KnownPlaces | null): void {
    this.reset();
    if (known === null) return;
    const { leap, ...last } = known;
    this.last = last;
    this.heardM = last.sinceM;
    this.leap = leap;
  }

  /** Another anchor or source: whatever comes first is believed. */
  reset(): void {
    this.leap = null;
    this.stays = false;
    this.last = null;
    this.heardM = null;
  }

  /**
   * Whether she can be at that place, when it was told at that monotonic time. Near her anchor she always can: a receiver
   * that starts anew may first tell where it was switched off.
   */
  believes({ lat, lon }: LatLon, m: number, anchor: LatLon): boolean {
    // While a leap lasts, her way does not become a longer one.
    if (this.last && !this.leap) this.last = { ...this.last, reachM: reachM(m - this.last.sinceM) };
    const { last } = this;
    const farM = last ? distanceM(last, { lat, lon }) : 0;
    if (last && farM > last.reachM && distanceM(anchor, { lat, lon }) > LEAP_M) {
      this.leap = { distanceM: farM, sinceM: this.leap?.sinceM ?? m };
      this.stays = m - this.leap.sinceM >= STAYS_MS;
      return false;
    }
    this.leap = null;
    this.stays = false;
    // A receiver that stood still for long may well tell another place at last.
    if (!last || farM > 0) this.last = { lat, lon, sinceM: m, otherM: this.heardM ?? m, reachM: LEAP_M };
    this.heardM = m;
    return true;
  }
}

const reachM = (sinceMs: number): number => LEAP_M + (FASTEST_MPS * sinceMs) / 1000;
