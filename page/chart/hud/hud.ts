// The readouts over the chart: depth, wind, speed, the depth alarm, and which of its judges run. They keep their places
// whatever is read.
import { html, nothing } from "lit-html";
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { CrewSources } from "../../../src/crew/crewInstrumentStore.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { fixed, t } from "../../../src/i18n/index.ts";
import { type InstrumentSnapshot, WIND_KEYS } from "../../../src/nmea/reading.ts";
import type { BoatParams } from "../../../src/settings/boatParams.ts";
import { FRESHNESS_MS, freshMsOf } from "../../../src/time/freshness.ts";
import { LABEL, MPS_PER, units } from "../../../src/units.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import type { TrueWind } from "../../../src/wind/trueWindNow.ts";
import { richText } from "../../elements/richText.ts";
import { View } from "../../elements/view.ts";
import { DepthAlarmView } from "../../model/depthAlarmView.ts";
import type { PositionRef } from "../../model/position/fixCandidates.ts";
import { chartDepth, type DepthRecord, NO_FIGURE, sounderDepth, widestDepth } from "./depthReadout.ts";
import { groundingChip, shownDepthAlarm } from "./groundingChip.ts";
import {
  groundingStrip,
  groundingWatchState,
  NO_STRIP,
  type PositionStatus,
  type StatusStrip,
  sounderWatchState,
} from "./groundingStatus.ts";
import { instrumentPathText, pathEntries } from "./instrumentPath.ts";
import type { SpeedLog } from "./speedLog.ts";
import { type ShownWind, WindReadout, windRow } from "./windRows.ts";
import "./hud.css";

/**
 * Nearly all of these are asked anew at each draw rather than kept, so whoever changes what they
 * return must also cause a draw, for instance through `stateChanged`.
 */
interface HudParts {
  readonly state: () => WatchState | undefined;
  readonly params: () => BoatParams;
  readonly speed: (now: number) => SpeedLog;
  /** The position taken for the boat's. */
  readonly reference: () => PositionRef | null;
  /**
   * Takes the moment from the caller so that one draw judges every age by the same clock reading.
   */
  readonly position: (now: number) => PositionStatus;
  /**
   * Is not told which judge the chip shows, so it has to serve either.
   */
  readonly silence: () => void;
  /**
   * Called each time the wind rows are read again, also when the wind is the same as before; null
   * when there is no true wind.
   */
  readonly windChanged: (wind: TrueWind | null) => void;
  /** The user asks how the wind was before. */
  readonly openWind: () => void;
  /** What stands in the place of the readouts while this device is aboard no vessel. */
  readonly board: () => HTMLElement | null;
  /** An alarm began or ended, or the line of the judges is another one: the page may have to be arranged anew. */
  readonly resized: () => void;
}

/** The wind flutters: so long after a change, but no longer than that after the first one, it is written. */
const WIND_MS = { trailing: 300, burst: 1000 } as const;
const REDRAW_MS = 1000;
/**
 * Put on top of the wait so that the timer fires a little after a reading has run out, not at its
 * very edge, where it could still pass as fresh.
 */
const AFTER_MS = 50;

/**
 * Holds what the readouts need between draws and draws them all through one template.
 * `stateChanged` feeds it new watch states, `showHudDepth` the chart's depth at the boat. Two
 * timers fill the gaps: one gathers fluttering wind, the other redraws when a reading grows too
 * old without a new state arriving.
 */
export class Hud {
  readonly chart = new DepthAlarmView();
  readonly sounder = new DepthAlarmView();
  private readonly parts: HudParts;
  /**
   * The arrow puts the template off until a draw: `parts` is set only in the constructor's body,
   * after these fields, so nothing may draw before that.
   */
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private readonly winds = new WindReadout();
  /**
   * What was last written, not what was last received: it can lag behind the readings while
   * `windTimer` runs. Null until the first write.
   */
  wind: ShownWind | null = null;
  private windStamps = "";
  /**
   * When the first change not yet written came, by `performance.now()`; null when nothing waits.
   */
  private burstAt: number | null = null;
  /**
   * Undefined means that no write is waiting. `windReadingsChanged` relies on this, so whoever
   * clears the timer must reset it too.
   */
  private windTimer: ReturnType<typeof setTimeout> | undefined;
  private rowTimer: ReturnType<typeof setTimeout> | undefined;
  private atBoat: ProbeAnswer | null = null;
  private hasSpot = false;
  /** The echo sounder's depth is shown where there is one, unless the user wants the chart's. */
  private wantsChart = false;
  private strip = "";
  private wasAlarming = false;

