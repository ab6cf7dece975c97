// The controls of anchoring and of the anchor watch: always over the main bar, and the body of their task. They show what
// they are told and report what the user does; they judge nothing.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { AnchorSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import { BarMenu } from "../../layout/barMenu.ts";
import type { BarButtonLook, MainBar } from "../../layout/mainBar.ts";
import type { Arming } from "../../model/anchor/pageAnchorWatch.ts";
import type { AnchoringConsole, AnchoringMode } from "../anchoring/anchoringState.ts";
import { type AnchorMenuCallbacks, type AnchorMenuFacts, anchorMenuEntries } from "./anchorMenu.ts";
import { ConfirmPress } from "./confirmPress.ts";
import { type FromBowSettings, FromBowSliders } from "./fromBowSliders.ts";
import { RadiusControl } from "./radiusControl.ts";
import { PositionSourceChip, type SourceItem } from "./sourcePicker.ts";
import { type AnchorPreview, StatusChip } from "./statusChip.ts";
import { type SwingHeatCallbacks, SwingHeatOptions, type SwingHeatScale } from "./swingHeatOptions.ts";
import { AlarmBanner, syncLine, type WatchLine } from "./watchLine.ts";
import "./anchorConsole.css";

/** An optional one that is absent takes its control away. */
export interface AnchorConsoleCallbacks extends AnchorMenuCallbacks, SwingHeatCallbacks {
  /** The main button: the next step of the anchoring, and at its second press the raising of the anchor. */
  readonly onMain: () => void;
  /** The Anchor button or the watch line: opens or closes the task. */
  readonly onAnchorTaskToggle: () => void;
  readonly onAnchorCancel: () => void;
  readonly onSource?: (source: AnchorSource) => void;
  readonly onRadius: (radius: number) => void;
  readonly onAlarm: (on: boolean) => void;
  readonly onSilence: () => void;
  /** From the banner of a held alarm. */
  readonly onMoveToBoat: () => void;
  readonly onMoveCircle?: () => void;
  readonly onAdjustDropTime?: () => void;
  /** Sends an anchor once more that the watch has not taken. */
  readonly onTryAgain?: () => void;
  readonly onSwingHeat?: (on: boolean) => void;
  /** The user is busy with the console. */
  readonly onActivity?: () => void;
}

export interface AnchorConsoleParts {
  readonly bar: MainBar;
  /** The stepper of the chain let out. */
  readonly chainOut?: HTMLElement;
  readonly fromBow?: FromBowSettings;
}

const MAIN_WORDS = {
  chart: "anchorConsole.modeChart",
  anchoring: "anchorConsole.modeAnchoring",
  setting: "anchorConsole.modeSetting",
  anchored: "anchorConsole.modeAnchored",
} as const;

/** After a press nothing moves under the finger until it has gone. */
const RELEASE_MS = 300;

export class AnchorConsole implements AnchoringConsole {
  private readonly callbacks: AnchorConsoleCallbacks;
  private readonly parts: AnchorConsoleParts;
  private readonly view = new View(() => this.bars());
  private readonly task = new View(() => this.taskBody());
  /** The sections and the action row. */
  readonly root = this.view.root;
  readonly taskRoot = this.task.root;

  private readonly raising = new ConfirmPress(() => this.draw());
  private readonly switchingOff = new ConfirmPress(() => this.draw());
  private readonly alarmBanner: AlarmBanner;
  private readonly radius: RadiusControl;
  private readonly chip: StatusChip;
  private readonly heat: SwingHeatOptions;
  private readonly fromBow: FromBowSliders | null;
  private readonly menu: BarMenu;
  /** Which GPS the watch judges. */
  readonly sourceChip: PositionSourceChip;

