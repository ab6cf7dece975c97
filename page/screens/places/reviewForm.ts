// The form in which a sailor reviews a place.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { PLACE_LIMITS, REVIEW_TOPICS, type ReviewTopic } from "../../../src/places/placeLimits.ts";
import type { ReviewDraft } from "../../../src/places/placeReview.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { breaksTextRule } from "../../../src/places/textRule.ts";
import { typedMonth } from "../../../src/places/typedMonth.ts";
import { outboxFailureWords } from "../../../src/social/refusalWords.ts";
import { chooseByKeys } from "../../elements/focusKeys.ts";
import { View } from "../../elements/view.ts";
import type { Outbox } from "../../model/outbox/outbox.ts";
import type { PhotoStore } from "../../model/photos/photoStore.ts";
import type { DestinationCard } from "../compose/destinationCard.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";
import { PhotoPicker } from "../compose/photoPicker.ts";
import "./places.css";

/**
 * The earliest month that can be given as that of the visit, both in the field and in the check
 * before sending.
 */
const FIRST_MONTH = "1990-01";
const STARS = [1, 2, 3, 4, 5];

export interface ReviewHost {
  readonly form: DestinationCard;
  /**
   * `update` changes a write that is still held, `add` makes a new one, and `outcome` tells how it
   * went.
   */
  readonly outbox: Pick<Outbox, "add" | "update" | "items" | "outcome">;
  readonly photos: Pick<PhotoStore, "queue">;
}

interface ReviewOptions {
  /** Said at first: why it was not sent. */
  readonly problem?: string;
  /** How many photos may be added. */
  readonly room: number;
  /** It is there already. */
  readonly editing: boolean;
  /** The write that waits or was refused. */
  readonly item: string | null;
  /** Answers whether it was deleted. */
  readonly onDelete: (() => Promise<boolean>) | null;
}

/**
 * By the clock and time zone of the device. `getMonth` counts from 0 and the month is padded, so
 * March 2024 gives "2024-03", the form a month field takes.
 */
const monthNow = (): string => {
  const now = new Date();
  return `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, "0")}`;
};

/** Answers whether the review was sent or deleted: else the form was left. */
export function openReviewEditor(
  host: ReviewHost,
  place: ShownPlace,
  draft: ReviewDraft,
  options: ReviewOptions,
): Promise<boolean> {
  // Settled by the `done` of the form, with true after sending or deleting.
  return new Promise((resolve) => {
    // Nobody keeps the instance: its constructor opens the form, and the callbacks hold on to it.
    new ReviewForm(host, place, draft, options, resolve);
  });
}

/** Lives until it closes. */
class ReviewForm {
  private readonly host: ReviewHost;
  private readonly draft: ReviewDraft;
  private readonly options: ReviewOptions;
  /**
   * Two views, so that typing draws the foot again and leaves the fields alone.
   */
  private readonly view = new View(() => this.template());
  private readonly foot = new View(() => this.footTemplate());
  /**
   * Kept as an element and placed into the template, which leaves its text and cursor alone when
   * the view is drawn.
   */
  private readonly words = document.createElement("textarea");
  private readonly month = document.createElement("input");
  /**
   * Null when the review can take no more photos.
   */
  private readonly picker: PhotoPicker | null;
  /**
   * Closes the form with an answer; the clean-up in the constructor follows from it.
   */
  private readonly end: (isDone: boolean) => void;
  /**
   * A copy, so that toggling does not touch the draft.
   */
  private readonly topics: Set<ReviewTopic>;
  private rating: number;
  /**
   * The write this form stands for. Set anew by `put`, so that sending again after a refusal
   * changes that write instead of adding a second one.
   */
  private item: string | null;
  private problem: string;
  private isBusy = false;
  /**
   * Turns the label of the send button into the one for sending again.
   */
  private wasRefused: boolean;

