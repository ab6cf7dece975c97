// The tide of the one place that somebody wants now, and tries again by itself. Each place that is asked for regularly
// has a lookup of its own: two that took turns on one would cancel each other for ever.
import type { LatLon } from "../../../src/geo.ts";
import { modelReaches } from "../../../src/tide/heldWater.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import type { TideSource } from "../../../src/watch/tide/tideRecords.ts";

/** A model is the same for days; another release may bring newer constants. */
const FRESH_MS = 3_600_000;

export interface TideLookupOptions {
  readonly model: (lon: number, lat: number, signal: AbortSignal) => Promise<TideModel | null>;
  /** The wait after so many failures in a row. */
  readonly retryMs: (failures: number) => number;
  /** Another answer can be had: true after a success. */
  readonly settled: (ok: boolean) => void;
  readonly now?: () => number;
}

export interface KnownTide {
  readonly place: LatLon;
  readonly source: TideSource;
}

interface Failed {
  readonly place: LatLon;
  readonly count: number;
  readonly waitMs: number;
  retryAt: number;
}

const isAbout = (place: LatLon, { lon, lat }: LatLon): boolean => modelReaches(place, lon, lat);

export class TideLookup {
  private readonly options: TideLookupOptions;
  private readonly now: () => number;
  private wanted: LatLon | null = null;
  private resolved: (KnownTide & { readonly at: number }) | null = null;
  private failed: Failed | null = null;
  private running: { readonly place: LatLon; readonly abort: AbortController } | null = null;
  private answered: KnownTide | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: TideLookupOptions) {
    this.options = options;
    this.now = options.now ?? Date.now;
  }

  /** What is known now. Starts a lookup when one is due. */
  at(lon: number, lat: number): TideSource {
    const place = { lon, lat };
    this.wanted = place;
    const resolved = this.resolved && isAbout(this.resolved.place, place) ? this.resolved : null;
    const isFresh = resolved !== null && this.now() - resolved.at < FRESH_MS;
    const isRunning = this.running !== null && isAbout(this.running.place, place);
    const waiting =
      this.failed && isAbout(this.failed.place, place) && this.now() < this.failed.retryAt ? this.failed : null;
    if (!isFresh && !isRunning) {
      if (waiting) this.tryAgain(waiting);
      else this.start(place);
    }
    const failed = this.failed && isAbout(this.failed.place, place) ? this.failed : null;
    const running = this.running && isAbout(this.running.place, place) ? this.running : null;
    const source = resolved?.source ?? ({ state: "unknown", why: failed ? "failed" : "pending" } as const);
    this.answered = { place: (resolved ?? failed ?? running)?.place ?? place, source };
    return source;
  }

  /** The last answer given, with the place that it is about. */
  lastAnswer(): KnownTide | null {
    return this.answered;
  }

  /** What made it fail is over: nobody waits any longer. */
  tryNow(): void {
    if (!this.failed) return;
    this.failed.retryAt = 0;
    if (this.wanted) this.at(this.wanted.lon, this.wanted.lat);
  }

  /** Nobody wants it any more. */
  release(): void {
    this.wanted = null;
    this.cancel();
  }

  private cancel(): void {
    this.running?.abort.abort();
    this.running = null;
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private start(place: LatLon): void {
    this.cancel();
    const running = { place, abort: new AbortController() };
    this.running = running;
    const isLate = () => this.running !== running;
    this.options.model(place.lon, place.lat, running.abort.signal).then(
      (model) => {
        if (!isLate()) this.succeed(place, model);
      },
      () => {
        if (!isLate()) this.fail(place);
      },
    );
  }

  private succeed(place: LatLon, model: TideModel | null): void {
    this.running = null;
    const held = this.resolved?.source.state === "known" && isAbout(this.resolved.place, place) ? this.resolved : null;
    const source: TideSource = model ? { state: "known", model } : { state: "none" };
    // A tide that is known here stays, whatever a later release lacks.
    this.resolved = { ...(model || !held ? { place, source } : held), at: this.now() };
    if (this.failed && isAbout(this.failed.place, place)) this.failed = null;
    this.options.settled(true);
  }

  private fail(place: LatLon): void {
    this.running = null;
    const count = this.failed && isAbout(this.failed.place, place) ? this.failed.count + 1 : 1;
    const waitMs = this.options.retryMs(count);
    this.failed = { place, count, waitMs, retryAt: this.now() + waitMs };
    this.tryAgain(this.failed);
    this.options.settled(false);
  }

  /** After the rest of the wait, also where a release had ended it. A clock that was set back must not draw it out. */
  private tryAgain(failed: Failed): void {
    this.timer ??= setTimeout(
      () => {
        this.timer = undefined;
        failed.retryAt = 0;
        if (this.wanted) this.at(this.wanted.lon, this.wanted.lat);
      },
      Math.min(failed.retryAt - this.now(), failed.waitMs),
    );
  }
}
