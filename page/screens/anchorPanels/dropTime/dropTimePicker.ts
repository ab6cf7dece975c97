// Two strips of time on which the moment of the drop is looked for: by its sound, and by how the boat moved.
import { html, nothing } from "lit-html";
import type { SpeedAt } from "../../../../src/anchoring/speedProfile.ts";
import { clockText } from "../../../../src/i18n/dateWords.ts";
import { t } from "../../../../src/i18n/index.ts";
import { clamp } from "../../../../src/numbers.ts";
import { icon } from "../../../elements/icon.ts";
import { steadyPress } from "../../../elements/seenPress.ts";
import { View } from "../../../elements/view.ts";
import type { SoundSpan } from "../../../model/dropAudio/audioTimeline.ts";
import { timeHere } from "../../../model/timeHere.ts";
import { dropFrameJob, queueFrameJob } from "../../../run/frameJobs.ts";
import { wireStrip } from "./stripGestures.ts";
import { drawStrip, type StripMark } from "./timeStrip.ts";
import "../anchorPanels.css";
import "./dropTime.css";

export interface DropTimeCallbacks {
  /**
   * Told of a time the user picked, already clamped to the recording; `setCursor` does not call
   * it.
   */
  readonly onCursor: (t: number) => void;
  readonly onPlay: () => void;
  /** The main button. */
  readonly onUse: () => void;
  readonly onUndo: () => void;
  readonly onBack: () => void;
  /** The link to another way. */
  readonly onAlt: () => void;
  /** Leaves the screen. */
  readonly onCancel: () => void;
}

/** What the cursor's time would mean. A line without words is left out. */
export interface DropTimeInfo {
  readonly chain?: string;
  readonly rel: string;
  readonly landing?: string;
  readonly outcome: string;
  readonly tone: "ok" | "info" | "bad";
  readonly canUse: boolean;
}

/** What the detail strip shows around the cursor. */
const DETAIL_MS = 30_000;
const KEY_MS = 100;
const NO_INFO: DropTimeInfo = { rel: "", outcome: "", tone: "info", canUse: false };

/**
 * The seconds are taken straight from the milliseconds, as time zones differ by whole minutes: 65
 * 000 gives 65 % 60 = 5, written as 05.
 */
export const clockWithSeconds = (ms: number): string =>
  `${clockText(timeHere(ms))}:${String(Math.floor(ms / 1000) % 60).padStart(2, "0")}`;

/**
 * Keeps just what the setters tell it: each stores its value and calls `changed`, which redraws
 * the words through the view and queues the painting of the two canvases. A gesture goes through
 * `pick`, which moves the cursor and reports it, and the owner can answer with `setInfo`,
 * `setMarks` and the like. It neither plays a sound nor judges a time itself.
 */
export class DropTimePicker {
  private readonly callbacks: DropTimeCallbacks;
  /**
   * Made once and put into each draw as they are, so that their listeners and painted pixels
   * outlive a redraw of the words.
   */
  private readonly overview = strip("qm-droptime-overview");
  private readonly detail = strip("qm-droptime-detail");
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  /**
   * One function for good: `hide` can take it from the queue because it is the same one that
   * `queueStrips` put there.
   */
  private readonly job = () => this.drawStrips();
  /** The strips are painted by day or by night. */
  private readonly looks = new MutationObserver(() => this.queueStrips());
  private isShown = false;
  private spans: readonly SoundSpan[] = [];
  private speeds: readonly SpeedAt[] = [];
  private t0 = 0;
  /**
   * One past `t0`, so that dividing by the length of the stretch works before any sound is set.
   */
  private t1 = 1;
  private marks: readonly StripMark[] = [];
  private cursor = 0;
  /** Where the cursor was when the finger was put down. */
  private heldFrom = 0;
  private copy = { title: "", use: "", leave: "" };
  private info = NO_INFO;
  private isPlaying = false;
  private applied: string | null = null;
  private back: string | null = null;
  private alt: string | null = null;
  private offset: HTMLElement | null = null;
  private source: HTMLElement | null = null;
  private audioWhy: (t: number) => string | null = () => null;
  private audioOff = false;

