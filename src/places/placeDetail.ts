// What the backend tells of one place and of the user's own contributions, beyond what is published.
import { type LatLon, parsePlace } from "../geo.ts";
import { asText, isRecord, type JsonRecord, recordOf, recordsOf } from "../json.ts";
import { finiteOrNull, isFiniteNumber } from "../numbers.ts";
import { type PlacePhoto, parsePlacePhoto } from "./placeRecord.ts";
import { type PlaceReview, parseReview, type ReviewDraft, reviewDraftOf } from "./placeReview.ts";

export interface PlaceDetail {
  /** The credited author's. */
  readonly name: string | null;
  /**
   * True only where the backend sends exactly `true`; a missing or odd value means no.
   */
  readonly canEdit: boolean;
  readonly rev: number;
  /** The reason of the user's own report. */
  readonly myFlag: string | null;
  readonly rating_avg: number | null;
  readonly review_n: number;
  readonly photos: readonly PlacePhoto[];
  /**
   * Null unless the backend sends a review of the user's own with a text id.
   */
  readonly myReview: ReviewDraft | null;
  readonly reviews: readonly PlaceReview[];
}

export interface PlaceVersion {
  readonly rev: number;
  readonly at: number;
  readonly status: string;
  readonly by: string | null;
  readonly mine: boolean;
  readonly revertedTo: number | null;
  readonly suggestionBy: string | null;
  /**
   * Null where the row has no record of fields, so a version without them differs from one whose
   * fields are empty.
   */
  readonly fields: JsonRecord | null;
}

/** A change suggested for a place, by the user or to her. */
export interface Contribution {
  readonly id: string;
  readonly placeId: string;
  readonly placeName: string;
  /** Null where the backend does not tell it. */
  readonly spot: LatLon | null;
  readonly fields: JsonRecord;
  readonly note: string | null;
  readonly why: string | null;
  readonly by: string | null;
  readonly status: string;
  readonly at: number;
}

/**
 * A row with a status outside this list is dropped by `parseOwnPlace`, not shown with a guessed
 * one.
 */
const OWN_STATUS = ["live", "pending", "hidden", "removed"] as const;

export interface OwnPlaceRow {
  readonly id: string;
  readonly name: string;
  readonly kind: string;
  readonly lon: number;
  readonly lat: number;
  readonly description: string;
  readonly status: (typeof OWN_STATUS)[number];
  readonly at: number;
  readonly rating_avg: number | null;
  readonly review_n: number;
  /**
   * Set only for a live place with a pending change. A place that itself still has the status
   * "pending" does not count.
   */
  readonly changeWaiting: boolean;
  readonly declined: string | null;
}

/**
 * What `finiteOrNull` turns into null becomes 0 here, so readers cannot tell an unknown count,
 * revision or time from a real 0. Averages keep their null instead, because 0 would look like a
 * rating.
 */
const numberOr0 = (value: unknown): number => finiteOrNull(value) ?? 0;

/**
 * Lenient towards single entries: a photo or review that its parser refuses is left out, since
 * `flatMap` flattens the empty list put in its place, and the rest of the detail still shows.
 * `parsePlaceRecord` instead throws over one bad photo.
 */
export function parsePlaceDetail(id: string, detail: JsonRecord, reviews: unknown): PlaceDetail {
  const mine = recordOf(detail.my_review);
  return {
    name: asText(recordOf(detail.credit).name),
    canEdit: detail.can_edit === true,
    rev: numberOr0(detail.rev),
    myFlag: asText(recordOf(detail.my_flag).reason),
    rating_avg: finiteOrNull(detail.rating_avg),
    review_n: numberOr0(detail.review_n),
    photos: recordsOf(detail.photos).flatMap((photo) => parsePlacePhoto(photo) ?? []),
    myReview: typeof mine.id === "string" ? reviewDraftOf(mine.id, id, mine) : null,
    reviews: recordsOf(reviews).flatMap((review) => parseReview(review) ?? []),
  };
}

/**
 * Status falls back to an empty text and `revertedTo` to null, so one gap in a row does not lose
 * the version.
 */
export const parseVersion = (row: JsonRecord): PlaceVersion => ({
  rev: numberOr0(row.rev),
  at: numberOr0(row.at),
  status: asText(row.status) ?? "",
  by: asText(row.by),
  mine: row.mine === true,
  revertedTo: finiteOrNull(row.reverted_to),
  suggestionBy: asText(row.suggestion_by),
  fields: isRecord(row.fields) ? row.fields : null,
});

/** Where the place of a row about a place is. */
export const spotOfRow = ({ place_lat: lat, place_lon: lon }: JsonRecord): LatLon | null =>
  parsePlace({ lat, lon }) ?? null;

/**
 * Ids are made text whatever type they come in, so 7 becomes "7".
 */
export const parseContribution = (row: JsonRecord): Contribution => ({
  id: String(row.id),
  placeId: String(row.place_id),
  placeName: asText(row.place_name) ?? "",
  spot: spotOfRow(row),
  fields: recordOf(row.fields),
  note: asText(row.note),
  why: asText(row.why),
  by: asText(row.by),
  status: asText(row.status) ?? "",
  at: numberOr0(row.at),
});

/**
 * Null where the row cannot be listed or put on the chart: no text id or kind, an unknown status,
 * or a position that is not finite. Everything else has a fallback. The kind may be any text here;
 * it is not held against `PLACE_KINDS`.
 */
export function parseOwnPlace(row: unknown): OwnPlaceRow | null {
  if (!isRecord(row) || typeof row.id !== "string" || typeof row.kind !== "string") return null;
  // Finding the entry in the list, rather than testing the row's value, gives `status` its narrow
  // type without a cast.
  const status = OWN_STATUS.find((one) => one === row.status);
  const { id, kind, lon, lat } = row;
  if (!status || !isFiniteNumber(lon) || !isFiniteNumber(lat)) return null;
  // A reason of nothing but spaces trims to "", which `|| null` below turns into null, so
  // `declined` is either null or has words in it.
  const why = asText(recordOf(row.declined).why)?.trim();
  return {
    ...{ id, kind, lon, lat, status },
    name: asText(row.name) ?? "",
    description: asText(row.description) ?? "",
    at: numberOr0(row.at),
    rating_avg: finiteOrNull(row.rating_avg),
    review_n: numberOr0(row.review_n),
    changeWaiting: row.pending === true && status === "live",
    declined: why || null,
  };
}