  constructor(
    host: ReviewHost,
    place: ShownPlace,
    draft: ReviewDraft,
    options: ReviewOptions,
    done: (isDone: boolean) => void,
  ) {
    this.host = host;
    this.draft = draft;
    this.options = options;
    this.rating = draft.rating;
    this.topics = new Set(draft.topics);
    this.item = options.item;
    this.problem = options.problem ?? "";
    // By undefined and not by emptiness: a problem without words still counts as a refusal.
    this.wasRefused = options.problem !== undefined;
    this.view.root.className = "qm-places-form";
    this.foot.root.className = "qm-compose-foot";
    const { words, month } = this;
    words.className = "qm-input";
    words.rows = 4;
    words.maxLength = PLACE_LIMITS.reviewLength;
    words.value = draft.body;
    // Typing clears the last problem, and the draw that comes with it checks the text rule and the
    // send button again.
    words.addEventListener("input", () => this.say(""));
    // The placeholder shows how to write a month in browsers that give a plain text field for this
    // type. These ignore `min` and `max` too, so `visited` checks the range itself.
    Object.assign(month, {
      type: "month",
      min: FIRST_MONTH,
      max: monthNow(),
      value: draft.month,
      placeholder: monthNow(),
      className: "qm-input",
    });
    month.addEventListener("input", () => this.say(""));
    this.picker =
      options.room > 0
        ? new PhotoPicker({
            max: options.room,
            title: () => place.name,
            say: (problem) => this.say(problem ?? ""),
            changed: () => this.foot.draw(),
          })
        : null;
    const { name } = place;
    // Comes last, as it needs the views, the fields and the picker. It returns the function that
    // ends the form.
    this.end = host.form.openForm<boolean>({
      title: () => t(options.editing ? "places.form.titleEdit" : "places.form.title", { name }),
      parts: [this.view.root, this.foot.root],
      words: { key: `review:${place.id}`, fields: [words] },
      dismissed: false,
      // Runs however the form ends: both views and the picker are closed before the answer is
      // passed on.
      done: (isDone) => {
        this.view.close();
        this.foot.close();
        this.picker?.close();
        done(isDone);
      },
    });
  }

  /**
   * Sets the line above the buttons; an empty string clears it. The foot is drawn either way,
   * which callers use to refresh the buttons.
   */
  private say(problem: string): void {
    this.problem = problem;
    this.foot.draw();
  }

  private get isRefused(): boolean {
    return breaksTextRule(this.words.value);
  }

  /** Empty when none is given; null when it can't be one. */
  private get visited(): string | null {
    // A field with input the browser can't read has an empty value as well. `badInput` tells this
    // from one left empty.
    const { value, validity } = this.month;
    if (value.trim() === "") return validity.badInput ? null : "";
    const month = typedMonth(value);
    // Written year first, months compare as text in the order of time: "1989-12" is below
    // "1990-01" and is turned down.
    return month !== null && month >= FIRST_MONTH && month <= monthNow() ? month : null;
  }

  /**
   * When the review can't be sent: no star chosen, words against the rule, a send or deletion
   * under way, or a picker still at work.
   */
  private get isOff(): boolean {
    return this.rating === 0 || this.isRefused || this.isBusy || this.picker?.busy === true;
  }

  /**
   * Checks, asks about a first contribution, then leaves the rest to `put`. Errors from there end
   * as words in the foot, with the form still open.
   */
  private async send(): Promise<void> {
    // The button is disabled by the same rule, but a second press may come before the foot is
    // drawn.
    if (this.isOff) return;
    const month = this.visited;
    // Null is a month that can't be right. The empty string goes on, since the month is optional.
    if (month === null) {
      this.say(t("places.form.month", { example: monthNow() }));
      this.month.focus();
      return;
    }
    // Before the first `await`, so that another press finds the form busy.
    this.isBusy = true;
    this.say("");
    try {
      // A no sends nothing and leaves the form as it was.
      if (await askFirstContribution()) await this.put(month);
    } catch (error) {
      this.say(t("places.notSentWhy", { why: error instanceof Error ? error.message : "" }));
    } finally {
      // Also after a refusal or an error, else the buttons would stay disabled.
      this.isBusy = false;
      this.foot.draw();
    }
  }

  /**
   * Puts the review in the outbox, queues the photos behind it, then waits for the outcome. A
   * refusal keeps the form open with the reason.
   */
  private async put(month: string): Promise<void> {
    const { host, draft, rating, words, topics } = this;
    // A month goes out as its first day: "2024-05" becomes "2024-05-01", and none becomes null.
    // The topics follow the order of `REVIEW_TOPICS`, not that in which they were pressed.
    const args = {
      ...{ p_id: draft.id, p_place: draft.place, p_rating: rating, p_body: words.value.trim() },
      p_visited: month === "" ? null : `${month}-01`,
      p_topics: REVIEW_TOPICS.filter((topic) => topics.has(topic)),
    };
    // Asked now, as the write may have left the outbox while the form was open.
    const isHeld = this.item !== null && host.outbox.items("review_put").some(({ id }) => id === this.item);
    const isUpdated = isHeld && this.item !== null && (await host.outbox.update("review_put", this.item, args));
    // If the write was gone, or could not be updated any more, the same review is added as a new
    // write. It keeps `p_id`, so it is still the same review.
    const id = isUpdated && this.item !== null ? this.item : await host.outbox.add("review_put", args);
    // Before the photos and the outcome, so that a later try knows the write even if one of these
    // fails.
    this.item = id;
    // At once: the page may close before the review has left.
    for (const photo of this.picker?.items ?? []) {
      // The photos belong to the review and not to the place. Each names the write it comes after
      // and keeps the id the picker gave it, also when it is sent again.
      const target = { kind: "place", place: draft.place, review: draft.id } as const;
      await host.photos.queue(target, photo.enc, { after: id, id: photo.id });
    }
    const state = await host.outbox.outcome(id);
    // Anything but a refusal ends the form, including a write that still waits: the outbox has it
    // from here.
    if (state?.state !== "failed") {
      this.end(true);
      return;
    }
    this.wasRefused = true;
    this.say(t("places.notSentWhy", { why: outboxFailureWords(state, "review_put") }));
  }

