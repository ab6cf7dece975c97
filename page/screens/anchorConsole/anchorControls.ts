// The body of the anchor's task: its circle, its alarm, the chain, and by which GPS all that is judged.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { AnchorSource } from "../../../src/watch/anchor/anchorSource.ts";
import { View } from "../../elements/view.ts";
import { type AnchoringFacts, NO_ANCHORING } from "../../model/anchor/anchoringFacts.ts";
import { AlarmSwitch } from "./alarmSwitch.ts";
import { type FromBowSettings, FromBowSliders } from "./fromBowSliders.ts";
import { RadiusControl } from "./radiusControl.ts";
import { PositionSourceChip } from "./sourcePicker.ts";
import { type SwingHeatCallbacks, SwingHeatOptions } from "./swingHeatOptions.ts";

/** An optional one that is absent takes its control away. */
export interface AnchorControlsCallbacks extends SwingHeatCallbacks {
  /**
   * The chip for choosing the GPS stands in the open task only when this is given.
   */
  readonly onSource?: (source: AnchorSource) => void;
  readonly onRadius: (radius: number) => void;
  readonly onAlarm: (on: boolean) => void;
  readonly onMoveCircle?: () => void;
  readonly onAdjustDropTime?: () => void;
}

export interface AnchorControlsParts {
  /** The stepper of the chain let out. */
  readonly chainOut?: HTMLElement;
  readonly fromBow?: FromBowSettings;
}

/**
 * The parts are built once and keep their own elements. show() hands them the facts, and
 * template() picks which of them stand on the page. A part that the present state leaves out is
 * still told what changes, so it is up to date when it comes back.
 */
export class AnchorControls {
  private readonly callbacks: AnchorControlsCallbacks;
  private readonly parts: AnchorControlsParts;
  private readonly view = new View(() => this.template());
  /**
   * Must stand after `view`, since fields are set in the order they are written.
   */
  readonly root = this.view.root;
  private readonly alarm: AlarmSwitch;
  private readonly radius: RadiusControl;
  private readonly source: PositionSourceChip;
  private readonly heat: SwingHeatOptions;
  private readonly fromBow: FromBowSliders | null;
  private facts = NO_ANCHORING;
  /** The radius that the anchor had when it was first seen. */
  private initialRadiusM: number | null = null;

  constructor(callbacks: AnchorControlsCallbacks, parts: AnchorControlsParts) {
    this.callbacks = callbacks;
    this.parts = parts;
    this.alarm = new AlarmSwitch(callbacks.onAlarm, () => this.view.draw());
    this.radius = new RadiusControl(callbacks.onRadius);
    // The chip is made in any case; template() leaves it out when there is no onSource.
    this.source = new PositionSourceChip((source) => callbacks.onSource?.(source), true);
    this.heat = new SwingHeatOptions(callbacks);
    this.fromBow = parts.fromBow ? new FromBowSliders(parts.fromBow) : null;
    this.root.className = "qm-anchor-task";
  }

  /**
   * Watch and heat are compared by identity, so a change has to arrive as a new object; one
   * altered in place would be passed over. showMark() comes after showWatch() because it reads the
   * radius that showWatch() may just have noted or cleared.
   */
  show(facts: AnchoringFacts): void {
    const before = this.facts;
    this.facts = facts;
    if (facts.watch !== before.watch) this.showWatch(facts);
    if (facts.heat !== before.heat) this.heat.show(facts.heat);
    this.showMark(facts.stayRadiusM);
    this.fromBow?.show(fromBowKinds(facts));
    this.view.draw();
  }

  /** On a phone the switch lies below what the panel shows first. */
  focusAlarm(): void {
    // Waits for a frame, so that a task just opened can be drawn first. Where the row is not on
    // the page, nothing happens.
    requestAnimationFrame(() => this.root.querySelector<HTMLElement>(".qm-alarm-row button")?.focus());
  }

  private showWatch({ watch, sources }: AnchoringFacts): void {
    // Without a watch everything stays as last told, the noted radius too.
    if (!watch) return;
    const { anchor, radius, source } = watch;
    // The first radius seen with an anchor is kept until a watch without an anchor arrives: noted
    // at 30 and then widened to 45, it stays 30 while the control is given 45.
    if (anchor === null) this.initialRadiusM = null;
    else this.initialRadiusM ??= radius;
    // Null while there is no anchor; apply() gets the radius either way.
    this.radius.setCurrent(anchor && radius);
    this.radius.apply(radius);
    this.source.set(sources, source);
  }

  private showMark(stayRadiusM: number | null): void {
    const { initialRadiusM } = this;
    // Words and value hang on the same test, so they agree. With 30 noted and a stay radius of 35
    // the mark is 30, "as set"; with nothing noted it is 35, "suggested".
    const key = initialRadiusM === null ? "anchorConsole.circleSuggested" : "anchorConsole.circleAsSet";
    this.radius.setMark(initialRadiusM ?? stayRadiusM, (radius) => t(key, { radius }));
  }

  private template(): unknown {
    const { parts, fromBow, callbacks } = this;
    const { mode, arming, task, isPlacing, isHeatShown, watch } = this.facts;
    if (isPlacing || task === null) return nothing;
    if (mode === "anchoring") return html`<p data-least>${t("anchorConsole.dropLead")}</p>${fromBow?.root ?? nothing}`;
    if (mode === "setting") return html`${parts.chainOut ?? nothing}${fromBow?.root ?? nothing}`;
    // The order of these tests matters: an anchor that the watch already shows outranks the
    // arming, and the full controls follow.
    if (arming !== null && !watch?.anchor) {
      // No circle and no alarm is on yet, and what the watch had before says nothing of this anchor.
      const words = t(arming === "late" ? "anchorConsole.armLateTitle" : "anchorConsole.armingTitle");
      return html`<p data-least role="status">${words}</p>`;
    }
    // Reached by every open task that no test above has caught, not by mode "anchored" alone. An
    // alarm of which nothing is known counts as on.
    return html`
      ${this.radius.root}
      ${this.alarm.row(watch?.alarmOff !== true)}
      ${parts.chainOut ?? nothing}
      ${callbacks.onSource ? this.source.root : nothing}
      ${fromBow?.root ?? nothing}
      ${isHeatShown ? this.heat.root : nothing}
      ${this.corrections()}
    `;
  }

  private corrections(): unknown {
    const { onMoveCircle, onAdjustDropTime } = this.callbacks;
    const button = (run: () => void, words: string) =>
      html`<button type="button" class="qm-button" @click=${run}>${words}</button>`;
    return html`<div class="qm-anchor-corrections">
      ${onMoveCircle ? button(onMoveCircle, t("anchorConsole.moveCircle")) : nothing}
      ${onAdjustDropTime && this.facts.isDropKnown ? button(onAdjustDropTime, t("anchorConsole.adjustDropTime")) : nothing}
    </div>`;
  }
}

/** Which distances from the bow count now: those of the positions that this device measured. */
function fromBowKinds(facts: AnchoringFacts): readonly ("drop" | "set")[] {
  const { mode, isPlacing, isStepOwn, isReview, isAnchorOwn } = facts;
  // While something is being placed no distance counts, whatever the step.
  if (isPlacing) return [];
  if (mode === "anchoring" && isStepOwn) return ["drop"];
  if (mode === "setting" && isStepOwn) return ["set"];
  // A step that is not this device's own ends here too: mode "setting" without isStepOwn gives an
  // empty list, unless an own anchor is under review.
  return isReview && isAnchorOwn ? ["drop", "set"] : [];
}
