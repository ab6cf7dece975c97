// The weather warning and the squalls' standing as the page shows them, from what the watch raises for its host.
import { WATCH_WEATHER_THRESHOLDS } from "../../../src/watch/weather/thresholds.ts";
import type { HostEvent } from "../../core/coreHandle.ts";

/** The status line that says them. */
export const WEATHER_LINE = "weather warning";

/** A warning whose end never arrives goes after its sounding and this. */
const LATE_MS = 10_000;

/** These end the warning. */
const ENDS: ReadonlySet<string> = new Set([
  "native-weather-stand-down",
  "native-weather-clear",
  "native-weather-quiet",
  "native-silence",
  "native-weather-crew-silenced",
  "native-weather-off",
]);

/** The words between the heading and the cell that the warning is about. */
function warningWords(reason: string): string | null {
  const at = reason.indexOf(": ");
  const [words = ""] = (at < 0 ? "" : reason.slice(at + 2)).split(/ \| (?:cell|edge) /);
  return words.trim() || null;
}

export interface WeatherWarningHost {
  /** The warning or the standing is another. */
  readonly changed: () => void;
  readonly log: (kind: "alarm-sounded" | "alarm-stood-down") => void;
  /** The user switched the warning off at the alarm. */
  readonly switchedOff: () => void;
}

export class ShownWarning {
  /** While a warning is on. */
  warning: string | null = null;
  status: string | null = null;
  private readonly host: WeatherWarningHost;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(host: WeatherWarningHost) {
    this.host = host;
  }

  hear({ kind, reason }: Pick<HostEvent, "kind" | "reason">): void {
    if (kind === "native-weather-status") this.status = reason || null;
    else if (kind === "native-weather-warning") this.show(warningWords(reason));
    else if (ENDS.has(kind)) this.show(null);
    else if (kind !== "native-weather-blind") return;
    if (kind === "native-weather-off") this.host.switchedOff();
    this.host.changed();
  }

  private show(warning: string | null): void {
    const wasOn = this.warning !== null;
    this.warning = warning;
    clearTimeout(this.timer);
    const isOn = warning !== null;
    if (isOn !== wasOn) this.host.log(isOn ? "alarm-sounded" : "alarm-stood-down");
    if (!isOn) return;
    this.timer = setTimeout(() => {
      this.show(null);
      this.host.changed();
    }, WATCH_WEATHER_THRESHOLDS.burstMs + LATE_MS);
  }
}
