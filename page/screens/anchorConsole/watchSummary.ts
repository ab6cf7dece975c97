// The anchor watch in one line, and the banner of a drag alarm that sounds or is held.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { fmtLen0 } from "../../../src/units.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { dragHeldText, fromCentreWords } from "../../../src/watch/anchor/anchorWatchLine.ts";
import { steadyPress } from "../../elements/seenPress.ts";
import { View } from "../../elements/view.ts";
import type { Arming } from "../../model/anchor/pageAnchorWatch.ts";
import type { ConfirmPress } from "./confirmPress.ts";
import { radiusWords } from "./radiusControl.ts";

export interface LineFacts {
  readonly state: DragView;
  readonly arming: Arming;
  readonly taskOpen: boolean;
}

export interface WatchLine {
  readonly tone: "danger" | "stale" | "off" | "";
  /** How far the boat lies from the centre; empty where the line says something else. */
  readonly distance: string;
  readonly words: string;
  /** A press on the line opens the controls. */
  readonly opens: boolean;
}

/** The distance is no longer that of now: nothing judges it, or its GPS is silent. One that holds its position is not. */
const isStale = ({ distanceStale, judgedFixQuiet, judgedFixHeld }: DragView): boolean =>
  distanceStale === true || (judgedFixQuiet === true && judgedFixHeld !== true);

/** Nothing where there is no anchor to tell of. */
export function syncLine({ state, arming, taskOpen }: LineFacts): WatchLine | null {
  if (arming !== null) {
    if (taskOpen) return null;
    const words = t(arming === "late" ? "anchorConsole.armLateTitle" : "anchorConsole.armingTitle");
    return { tone: arming === "late" ? "danger" : "", distance: "", words, opens: true };
  }
  if (state.anchor === null) return null;
  const { dragging, alarmOff = false, silenced, radius } = state;
  const isOld = isStale(state);
  const tone = dragging ? "danger" : isOld ? "stale" : alarmOff ? "off" : "";
  const opens = !taskOpen;
  // A boat that drags on after the alarm was silenced: how far she is matters more.
  if (dragging !== (silenced !== null)) {
    return { tone, distance: "", words: t("anchorConsole.dragAlarm"), opens };
  }
  // Before the first position nobody knows how far she lies.
  const length = state.judgedFix === null ? "—" : fmtLen0(state.distance);
  const from = fromCentreWords(state);
  const words = taskOpen
    ? t("anchorConsole.lineFrom", { from })
    : t("anchorConsole.lineFromCircle", { from, radius: radiusWords(radius) });
  return {
    tone,
    distance: isOld ? t("anchorConsole.distStale", { distance: length }) : length,
    words: alarmOff ? words + t("anchorConsole.lineAlarmOff") : words,
    opens,
  };
}

export interface AlarmBannerCallbacks {
  readonly onSilence: () => void;
  readonly onRaise: () => void;
  readonly onMoveToBoat: () => void;
}

/** Stands across the top of the page. A screen reader tells it once, not the distance of every second. */
export class AlarmBanner {
  private readonly callbacks: AlarmBannerCallbacks;
  private readonly raising: ConfirmPress;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private state: DragView | null = null;

  constructor(callbacks: AlarmBannerCallbacks, raising: ConfirmPress) {
    this.callbacks = callbacks;
    this.raising = raising;
    this.root.className = "qm-drag-slot";
  }

  get shape(): "alarm" | "held" | null {
    const { state } = this;
    if (!state) return null;
    if (state.dragging && state.silenced === null) return "alarm";
    return state.anchor && state.silenced && !state.dragging ? "held" : null;
  }

  show(state: DragView | null): void {
    this.state = state;
    this.root.hidden = this.shape === null;
    this.view.draw();
  }

  private template(): unknown {
    const { state, shape } = this;
    if (state === null || shape === null) return nothing;
    return shape === "alarm" ? this.alarm(alarmLine(state)) : this.held(state);
  }

  private alarm(line: string): unknown {
    return html`<div class="qm-drag" role="alert" aria-relevant="additions">
      <div class="qm-drag-words"><strong>${t("anchorConsole.dragStrip")}</strong><span>${line}</span></div>
      <button type="button" class="qm-button qm-drag-silence" data-urgent @click=${this.callbacks.onSilence}>${t("core.silence")}</button>
    </div>`;
  }

  /** Whoever is woken presses Silence more than once: its place is left to words, and Confirm never follows on Raise. */
  private held(state: DragView): unknown {
    const { callbacks, raising } = this;
    const { isAsking } = raising;
    const raise = t(isAsking ? "chrome.cancel" : "anchorConsole.raise");
    const other = t(isAsking ? "anchorConsole.confirm" : "anchorConsole.moveCircle");
    return html`<div class="qm-drag" data-held role="status" aria-relevant="additions">
      <p class="qm-drag-words">${dragHeldText(state)}</p>
      <div class="qm-drag-ways">
        <button
          type="button"
          class="qm-button"
          ${steadyPress(raise, isAsking ? () => raising.ask(false) : callbacks.onRaise)}
        >${raise}</button>
        <button
          type="button"
          class=${isAsking ? "qm-button confirm" : "qm-button"}
          title=${isAsking ? t("anchorConsole.raiseConfirmTip") : ""}
          ${steadyPress(other, isAsking ? callbacks.onRaise : callbacks.onMoveToBoat)}
        >${other}</button>
      </div>
    </div>`;
  }
}

function alarmLine(state: DragView): string {
  const words = { distance: fmtLen0(state.distance), from: fromCentreWords(state), radius: radiusWords(state.radius) };
  return t(isStale(state) ? "anchorConsole.alarmLineStale" : "anchorConsole.alarmLine", words);
}
