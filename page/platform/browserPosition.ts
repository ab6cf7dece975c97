// This device's position from the browser.
import { t } from "../../src/i18n/index.ts";
import { isFiniteNumber } from "../../src/numbers.ts";

export interface DeviceFix {
  /** Wall ms. */
  readonly time: number;
  readonly lat: number;
  readonly lon: number;
  /** Metres; 0 where the browser gives none. */
  readonly accuracy: number;
  /** Degrees true over the ground, and metres a second. */
  readonly heading: number | null;
  readonly speed: number | null;
}

/** `isBlock`: the user or the browser refuses positions, and the watcher has ended. */
export type HearPositionError = (message: string, isBlock: boolean) => void;

const OPTIONS: PositionOptions = { enableHighAccuracy: true, maximumAge: 8000, timeout: 30_000 };

const finite = (value: number | null) => (isFiniteNumber(value) ? value : null);

export class BrowserPositionWatcher {
  private readonly onFix: (fix: DeviceFix) => void;
  private readonly onError: HearPositionError;
  private watch: number | undefined;

  constructor(onFix: (fix: DeviceFix) => void, onError: HearPositionError) {
    this.onFix = onFix;
    this.onError = onError;
  }

  /** Once, until it is stopped or blocked. */
  start(): void {
    if (this.watch !== undefined) return;
    if (!navigator.geolocation) {
      this.onError(t("ops.geo.noGeolocation"), false);
      return;
    }
    this.watch = navigator.geolocation.watchPosition(
      (position) => this.onFix(fixOf(position)),
      (error) => this.failed(error),
      OPTIONS,
    );
  }

  stop(): void {
    if (this.watch !== undefined) navigator.geolocation.clearWatch(this.watch);
    this.watch = undefined;
  }

  private failed({ code, message }: GeolocationPositionError): void {
    if (code === GeolocationPositionError.PERMISSION_DENIED) {
      this.stop();
      this.onError(t("ops.geo.blockedShort"), true);
    } else if (code === GeolocationPositionError.TIMEOUT) this.onError(t("ops.geo.waiting"), false);
    else this.onError(message || t("ops.geo.unavailable"), false);
  }
}

function fixOf({ coords, timestamp: time }: GeolocationPosition): DeviceFix {
  return {
    time,
    lat: coords.latitude,
    lon: coords.longitude,
    accuracy: finite(coords.accuracy) ?? 0,
    heading: finite(coords.heading),
    speed: finite(coords.speed),
  };
}
