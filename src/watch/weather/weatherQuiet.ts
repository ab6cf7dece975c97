// How long the weather alarm sounds, and how long it is quiet then.
import { isFiniteNumber } from "../../numbers.ts";
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";

const HOUR_MS = 3_600_000;

/** One sounding: it ends by itself. Times are monotonic. */
export class Burst {
  /** When it was raised; null while it is not. */
  started: number | null = null;

  raise(m: number): void {
    this.started = m;
  }

  clear(): void {
    this.started = null;
  }

  sounding(m: number): boolean {
    return this.started !== null && m - this.started < LIMITS.burstMs;
  }

  /** True once, when its time has run. */
  standDown(m: number): boolean {
    if (this.started === null || this.sounding(m)) return false;
    this.started = null;
    return true;
  }

  /** When its time has run; null while it is not raised. */
  get end(): number | null {
    return this.started === null ? null : this.started + LIMITS.burstMs;
  }

  /** Minus one, as records have it, is not raised. */
  restore(started: unknown): void {
    this.started = isFiniteNumber(started) && started >= 0 ? started : null;
  }
}

/** Times are wall ms; 0 is never. */
export class WeatherQuiet {
  lastSound = 0;
  silencedUntil = 0;

  /** What keeps a warning quiet now. */
  held(wall: number): "silenced" | "quiet-hour" | null {
    if (wall < this.silencedUntil) return "silenced";
    return this.lastSound > 0 && wall - this.lastSound < LIMITS.warningQuietMs ? "quiet-hour" : null;
  }

  sounded(wall: number): void {
    this.lastSound = wall;
  }

  /** Never shortens a longer silence. Answers until when it is. */
  silence(wall: number, hours: number): number {
    this.silencedUntil = Math.max(this.silencedUntil, wall + hours * HOUR_MS);
    return this.silencedUntil;
  }

  get quietUntil(): number {
    return Math.max(this.silencedUntil, this.lastSound > 0 ? this.lastSound + LIMITS.warningQuietMs : 0);
  }
}
