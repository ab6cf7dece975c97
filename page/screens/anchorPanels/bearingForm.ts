// Places the anchor by a bearing and a distance, measured now.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { round } from "../../../src/numbers.ts";
import { lengthUnit, M_PER_FT, toDisplay } from "../../../src/units.ts";
import { segments } from "../../elements/segments.ts";
import { View } from "../../elements/view.ts";
import "./anchorPanels.css";

/** By the true or the magnetic north. */
export type BearingRef = "T" | "M";

/**
 * `check` is asked on each draw and once more before placing, so it must be cheap and change
 * nothing. An empty field reaches it as NaN, and nothing else here stops that from going on to
 * `onPlace`.
 */
export interface BearingFormCallbacks {
  readonly check: (
    bearing: number,
    ref: BearingRef,
    distM: number,
  ) => { readonly ok: boolean; readonly error?: string };
  readonly onPlace: (bearing: number, ref: BearingRef, distM: number) => void;
  readonly onCancel: () => void;
}

export class BearingForm {
  private readonly callbacks: BearingFormCallbacks;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private ref: BearingRef = "M";
  /**
   * What `fill` last wrote, handed to the inputs as their default. What the user types stays in
   * the inputs and is read back through `values`.
   */
  private filled = { bearing: "", distance: "" };
  private from: string | null = null;
  private source: HTMLElement | null = null;

  constructor(callbacks: BearingFormCallbacks) {
    this.callbacks = callbacks;
    this.root.className = "qm-card qm-place-bar";
    this.root.setAttribute("role", "region");
  }

  get isOpen(): boolean {
    return this.root.isConnected;
  }

  /**
   * Reads the inputs themselves. Before the first draw there are none, and an empty one gives NaN,
   * so both numbers may be NaN. The distance comes back in metres whatever unit is shown: 100
   * typed in feet gives about 30.48.
   */
  get values(): { readonly bearing: number; readonly distM: number } {
    const [bearing, distance] = this.inputs().map(({ valueAsNumber }) => valueAsNumber);
    const distM = (distance ?? Number.NaN) * (lengthUnit() === "ft" ? M_PER_FT : 1);
    return { bearing: bearing ?? Number.NaN, distM };
  }

  /**
   * `distM` is in metres and is shown in the user's unit, rounded. The draw comes at once, so that
   * the inputs exist; their `value` is then set by hand, since a changed default does not replace
   * what was already typed. That draw still checked the old numbers, hence the second one.
   */
  fill(bearing: number, ref: BearingRef, distM: number): void {
    this.ref = ref;
    this.filled = { bearing: String(bearing), distance: String(round(toDisplay(distM), 1)) };
    this.view.drawNow();
    const [bearingInput, distanceInput] = this.inputs();
    if (bearingInput) bearingInput.value = this.filled.bearing;
    if (distanceInput) distanceInput.value = this.filled.distance;
    this.refresh();
  }

  /** To be called when the position that it measures from is new. */
  refresh(): void {
    this.view.draw();
  }

  /**
   * Enter comes here past the disabled button, so the numbers are checked anew. When they fail,
   * the redraw shows the reason.
   */
  place(): void {
    const { bearing, distM } = this.values;
    if (this.callbacks.check(bearing, this.ref, distM).ok) this.callbacks.onPlace(bearing, this.ref, distM);
    else this.refresh();
  }

  /** `from`: the source in words; this device when none are given. */
  setSource(chip: HTMLElement | null, from: string | null = null): void {
    this.source = chip;
    this.from = from;
    this.view.draw();
  }

  /**
   * The bearing and the distance are found by their place, so their fields must stay the first two
   * inputs in the template, before the segments and the chip.
   */
  private inputs(): readonly HTMLInputElement[] {
    return [...this.root.querySelectorAll("input")];
  }

  private template(): unknown {
    const { callbacks, ref, source } = this;
    this.root.setAttribute("aria-label", t("anchorTools.bearingAndDistance"));
    const { bearing, distM } = this.values;
    const { ok, error = "" } = callbacks.check(bearing, ref, distM);
    const refs = [
      { value: "T", words: t("anchorTools.true") },
      { value: "M", words: t("anchorTools.magnetic") },
    ] as const;
    // The number is left as typed: 90 true becomes 90 magnetic, not the same direction converted.
    const chooseRef = (next: BearingRef) => {
      this.ref = next;
      this.refresh();
    };
    const onEnter = (event: KeyboardEvent) => {
      if (event.key === "Enter") this.place();
    };
    const field = (
      label: string,
      aria: string,
      unit: string,
      max: string | null,
      value: string,
    ) => html`<label class="qm-field">
      ${label}
      <span class="qm-measure">
        <input
          class="qm-input"
          type="number"
          inputmode="decimal"
          min="0"
          max=${max ?? nothing}
          step="1"
          aria-label=${aria}
          .defaultValue=${value}
          @input=${() => this.refresh()}
          @keydown=${onEnter}
        />
        <span>${unit}</span>
      </span>
    </label>`;
    return html`
      <p class="qm-hint">${t("anchorTools.fromLead", { from: this.from ?? t("anchorTools.thisDevice") })}</p>
      <div class="qm-place-fields">
        ${field(t("anchorTools.bearing"), t("anchorTools.bearingAria"), "°", "359.9", this.filled.bearing)}
        ${field(t("anchorTools.distance"), t("anchorTools.distanceAria"), lengthUnit(), null, this.filled.distance)}
        ${segments<BearingRef>(t("anchorTools.bearingRef"), refs, ref, chooseRef)}
      </div>
      <p class="qm-place-line" role="status" data-tone="bad" ?hidden=${ok}>${error}</p>
      ${source ?? nothing}
      <div class="qm-place-actions qm-in-sight">
        <button type="button" class="qm-button" @click=${callbacks.onCancel}>${t("anchorTools.back")}</button>
        <button type="button" class="qm-button primary" ?disabled=${!ok} @click=${() => this.place()}>
          ${t("anchorTools.placeAnchor")}
        </button>
      </div>
    `;
  }
}
