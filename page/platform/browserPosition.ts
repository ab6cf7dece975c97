// This device's position from the browser.
import { t } from "../../src/i18n/index.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { ClocksApart } from "../../src/time/clocksApart.ts";
import { LeastLag } from "../../src/time/leastLag.ts";

export interface DeviceFix {
  /** Wall ms. */
  readonly time: number;
  /** The receiver's own stamp, where that may be another clock's. */
  readonly gpsTime?: number;
  readonly lat: number;
  readonly lon: number;
  /** Metres; 0 where the browser gives none. */
  readonly accuracy: number;
  /** Degrees true over the ground, and metres a second. */
  readonly heading: number | null;
  readonly speed: number | null;
}

/** `isBlock`: the user or the browser refuses positions. The watcher begins anew once that may have changed. */
export type HearPositionError = (message: string, isBlock: boolean) => void;

const OPTIONS: PositionOptions = { enableHighAccuracy: true, maximumAge: 8000, timeout: 30_000 };

/** A position may come this much later than it was taken. */
const TAKES_MS = 2000;

const finite = (value: number | null) => (isFiniteNumber(value) ? value : null);

export class BrowserPositionWatcher {
  private readonly onFix: (fix: DeviceFix) => void;
  private readonly onError: HearPositionError;
  private watch: number | undefined;
  private readonly apart = new ClocksApart();
  private lag = new LeastLag();
  private last = { stamp: Number.NaN, lagMs: Number.NaN };
  /** Two stamps were as far apart as their positions: a clock gives them, be it another one. */
  private isClock = false;
  private isBlocked = false;
  private hearsPermission = false;

  constructor(onFix: (fix: DeviceFix) => void, onError: HearPositionError) {
    this.onFix = onFix;
    this.onError = onError;
  }

  /** Once, until it is stopped. */
  start(): void {
    if (this.watch !== undefined) return;
    this.isBlocked = false;
    if (!navigator.geolocation) {
      this.onError(t("ops.geo.noGeolocation"), false);
      return;
    }
    this.watch = navigator.geolocation.watchPosition(
      (position) => this.onFix(fixOf(position, this.errorMs(position.timestamp))),
      (error) => this.failed(error),
      OPTIONS,
    );
  }

  stop(): void {
    if (this.watch !== undefined) navigator.geolocation.clearWatch(this.watch);
    this.watch = undefined;
    this.isBlocked = false;
  }

  private blocked(): void {
    this.stop();
    this.isBlocked = true;
    if (this.hearsPermission) return;
    this.hearsPermission = true;
    const again = () => {
      if (this.isBlocked && document.visibilityState === "visible") this.start();
    };
    document.addEventListener("visibilitychange", again);
    // Not every browser tells when it changes.
    const asked = navigator.permissions?.query({ name: "geolocation" });
    asked?.then(
      (permission) => permission.addEventListener("change", again),
      () => {},
    );
  }

  /**
   * What to add to the stamps of positions: some devices give them by satellite time, whatever their own clock says. The
   * first alone may be as late because it is old: browsers also give the last one that anybody asked for.
   */
  private errorMs(stamp: number): number {
    const now = Date.now();
    if (this.apart.since({ t: now, m: performance.now() }) !== 0) {
      this.lag = new LeastLag();
      this.isClock = false;
    }
    const lagMs = now - stamp;
    const leastMs = this.lag.note(lagMs, now);
    this.isClock ||= Math.abs(lagMs - this.last.lagMs) < (stamp - this.last.stamp) / 2;
    this.last = { stamp, lagMs };
    return leastMs < 0 || (leastMs > TAKES_MS && this.isClock) ? leastMs : 0;
  }

  private failed({ code, message }: GeolocationPositionError): void {
    if (code === GeolocationPositionError.PERMISSION_DENIED) {
      this.blocked();
      this.onError(t("ops.geo.blockedShort"), true);
    } else if (code === GeolocationPositionError.TIMEOUT) this.onError(t("ops.geo.waiting"), false);
    else this.onError(message || t("ops.geo.unavailable"), false);
  }
}

function fixOf({ coords, timestamp }: GeolocationPosition, errorMs: number): DeviceFix {
  return {
    time: timestamp + errorMs,
    gpsTime: timestamp,
    lat: coords.latitude,
    lon: coords.longitude,
    accuracy: finite(coords.accuracy) ?? 0,
    heading: finite(coords.heading),
    speed: finite(coords.speed),
  };
}
