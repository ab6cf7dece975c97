// Takes a depth that was measured at the boat, and has the chart's depths corrected by it.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { lengthUnit, M_PER_FT } from "../../../src/units.ts";
import { View } from "../../elements/view.ts";

/**
 * A small form with a view of its own, which its owner places through `root`. On submit the depth
 * is turned into metres and handed to `correct`; the answer is kept in `problem` and the form is
 * drawn again.
 */
export class CalibrationBox {
  private readonly correct: (measuredM: number) => string | null;
  /**
   * Null hides the status line, both before the first try and after a correction that was
   * accepted.
   */
  private problem: string | null = null;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;

  /** `correct` answers what speaks against it, in words. */
  constructor(correct: (measuredM: number) => string | null) {
    this.correct = correct;
  }

  private template(): unknown {
    return html`<form class="qm-setting" @submit=${this.submit}>
      <label class="qm-field">
        ${t("settings.measuredDepth")} (${lengthUnit()})
        <input class="qm-input" type="number" name="depth" inputmode="decimal" min="0" step="any" required />
      </label>
      <p class="qm-hint">${t("settings.measuredDepthHelp")}</p>
      <p class="qm-line" role="status" ?hidden=${this.problem === null}>${this.problem}</p>
      <button class="qm-button">${t("settings.correctChart")}</button>
    </form>`;
  }

  /**
   * An arrow function in a field, so that `this` is still the box when the form calls it as a
   * listener.
   */
  private readonly submit = (event: SubmitEvent): void => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const form = event.currentTarget;
    if (!(form instanceof HTMLFormElement)) return;
    const depth = Number(new FormData(form).get("depth"));
    // `correct` expects metres whatever the user's unit: 10 ft are handed on as 3.048.
    this.problem = this.correct(lengthUnit() === "ft" ? depth * M_PER_FT : depth);
    // A refused depth stays in the box so it can be amended; an accepted one is cleared.
    if (this.problem === null) form.reset();
    this.view.drawNow();
  };
}
