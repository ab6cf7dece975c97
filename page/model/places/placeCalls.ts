// What the page asks the backend about single places at once, without the outbox.

import type { OutboxItem } from "../../../src/account/outboxItem.ts";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import {
  type Contribution,
  type OwnPlaceRow,
  type PlaceVersion,
  parseContribution,
  parseOwnPlace,
  parseVersion,
  spotOfRow,
} from "../../../src/places/placeDetail.ts";
import type { FlagReason } from "../../../src/places/placeLimits.ts";
import { type PlaceReview, parseReview } from "../../../src/places/placeReview.ts";
import { outboxFailureWords } from "../../../src/social/refusalWords.ts";
import { backendRead, labelledCall, notTaken } from "../../backend/backendCall.ts";
import { rpc } from "../../backend/backendClient.ts";
import { problemKind, problemWords } from "../../backend/backendProblem.ts";
import type { ListMember } from "./placeLists.ts";

// Reads. All of them fail with the words to show.

export const readPlaceHistory = async (placeId: string): Promise<readonly PlaceVersion[]> =>
  (await backendRead("place_history", { p_id: placeId }, "places.readHistoryFailed")).map(parseVersion);

/** Made by the user, or to her for places of her own. */
export const readContributions = async (received: boolean): Promise<readonly Contribution[]> => {
  const p_kind = received ? "received" : "suggestions";
  return (await backendRead("my_contributions", { p_kind }, "places.readSuggestionsFailed")).map(parseContribution);
};

/** What became of places that the user said are her business. */
export const readClaims = async (): Promise<readonly Contribution[]> =>
  (await backendRead("my_contributions", { p_kind: "claims" }, "places.readPlacesFailed")).map(parseContribution);

export const readOwnPlaces = async (): Promise<readonly OwnPlaceRow[]> =>
  (await backendRead("my_contributions", { p_kind: "places" }, "places.readPlacesFailed")).flatMap(
    (row) => parseOwnPlace(row) ?? [],
  );

export interface OwnReview extends PlaceReview {
  readonly placeId: string;
  readonly placeName: string;
  readonly spot: LatLon | null;
}

export const readOwnReviews = async (): Promise<readonly OwnReview[]> =>
  (await backendRead("my_contributions", { p_kind: "reviews" }, "places.readReviewsFailed")).flatMap((row) => {
    const review = parseReview(row);
    const place = { placeId: String(row.place_id), placeName: String(row.place_name ?? ""), spot: spotOfRow(row) };
    return review ? [{ ...review, ...place }] : [];
  });

/** A page of them, the newest first. `before`: the last one of the page before. */
export const readReviews = async (placeId: string, before: string | null): Promise<readonly PlaceReview[]> =>
  (await backendRead("place_reviews", { p_id: placeId, p_before: before }, "places.readAllReviewsFailed")).flatMap(
    (row) => parseReview(row) ?? [],
  );

// Writes. Each answers once the backend took it, and fails with why it did not.

async function send(name: string, args: object, like: OutboxItem["rpc"]): Promise<void> {
  const { problem } = await labelledCall(name, (signal) => rpc(name, args, signal), { problemOf: notTaken });
  if (!problem) return;
  const { message, hint: refusal } = problem;
  const isRefusal = problemKind(problem) === "server";
  const why = isRefusal
    ? outboxFailureWords({ state: "failed", message, refusal, match: null }, like)
    : problemWords(problem);
  throw new Error(why, { cause: problem });
}

interface WrongPlace {
  readonly place: string;
  readonly reason: FlagReason;
  readonly note: string;
  /** The place that it is a copy of. */
  readonly duplicate: string | null;
}

export async function reportWrongPlace({ place, reason, note, duplicate }: WrongPlace): Promise<void> {
  const args = { p_place: place, p_reason: reason, p_note: note, p_duplicate: duplicate };
  await send("place_flag", args, "place_suggest").catch((error) => {
    // The day's reports have words of their own.
    const isDayLimit = error instanceof Error && error.message === t("places.refusal.dayLimitSuggestions");
    throw isDayLimit ? new Error(t("places.refusal.dayLimitReports")) : error;
  });
}

export const claimPlace = (place: string, how: string, note: string): Promise<void> =>
  send("place_claim", { p_place: place, p_how: how, p_note: note }, "place_edit");

export const putBackVersion = (place: string, rev: number): Promise<void> =>
  send("place_put_back", { p_place: place, p_rev: rev }, "place_edit");

export const sendSuggestionAnswer = (id: string, accept: boolean, reason: string): Promise<void> =>
  send("suggestion_answer", { p_id: id, p_accept: accept, p_reason: reason }, "place_edit");

interface ListChange {
  readonly p_name?: string;
  readonly p_notes?: readonly { readonly place: string; readonly note: string }[];
  /** Places that go. */
  readonly p_remove?: readonly string[];
  readonly p_delete?: boolean;
}

export const changeList = (id: string, change: ListChange): Promise<void> =>
  send("list_change", { p_id: id, ...change }, "list_create");

/** `role`: null ends it. Whoever the list is shared with may end it too. */
export const shareList = (id: string, account: string, role: ListMember["role"] | null): Promise<void> =>
  send("list_share", { p_list: id, p_user: account, p_role: role }, "list_create");
