// Finds positions at which the boat cannot be: no boat drags for miles within a second.
import { distanceM, type LatLon } from "../geo.ts";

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

export class LeaptGps {
  leap: Leap | null = null;
  /** It is no matter of a moment. */
  stays = false;
  /** Where she was last, how far she can have come since, and since when that place was told, monotonic. */
  private last: (LatLon & { readonly sinceM: number }) | null = null;
  private reachM = 0;

  /** Since when, monotonic, it tells the last place that was believed; null for none. */
  get toldSinceM(): number | null {
    return this.last?.sinceM ?? null;
  }

  /** Another anchor or source: whatever comes first is believed. */
  reset(): void {
    this.leap = null;
    this.stays = false;
    this.last = null;
  }

  /**
   * Whether she can be at that place, when it was told at that monotonic time. Near her anchor she always can: a receiver
   * that starts anew may first tell where it was switched off.
   */
  believes({ lat, lon }: LatLon, m: number, anchor: LatLon): boolean {
    const { last } = this;
    const farM = last ? distanceM(last, { lat, lon }) : 0;
    // While it lasts, her way does not become a longer one.
    if (last && !this.leap) this.reachM = LEAP_M + (FASTEST_MPS * (m - last.sinceM)) / 1000;
    if (last && farM > this.reachM && distanceM(anchor, { lat, lon }) > LEAP_M) {
      this.leap = { distanceM: farM, sinceM: this.leap?.sinceM ?? m };
      this.stays = m - this.leap.sinceM >= STAYS_MS;
      return false;
    }
    this.leap = null;
    this.stays = false;
    // A receiver that stood still for long may well tell another place at last.
    if (!last || farM > 0) this.last = { lat, lon, sinceM: m };
    return true;
  }
}
