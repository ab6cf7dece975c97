// What the user may do about her own review of a place.

import type { OutboxState } from "../../../src/account/outboxItem.ts";
import { t } from "../../../src/i18n/index.ts";
import type { PlaceDetail } from "../../../src/places/placeDetail.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import { draftOfWrite, type PlaceReview, type ReviewDraft } from "../../../src/places/placeReview.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { outboxFailureWords } from "../../../src/social/refusalWords.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import type { Outbox } from "../../model/outbox/outbox.ts";
import { timeId } from "../../run/timeId.ts";
import type { PlaceAction } from "./placeCard.ts";
import { openReviewEditor, type ReviewHost } from "./reviewForm.ts";
import type { ShownReview } from "./reviewRows.ts";

export interface ReviewActionsHost extends ReviewHost {
  /**
   * Widens the outbox of the form: the actions here also need the state of a write and the means
   * to drop it.
   */
  readonly outbox: ReviewHost["outbox"] & Pick<Outbox, "state" | "remove">;
  /**
   * A function, so that the account is read when the actions are made and not when the host was.
   */
  readonly account: () => string | null;
  /** The review was sent or deleted. */
  readonly closed: (placeId: string) => void;
  /** What was read of the place no longer holds. */
  readonly changed: (placeId: string) => void;
}

interface PendingReview {
  readonly item: string;
  readonly state: OutboxState;
  readonly draft: ReviewDraft;
}

/** The last one that the backend does not have. */
export function pendingReviewWrite(
  { outbox }: Pick<ReviewActionsHost, "outbox">,
  placeId: string,
): PendingReview | null {
  // The last one counts, as a later write for the same place holds the newer words.
  const item = outbox.items("review_put").findLast(({ args }) => args.p_place === placeId);
  const state = item && outbox.state(item.id);
  // An item without a state is treated as if there were none.
  return item && state ? { item: item.id, state, draft: draftOfWrite(item) } : null;
}

/** The account deleted her review, and the backend has not heard of it or refused. */
const reviewDeletion = (
  outbox: Pick<Outbox, "items" | "state">,
  placeId: string,
): { readonly item: string; readonly review: string; readonly state: OutboxState } | null => {
  const item = outbox.items("review_delete").findLast(({ args }) => args.p_place === placeId);
  const state = item && outbox.state(item.id);
  // The check of `rpc` narrows the type, so that `args.p_id` can be read as the id of the review.
  return item?.rpc === "review_delete" && state ? { item: item.id, review: item.args.p_id, state } : null;
};

/** What the backend tells, with the user's own as she wrote or deleted it last. */
export function reviewsNow(
  outbox: ReviewActionsHost["outbox"],
  placeId: string,
  told: readonly PlaceReview[],
): readonly ShownReview[] {
  const deletion = reviewDeletion(outbox, placeId);
  // A refused deletion leaves the review in sight, as the backend still has it. One that waits
  // hides it already.
  const isDeleted = ({ id }: PlaceReview) => deletion?.review === id && deletion.state.state !== "failed";
  const reviews = told.filter((review) => !isDeleted(review));
  const pending = pendingReviewWrite({ outbox }, placeId);
  if (!pending) return reviews;
  const { draft, state } = pending;
  const { id, rating, body, month: visited, topics } = draft;
  // Null stands for a write that merely waits. A failed one gets the reason in its note.
  const why = state.state === "failed" ? outboxFailureWords(state, "review_put") : null;
  const note = why === null ? t("places.notSentYet") : t("places.notSentWhy", { why });
  // Keeps what a draft lacks, such as the photos and the author, from the told review. A review
  // the backend does not know starts from the blank one.
  const before = reviews.find((review) => review.id === id) ?? NEW_REVIEW;
  const own = { ...before, id, rating, body, visited, topics, note };
  // The user's own goes first. With "other" and "mine" told and a write for "mine" pending, the
  // result is the pending "mine", then "other". The blank review is in no list, so for a new one
  // the filter drops nothing.
  return [own, ...reviews.filter((review) => review !== before)];
}