  constructor(callbacks: DropTimeCallbacks) {
    this.callbacks = callbacks;
    this.root.className = "qm-card qm-place-bar qm-droptime";
    this.root.setAttribute("role", "group");
    // A drag reports its whole way since the press, so on the detail strip it is reckoned from
    // this fixed time. Adding it to the moving cursor would count the same pixels again at each
    // move.
    const pressed = () => {
      this.heldFrom = this.cursor;
    };
    const stepped = (direction: -1 | 1) => this.pick(this.cursor + direction * KEY_MS);
    // On the whole recording the finger points at a time: with 600 s across 300 px, x = 150 means
    // 300 s after `t0`, for a tap and for a drag.
    const across = (x: number, width: number) => this.pick(this.t0 + (x / width) * (this.t1 - this.t0));
    wireStrip(this.overview, { pressed, stepped, tapped: across, dragged: (_, x, width) => across(x, width) });
    wireStrip(this.detail, {
      ...{ pressed, stepped },
      // A tap counts from the middle, where the cursor stands: at x = 200 of 300 px it is 50 / 300
      // × 30 s = 5 s later.
      tapped: (x, width) => this.pick(this.cursor + ((x - width / 2) / width) * DETAIL_MS),
      // The time lies under the finger, which draws it along.
      dragged: (byX, _, width) => this.pick(this.heldFrom - (byX / width) * DETAIL_MS),
    });
    // A strip without a size is not painted, and a new width changes its scale, so a change of the
    // root's size paints again.
    new ResizeObserver(() => this.queueStrips()).observe(this.root);
  }

  get shown(): boolean {
    return this.isShown;
  }

  /**
   * What was set while hidden was stored but not painted, hence `changed`.
   */
  show(): void {
    this.isShown = true;
    this.looks.observe(document.documentElement, { attributeFilter: ["class", "data-theme"] });
    this.changed();
  }

  /**
   * No new painting is queued from here on, and one still waiting is withdrawn. Setters may still
   * be called and keep their values.
   */
  hide(): void {
    this.isShown = false;
    this.looks.disconnect();
    dropFrameJob(this.job);
  }

  // What it is told ----------------------------------------------------------------------------------------------------

  setAudio(spans: readonly SoundSpan[], t0: number, t1: number): void {
    this.spans = spans;
    this.t0 = t0;
    // At least 1 ms long, since both the strips and the gestures divide by it. A cursor outside
    // the new stretch stays where it is until it is set or picked.
    this.t1 = Math.max(t1, t0 + 1);
    this.changed();
  }

  setSpeedProfile(speeds: readonly SpeedAt[]): void {
    this.speeds = speeds;
    this.changed();
  }

  /** The words of its title, of the main button, and of the one that leaves the screen. */
  setCopy(title: string, use: string, leave = t("anchorTools.done")): void {
    // Another question is read from its beginning.
    if (title !== this.copy.title) this.root.scrollTop = 0;
    this.copy = { title, use, leave };
    this.changed();
  }

  /** How far from the bow this device was. */
  setOffset(slider: HTMLElement | null): void {
    this.offset = slider;
    this.changed();
  }

  setSource(chip: HTMLElement | null): void {
    this.source = chip;
    this.changed();
  }

  setBack(words: string | null): void {
    this.back = words;
    this.changed();
  }

  setAlt(words: string | null): void {
    this.alt = words;
    this.changed();
  }

  setMarks(marks: readonly StripMark[]): void {
    this.marks = marks;
    this.changed();
  }

  /**
   * For the owner: neither clamps nor calls `onCursor`, so it can be used while answering that
   * call without a loop.
   */
  setCursor(at: number): void {
    this.cursor = at;
    this.changed();
  }

  /** `why`: the reason why there is no sound at a time. `isOff`: this device records none at all. */
  setAudioWhy(why: (t: number) => string | null, isOff: boolean): void {
    this.audioWhy = why;
    this.audioOff = isOff;
    this.changed();
  }

  setInfo(info: DropTimeInfo): void {
    this.info = info;
    this.changed();
  }

  setPlaying(isPlaying: boolean): void {
    this.isPlaying = isPlaying;
    this.changed();
  }

  /** What was done with the chosen time, which can be undone. */
  setApplied(words: string | null): void {
    this.applied = words;
    this.changed();
  }

  pick(at: number): void {
    this.setCursor(clamp(at, this.t0, this.t1));
    this.callbacks.onCursor(this.cursor);
  }

  // What it shows ------------------------------------------------------------------------------------------------------

  private changed(): void {
    this.view.draw();
    this.queueStrips();
  }

  private queueStrips(): void {
    if (this.isShown) queueFrameJob(this.job);
  }

  private drawStrips(): void {
    const { spans, speeds, marks, cursor, t0, t1 } = this;
    // 15 s to each side of the cursor, not cut at the ends of the recording, so that the cursor
    // stays in the middle of the detail strip.
    const near = { from: cursor - DETAIL_MS / 2, to: cursor + DETAIL_MS / 2 };
    const words = { speedWords: t("anchorTools.speedLine"), clockWords: clockWithSeconds };
    const drawn = { spans, speeds, marks, cursor, ...words };
    drawStrip(this.overview, { ...drawn, from: t0, to: t1, band: near });
    drawStrip(this.detail, { ...drawn, ...near, band: null });
  }

  private get hasSound(): boolean {
    // Touching is not enough: a span that ends at exactly `t0` does not count.
    return this.spans.some((span) => span.t1 > this.t0 && span.t0 < this.t1);
  }

