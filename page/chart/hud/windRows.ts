// The true and the apparent wind as two rows of the readout.
import { html, nothing, type TemplateResult } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import { FRESHNESS_MS, observationFresh } from "../../../src/time/freshness.ts";
import { KNOT_MPS, LABEL, MPS_PER, units } from "../../../src/units.ts";
import { type TrueWind, TrueWindHeadingPairing, trueWindOf, windWaitingText } from "../../../src/wind/trueWindNow.ts";
import { ChosenInstrumentSource, type ReadingSources } from "../../../src/wind/windSource.ts";
import { NO_FIGURE } from "./depthReadout.ts";

/**
 * What one row shows, already rounded and split into figure and side, except for the speed.
 */
interface WindRow {
  readonly label: string;
  /** Degrees; null shows a dash. */
  readonly figure: number | null;
  /** Of an angle to the bow. */
  readonly side: "P" | "S" | null;
  /**
   * Knots, whatever unit the user chose: `speedText` converts it.
   */
  readonly speedKt: number | null;
}

export interface ShownWind {
  /** Nothing about wind is shown on a boat that has no wind instrument. */
  readonly visible: boolean;
  /** Why a row has no figures. */
  readonly why: string;
  readonly trueRow: WindRow;
  readonly apparentRow: WindRow;
  readonly trueWind: TrueWind | null;
  /** The apparent wind's angle to the bow. */
  readonly awaDeg: number | null;
}

/** An angle clockwise from the bow, as sailors say it. */
export function toBow(angleDeg: number): Pick<WindRow, "figure" | "side"> {
  // 350° becomes 10 to port and 90° stays 90 to starboard; exactly 180° counts as starboard.
  // Expects an angle from 0 to 360.
  const isPort = angleDeg > 180;
  return { figure: Math.round(isPort ? 360 - angleDeg : angleDeg), side: isPort ? "P" : "S" };
}

/**
 * Turns a snapshot of the instruments into the two rows. It remembers the chosen source, the
 * heading pairing and the last label from one `read` to the next, so one instance has to be kept
 * for the readout.
 */
export class WindReadout {
  readonly source = new ChosenInstrumentSource();
  private readonly pairing = new TrueWindHeadingPairing();
  private trueKey: "chart.hud.trueWind" | "chart.hud.trueWindAngle" = "chart.hud.trueWind";

  /**
   * `now` is wall time, against which readings are aged; `m` is the monotonic clock, handed to the
   * source choice.
   */
  read(instruments: InstrumentSnapshot, sources: ReadingSources, now: number, m = performance.now()): ShownWind {
    const { apparentWind } = instruments;
    const { visible, why } = this.source.update(instruments, sources, now, m);
    const trueWind = trueWindOf(instruments, now, this.pairing);
    // An apparent wind that is too old is dropped whole, so that its angle and speed turn to
    // dashes together.
    const apparent = observationFresh(apparentWind, now, FRESHNESS_MS.apparentWind) ? apparentWind : undefined;
    const awaDeg = apparent?.angleDeg ?? null;
    return {
      visible,
      why: why || windWaitingText(instruments, now, trueWind),
      trueRow: this.trueRow(trueWind),
      apparentRow: {
        label: t("chart.hud.apparentWind"),
        ...(awaDeg === null ? { figure: null, side: null } : toBow(awaDeg)),
        speedKt: apparent?.speedKt ?? null,
      },
      trueWind,
      awaDeg,
    };
  }

  /** Without a wind the row keeps its name. */
  private trueRow(wind: TrueWind | null): WindRow {
    if (!wind) return { label: t(this.trueKey), figure: null, side: null, speedKt: null };
    const { fromDeg, angleDeg, speedKt } = wind;
    // Without a direction over the ground the row shows the angle to the bow, and is named for it.
    // The key is stored so that the name does not jump when the wind is lost for a while.
    this.trueKey = fromDeg === undefined ? "chart.hud.trueWindAngle" : "chart.hud.trueWind";
    const label = t(this.trueKey);
    if (fromDeg !== undefined) {
      // 359.6 rounds to 360, which has to read 0.
      return { label, figure: Math.round(fromDeg) % 360, side: null, speedKt };
    }
    const angle = angleDeg === undefined ? { figure: null, side: null } : toBow(angleDeg);
    return { label, ...angle, speedKt };
  }
}

/**
 * Goes by way of metres per second: 10 kt are about 5.14 m/s, shown as 5 where that is the unit.
 */
const speedText = (speedKt: number | null): string =>
  speedKt === null ? NO_FIGURE : String(Math.round((speedKt * KNOT_MPS) / MPS_PER[units().speed]));

export function windRow({ label, figure, side, speedKt }: WindRow): TemplateResult {
  // A direction has no side: null passes through, and the cell stays empty.
  const sideWord = side && t(side === "P" ? "chrome.hud.port" : "chrome.hud.starboard");
  return html`<div class="qm-hud-wind-row">
    <span class="qm-hud-wind-q">${label}</span>
    <span class="qm-hud-wind-a">${figure ?? NO_FIGURE}${figure === null ? nothing : html`<span class="qm-hud-wind-deg">°</span>`}</span>
    <span class="qm-hud-wind-side ${side === "P" ? "port" : side === "S" ? "stbd" : ""}">${sideWord ?? nothing}</span>
    <span class="qm-hud-wind-s">${speedText(speedKt)}</span>
    <span class="qm-hud-wind-u">${LABEL[units().speed]}</span>
  </div>`;
}
