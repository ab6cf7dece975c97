// The controls of anchoring and of the anchor watch: always over the main bar, and the body of their task. They show the
// facts they are told and report what the user does; they judge nothing.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { steadyPress } from "../../elements/seenPress.ts";
import { View } from "../../elements/view.ts";
import { BarMenu } from "../../layout/barMenu.ts";
import type { BarButtonLook, MainBar } from "../../layout/mainBar.ts";
import { type AnchoringFacts, NO_ANCHORING } from "../../model/anchor/anchoringFacts.ts";
import { AnchorControls, type AnchorControlsCallbacks, type AnchorControlsParts } from "./anchorControls.ts";
import { type AnchorMenuCallbacks, anchorMenuEntries } from "./anchorMenu.ts";
import { ConfirmPress } from "./confirmPress.ts";
import { StatusChip } from "./statusChip.ts";
import { AlarmBanner, syncLine, type WatchLine } from "./watchSummary.ts";
import "./anchorConsole.css";

/** An optional one that is absent takes its control away. */
export interface AnchorConsoleCallbacks extends AnchorMenuCallbacks, AnchorControlsCallbacks {
  /** The main button: the next step of the anchoring, and at its second press the raising of the anchor. */
  readonly onMain: () => void;
  /** The Anchor button or the watch line: opens or closes the task. */
  readonly onAnchorTaskToggle: () => void;
  readonly onAnchorCancel: () => void;
  readonly onSilence: () => void;
  /** From the banner of a held alarm. */
  readonly onMoveToBoat: () => void;
  /** Sends an anchor once more that the watch has not taken. */
  readonly onTryAgain?: () => void;
  readonly onSwingHeat?: (on: boolean) => void;
  /** The user is busy with the console. */
  readonly onActivity?: () => void;
}

export interface AnchorConsoleParts extends AnchorControlsParts {
  readonly bar: MainBar;
  /** The chip of the position that the present step is measured with. */
  readonly measureChip?: HTMLElement;
}

const MAIN_WORDS = {
  chart: "anchorConsole.modeChart",
  anchoring: "anchorConsole.modeAnchoring",
  setting: "anchorConsole.modeSetting",
  anchored: "anchorConsole.modeAnchored",
} as const;

/** After a press nothing moves under the finger until it has gone. */
const RELEASE_MS = 300;

export class AnchorConsole {
  private readonly callbacks: AnchorConsoleCallbacks;
  private readonly parts: AnchorConsoleParts;
  private readonly view = new View(() => this.sections());
  private readonly raising = new ConfirmPress(() => this.draw());
  private readonly alarmBanner: AlarmBanner;
  private readonly controls: AnchorControls;
  private readonly chip: StatusChip;
  private readonly menu: BarMenu;
  private facts = NO_ANCHORING;
  private isPressing = false;
  private release: ReturnType<typeof setTimeout> | undefined;

