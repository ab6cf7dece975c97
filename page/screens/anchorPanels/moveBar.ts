// The bar under the chart while the anchor or its circle is placed on it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { View } from "../../elements/view.ts";
import { gestureWords, onPointing } from "./pointing.ts";
import "./anchorPanels.css";

export interface MoveBarCallbacks {
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
  readonly onReset: () => void;
  /** The two other ways to place an anchor. */
  readonly onBearing: () => void;
  readonly onMarks: () => void;
}

/**
 * When `confirmFar` is given it is shown instead of `warn`, and it also changes the labels of the
 * buttons.
 */
export interface ShownProposal {
  readonly distM: number | null;
  readonly warn: string | null;
  /** A question that must be answered before the anchor is set so far away. */
  readonly confirmFar: string | null;
  readonly chain: string | null;
}

export class MoveBar {
  private readonly callbacks: MoveBarCallbacks;
  /**
   * The instruction names a gesture that depends on mouse or touch, so the view is given
   * `onPointing` to follow; otherwise the words would stay stale until the next setter draws.
   */
  private readonly view = new View(() => this.template(), { follows: [onPointing] });
  readonly root = this.view.root;
  private mode: "move" | "set" = "move";
  private isCrew = false;
  /** Where the proposed place came from. */
  private sub: string | null = null;
  /**
   * Holds finished words, not metres. An empty string means that the line shows no distance.
   */
  private dist = "";
  private warn: string | null = null;
  private isFar = false;
  private chain = "";
  private canConfirm = false;
  private hasReset = false;
  private source: HTMLElement | null = null;

  constructor(callbacks: MoveBarCallbacks) {
    this.callbacks = callbacks;
    this.root.className = "qm-card qm-place-bar";
  }

  /** `crew`: moving the circle moves only that of this device. */
  show(mode: "move" | "set", crew = false): void {
    // Starts a fresh placing: everything left by the last one goes except the source chip. Callers
    // must therefore set the sub, reset, chain or proposal after this call, or they are lost. The
    // mode is set first because the draw at the end of `setInfo` reads it. Confirming stays
    // disabled until `setInfo` or `setProposal` allows it.
    this.mode = mode;
    this.isCrew = crew;
    this.sub = null;
    this.isFar = false;
    this.hasReset = false;
    this.chain = "";
    this.setInfo(null, false, 0, false);
  }

  /**
   * Leaves the sub, the chain and the far question as they are. `rodeM` is read only when
   * `beyondRode` is true, which is why `show` can pass 0. An unknown distance is said in words
   * here, while `setProposal` leaves it out.
   */
  setInfo(distM: number | null, beyondRode: boolean, rodeM: number, canConfirm: boolean): void {
    this.dist =
      distM === null ? t("anchorTools.boatPositionUnknown") : t("anchorTools.distFromBoat", { dist: fmtLen0(distM) });
    this.warn = beyondRode ? t("anchorTools.beyondRode", { rode: fmtLen0(rodeM) }) : null;
    this.canConfirm = canConfirm;
    this.view.draw();
  }

  /**
   * Has no effect while a circle is being moved, so `isFar` can be true only in "set" mode. A
   * warning does not block: confirming is enabled even with a far question open, and the confirm
   * button then serves as the answer to it.
   */
  setProposal({ distM, warn, confirmFar, chain }: ShownProposal): void {
    if (this.mode !== "set") return;
    this.dist = distM === null ? "" : t("anchorTools.distFromBoat", { dist: fmtLen0(distM) });
    this.chain = chain ?? "";
    this.isFar = confirmFar !== null;
    const text = confirmFar ?? warn;
    this.warn = text === null ? null : t("anchorTools.warnLine", { text });
    this.canConfirm = true;
    this.view.draw();
  }

  setSub(words: string | null): void {
    this.sub = words;
    this.view.draw();
  }

  /**
   * A request in "set" mode is dropped, not remembered: the button stays hidden until this is
   * called again in "move" mode.
   */
  setReset(on: boolean): void {
    this.hasReset = on && this.mode === "move";
    this.view.draw();
  }

  /**
   * An empty string hides the chain line.
   */
  setChain(words: string): void {
    this.chain = words;
    this.view.draw();
  }

  setSource(chip: HTMLElement | null): void {
    this.source = chip;
    this.view.draw();
  }

  /**
   * The first match wins: a known origin of the place, then "set" mode, then the note for crew,
   * then the general words for moving the circle. The crew flag has no effect in "set" mode.
   */
  private instruction(): string {
    if (this.sub !== null) return t("anchorTools.dragToAdjust", { where: this.sub });
    const gesture = gestureWords();
    if (this.mode === "set") return t("anchorTools.dragAnchorOrGesture", { gesture });
    return this.isCrew ? t("anchorTools.crewMoveNote") : t("anchorTools.dragCircleOrGesture", { gesture });
  }

  private template(): unknown {
    const { callbacks, mode, warn, isFar, chain } = this;
    // A warning takes the whole line, so instruction and distance disappear while it stands.
    // Without one, the filter drops an empty distance, so that no separator is left hanging after
    // the instruction.
    const line = warn ?? [this.instruction(), this.dist].filter(Boolean).join(" · ");
    const done = mode === "move" ? "anchorTools.done" : isFar ? "anchorTools.setItThere" : "anchorConsole.modeSetting";
    return html`
      <p class="qm-place-chain" ?hidden=${chain === ""}>${chain}</p>
      <p class="qm-place-line" role="status" ?data-warn=${warn !== null}>${line}</p>
      ${this.source ?? nothing}
      <div class="qm-place-actions qm-in-sight">
        <button type="button" class="qm-button" @click=${callbacks.onCancel}>
          ${t(isFar ? "anchorTools.back" : "anchorTools.cancel")}
        </button>
        <button type="button" class="qm-button" ?hidden=${!this.hasReset} @click=${callbacks.onReset}>
          ${t("anchorTools.reset")}
        </button>
        <button type="button" class="qm-button primary" ?disabled=${!this.canConfirm} @click=${callbacks.onConfirm}>
          ${t(done)}
        </button>
      </div>
      <div class="qm-place-ways" ?hidden=${mode !== "set"} ?data-away=${isFar}>
        <button type="button" class="qm-link" @click=${callbacks.onBearing}>${t("anchorTools.bearingAndDistance")}</button>
        <button type="button" class="qm-link" @click=${callbacks.onMarks}>${t("anchorTools.fromThreePoints")}</button>
      </div>
    `;
  }
}
