// Asks once for the boat's draft and length, which the alarms need.
import { html } from "lit-html";
import { num, t } from "../../../src/i18n/index.ts";
import { round } from "../../../src/numbers.ts";
import { ASSUMED_DRAFT_M, ASSUMED_LOA_M, type BoatParams } from "../../../src/settings/boatParams.ts";
import { fmtLen, LABEL, lengthUnit, toDisplay } from "../../../src/units.ts";

export type BoatSize = Pick<BoatParams, "draft" | "loa">;

interface BoatSizeHost {
  readonly onSkip: () => void;
  readonly onSave: (size: BoatSize) => void;
}

export const boatSizeQuestion = (): string =>
  t("settings.boatSize.ask", { draft: fmtLen(ASSUMED_DRAFT_M), length: fmtLen(ASSUMED_LOA_M) });

/** In metres; null for an empty box. A comma is a decimal mark too. */
export function readLength(text: string): number | null {
  // Parsing stops at the first character that is no part of a number, so "2.1 m" reads as 2.1. An
  // empty or wordy text gives NaN, which fails the comparison below and comes out as null, just
  // like zero and negative lengths.
  const value = Number.parseFloat(text.trim().replace(",", "."));
  // `toDisplay(1, …)` is how many of the user's units make one metre, so dividing by it leads back
  // to metres.
  return value > 0 ? round(value / toDisplay(1, lengthUnit()), 2) : null;
}

export function boatSizeCard({ onSkip, onSave }: BoatSizeHost): unknown {
  // What is typed lives in this closure and is read when the user saves; typing redraws nothing.
  // Calling the function again starts with empty texts.
  const texts = { draft: "", loa: "" };
  const unit = LABEL[lengthUnit()];
  // The assumed size is a placeholder and not a value: a box left empty is saved as null, not as
  // the number it shows. `key` decides which text the box writes to, and the draft's box carries
  // the mark for focus.
  const box = (key: keyof BoatSize, label: string, assumedM: number) => html`<label class="qm-field">
    ${label}
    <input
      class="qm-input"
      inputmode="decimal"
      min="0"
      step="0.1"
      placeholder=${num(round(toDisplay(assumedM, lengthUnit()), 1))}
      ?data-focus=${key === "draft"}
      @input=${({ target }: Event) => {
        if (target instanceof HTMLInputElement) texts[key] = target.value;
      }}
    />
  </label>`;
  return html`
    <p>${boatSizeQuestion()}</p>
    ${box("draft", t("settings.boatSize.draft", { unit }), ASSUMED_DRAFT_M)}
    ${box("loa", t("settings.boatSize.length", { unit }), ASSUMED_LOA_M)}
    <div class="qm-actions">
      <button type="button" class="qm-button" @click=${onSkip}>${t("settings.boatSize.skip")}</button>
      <button
        type="button"
        class="qm-button primary"
        @click=${() => onSave({ draft: readLength(texts.draft), loa: readLength(texts.loa) })}
      >
        ${t("settings.boatSize.save")}
      </button>
    </div>
  `;
}