  private mode: AnchoringMode = "chart";
  private arming: Arming = null;
  private state: DragView | null = null;
  private alarm = false;
  private taskKind: "console" | "flow" | null = null;
  private isPlacing = false;
  private isReview = false;
  private offsets = { review: false, steps: false };
  private setupSource: HTMLElement | null = null;
  private preview: AnchorPreview | null = null;
  private chartAnswer: string | null = null;
  private setting: { readonly backedM: number | null; readonly refused: string | null } = {
    backedM: null,
    refused: null,
  };
  private screenFact = "";
  /** The anchor was raised a moment ago. `by`: somebody else of the crew did it. */
  private raised: { readonly by: string | null } | null = null;

  /** The radius that the anchor had when it was first seen. */
  private initialRadius: number | null = null;
  private autoRadius: number | null = null;
  private heatOn = false;
  private heatAnchor: number | null = null;

  private offers: Omit<AnchorMenuFacts, "mode"> = {
    ...{ folded: null, canCancel: false, previous: null, isDropOnTrack: false },
  };
  private isPressing = false;
  private release: ReturnType<typeof setTimeout> | undefined;

  constructor(callbacks: AnchorConsoleCallbacks, parts: AnchorConsoleParts) {
    this.callbacks = callbacks;
    this.parts = parts;
    this.radius = new RadiusControl(callbacks.onRadius);
    this.chip = new StatusChip(callbacks.onTryAgain);
    this.heat = new SwingHeatOptions(callbacks);
    this.fromBow = parts.fromBow ? new FromBowSliders(parts.fromBow) : null;
    this.menu = new BarMenu({
      label: () => t("anchorConsole.anchorMenu"),
      entries: () => anchorMenuEntries(() => ({ mode: this.mode, ...this.offers }), callbacks),
    });
    this.sourceChip = new PositionSourceChip((source) => callbacks.onSource?.(source), true);
    this.alarmBanner = new AlarmBanner({ ...callbacks, onRaise: () => this.pressRaise() }, this.raising);
    this.root.className = "qm-console";
    this.taskRoot.className = "qm-anchor-task";
    for (const root of [this.root, this.taskRoot]) this.followPresses(root);
    parts.bar.standOver(this.root);
    parts.bar.add({
      place: "anchor",
      look: () => this.buttonLook(),
      press: (button) => this.pressAnchor(button),
      menu: this.menu,
    });
  }

  /** Stands across the top of the page while a drag alarm sounds or is held. */
  get banner(): HTMLElement {
    return this.alarmBanner.root;
  }

  get swingHeatScale(): SwingHeatScale {
    return this.heat.scale;
  }

  // What it is told ---------------------------------------------------------------------------------------------------

  setAnchorMode(mode: AnchoringMode): void {
    this.mode = mode;
    this.raising.ask(false);
    if (mode !== "chart") {
      this.parts.bar.closeMenus();
      this.raised = null;
    }
    this.draw();
  }

  setArming(arming: Arming): void {
    this.arming = arming;
    this.draw();
  }

  setAnchorState(state: DragView): void {
    this.state = state;
    const { anchor, radius } = state;
    if ((anchor?.time ?? null) !== this.heatAnchor) {
      this.heatAnchor = anchor?.time ?? null;
      this.setHeat(false);
    }
    if (anchor === null) this.initialRadius = null;
    else this.initialRadius ??= radius;
    this.radius.setCurrent(anchor && radius);
    this.placeMark();
    this.alarmBanner.setState(state);
    this.draw();
  }

  /** The drag alarm sounds, or no longer does. */
  setAlarm(on: boolean): void {
    this.alarm = on;
    this.alarmBanner.setAlarm(on);
    this.draw();
  }

  applyRadius(radius: number): void {
    this.radius.apply(radius);
  }

  /** What the boat would swing on where she is now, as far as the chart can tell. */
  setAutoRadius(radius: number | null): void {
    this.autoRadius = radius;
    this.placeMark();
  }

  setAnchorPreview(preview: AnchorPreview | null): void {
    this.preview = preview;
    this.draw();
  }

  /** Why the chart has no verdict on the boat's place yet, in words. */
  setAnchorChartAnswer(words: string | null): void {
    this.chartAnswer = words;
    this.draw();
  }