  constructor(parts: HudParts) {
    this.parts = parts;
    this.root.className = "qm-hud";
  }

  /** Of a source whose wind no longer counts, or counts again. */
  get windSource() {
    return this.winds.source;
  }

  /** The depth at the boat; null with a spot while it is being asked for. */
  showHudDepth(answer: ProbeAnswer | null, hasSpot = true): void {
    this.atBoat = answer;
    this.hasSpot = hasSpot;
    this.view.draw();
  }

  /** A new watch state. */
  stateChanged(): void {
    // The two alarm models come first, as the draw reads them. A state without depth, or no state,
    // hands them null. The redraw timer comes last, since it asks whether the wind is visible
    // after the readings were taken in.
    const depth = this.parts.state()?.depth;
    this.chart.update(depth?.grounding ?? null);
    this.sounder.update(depth?.sounder ?? null);
    this.windReadingsChanged();
    this.view.draw();
    this.armRedraw();
  }

  private get instruments(): InstrumentSnapshot {
    return this.parts.state()?.instruments ?? {};
  }

  private get sources(): CrewSources {
    return this.parts.state()?.instrumentSources ?? {};
  }

  /**
   * Changed wind is written after 300 ms of calm, but at the latest 1000 ms after the first
   * change. Wind that has vanished is written at once, and so is a state with the same readings
   * when no write is waiting.
   */
  private windReadingsChanged(): void {
    const { instruments } = this;
    // A stamp tells one reading from the next by device, source and time, not by value. A missing
    // reading leaves three empty fields, which join to ",,", and the check for vanished wind looks
    // for exactly that.
    const stamps = WIND_KEYS.map((key) => {
      const { deviceId, source, observedAt, time } = instruments[key] ?? {};
      return [deviceId, source, observedAt ?? time].join();
    });
    const text = stamps.join("|");
    // The readings are the same, but their age and the names of their sources may not be, so the
    // rows are read again. If a write is already waiting it will do that, and cutting in would
    // defeat the delay.
    if (text === this.windStamps) {
      if (this.windTimer === undefined) this.renderWindRows();
      return;
    }
    const isGone = this.windStamps.split("|").some((stamp, i) => stamp !== ",," && stamps[i] === ",,");
    this.windStamps = text;
    if (isGone) {
      this.renderWindRows();
      return;
    }
    const now = performance.now();
    // Only the first change of a burst sets the start; later ones push the timer back but not this
    // limit. With changes at 0, 250, 500, 750 and 950 ms, the last one leaves min(300, 50) = 50,
    // so the write comes at 1000.
    this.burstAt ??= now;
    clearTimeout(this.windTimer);
    const leftMs = Math.max(0, this.burstAt + WIND_MS.burst - now);
    this.windTimer = setTimeout(() => this.renderWindRows(), Math.min(WIND_MS.trailing, leftMs));
  }

  /**
   * Ends any waiting burst first, whoever calls it, so the next change starts a new limit of its
   * own.
   */
  private renderWindRows(): void {
    clearTimeout(this.windTimer);
    this.windTimer = undefined;
    this.burstAt = null;
    this.wind = this.winds.read(this.instruments, this.sources, Date.now());
    this.parts.windChanged(this.wind.trueWind);
    this.view.draw();
  }