  constructor(callbacks: AnchorConsoleCallbacks, parts: AnchorConsoleParts) {
    this.callbacks = callbacks;
    this.parts = parts;
    this.controls = new AnchorControls(callbacks, parts);
    this.chip = new StatusChip(callbacks.onTryAgain);
    this.alarmBanner = new AlarmBanner({ ...callbacks, onRaise: () => this.pressRaise() }, this.raising);
    this.menu = new BarMenu({
      label: () => t("anchorConsole.anchorMenu"),
      entries: () => anchorMenuEntries(() => this.facts, callbacks),
    });
    this.menu.toggled.add(() => this.view.drawNow());
    this.view.root.className = "qm-console";
    for (const root of [this.view.root, this.taskRoot]) this.followPresses(root);
    parts.bar.standOver(this.view.root);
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

  get taskRoot(): HTMLElement {
    return this.controls.root;
  }

  focusAlarm(): void {
    this.controls.focusAlarm();
  }

  /** Takes what has changed. */
  show(changes: Partial<AnchoringFacts>): void {
    const before = this.facts;
    this.facts = { ...before, ...changes };
    const { mode, watch } = this.facts;
    if (mode !== before.mode) this.enterMode();
    // Each anchor has a heat of its own.
    if (watch?.anchor?.time !== before.watch?.anchor?.time) this.setHeat(false);
    this.draw();
  }

  private enterMode(): void {
    this.raising.ask(false);
    if (this.facts.mode === "chart") return;
    this.parts.bar.closeMenus();
    this.facts = { ...this.facts, raised: null };
  }

  // Presses -----------------------------------------------------------------------------------------------------------

  private pressMain(): void {
    if (this.facts.mode === "anchored") this.pressRaise();
    else this.callbacks.onMain();
  }

  private pressRaise(): void {
    this.raising.press(this.callbacks.onMain);
  }

  /** Where there is nothing to open yet, the button offers the ways to anchor. */
  private pressAnchor(button: Element): void {
    const { mode, arming, task, folded } = this.facts;
    const isIdle = mode === "chart" && arming === null;
    if (task === null && (isIdle || folded !== null)) this.menu.toggle(button);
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
    if (on === this.facts.isHeatShown) return;
    this.facts = { ...this.facts, isHeatShown: on };
    this.callbacks.onSwingHeat?.(on);
    this.draw();
  }

  // What it shows -----------------------------------------------------------------------------------------------------

  private draw(): void {
    const { facts } = this;
    if (!this.isPressing) this.chip.set(facts);
    this.view.root.toggleAttribute("data-open", facts.task !== null);
    this.alarmBanner.show(facts.watch);
    this.controls.show(facts);
    this.view.draw();
    this.menu.draw();
    this.parts.bar.draw();
  }

  private get isStep(): boolean {
    return this.facts.mode === "anchoring" || this.facts.mode === "setting";
  }

  /** On a small page, what the banner of an alarm says and offers too makes room for it. */
  private goes(): unknown {
    return this.alarmBanner.shape === null ? nothing : "console";
  }

  private sections(): unknown {
    const { arming, task, mode, isMeasuring, raised } = this.facts;
    const isOpen = task !== null;
    const isChipShown = arming === "late" || (this.isStep && isOpen);
    // The open menu offers the same, and needs the room.
    const isRestoreShown = raised !== null && !this.menu.isOpen;
    const measureChip = (isMeasuring && this.parts.measureChip) || null;
    return html`
      <div class="qm-console-restore" data-section="restore" ?hidden=${!isRestoreShown}>${this.restoreLine()}</div>
      <div data-section="line" data-goes=${this.goes()}>${this.watchLine()}</div>
      <div data-section="status" ?hidden=${!isChipShown}>${isChipShown ? this.chip.template() : nothing}</div>
      <div data-section="source" ?hidden=${!isOpen || measureChip === null}>${measureChip ?? nothing}</div>
      ${this.actionRow(isOpen && mode !== "chart")}
    `;
  }

  private restoreLine(): unknown {
    const { raised, previous } = this.facts;
    if (raised === null) return nothing;
    const { by: name } = raised;
    const again = html`<button type="button" class="qm-button" @click=${this.callbacks.onReanchor}>
      ${t("anchorConsole.reanchor")}
    </button>`;
    const words = name === null ? t("anchorConsole.raised") : t("anchorConsole.raisedBy", { name });
    return html`<span role="status">${words}</span>
      ${previous ? again : nothing}
      <button type="button" class="qm-button" @click=${() => this.show({ raised: null })}>${t("anchorConsole.notNow")}</button>`;
  }

  private watchLine(): unknown {
    const { watch, arming, task } = this.facts;
    const line = watch && syncLine({ state: watch, arming, taskOpen: task !== null });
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
    const { arming, watch, isHeatShown } = this.facts;
    if (!this.callbacks.onSwingHeat || arming !== null || !watch?.anchor) return nothing;
    const title = t("anchorConsole.heatTitle");
    return html`<button
      type="button"
      class="qm-button icon qm-heat-toggle"
      aria-label=${title}
      title=${title}
      aria-pressed=${isHeatShown}
      @click=${() => this.setHeat(!isHeatShown)}
    >${icon("heat")}</button>`;
  }

  private actionRow(isShown: boolean): unknown {
    const { mode } = this.facts;
    const isAsking = this.raising.isAsking && mode === "anchored";
    const words = t(isAsking ? "anchorConsole.confirm" : MAIN_WORDS[mode]);
    const look = isAsking ? "confirm" : mode === "anchored" ? "armed" : this.isStep ? "primary active" : "primary";
    return html`<div class="qm-console-action" ?hidden=${!isShown} data-goes=${this.goes()}>
      <button type="button" class="qm-button" ?hidden=${!this.isStep} @click=${this.callbacks.onAnchorCancel}>
        ${t("anchorConsole.back")}
      </button>
      <button
        type="button"
        class="qm-button qm-console-main ${look}"
        title=${isAsking ? t("anchorConsole.raiseConfirmTip") : ""}
        ${steadyPress(words, () => this.pressMain())}
      >${words}</button>
    </div>`;
  }

  private buttonLook(): BarButtonLook {
    const tone = this.facts.mode === "anchored" ? "armed" : this.isStep ? "active" : undefined;
    return {
      icon: "anchor",
      words: t("anchorConsole.anchorButton"),
      isOpen: this.facts.task !== null,
      ...(tone && { tone }),
    };
  }
}