  setSettingInfo(backedM: number | null, refused: string | null): void {
    this.setting = { backedM, refused };
    this.draw();
  }

  setMoving(on: boolean): void {
    this.isPlacing = on;
    this.draw();
  }

  setReview(on: boolean): void {
    this.isReview = on;
    this.draw();
  }

  setReviewOffsets(on: boolean): void {
    this.offsets = { ...this.offsets, review: on };
    this.draw();
  }

  setOffsetsShown(on: boolean): void {
    this.offsets = { ...this.offsets, steps: on };
    this.draw();
  }

  setSetupSource(chip: HTMLElement | null): void {
    this.setupSource = chip;
    this.draw();
  }

  setTask(kind: "console" | "flow" | null, plain: boolean): void {
    this.taskKind = kind;
    this.isPlacing = !plain;
    this.draw();
  }

  setContinue(folded: string | null, canCancel: boolean): void {
    this.offers = { ...this.offers, folded, canCancel };
    this.draw();
  }

  /** A raised anchor can be set again, at a place with that name; none: it can't. */
  setPreviousAnchor(previous: { readonly place: string | null } | null): void {
    this.offers = { ...this.offers, previous };
    this.draw();
  }

  /** `undoable`: it was a moment ago. What somebody else did stands until the user has seen it. */
  setRaised(by: string | null, undoable: boolean): void {
    if (undoable) this.raised = { by };
    else if (by === null) this.raised = null;
    this.draw();
  }

  private dismissRaised(): void {
    this.raised = null;
    this.draw();
  }

  /** What the watch asks of this screen, such as to stay on. */
  setScreenFact(words: string): void {
    if (words === this.screenFact) return;
    this.screenFact = words;
    this.draw();
  }

  setSwingHeatSources(
    sources: readonly SourceItem[],
    chosen: string | null,
    best: string | null,
    spanMs: number,
  ): void {
    this.heat.setSources(sources, chosen, best, spanMs);
  }

  /** Asks whether to switch the alarm off, or takes the question back. */
  askOff(on: boolean): void {
    this.switchingOff.ask(on);
  }

  askRaise(on: boolean): void {
    this.raising.ask(on);
  }

  // Presses -----------------------------------------------------------------------------------------------------------

  private pressMain(): void {
    if (this.mode === "anchored") this.pressRaise();
    else this.callbacks.onMain();
  }

  private pressRaise(): void {
    this.raising.press(this.callbacks.onMain);
  }

  /** Where there is nothing to open yet, the button offers the ways to anchor. */
  private pressAnchor(button: Element): void {
    const isIdle = this.mode === "chart" && this.arming === null;
    const hasChoice = this.taskKind === null && (isIdle || this.offers.folded !== null);
    if (hasChoice) this.menu.toggle(button);
    else this.callbacks.onAnchorTaskToggle();
  }

  private followPresses(root: HTMLElement): void {
    const busy = () => this.callbacks.onActivity?.();
    root.addEventListener("pointerdown", () => {
      clearTimeout(this.release);
      this.isPressing = true;
      busy();
    });
    for (const event of ["keydown", "input"]) root.addEventListener(event, busy);
    const ends = { pointerup: RELEASE_MS, pointercancel: 0, click: 0 };
    for (const [event, afterMs] of Object.entries(ends)) window.addEventListener(event, () => this.endPress(afterMs));
  }

  private endPress(afterMs: number): void {
    if (!this.isPressing) return;
    clearTimeout(this.release);
    this.release = setTimeout(() => {
      this.isPressing = false;
      this.draw();
    }, afterMs);
  }

  private setHeat(on: boolean): void {
    if (on === this.heatOn) return;
    this.heatOn = on;
    this.callbacks.onSwingHeat?.(on);
    this.draw();
  }

  // What it shows -----------------------------------------------------------------------------------------------------