  /** When a reading gets too old to be shown, and each second while the words for a silent wind count them. */
  private armRedraw(): void {
    // There is one such timer at a time; each new state replaces it with one reckoned from the new
    // readings.
    clearTimeout(this.rowTimer);
    const now = Date.now();
    const { instruments } = this;
    // The milliseconds each reading has left: one that counts for 10 s and was taken 4 s ago gives
    // 6000. Those already run out are dropped, or the timer would come back at once again and
    // again.
    const ends = (["depth", ...WIND_KEYS] as const).flatMap((key) => {
      const reading = instruments[key];
      if (!reading) return [];
      return [reading.time + freshMsOf(key, reading) - now].filter((left) => left > 0);
    });
    // The speed cell ages with the position. A position that never came counts as time 0, far in
    // the past, and adds no end.
    const speedMs = (this.parts.position(now).lastAt ?? 0) + FRESHNESS_MS.position - now;
    if (speedMs > 0) ends.push(speedMs);
    // With no reading left to expire and no wind on show this is infinite, and no timer is set;
    // the next state starts it again.
    const next = Math.min(...ends, this.wind?.visible ? REDRAW_MS : Number.POSITIVE_INFINITY);
    if (next === Number.POSITIVE_INFINITY) return;
    // Writing the wind rows draws the whole view, so a depth or speed that has run out goes with
    // it.
    this.rowTimer = setTimeout(() => {
      this.renderWindRows();
      this.armRedraw();
    }, next + AFTER_MS);
  }

  // What is shown ----------------------------------------------------------------------------------------------------

  private template(): unknown {
    const { parts } = this;
    const now = Date.now();
    const alarm = shownDepthAlarm(this.chart, this.sounder);
    const isAlarming = alarm?.warning.alarming ?? false;
    const strip = this.judges(now, isAlarming);
    // An alarm takes precedence over the board: while one sounds or is muted, the chip and the
    // readouts are shown even aboard no vessel.
    const board = alarm ? null : parts.board();
    const entries = pathEntries(parts.reference(), this.instruments, this.sources, now);
    const path = instrumentPathText(entries);
    // Only what can change the room taken goes into this text: the strip's words and severity, and
    // whether a board and a path are there. Changing figures stay out, so they do not set off a
    // new arrangement each second.
    this.tellSize(isAlarming, `${strip.text}|${strip.severity}|${board !== null}|${path !== ""}`);
    this.root.dataset.alarming = isAlarming ? "1" : "";
    this.root.toggleAttribute("data-novessel", board !== null);
    const chip = groundingChip(alarm, parts.silence);
    if (board) return [board, stripLine(strip)];
    const cells = html`<div class="qm-hud-cells">${this.depthCell(now)}${this.windCell()}${this.speedCell(now)}</div>`;
    const foot = html`<div class="qm-hud-foot" ?hidden=${!strip.text && !path}>
      ${stripLine(strip)}
      <span class="qm-hud-path" title=${path} ?hidden=${!path}
        ><span class="qm-hud-more">${path}</span
        ><span class="qm-hud-less" aria-hidden="true">${instrumentPathText(entries, true)}</span></span
      >
    </div>`;
    return [chip, cells, foot];
  }

  /** Whoever arranges the page measures it: after it is drawn. */
  private tellSize(isAlarming: boolean, strip: string): void {
    // Both values are stored before `resized` runs, so a draw that it causes finds nothing new and
    // does not call it again.
    if (isAlarming === this.wasAlarming && strip === this.strip) return;
    this.wasAlarming = isAlarming;
    this.strip = strip;
    queueMicrotask(() => this.parts.resized());
  }

  private judges(now: number, isAlarming: boolean): StatusStrip {
    const { state, params, position } = this.parts;
    const watch = state();
    // Another tab watches, or none does yet: nothing is known of the judges here.
    if (watch === undefined) return NO_STRIP;
    const depth = watch.depth ?? null;
    const settings = params();
    const chart = groundingWatchState(settings, depth, position(now), now);
    return groundingStrip(chart, sounderWatchState(settings, depth), isAlarming);
  }

