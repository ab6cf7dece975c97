// All reviews of a place, page by page.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { REVIEWS_A_PAGE } from "../../../src/places/placeLimits.ts";
import type { PlaceReview } from "../../../src/places/placeReview.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { View } from "../../elements/view.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import { readReviews } from "../../model/places/placeCalls.ts";
import { reportContent } from "../social/reportContent.ts";
import { placePhotos } from "./placePhotos.ts";
import { ratingWords, reviewRow } from "./reviewRows.ts";
import "./places.css";

export interface PlaceRating {
  /**
   * Null when there is no average to show; the line with the rating is then left out.
   */
  readonly avg: number | null;
  readonly n: number;
}

interface ReviewsHost {
  readonly tasks: TaskPanel;
  readonly account: () => string | null;
  readonly openPerson: (id: string, name: string) => void;
}

/**
 * The same key opens the panel and listens for its closing, so the two must agree.
 */
const TASK = "reviews";

/**
 * One page that is used again for each place: `open` sets it up, `read` adds a page of reviews at
 * a time, and the template draws what is there.
 */
export class ReviewsPage {
  private readonly host: ReviewsHost;
  private readonly view = new View(() => this.template());
  private place: ShownPlace | null = null;
  private rating: PlaceRating = { avg: null, n: 0 };
  private reviews: readonly PlaceReview[] = [];
  /** The last one read, which may have been reported since: the next page begins after it. */
  private last: string | null = null;
  /**
   * "reading" disables the button for more; "failed" shows a retry beside the reviews already
   * read.
   */
  private state: "reading" | "ready" | "failed" = "reading";
  private hasMore = false;
  /** Rises when the page opens or closes: an answer that was asked for before is dropped. */
  private turn = 0;

  constructor(host: ReviewsHost) {
    this.host = host;
    this.view.root.className = "qm-places-card";
    // Not shown until `open`.
    this.view.close();
    host.tasks.onClose(TASK, () => {
      // An answer that is still on its way finds another turn and is dropped.
      this.turn += 1;
      this.view.close();
    });
  }

  /**
   * Starts over with an empty list and a new turn before it reads, so nothing read for the former
   * place gets in.
   */
  open(place: ShownPlace, rating: PlaceRating, back: () => void): void {
    this.place = place;
    this.rating = rating;
    this.reviews = [];
    this.last = null;
    this.turn += 1;
    this.view.open();
    const title = () => t("places.reviewsOf", { name: place.name });
    // Opens with the same arguments and reads from the start again.
    const again = () => this.open(place, rating, back);
    this.host.tasks.open(TASK, title, [this.view.root], { back, backFrom: place.name, again });
    void this.read();
  }

  /**
   * Reads the page after `last` and adds it. The button for more, the retry and `open` all come
   * through here.
   */
  private async read(): Promise<void> {
    // Taken before the wait, since `open` may change all three meanwhile.
    const { place, turn, last } = this;
    if (!place) return;
    this.state = "reading";
    this.view.draw();
    try {
      const next = await readReviews(place.id, last);
      // The page was closed or opened anew while this read was on its way. Its reviews may belong
      // to another place.
      if (turn !== this.turn) return;
      this.reviews = [...this.reviews, ...next];
      // An empty page has no last review, so the former one stays.
      this.last = next.at(-1)?.id ?? last;
      // A full page suggests that there is more. If the reviews end just there, the next read
      // comes back empty and the button goes.
      this.hasMore = next.length >= REVIEWS_A_PAGE;
      this.state = "ready";
    } catch {
      if (turn !== this.turn) return;
      // The reviews and `last` stay as they were, so a retry asks for the same page.
      this.state = "failed";
    }
    this.view.draw();
  }

  private async report({ id, authorId, name }: PlaceReview): Promise<void> {
    // Without an author id the report concerns the review alone; a missing name gets general
    // words.
    const person = authorId ? { userId: authorId, name: name ?? t("places.thisSailor") } : null;
    const isSent = await reportContent("review", id, t("places.thisReview"), { ...(person && { person }) });
    if (!isSent) return;
    // Taken off this list at once. `last` is left alone, so the next page still begins in the
    // right place.
    this.reviews = this.reviews.filter((review) => review.id !== id);
    this.view.draw();
  }

  /**
   * Rows are keyed by id, so that each keeps its own elements when one before it goes.
   */
  private template(): unknown {
    const { place, rating, reviews, state, hasMore } = this;
    if (!place) return nothing;
    return html`
      ${rating.avg === null ? nothing : html`<p class="qm-line">${ratingWords(rating.avg, rating.n)}</p>`}
      <div>
        ${repeat(
          reviews,
          ({ id }) => id,
          (review) => this.row(place, review),
        )}
      </div>
      <p class="qm-line" role="status">${this.stateLine()}</p>
      ${
        hasMore
          ? html`<button type="button" class="qm-button" ?disabled=${state === "reading"} @click=${() => this.read()}>
              ${t("places.moreReviews")}
            </button>`
          : nothing
      }
      <p class="qm-hint">${t("places.reviewsNote")}</p>
    `;
  }

  /**
   * Says there are none when a read succeeded and the list is empty; with reviews in it, the line
   * stays empty.
   */
  private stateLine(): unknown {
    const { state, reviews } = this;
    if (state === "reading") return t("places.page.reading");
    if (state === "ready") return reviews.length === 0 ? t("places.page.none") : "";
    return html`${t("places.readAllReviewsFailed")}
      <button type="button" class="qm-link" @click=${() => this.read()}>${t("places.page.retry")}</button>`;
  }

  private row(place: ShownPlace, review: PlaceReview): unknown {
    const { host } = this;
    const { id, name, photos, mine } = review;
    const account = host.account();
    // Own reviews get the photos part even with none told, as some may still wait on this device.
    // Reporting needs an account and somebody else's review.
    return reviewRow(review, {
      openPerson: (person) => host.openPerson(person, name ?? ""),
      photos: photos.length > 0 || mine ? placePhotos({ place, photos, review: id, account }) : nothing,
      report: mine || account === null ? undefined : () => void this.report(review),
    });
  }
}