  private draw(): void {
    if (!this.isPressing) this.refreshChip();
    this.root.toggleAttribute("data-open", this.taskKind !== null);
    this.alarmBanner.draw();
    this.fromBow?.show(this.fromBowKinds());
    this.view.draw();
    this.task.draw();
    this.menu.draw();
    this.parts.bar.draw();
  }

  private refreshChip(): void {
    const { mode, arming, preview, chartAnswer, setting } = this;
    this.chip.set({ mode, arming, preview, chartAnswer, ...setting });
  }

  private placeMark(): void {
    const { initialRadius, autoRadius } = this;
    const isArmed = initialRadius !== null;
    const title = (radius: string) =>
      t(isArmed ? "anchorConsole.circleAsSet" : "anchorConsole.circleSuggested", { radius });
    this.radius.setMark(isArmed ? initialRadius : autoRadius, title);
  }

  private fromBowKinds(): readonly ("drop" | "set")[] {
    const { mode, offsets, isReview, isPlacing } = this;
    if (isPlacing) return [];
    if (mode === "anchoring" && offsets.steps) return ["drop"];
    if (mode === "setting" && offsets.steps) return ["set"];
    return isReview && offsets.review ? ["drop", "set"] : [];
  }

  private get isStep(): boolean {
    return this.mode === "anchoring" || this.mode === "setting";
  }

  /** On a small page, what the banner of an alarm says and offers too makes room for it. */
  private goes(): unknown {
    return this.alarmBanner.shape === null ? nothing : "console";
  }

  private bars(): unknown {
    const isOpen = this.taskKind !== null;
    const { chip, setupSource } = this;
    const isChipShown = this.arming === "late" || (this.isStep && isOpen);
    return html`
      <div class="qm-console-restore" data-section="restore" ?hidden=${this.raised === null}>${this.restoreLine()}</div>
      <div data-section="line" data-goes=${this.goes()}>${this.watchLine()}</div>
      <div data-section="status" ?hidden=${!isChipShown}>${isChipShown ? chip.template() : nothing}</div>
      <div data-section="source" ?hidden=${!isOpen || setupSource === null}>${setupSource ?? nothing}</div>
      ${this.actionRow(isOpen && this.mode !== "chart")}
    `;
  }

  private restoreLine(): unknown {
    if (this.raised === null) return nothing;
    const { by: name } = this.raised;
    const again = html`<button type="button" class="qm-button" @click=${this.callbacks.onReanchor}>
      ${t("anchorConsole.reanchor")}
    </button>`;
    const words = name === null ? t("anchorConsole.raised") : t("anchorConsole.raisedBy", { name });
    return html`<span role="status">${words}</span>
      ${this.offers.previous ? again : nothing}
      <button type="button" class="qm-button" @click=${() => this.dismissRaised()}>${t("anchorConsole.notNow")}</button>`;
  }

  private watchLine(): unknown {
    const { state, arming, alarm } = this;
    const line = state && syncLine({ state, arming, alarm, taskOpen: this.taskKind !== null });
    if (!line) return nothing;
    return html`<div class="qm-watch" data-tone=${line.tone}>${this.lineButton(line)}${this.heatToggle()}</div>`;
  }

  private lineButton({ distance, words, opens }: WatchLine): unknown {
    const press = () => opens && this.callbacks.onAnchorTaskToggle();
    return html`<button
      type="button"
      class="qm-watch-line"
      aria-expanded=${!opens}
      title=${opens ? t("anchorConsole.showControls") : ""}
      tabindex=${opens ? 0 : -1}
      @click=${press}
    ><strong ?hidden=${distance === ""}>${distance}</strong><span>${words}</span></button>`;
  }

  private heatToggle(): unknown {
    const isShown = this.callbacks.onSwingHeat && this.arming === null && this.state?.anchor;
    if (!isShown) return nothing;
    const title = t("anchorConsole.heatTitle");
    return html`<button
      type="button"
      class="qm-button icon qm-heat-toggle"
      aria-label=${title}
      title=${title}
      aria-pressed=${this.heatOn}
      @click=${() => this.setHeat(!this.heatOn)}
    >${icon("heat")}</button>`;
  }