  /**
   * Empty when there is sound at the cursor, or when this device records none and has none to
   * show. Otherwise the words tell a gap at this time from a stretch with no sound at all, with
   * the reason if one is given.
   */
  private missingSound(): string {
    const { cursor, spans, hasSound } = this;
    const isHeard = spans.some(({ t0, t1 }) => t0 <= cursor && cursor < t1);
    if (isHeard || (this.audioOff && !hasSound)) return "";
    const why = this.audioOff ? null : this.audioWhy(cursor);
    if (hasSound) return why ? t("anchorTools.noAudioAtTimeWhy", { why }) : t("anchorTools.noAudioAtTime");
    return why ? t("anchorTools.noAudioPeriodWhy", { why }) : t("anchorTools.noAudioPeriod");
  }

  private template(): unknown {
    const { overview, detail, copy, cursor, t0, t1, offset, source } = this;
    const title = copy.title || t("anchorTools.dropTime");
    const clock = clockWithSeconds(cursor);
    this.root.setAttribute("aria-label", title);
    // The canvases are made outside the template, so a slider's attributes are set by hand. Its
    // values are seconds since `t0`, while the spoken text is the clock.
    for (const [canvas, name] of [
      [overview, t("anchorTools.wholeRecording")],
      [detail, t("anchorTools.dropTimeScrub")],
    ] as const) {
      canvas.setAttribute("aria-label", name);
      canvas.setAttribute("aria-valuetext", clock);
      canvas.setAttribute("aria-valuemin", "0");
      canvas.setAttribute("aria-valuemax", String(Math.round((t1 - t0) / 1000)));
      canvas.setAttribute("aria-valuenow", String(Math.round((cursor - t0) / 1000)));
    }
    return html`
      <p class="qm-droptime-head"><strong>${title}</strong><output>${clock}</output></p>
      <div class="qm-droptime-strips">${overview}${detail}</div>
      <div class="qm-droptime-facts">${this.playButton()}<div>${this.lines()}</div></div>
      ${offset ?? nothing}${source ?? nothing}
      ${this.buttons()}
    `;
  }

  /**
   * Disabled when the stretch has no sound; hidden when this device records none either.
   */
  private playButton(): unknown {
    const { isPlaying, hasSound } = this;
    const words = t(isPlaying ? "anchorTools.pause" : "anchorTools.play");
    return html`<button
      type="button"
      class="qm-button icon qm-droptime-play"
      aria-label=${words}
      title=${words}
      ?disabled=${!hasSound}
      ?hidden=${this.audioOff && !hasSound}
      @click=${this.callbacks.onPlay}
    >${icon(isPlaying ? "pause" : "play")}</button>`;
  }

  private lines(): unknown {
    const { chain = "", rel, landing = "", outcome, tone } = this.info;
    const line = (words: string, look = "") => (words === "" ? nothing : html`<p class=${look}>${words}</p>`);
    return html`
      ${line(chain)}
      ${line(this.hasSound ? t("anchorTools.audioFromDevice") : "", "qm-droptime-audio")}
      ${line(this.missingSound(), "qm-droptime-audio")}
      ${line(rel)} ${line(landing)}
      <p class="qm-droptime-applied" role="status" ?hidden=${this.applied === null}>${this.applied}</p>
      <p class="qm-droptime-out" data-tone=${tone} role="status" ?hidden=${outcome === ""}>${outcome}</p>
    `;
  }

  /**
   * One button goes back or leaves: with words from `setBack` it calls `onBack`, without them it
   * shows `copy.leave` and calls `onCancel`.
   */
  private buttons(): unknown {
    const { callbacks, info, applied, back, alt, copy } = this;
    const use = copy.use || t("anchorTools.useThisTime");
    // Something applied brings the undo button, and the main one then shows just when the time can
    // be used. With nothing applied it stays in sight, though perhaps disabled.
    const isUndo = applied !== null;
    // The buttons come last: they stay in sight over whatever stands before them.
    return html`
      <button type="button" class="qm-link" ?hidden=${alt === null} @click=${callbacks.onAlt}>${alt}</button>
      <div class="qm-place-actions qm-in-sight">
        <button
          type="button"
          class="qm-button qm-droptime-back"
          @click=${back === null ? callbacks.onCancel : callbacks.onBack}
        >${back ?? copy.leave}</button>
        <button type="button" class="qm-button qm-droptime-undo" ?hidden=${!isUndo} @click=${callbacks.onUndo}>
          ${t("anchorTools.undo")}
        </button>
        <button
          type="button"
          class="qm-button primary qm-droptime-use"
          ?hidden=${isUndo && !info.canUse}
          ?disabled=${!info.canUse}
          ${steadyPress(use, callbacks.onUse)}
        >${use}</button>
      </div>
    `;
  }
}

/**
 * A canvas takes no focus by itself; the tab index lets the arrow keys reach it.
 */
function strip(look: string): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.className = look;
  canvas.tabIndex = 0;
  canvas.setAttribute("role", "slider");
  return canvas;
}
