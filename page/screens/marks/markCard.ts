// The card of a mark: where it is, what the user wrote of it, and what can be done with it.
import { html, nothing } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { t } from "../../../src/i18n/index.ts";
import { MARK_ICONS, MARK_NAME_MAX, MARK_NOTE_MAX, type Mark, type MarkIcon } from "../../../src/route/mark.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { chooseByKeys } from "../../elements/focusKeys.ts";
import { markIcon } from "../../elements/markIcon.ts";
import { View } from "../../elements/view.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import type { MarksStore } from "../../model/marks/marksStore.ts";
import type { SpotFacts } from "../routes/spotFacts.ts";
import { leaveAtEnter } from "../routes/waypointCard.ts";
import { markSign } from "./markRow.ts";
import "./marks.css";

/**
 * The card changes name, note, icon and plan in `marks` itself; moving, deleting and undoing are
 * left to the owner, which gets the whole mark.
 */
export interface MarkCardOptions {
  readonly marks: MarksStore;
  readonly facts: SpotFacts;
  readonly plans: () => readonly Plan[];
  /** Answers its id. */
  readonly newPlan: () => string | undefined;
  /**
   * Further buttons for this mark, asked anew at each drawing and placed before those for moving
   * and deleting.
   */
  readonly actions: (mark: Mark) => readonly ChartMenuEntry[];
  readonly move: (mark: Mark) => void;
  readonly remove: (mark: Mark) => void;
  readonly undo: (mark: Mark) => void;
  readonly follows: readonly ((changed: () => void) => () => void)[];
}

/**
 * A value of the select that asks for a new plan instead of naming one, so no plan may have it as
 * its id.
 */
const NEW_PLAN = "new";

/**
 * Holds only the id of the mark and looks it up in the store at each drawing, so changes from
 * elsewhere appear by themselves. `deleted` is the exception: the whole mark is kept, to name it
 * and to hand it back to `undo`.
 */
export class MarkCard {
  private readonly options: MarkCardOptions;
  private readonly view: View;
  readonly root: HTMLElement;
  /**
   * Null while the card is closed. It stays after a deletion.
   */
  private id: string | null = null;
  /** It was deleted from this card a moment ago. */
  private deleted: Mark | null = null;
  /**
   * Stands in place of the line that tells whose the mark is, until another mark is opened or a
   * plan is chosen.
   */
  private note = "";

  constructor(options: MarkCardOptions) {
    this.options = options;
    const { marks, facts, follows } = options;
    // Wrapped in functions so that `onChange` is called on its own source; passed bare, it would
    // lose its `this`.
    const own = [marks, facts].map((source) => (changed: () => void) => source.onChange(changed));
    this.view = new View(() => this.template(), { follows: [...own, ...follows] });
    this.root = this.view.root;
    this.root.className = "qm-mark-card";
    this.view.close();
  }

  /** Of the mark that it shows, also right after its deletion. */
  get markId(): string | null {
    return this.id;
  }

  get isDeleted(): boolean {
    return this.deleted !== null;
  }

  /** `note`: what just happened to it. */
  open(mark: Mark, note = ""): void {
    this.id = mark.id;
    // Needed after an undo as well: while `deleted` is set, the template shows nothing but the
    // deletion.
    this.deleted = null;
    this.note = note;
    // Asks for the facts about the place of this mark; `close` drops them again.
    this.options.facts.ask(mark);
    this.view.open();
    this.view.drawNow();
  }

  showDeleted(mark: Mark): void {
    // `id` is left as it is, so the owner can still tell which mark the card is about.
    this.deleted = mark;
    this.view.drawNow();
  }

  close(): void {
    this.id = null;
    this.deleted = null;
    this.options.facts.drop();
    this.view.close();
  }

