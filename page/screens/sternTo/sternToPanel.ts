// What the stern-to tool says and asks: the plan's two lengths, the call of the drop, and when the boat is tied up.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { View } from "../../elements/view.ts";
import { SettingSliders } from "../settings/settingRows.ts";
import "../anchorPanels/anchorPanels.css";
import "./sternTo.css";

/**
 * Draws the panel of the stern-to tool from one set of facts and passes what the user does back
 * through callbacks. It computes no lengths or calls itself: each show() replaces the facts as a
 * whole and redraws. Whether lead is null decides between its two phases, the one that asks for
 * the next step on the chart and the one with sliders, readiness and the button for being tied up.
 * Before the first show() it draws nothing.
 */
export interface SternToCallbacks {
  readonly onSternM: (metres: number) => void;
  readonly onChainM: (metres: number) => void;
  readonly onRedo: () => void;
  readonly onTied: () => void;
  readonly onTest: () => void;
  readonly onCancel: () => void;
  readonly onHelp: () => void;
}

export interface SternToFacts {
  /** The next thing to do on the chart; null once the quay is known. */
  readonly lead: string | null;
  /** How many points of the quay were tapped. */
  readonly taps: number;
  /** The call of the drop: a few large words, and what goes with them. */
  readonly call: { readonly value: string; readonly detail: string; readonly isNow: boolean } | null;
  /**
   * The flag only picks the tone of the line, while the text is shown either way, once lead is
   * null.
   */
  readonly ready: { readonly ready: boolean; readonly text: string };
  readonly notes: readonly string[];
  readonly refusal: string | null;
  readonly sternM: number;
  readonly chainM: number;
  /**
   * The upper end of the chain slider. It comes with the facts and may change from one show() to
   * the next, unlike the fixed limit for the stern.
   */
  readonly maxChainM: number;
}

const STERN_MAX_M = 15;

export class SternToPanel {
  private readonly callbacks: SternToCallbacks;
  private readonly view = new View(() => this.template());
  /**
   * Fields are initialised in the order they are written, so this one has to stay below view.
   */
  readonly root = this.view.root;
  private readonly sliders = new SettingSliders(() => this.view.draw());
  /**
   * Kept apart from the facts so that a new show() doesn't lose it. The caller makes and owns the
   * element; the template only puts it in its place, and null takes it out.
   */
  private source: HTMLElement | null = null;
  private facts: SternToFacts | null = null;

  constructor(callbacks: SternToCallbacks) {
    this.callbacks = callbacks;
    this.root.className = "qm-card qm-place-bar qm-stern-to";
  }

  show(facts: SternToFacts): void {
    this.facts = facts;
    this.view.draw();
  }

  setSource(chip: HTMLElement | null): void {
    this.source = chip;
    this.view.draw();
  }

  private template(): unknown {
    const { facts, callbacks } = this;
    if (!facts) return nothing;
    const { lead, call, ready, notes, refusal, taps } = facts;
    const isPlanned = lead === null;
    // Gives the three buttons at the foot one form; look is an extra class, empty for a plain
    // button.
    const button = (run: () => void, words: string, look = "") =>
      html`<button type="button" class="qm-button ${look}" @click=${run}>${words}</button>`;
    // The lead, the call and the status lines stay in the page and are only hidden, so their
    // expressions are evaluated even without a value: call?.value then yields undefined, which lit
    // renders as nothing. The sliders and the last two buttons, in contrast, are left out
    // altogether until they apply.
    return html`
      <p class="qm-stern-lead" ?hidden=${isPlanned}><strong>${lead}</strong></p>
      <div class="qm-stern-call" role="group" aria-label=${t("anchorTools.dropCall")} ?data-now=${call?.isNow} ?hidden=${!call}>
        <strong>${call?.value}</strong><span>${call?.detail}</span>
      </div>
      <p class="qm-place-line" data-tone=${ready.ready ? "ok" : "bad"} role="status" ?hidden=${!isPlanned}>${ready.text}</p>
      <p class="qm-place-line" data-tone="bad" role="alert" ?hidden=${refusal === null}>${refusal}</p>
      ${notes.map((note) => html`<p class="qm-hint">${note}</p>`)}
      ${isPlanned ? this.lengths(facts) : nothing}
      ${this.source ?? nothing}
      <div class="qm-stern-ways">
        <button type="button" class="qm-link" @click=${callbacks.onTest}>${t("anchorTools.testCall")}</button>
        <button type="button" class="qm-link" @click=${callbacks.onHelp}>${t("anchorTools.howItWorks")}</button>
      </div>
      <div class="qm-place-actions qm-in-sight">
        ${button(callbacks.onCancel, t("anchorTools.cancel"))}
        ${taps > 0 ? button(callbacks.onRedo, t("anchorTools.redoLine")) : nothing}
        ${isPlanned ? button(callbacks.onTied, t("anchorTools.tiedUp"), "primary") : nothing}
      </div>
    `;
  }

  /**
   * Both sliders run from 0 in steps of 1 metre. The values shown are those of the facts, so a
   * moved slider reaches the caller through its callback, and the caller has to answer with a new
   * show() for the facts here to follow.
   */
  private lengths({ sternM, chainM, maxChainM }: SternToFacts): unknown {
    const { onSternM, onChainM } = this.callbacks;
    // The key does double duty: it tells the rows apart and completes the name of the label, so
    // "chain" reads anchorTools.chain. A new row therefore needs a message of the same name.
    const row = (key: "sternGap" | "chain", value: number, max: number, set: (metres: number) => void) =>
      this.sliders.row({
        ...{ key, label: t(`anchorTools.${key}`), range: { min: 0, max, step: 1 }, value, set },
        words: fmtLen0,
      });
    return [row("sternGap", sternM, STERN_MAX_M, onSternM), row("chain", chainM, maxChainM, onChainM)];
  }
}