  /**
   * The question and the deletion are up to `onDelete`. The form closes if the review is gone,
   * else its buttons come back.
   */
  private async remove(): Promise<void> {
    if (this.isBusy) return;
    this.isBusy = true;
    this.foot.draw();
    const isGone = await this.options.onDelete?.();
    this.isBusy = false;
    if (isGone) this.end(true);
    else this.foot.draw();
  }

  /**
   * Draws both: the stars change in the view, and the first choice may enable the send button in
   * the foot.
   */
  private chooseStars(rating: number): void {
    this.rating = rating;
    this.view.draw();
    this.foot.draw();
  }

  private toggle(topic: ReviewTopic): void {
    // `delete` answers whether the topic was there, so one call both tests and removes. The foot
    // is left alone, as sending does not depend on topics.
    if (!this.topics.delete(topic)) this.topics.add(topic);
    this.view.draw();
  }

  private template(): unknown {
    // `words` and `month` are live elements. Their labels are set here at each draw, so that they
    // follow the language.
    const { rating, topics, words, month, picker } = this;
    words.placeholder = t("places.form.words");
    words.setAttribute("aria-label", t("places.form.words"));
    // One star at a time can be reached with the tab key, as in any radio group, and the arrow
    // keys do the rest: the chosen one, or the first while the rating is 0. With a rating of 3,
    // stars 1 to 3 are lit but just the third is checked.
    const star = (n: number) => html`<button
      type="button"
      class="qm-star"
      role="radio"
      aria-checked=${n === rating}
      aria-label=${t("places.stars", { n })}
      tabindex=${n === Math.max(rating, 1) ? 0 : -1}
      ?data-lit=${n <= rating}
      @click=${() => this.chooseStars(n)}
    >★</button>`;
    return html`
      <p class="qm-hint">${t("places.form.lead")}</p>
      <div class="qm-field">
        ${t("places.starsLabel")}
        <div class="qm-stars" role="radiogroup" aria-label=${t("places.starsLabel")} @keydown=${chooseByKeys}>
          ${STARS.map(star)}
        </div>
      </div>
      <label class="qm-field">${t("places.visitedLabel")}${month}</label>
      <div class="qm-field">
        ${t("places.form.topics")}
        <div class="qm-places-kinds">
          ${REVIEW_TOPICS.map(
            (topic) => html`<button
              type="button"
              class="qm-button qm-places-kind"
              aria-pressed=${topics.has(topic)}
              @click=${() => this.toggle(topic)}
            >${t(`places.topic.${topic}`)}</button>`,
          )}
        </div>
      </div>
      ${words} ${picker ? html`${picker.root}<p class="qm-hint">${t("posts.photos.peopleLine")}</p>` : nothing}
    `;
  }

  private footTemplate(): unknown {
    const { options, problem, wasRefused } = this;
    // The text rule comes before any other problem, as it blocks sending until the words change.
    const said = this.isRefused ? t("places.textRule") : problem;
    // Sending again after a refusal comes before saving, even for a review that was there already.
    const label = wasRefused ? "places.sendAgain" : options.editing ? "places.save" : "places.form.send";
    return html`
      <p class="qm-status" role="status" data-error>${said}</p>
      <div class="qm-actions">
        ${
          options.onDelete
            ? html`<button type="button" class="qm-button danger" ?disabled=${this.isBusy} @click=${() => this.remove()}>
                ${t("places.form.delete")}
              </button>`
            : nothing
        }
        <button type="button" class="qm-button primary" ?disabled=${this.isOff} @click=${() => this.send()}>
          ${t(label)}
        </button>
      </div>
    `;
  }
}
