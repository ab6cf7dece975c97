// The boat's position as the weather judge uses it: a fix of the last minutes, or where she was last known to rest.
import { type LatLon, parsePlace } from "../../geo.ts";
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";

/** A squall line is judged by the kilometre: this old a place is near enough. */
const BOAT_FRESH_MS = 300_000;

interface HeldPosition extends LatLon {
  /** Of the fix, wall ms. */
  readonly at: number;
  readonly kind: "last-known" | null;
}

export class WeatherBoatPosition {
  private held: HeldPosition | null;

  constructor(saved?: unknown) {
    this.held = isRecord(saved) ? heldOf(saved, saved.at, saved.kind) : null;
  }

  /** Without any position a live one ages out, and a last known one is forgotten. */
  take(position: BoatPosition | null): void {
    if (position) this.held = heldOf(position, position.time, position.kind) ?? this.held;
    else if (this.held?.kind === "last-known") this.held = null;
  }

  /** Where she is, as far as it may be used. */
  boat(wall: number): LatLon | null {
    const { held } = this;
    if (held === null) return null;
    const isUsable = held.kind === "last-known" || (wall >= held.at && wall - held.at < BOAT_FRESH_MS);
    return isUsable ? { lat: held.lat, lon: held.lon } : null;
  }

  snapshot(): HeldPosition | null {
    return this.held;
  }
}

function heldOf(from: object, at: unknown, kind: unknown): HeldPosition | null {
  const place = parsePlace(from);
  if (!place || !isFiniteNumber(at) || at < 0) return null;
  return { ...place, at, kind: kind === "last-known" ? "last-known" : null };
}
