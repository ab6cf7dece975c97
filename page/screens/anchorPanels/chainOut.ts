// The length of chain let out, in steps.
import { html, nothing } from "lit-html";
import { ref } from "lit-html/directives/ref.js";
import { nextChainStep } from "../../../src/anchoring/rodeReach.ts";
import { t } from "../../../src/i18n/index.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { View } from "../../elements/view.ts";
import "./anchorPanels.css";

/**
 * With `m` null the number reads "don't know", yet the steps still work: with `from` at 25, plus
 * asks for the next step above 25.
 */
export interface ChainView {
  /** Metres as the user said; null while they are only worked out. */
  readonly m: number | null;
  /** What the steps start from. */
  readonly from: number;
  readonly warn: readonly string[];
  /** A question that must be answered before the change holds. */
  readonly confirm: string | null;
  readonly less: boolean;
  readonly more: boolean;
  /** "Don't know" can be said. */
  readonly forget: boolean;
}

export interface ChainOutCallbacks {
  /** None hides the stepper. */
  readonly view: () => ChainView | null;
  readonly maxRodeM: () => number;
  readonly onStep: (metres: number) => void;
  readonly onForget: () => void;
  readonly onConfirm: () => void;
}

/** Under the fold of a low panel nobody would know that the change waits. */
const bringIntoSight = (question?: Element) => question?.scrollIntoView({ block: "nearest" });

/**
 * Keeps no length of its own: each draw asks `callbacks.view()`, and a press just reports the
 * wish. The owner changes the length and must then call `refresh`, or the old number may stay and
 * the next press start from it again.
 */
export class ChainOut {
  private readonly callbacks: ChainOutCallbacks;
  private readonly drawn = new View(() => this.template());
  readonly root = this.drawn.root;

  constructor(callbacks: ChainOutCallbacks) {
    this.callbacks = callbacks;
    this.root.className = "qm-chain";
    this.root.dataset.least = "";
    this.root.setAttribute("role", "group");
  }

  refresh(): void {
    this.drawn.draw();
  }

  private template(): unknown {
    const { callbacks, root } = this;
    const view = callbacks.view();
    // The root stands outside what the template returns, so its hiding is set here by hand, and
    // lifted again once there is a view.
    root.hidden = view === null;
    if (view === null) return nothing;
    const title = t("anchorTools.chainOut");
    root.setAttribute("aria-label", title);
    // `view` is the one of this draw, while the greatest length is asked for at the press, so a
    // new limit counts without a redraw.
    const step = (direction: -1 | 1, sign: string, words: string, can: boolean) => html`<button
      type="button"
      class="qm-button"
      aria-label=${words}
      title=${words}
      ?disabled=${!can}
      @click=${() => callbacks.onStep(nextChainStep(view.from, direction, callbacks.maxRodeM()))}
    >${sign}</button>`;
    return html`
      <div class="qm-chain-head">
        <span>${title}</span>
        <button type="button" class="qm-link" ?hidden=${!view.forget} @click=${callbacks.onForget}>${t("anchorTools.dontKnow")}</button>
      </div>
      <div class="qm-chain-steps">
        ${step(-1, "−", t("anchorTools.lessChain"), view.less)}
        <output aria-live="polite" ?data-unset=${view.m === null}>${view.m === null ? t("anchorTools.dontKnow") : fmtLen0(view.m)}</output>
        ${step(1, "+", t("anchorTools.moreChain"), view.more)}
      </div>
      ${view.warn.map((line) => html`<p class="qm-chain-warn">${line}</p>`)}
      ${this.question(view.confirm)}
    `;
  }

  private question(words: string | null): unknown {
    if (words === null) return nothing;
    // `bringIntoSight` is one constant function, so `ref` calls it when the question appears and
    // not on each redraw, which would pull the page back while the user scrolls. It is called with
    // nothing when the question goes.
    return html`<div class="qm-chain-ask" role="alert" ${ref(bringIntoSight)}>
      <p>${words}</p>
      <button type="button" class="qm-button danger" @click=${this.callbacks.onConfirm}>${t("anchorTools.confirm")}</button>
    </div>`;
  }
}