  /**
   * The button switches between the two depths only while the sounder has one; without it the
   * button is disabled and the chart's is shown. The choice outlasts a gap: whoever wanted the
   * chart's still sees it when the sounder is back.
   */
  private depthCell(now: number): unknown {
    const sounder = sounderDepth(this.instruments.depth, this.parts.params(), this.sources.depth?.name ?? null, now);
    const isSounder = sounder !== null && !this.wantsChart;
    const record = isSounder ? sounder : this.chartRecord(now);
    const title = sounder ? t(isSounder ? "chart.hud.showingSounder" : "chart.hud.showingChart") : record.title;
    return html`<button
      class="qm-plain qm-hud-cell qm-hud-depth"
      ?disabled=${sounder === null}
      aria-pressed=${isSounder}
      title=${title || t("chart.hud.chartDepth")}
      @click=${() => {
        this.wantsChart = !this.wantsChart;
        this.view.draw();
      }}
    >
      <span class="qm-hud-label">${t("chart.hud.depth")}</span>
      ${figure(record.value, record.unit, widestDepth())}
      <span class="qm-hud-src ${record.isWhy ? "qm-hud-src-why" : ""}">${record.source}</span>
    </button>`;
  }

  /**
   * A missing answer means two things: without a spot there is nothing to ask about, with one the
   * answer is on its way, and only then is the source replaced by the loading words. An answer
   * held while the position is gone is marked as that of the last known spot.
   */
  private chartRecord(now: number): DepthRecord {
    if (this.atBoat || !this.hasSpot) return chartDepth(this.atBoat, !this.parts.position(now).hasPosition);
    return { ...chartDepth(null), source: t("chart.hud.loadingChart") };
  }

  private windCell(): unknown {
    const { wind } = this;
    if (!wind?.visible) return nothing;
    const history = t("cards.wind.history");
    return html`<button
      type="button"
      class="qm-plain qm-hud-cell qm-hud-wind"
      title=${wind.why || history}
      aria-description=${history}
      @click=${() => this.parts.openWind()}
    >
      ${windRow(wind.trueRow)} ${windRow(wind.apparentRow)}
      <span class="qm-hud-src qm-hud-src-why">${wind.why}</span>
    </button>`;
  }

  private speedCell(now: number): unknown {
    const { sogMps, cogDeg, source, averageS } = this.parts.speed(now);
    const { speed } = units();
    // A speed of 0 is a figure; only null gives the dash. The table holds metres per second for
    // one unit, hence the division: at 0.5144 for a knot, 5.144 m/s is 10.0.
    const value = sogMps === null ? NO_FIGURE : fixed(sogMps / MPS_PER[speed], 1);
    // The remainder is taken after rounding, so 359.6° becomes 000° and not 360°; 7.2° is padded
    // to 007°.
    const course = cogDeg === null ? null : `${String(Math.round(cogDeg) % 360).padStart(3, "0")}°`;
    const avg = averageS === null ? "" : ` · ${t("chrome.hud.avg", { avg: durationText(averageS) })}`;
    const shortened = html`<span class="qm-hud-from">${source}</span>`;
    const from =
      course === null
        ? source
        : html`<span class="qm-hud-more">${richText("chrome.hud.withCog", { source: shortened, cog: course })}</span><span class="qm-hud-less">${course}</span>`;
    return html`<div class="qm-hud-cell qm-hud-speed" title=${source + avg}>
      <span class="qm-hud-label">${t("chrome.hud.sog")}<span class="qm-hud-more">${avg}</span></span>
      ${figure(value, LABEL[speed], "88.8")}
      <span class="qm-hud-src">${from}</span>
    </div>`;
  }
}

/** `widest` holds the room, whatever is read. */
const figure = (value: string, unit: string, widest: string) =>
  html`<span class="qm-hud-value" data-t=${widest}><span>${value}<small>${unit}</small></span></span>`;

/**
 * The short text is for the eye; the full sentence goes to the tooltip and, in place of the text,
 * to screen readers.
 */
const stripLine = ({ text, full, severity, kind }: StatusStrip): unknown =>
  text
    ? html`<p class="qm-hud-strip" data-sev=${severity} data-kind=${kind} title=${full} aria-label=${full}>${text}</p>`
    : nothing;
