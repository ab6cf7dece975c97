// How a review reads, on the card of a place and in the list of all.
import { html, nothing } from "lit-html";
import { fixed, t } from "../../../src/i18n/index.ts";
import { visitMonth } from "../../../src/places/placeLines.ts";
import type { PlaceExcerpt } from "../../../src/places/placeRecord.ts";
import type { PlaceReview } from "../../../src/places/placeReview.ts";

/**
 * How many stars a row has, full and empty together.
 */
const MOST_STARS = 5;

/** "★ 4.5 · 3 reviews" */
export const ratingWords = (average: number, count: number): string =>
  `★ ${fixed(average, 1)} · ${t("places.reviewCount", { n: count })}`;

/**
 * Rounds to whole stars: 3.4 gives three full and two empty ones, and the label says 3 too. The
 * rating must round to 0 to 5, since `repeat` throws on a negative count.
 */
export function stars(rating: number): unknown {
  const n = Math.round(rating);
  return html`<span role="img" aria-label=${t("places.stars", { n })}>${"★".repeat(n)}${"☆".repeat(MOST_STARS - n)}</span>`;
}

/**
 * What the backend told, or the user's own with what waits in the outbox laid over it.
 */
export interface ShownReview extends PlaceReview {
  /** That the backend does not have it, or why. */
  readonly note?: string;
}

interface RowParts {
  /** Opens the reviewer's page, where there is one. */
  readonly openPerson?: ((id: string) => void) | null;
  /**
   * Already drawn by the caller, so that the row need not know about places or accounts.
   */
  readonly photos?: unknown;
  readonly report?: (() => void) | undefined;
}

/**
 * Used with just a review it gives a plain row: no link, photos or report button.
 */
export function reviewRow(review: ShownReview, { openPerson, photos, report }: RowParts = {}): unknown {
  const { mine, name, authorId, rating, visited, edited, topics, body, note } = review;
  // The user's own review says "you" whatever its name; a missing name gets general words.
  const who = mine ? t("places.you") : (name ?? t("places.aSailor"));
  // Needs somewhere to go, an id and a name. The user's own is not linked.
  const isLink = openPerson && authorId !== null && name !== null && !mine;
  const head = isLink
    ? html`<button type="button" class="qm-link" @click=${() => openPerson(authorId)}>${who}</button>`
    : html`<b>${who}</b>`;
  // Without a month to show, the line leaves out the visit along with its dot.
  const month = visitMonth(visited);
  const said = topics.map((topic) => t(`places.topic.${topic}`)).join(", ");
  return html`<article class="qm-review">
    <p>
      ${head} · ${stars(rating)}${month ? ` · ${t("places.visited", { month })}` : ""}${edited ? ` · ${t("places.edited")}` : ""}
    </p>
    ${said ? html`<p class="qm-hint">${t("places.page.goodFor", { topics: said })}</p>` : nothing}
    ${body ? html`<p class="qm-places-words">${body}</p>` : nothing} ${photos ?? nothing}
    ${note ? html`<p class="qm-places-notice">${note}</p>` : nothing}
    ${report ? html`<button type="button" class="qm-link" @click=${report}>${t("places.report")}</button>` : nothing}
  </article>`;
}

/**
 * The short kind: an excerpt has no author id, topics or photos here, so there is nothing to link,
 * edit or report.
 */
export function excerptRow({ name, rating, body, visited }: PlaceExcerpt): unknown {
  const month = visitMonth(visited);
  return html`<article class="qm-review">
    <p><b>${name ?? t("places.aSailor")}</b> · ${stars(rating)}${month ? ` · ${t("places.visited", { month })}` : ""}</p>
    ${body ? html`<p class="qm-places-words">${body}</p>` : nothing}
  </article>`;
}
