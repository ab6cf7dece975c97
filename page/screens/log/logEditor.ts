// The form of a log entry: title, words, photos, the boat aboard which it was written, and its spot.
import { html } from "lit-html";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { SOCIAL_LIMITS } from "../../../src/social/sharingRules.ts";
import { type Follow, View } from "../../elements/view.ts";
import "./log.css";

export interface LogBoat {
  readonly id: string;
  readonly name: string;
}

/**
 * `title`, `words`, `aboard`, `at` and `isSpotOut` are starting values, read once by the
 * constructor. `boats` is asked again at each drawing.
 */
export interface LogEditorOptions {
  readonly title: string;
  readonly words: string;
  /** The strip that picks photos. */
  readonly photos: HTMLElement;
  /** They may come while the form is open. */
  readonly boats: () => readonly LogBoat[];
  readonly followBoats: Follow;
  /** Absent: nobody chose one. */
  readonly aboard?: string | null | undefined;
  readonly at: LatLon | null;
  readonly isSpotOut: boolean;
  /**
   * Called after the editor has updated itself, so whoever listens can read the new state from it.
   */
  readonly changed: () => void;
}

/**
 * Stands for null among the values of the select, which can only be strings. No boat may have it
 * as its id.
 */
const NO_BOAT = "";

/**
 * The text lives in the two fields themselves, the rest in the public members. What the user does
 * in the form ends in `changed`; an owner that sets `at` or `refused` from outside has to draw the
 * view itself, and `changed` isn't called then.
 */
export class LogEditor {
  readonly view: View;
  readonly root: HTMLElement;
  /**
   * Made once and placed into each drawing, so a redraw keeps the text and the cursor.
   */
  readonly titleField = document.createElement("input");
  readonly wordsField = document.createElement("textarea");
  /** What the photos lack, in words. */
  refused: string | null = null;
  /** Undefined: the first one of the boats. */
  chosen: string | null | undefined;
  /**
   * Kept also while the spot is left out, so that adding it again brings back the same position.
   */
  at: LatLon | null;
  /** It is tied to no place. */
  isSpotOut: boolean;
  private readonly options: LogEditorOptions;

  constructor(options: LogEditorOptions) {
    this.options = options;
    this.view = new View(() => this.template(), { follows: [options.followBoats] });
    this.root = this.view.root;
    this.chosen = options.aboard;
    this.at = options.at;
    this.isSpotOut = options.isSpotOut;
    this.root.className = "qm-log-form";
    const { titleField, wordsField } = this;
    // The limit holds for what the user types. A longer text that is set from the options stays
    // whole.
    titleField.maxLength = SOCIAL_LIMITS.titleLength;
    titleField.value = options.title;
    wordsField.maxLength = SOCIAL_LIMITS.wordsLength;
    wordsField.rows = 4;
    wordsField.value = options.words;
    for (const field of [titleField, wordsField]) {
      field.className = "qm-input";
      // Setting `value` by code fires no input event, so filling the fields above doesn't count as
      // a change.
      field.addEventListener("input", () => this.changed());
    }
  }

  get hasWords(): boolean {
    return this.titleField.value.trim() !== "" || this.wordsField.value.trim() !== "";
  }

  /**
   * Worked out at each reading. While nobody has chosen and no boats have come, it is null; once a
   * list a, b arrives, it is a. A chosen null stays null whatever arrives.
   */
  get aboard(): string | null {
    return this.chosen === undefined ? (this.options.boats()[0]?.id ?? null) : this.chosen;
  }

  /**
   * The refusal goes first, so the drawing no longer shows it; any edit of the form clears it.
   */
  private changed(): void {
    this.refused = null;
    this.view.draw();
    this.options.changed();
  }

  private template(): unknown {
    const { titleField, wordsField, options, aboard, refused } = this;
    titleField.placeholder = t("posts.titleField");
    titleField.setAttribute("aria-label", t("posts.titleField"));
    wordsField.placeholder = t("posts.wordsLabel");
    wordsField.setAttribute("aria-label", t("posts.wordsLabel"));
    const boats = options.boats();
    // The count shows from `wordsCountedFrom` characters on, that number included. `length` counts
    // UTF-16 units as `maxLength` does, so the shown number and the limit agree.
    const { wordsLength: max, wordsCountedFrom } = SOCIAL_LIMITS;
    const { length } = wordsField.value;
    const choose = ({ target }: Event) => {
      if (!(target instanceof HTMLSelectElement)) return;
      // From here on `chosen` is no longer undefined, so boats that come later can't change the
      // selection.
      this.chosen = target.value === NO_BOAT ? null : target.value;
      this.changed();
    };
    // Compared with the settled boat, so the first one appears selected before anybody has chosen.
    const option = (value: string, words: string) =>
      html`<option value=${value} ?selected=${value === (aboard ?? NO_BOAT)}>${words}</option>`;
    return html`
      ${titleField} ${wordsField}
      <p class="qm-hint" ?hidden=${length < wordsCountedFrom}>${t("posts.compose.count", { n: length, max })}</p>
      ${options.photos}
      <p class="qm-hint">${t("posts.photos.peopleLine")}</p>
      <p class="qm-status" role="status" data-error>${refused ?? ""}</p>
      <label class="qm-field" ?hidden=${boats.length === 0}>
        ${t("boatPage.log.boat")}
        <select class="qm-input" @change=${choose}>
          ${boats.map(({ id, name }) => option(id, name))} ${option(NO_BOAT, t("boatPage.log.noBoat"))}
        </select>
      </label>
      ${this.spot()}
    `;
  }

  private spot(): unknown {
    const { at, isSpotOut } = this;
    // Two reasons lead to the same words: the user left the spot out, or there is no position at
    // all. In the second case the button is hidden, as there is nothing to add.
    const isOut = isSpotOut || !at;
    const turn = () => {
      this.isSpotOut = !isSpotOut;
      this.changed();
    };
    const words = isOut
      ? t("posts.compose.noSpot")
      : html`<b>${positionTexts(at).join(" ")}</b> ${t("posts.tapToMove")}`;
    return html`<p class="qm-line">
      ${words}
      <button type="button" class="qm-link" ?hidden=${!at} @click=${turn}>
        ${t(isOut ? "posts.compose.addSpot" : "posts.compose.leaveSpotOut")}
      </button>
    </p>`;
  }
}