  private template(): unknown {
    const { deleted, options } = this;
    // Comes before the look into the store, where a deleted mark can no longer be counted on.
    if (deleted) {
      return html`<div role="status" data-least>
          <strong>${t("marks.deleted")}</strong>
          <p class="qm-line">${deleted.name || t("marks.unnamed")}</p>
        </div>
        <div class="qm-actions">
          <button type="button" class="qm-button primary" @click=${() => options.undo(deleted)}>
            ${t("marks.undo")}
          </button>
        </div>`;
    }
    const mark = this.id === null ? undefined : options.marks.item(this.id);
    // The mark may go from the store by another way than this card; then the card is drawn empty.
    if (!mark) return nothing;
    // Undefined also when the mark names a plan that isn't in the list. The head then reads as for
    // a mark without one, and the plan field tells that it is unavailable.
    const plan = options.plans().find(({ id }) => id === mark.planId);
    const whose = plan ? t("marks.partOfPlan", { plan: plan.name || t("marks.planUnnamed") }) : t("marks.onlyYou");
    const actions = options.actions(mark);
    // The name and note are keyed by the mark's id, so another mark gets new fields. Without that,
    // text typed for one mark but not yet saved could stand in the field of the next.
    return html`
      <div class="qm-mark-head" data-least>
        ${markSign(mark, plan !== undefined)}
        <p class="qm-line" role="status">${this.note || whose}</p>
      </div>
      ${keyed(mark.id, this.nameField(mark))} ${options.facts.rows()}
      <div class="qm-item-actions">
        ${actions.map(({ label, run }) => html`<button type="button" class="qm-button" @click=${run}>${label}</button>`)}
        <button type="button" class="qm-button" @click=${() => options.move(mark)}>${t("marks.move")}</button>
        <button type="button" class="qm-button danger" @click=${() => options.remove(mark)}>${t("marks.delete")}</button>
      </div>
      ${this.icons(mark)} ${keyed(mark.id, this.noteField(mark))} ${this.planField(mark)}
    `;
  }

  /**
   * Saved on the change event, so when the field is left and not at each key. lit sets `.value`
   * only when the bound value differs from the last one, so a redraw in between doesn't overwrite
   * what is being typed.
   */
  private nameField({ id, name }: Mark): unknown {
    return html`<input
      class="qm-input"
      maxlength=${MARK_NAME_MAX}
      aria-label=${t("marks.nameLabel")}
      placeholder=${t("marks.nameLabel")}
      .value=${name}
      @change=${this.written((text) => this.options.marks.change(id, { name: text }))}
      @keydown=${leaveAtEnter}
    />`;
  }

  private noteField({ id, note }: Mark): unknown {
    return html`<label class="qm-field">
      ${t("marks.note")}
      <textarea
        class="qm-input"
        rows="3"
        maxlength=${MARK_NOTE_MAX}
        aria-label=${t("marks.noteLabel")}
        .value=${note}
        @change=${this.written((text) => this.options.marks.change(id, { note: text }))}
      ></textarea>
    </label>`;
  }

  /**
   * Wraps `take` for either kind of text field and trims at both ends: " Bay " is saved as "Bay",
   * and blanks alone as an empty text.
   */
  private written(take: (text: string) => void): (event: Event) => void {
    return ({ target }) => {
      if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) take(target.value.trim());
    };
  }

  /**
   * A radio group with a single stop for the Tab key: only the chosen icon has tabindex 0. Moving
   * among the others is left to `chooseByKeys` on the group.
   */
  private icons(mark: Mark): unknown {
    const choose = (icon: MarkIcon) => this.options.marks.change(mark.id, { icon });
    const buttons = MARK_ICONS.map((icon) => {
      const name = t(`marks.icon.${icon}`);
      const isChosen = icon === mark.icon;
      return html`<button
        type="button"
        role="radio"
        aria-checked=${isChosen}
        aria-label=${name}
        tabindex=${isChosen ? 0 : -1}
        @click=${() => choose(icon)}
      >${markIcon(icon, name)}</button>`;
    });
    return html`<div class="qm-mark-icons" role="radiogroup" aria-label=${t("marks.iconChoice")} @keydown=${chooseByKeys}>
      ${buttons}
    </div>`;
  }

  private planField(mark: Mark): unknown {
    const { plans, newPlan, marks } = this.options;
    const known = plans();
    // The mark names a plan that the list doesn't have. It gets an option of its own, as the
    // select would otherwise show a wrong choice as the current one.
    const isAway = mark.planId !== null && !known.some(({ id }) => id === mark.planId);
    const choose = ({ target }: Event) => {
      if (!(target instanceof HTMLSelectElement)) return;
      // For a new plan its id is taken, or null if none was made. The option for no plan turns
      // into null as well.
      const planId = target.value === NEW_PLAN ? (newPlan() ?? null) : target.value || null;
      // Cleared before the change, so that the drawing it brings about tells the new plan in the
      // head and not the old note.
      this.note = "";
      marks.change(mark.id, { planId });
    };
    // A mark without a plan is compared as the value of the first option, since null can't be an
    // option's value.
    const option = (value: string, words: string) =>
      html`<option value=${value} ?selected=${value === (mark.planId ?? "")}>${words}</option>`;
    return html`<label class="qm-field">
      ${t("marks.plan")}
      <select class="qm-input" @change=${choose}>
        ${option("", t("marks.planNone"))}
        ${isAway ? option(mark.planId ?? "", t("marks.planUnavailable")) : nothing}
        ${known.map(({ id, name }) => option(id, name || t("marks.planUnnamed")))}
        ${option(NEW_PLAN, t("marks.newPlan"))}
      </select>
    </label>`;
  }
}
