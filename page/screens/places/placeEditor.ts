// The form in which a place is described: for a new one, for changes, and for changes suggested to others.
import { html, nothing } from "lit-html";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { kindLabel, PLACE_KINDS, type PlaceKind } from "../../../src/places/placeKinds.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import { breaksTextRule } from "../../../src/places/textRule.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { chooseByKeys } from "../../elements/focusKeys.ts";
import { View } from "../../elements/view.ts";
import "./places.css";

export interface PlaceDraft extends LatLon {
  readonly kind: PlaceKind;
  readonly name: string;
  readonly description: string;
}

/**
 * What the form starts from. Kind and position may still be missing here, unlike in a PlaceDraft.
 */
export interface PlaceStart {
  readonly kind: PlaceKind | null;
  readonly at: LatLon | null;
  readonly name: string;
  readonly words: string;
}

interface EditorOptions {
  /** The strip that picks photos. */
  readonly photos?: HTMLElement;
  /** It says that the place stays on the chart once it is checked. */
  readonly stays?: boolean;
  /**
   * Called when a field is typed in or a kind is chosen, but not when the pin moves.
   */
  readonly changed: () => void;
}

export interface PlaceMatch {
  readonly name: string;
  readonly open: () => void;
  /** It is another place: send it all the same. */
  readonly different: () => void;
}

/**
 * The two fields are made once and put into each drawing as the same elements, so a redraw keeps
 * what was typed. Their values are the only store of name and words, while `kind` and `at` are
 * held here.
 */
export class PlaceEditor {
  /**
   * Stands before `root`, which reads it: fields are set up in the order in which they are
   * written.
   */
  readonly view = new View(() => this.template());
  readonly root = this.view.root;
  readonly nameField = document.createElement("input");
  readonly wordsField = document.createElement("textarea");
  kind: PlaceKind | null;
  at: LatLon | null;
  /** What the photos lack, in words. */
  refused: string | null = null;
  private readonly options: EditorOptions;
  private match: PlaceMatch | null = null;

  constructor({ kind, at, name, words }: PlaceStart, options: EditorOptions) {
    this.kind = kind;
    this.at = at;
    this.options = options;
    this.root.className = "qm-places-form";
    const { nameField, wordsField } = this;
    nameField.className = "qm-input";
    // This limits typing only. A longer text that is set by code, such as the name below, isn't
    // cut.
    nameField.maxLength = PLACE_LIMITS.nameLength;
    nameField.value = name;
    wordsField.className = "qm-input";
    wordsField.maxLength = PLACE_LIMITS.wordsLength;
    wordsField.rows = 3;
    wordsField.value = words;
    for (const field of [nameField, wordsField]) field.addEventListener("input", () => this.typed());
  }

  /** Why it can't be sent as it is; null while nothing is wrong. */
  get problem(): string | null {
    // The rule for the text comes first, then what the photos lack. A missing name, kind or pin
    // isn't reported here, so null doesn't mean that the form is ready.
    return breaksTextRule(this.wordsField.value) ? t("places.textRule") : this.refused;
  }

  get ready(): boolean {
    const { kind, nameField, wordsField } = this;
    // A name of spaces alone counts as empty. Neither the pin nor `refused` is looked at, so a
    // caller that needs a position has to check `draft` as well.
    return kind !== null && nameField.value.trim() !== "" && !breaksTextRule(wordsField.value);
  }

  /** Null without a kind or a pin. */
  get draft(): PlaceDraft | null {
    const { kind, at, nameField, wordsField } = this;
    // The name goes out as typed, without trimming. `at` is tested as an object, so a position at
    // latitude 0 and longitude 0 still counts.
    return kind && at && { kind, lat: at.lat, lon: at.lon, name: nameField.value, description: wordsField.value };
  }

  moveTo(at: LatLon): void {
    // Redraws for the new position but doesn't call `changed`: whoever moves the pin knows of it
    // already.
    this.at = at;
    this.view.draw();
  }

  showMatch(match: PlaceMatch | null): void {
    this.match = match;
    // Drawn at once because the next step looks for the box in the page. With null there is no box
    // to find, and nothing scrolls.
    this.view.drawNow();
    // On a low screen it would stand below what is in sight.
    this.root.querySelector(".qm-places-match")?.scrollIntoView({ block: "nearest" });
  }

  close(): void {
    this.view.close();
  }

  private typed(): void {
    // Typing clears what was said about the photos. It has to go before `changed`, so that a
    // redraw from there no longer shows it.
    this.refused = null;
    this.options.changed();
  }

  private choose(kind: PlaceKind): void {
    // Set before `changed` is called, since the composer reads the kind from there.
    this.kind = kind;
    this.view.draw();
    this.options.changed();
  }

  private template(): unknown {
    const { kind, at, nameField, wordsField, options, match } = this;
    // Labels are set on each drawing and not once in the constructor, so they follow what `t`
    // gives at that time.
    nameField.placeholder = t("placeEdits.form.name");
    nameField.setAttribute("aria-label", t("placeEdits.form.name"));
    wordsField.placeholder = t("placeEdits.form.wordsHint");
    wordsField.setAttribute("aria-label", t("placeEdits.form.words"));
    // Only one button of the group can be reached with Tab, and chooseByKeys handles the keys
    // within it. With the third kind chosen this is 2, so that button gets tabindex 0 and the
    // others -1. Without a kind, or with one that isn't listed (indexOf gives -1), it is 0: the
    // first button can be reached, though none is checked.
    const chosen = Math.max(0, kind ? PLACE_KINDS.indexOf(kind) : 0);
    const kinds = PLACE_KINDS.map(
      (one, i) => html`<button
        type="button"
        class="qm-button qm-places-kind"
        role="radio"
        aria-checked=${one === kind}
        tabindex=${i === chosen ? 0 : -1}
        @click=${() => this.choose(one)}
      >${t(kindLabel(one))}</button>`,
    );
    // The status line is drawn even when empty, so that a screen reader already knows the region
    // when words appear in it. The caution hint depends on the kind, which is why `choose` must
    // redraw.
    return html`
      <div class="qm-places-kinds" role="radiogroup" aria-label=${t("placeEdits.kindOfPlace")} @keydown=${chooseByKeys}>
        ${kinds}
      </div>
      ${nameField} ${wordsField}
      ${options.photos ? html`${options.photos}<p class="qm-hint">${t("posts.photos.peopleLine")}</p>` : nothing}
      <p class="qm-hint"><b>${at ? positionTexts(at).join(" ") : ""}</b> ${t("placeEdits.tapToMove")}</p>
      ${options.stays ? html`<p class="qm-hint">${t("placeEdits.form.stays")}</p>` : nothing}
      ${kind === "caution" ? html`<p class="qm-hint">${t("placeEdits.form.caution")}</p>` : nothing}
      ${match ? this.matchBox(match) : nothing}
      <p class="qm-status" role="status" data-error>${this.problem ?? ""}</p>
    `;
  }

  /**
   * The box stays until `showMatch` is called with null; its buttons don't take it away
   * themselves.
   */
  private matchBox({ name, open, different }: PlaceMatch): unknown {
    return html`<div class="qm-places-match" role="status">
      <p>${t("places.mayExist", { name })}</p>
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${open}>${t("placeEdits.openMatch", { name })}</button>
        <button type="button" class="qm-button" @click=${different}>${t("placeEdits.different")}</button>
      </div>
    </div>`;
  }
}
