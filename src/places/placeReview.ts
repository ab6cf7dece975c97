// What a sailor says of a place that she visited.
import type { OutboxItem } from "../account/outboxItem.ts";
import { asText, isRecord, type JsonRecord, listOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { REVIEW_TOPICS, type ReviewTopic } from "./placeLimits.ts";
import { type PlacePhoto, parsePlacePhoto } from "./placeRecord.ts";

export interface PlaceReview {
  readonly id: string;
  readonly authorId: string | null;
  readonly name: string | null;
  readonly mine: boolean;
  /**
   * From 1 to 5 as given, or 0 where no usable rating came.
   */
  readonly rating: number;
  /** "2026-07" or a date of that month. */
  readonly visited: string | null;
  readonly edited: boolean;
  readonly topics: readonly ReviewTopic[];
  readonly body: string;
  readonly photos: readonly PlacePhoto[];
  readonly at: number;
}

export interface ReviewDraft {
  readonly id: string;
  readonly place: string;
  /** Whole stars; 0: none was chosen. */
  readonly rating: number;
  readonly body: string;
  /** "2026-07", or empty. */
  readonly month: string;
  readonly topics: readonly ReviewTopic[];
}

/**
 * Filters the fixed list rather than the given one, so the result is in the order of
 * `REVIEW_TOPICS`, without duplicates or unknown topics: ["food", "holding", "food"] gives
 * ["holding", "food"].
 */
export const topicsOf = (value: unknown): readonly ReviewTopic[] => {
  const given = listOf(value);
  return REVIEW_TOPICS.filter((topic) => given.includes(topic));
};

/**
 * A rating out of range is not pulled to the nearest end: 7 becomes 0, "none chosen", not 5.
 */
const starsOf = (value: unknown): number => (isFiniteNumber(value) && value >= 0 && value <= 5 ? value : 0);

/**
 * Only a missing text id loses the review; any other unusable field gets a fallback, and photos
 * that cannot be read are left out.
 */
export function parseReview(value: unknown): PlaceReview | null {
  if (!isRecord(value) || typeof value.id !== "string") return null;
  const { id, author_id, name, mine, rating, visited, edited, topics, body, photos, at } = value;
  return {
    id,
    authorId: asText(author_id),
    name: asText(name),
    mine: mine === true,
    rating: starsOf(rating),
    visited: asText(visited),
    edited: edited === true,
    topics: topicsOf(topics),
    body: asText(body) ?? "",
    photos: listOf(photos).flatMap((photo) => parsePlacePhoto(photo) ?? []),
    at: isFiniteNumber(at) ? at : 0,
  };
}

/** The form's values of a review that was written before: as the backend tells it, or as it waits. */
export function reviewDraftOf(id: string, place: string, row: JsonRecord): ReviewDraft {
  // `visited` may be a full date, but the draft keeps the month alone: the first seven characters
  // of "2026-07-14" are "2026-07". Absent, it becomes an empty text.
  const { rating, body, visited, topics } = row;
  return {
    ...{ id, place },
    rating: starsOf(rating),
    body: asText(body) ?? "",
    month: (asText(visited) ?? "").slice(0, 7),
    topics: topicsOf(topics),
  };
}

export function draftOfWrite({ args }: OutboxItem<"review_put">): ReviewDraft {
  // A waiting write has its values under `p_` names. Renamed to those of a backend row, they pass
  // the same checks in `reviewDraftOf`, so the form is filled alike from either source.
  const { p_id, p_place, p_rating: rating, p_body: body, p_visited: visited, p_topics: topics } = args;
  return reviewDraftOf(String(p_id), String(p_place), { rating, body, visited, topics });
}