/**
 * Stands in for a told review when the user's first one has not been sent. Declared below its
 * reader, which works because it is read when `reviewsNow` runs and not while the module loads.
 */
const NEW_REVIEW = { authorId: null, name: null, mine: true, edited: false, photos: [], at: 0 } as const;

/**
 * Gives one action at most, which opens the form to write or to edit, depending on what is there.
 */
export function reviewActions(
  host: ReviewActionsHost,
  place: ShownPlace,
  detail: PlaceDetail | null,
): readonly PlaceAction[] {
  const account = host.account();
  // No review without an account, nor of a place the user added herself.
  if (account === null || place.author_id === account || place.own?.added) return [];
  const pending = pendingReviewWrite(host, place.id);
  const deletion = reviewDeletion(host.outbox, place.id);
  // A deletion that waits counts as done, so the review the backend still tells is not offered for
  // editing. If it was refused, the review is back.
  const isKept = deletion === null || deletion.state.state === "failed";
  const held = isKept ? (detail?.myReview ?? null) : null;
  const isThere = pending !== null || held !== null;
  const open = async () => {
    // The unsent draft comes before the one the backend holds, as it is newer. A blank draft gets
    // its id here, before anything is sent, and the rating 0 keeps the form from sending until a
    // star is chosen.
    const draft = pending?.draft ??
      held ?? { id: timeId(), place: place.id, rating: 0, body: "", month: "", topics: [] };
    // Either write may have been refused; that of the review is looked at first.
    const refused = [pending?.state, deletion?.state].find((state) => state?.state === "failed");
    // Looked up for its photos, which take from the room. A new review finds none and has the full
    // `PLACE_LIMITS.photos`.
    const mine = detail?.reviews.find(({ id }) => id === draft.id);
    const isDone = await openReviewEditor(host, place, draft, {
      ...(refused && { problem: t("places.notSentWhy", { why: outboxFailureWords(refused, "review_put") }) }),
      room: Math.max(0, PLACE_LIMITS.photos - (mine?.photos.length ?? 0)),
      editing: isThere,
      item: pending?.item ?? null,
      onDelete: isThere ? () => remove(host, place.id, pending, held) : null,
    });
    // Left without sending or deleting, the form changes nothing for the host.
    if (isDone) host.closed(place.id);
  };
  return [{ label: t(isThere ? "places.yourReview" : "places.review"), run: () => void open() }];
}

/** Of the write that waits, and of what the backend has. Answers whether it is gone. */
async function remove(
  host: ReviewActionsHost,
  placeId: string,
  pending: PendingReview | null,
  held: ReviewDraft | null,
): Promise<boolean> {
  const isSure = await confirmDialog({
    title: t("places.deleteReviewTitle"),
    lead: t("places.deleteReviewLead"),
    yes: t("places.delete"),
    danger: true,
  });
  if (!isSure) return false;
  try {
    // Dropping the write may come too late, if it has left the outbox meanwhile. The answer
    // decides below whether the backend has to be told.
    const isDropped = pending !== null && (await host.outbox.remove(pending.item));
    // An earlier deletion, waiting or refused, makes way for the new one, so that two don't stand
    // in the outbox.
    const before = reviewDeletion(host.outbox, placeId);
    if (before) await host.outbox.remove(before.item);
    // A review the backend holds must be deleted there, whatever became of the pending write.
    // Without one, a dropped write leaves nothing to delete and the id is null; a write that could
    // not be dropped may have arrived, so the id of its draft is used.
    const id = held?.id ?? (isDropped ? null : pending?.draft.id);
    if (id) await host.outbox.add("review_delete", { p_id: id, p_place: placeId });
    // After the outbox has taken the changes, so that whoever reads the place again finds them
    // there.
    host.changed(placeId);
    return true;
  } catch (error) {
    const lead = error instanceof Error ? error.message : "";
    await confirmDialog({ title: t("places.reviewNotDeleted"), lead, yes: t("places.first.ok"), no: null });
    // The form stays open on false, and the user can try again.
    return false;
  }
}