  private actionRow(isShown: boolean): unknown {
    const { mode } = this;
    const isAsking = this.raising.isAsking && mode === "anchored";
    const look = isAsking ? "confirm" : mode === "anchored" ? "armed" : this.isStep ? "primary active" : "primary";
    return html`<div class="qm-console-action" ?hidden=${!isShown} data-goes=${this.goes()}>
      <button type="button" class="qm-button" ?hidden=${!this.isStep} @click=${this.callbacks.onAnchorCancel}>
        ${t("anchorConsole.back")}
      </button>
      <button
        type="button"
        class="qm-button qm-console-main ${look}"
        title=${isAsking ? t("anchorConsole.raiseConfirmTip") : ""}
        @click=${() => this.pressMain()}
      >${t(isAsking ? "anchorConsole.confirm" : MAIN_WORDS[mode])}</button>
    </div>`;
  }

  private buttonLook(): BarButtonLook {
    const tone = this.mode === "anchored" ? "armed" : this.isStep ? "active" : undefined;
    return {
      icon: "anchor",
      words: t("anchorConsole.anchorButton"),
      isOpen: this.taskKind !== null,
      ...(tone && { tone }),
    };
  }

  private taskBody(): unknown {
    if (this.isPlacing || this.taskKind === null) return nothing;
    const { mode, parts, fromBow } = this;
    if (mode === "anchoring") return html`<p data-least>${t("anchorConsole.dropLead")}</p>${fromBow?.root ?? nothing}`;
    if (mode === "setting") return html`${parts.chainOut ?? nothing}${fromBow?.root ?? nothing}`;
    return html`
      ${this.radius.root}
      ${this.alarmRow()}
      ${parts.chainOut ?? nothing}
      ${this.callbacks.onSource ? this.sourceChip.root : nothing}
      ${fromBow?.root ?? nothing}
      ${this.heatOn ? this.heat.root : nothing}
      ${this.corrections()}
      <p class="qm-hint" ?hidden=${this.screenFact === ""}>${this.screenFact}</p>
    `;
  }

  private alarmRow(): unknown {
    const { switchingOff, callbacks } = this;
    const isOn = this.state?.alarmOff !== true;
    const { isAsking } = switchingOff;
    const switchOn = () => {
      switchingOff.ask(false);
      callbacks.onAlarm(true);
    };
    return html`<div class="qm-alarm-row">
      <span>${t("anchorConsole.alarmCaption")}</span>
      <div class="qm-segments" role="group" aria-label=${t("anchorConsole.anchorAlarm")}>
        <button type="button" class="qm-segment" aria-pressed=${isOn} @click=${switchOn}>${t("anchorConsole.alarmOn")}</button>
        <button
          type="button"
          class=${isAsking ? "qm-segment confirm" : "qm-segment"}
          aria-pressed=${!isOn}
          title=${isAsking ? t("anchorConsole.offConfirmTip") : ""}
          @click=${() => isOn && switchingOff.press(() => callbacks.onAlarm(false))}
        >${t(isAsking ? "anchorConsole.confirm" : "anchorConsole.alarmOff")}</button>
      </div>
      <p class="qm-hint" role="status" ?hidden=${isOn}>${t("anchorConsole.alarmOffNote")}</p>
    </div>`;
  }

  private corrections(): unknown {
    const { onMoveCircle, onAdjustDropTime } = this.callbacks;
    const button = (run: () => void, words: string) =>
      html`<button type="button" class="qm-button" @click=${run}>${words}</button>`;
    return html`<div class="qm-anchor-corrections">
      ${onMoveCircle ? button(onMoveCircle, t("anchorConsole.moveCircle")) : nothing}
      ${onAdjustDropTime && this.isReview ? button(onAdjustDropTime, t("anchorConsole.adjustDropTime")) : nothing}
    </div>`;
  }
}
