// What the user may do about her own review of a place.

import type { OutboxState } from "../../../src/account/outboxItem.ts";
import { t } from "../../../src/i18n/index.ts";
import type { PlaceDetail } from "../../../src/places/placeDetail.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import { draftOfWrite, type ReviewDraft } from "../../../src/places/placeReview.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { outboxFailureWords } from "../../../src/social/refusalWords.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import type { Outbox } from "../../model/outbox/outbox.ts";
import { deleteReview } from "../../model/places/placeCalls.ts";
import { timeId } from "../../run/timeId.ts";
import type { PlaceAction } from "./placeCard.ts";
import { openReviewEditor, type ReviewHost } from "./reviewForm.ts";

export interface ReviewActionsHost extends ReviewHost {
  readonly outbox: ReviewHost["outbox"] & Pick<Outbox, "state" | "remove">;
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
  const item = outbox.items("review_put").findLast(({ args }) => args.p_place === placeId);
  const state = item && outbox.state(item.id);
  return item && state ? { item: item.id, state, draft: draftOfWrite(item) } : null;
}

export function reviewActions(
  host: ReviewActionsHost,
  place: ShownPlace,
  detail: PlaceDetail | null,
): readonly PlaceAction[] {
  const account = host.account();
  if (account === null || place.author_id === account || place.own?.added) return [];
  const pending = pendingReviewWrite(host, place.id);
  const held = detail?.myReview ?? null;
  const isThere = pending !== null || held !== null;
  const open = async () => {
    const draft = pending?.draft ??
      held ?? { id: timeId(), place: place.id, rating: 0, body: "", month: "", topics: [] };
    const isFailed = pending?.state.state === "failed";
    const mine = detail?.reviews.find(({ id }) => id === draft.id);
    const isDone = await openReviewEditor(host, place, draft, {
      ...(isFailed && { problem: t("places.notSentWhy", { why: outboxFailureWords(pending.state, "review_put") }) }),
      room: Math.max(0, PLACE_LIMITS.photos - (mine?.photos.length ?? 0)),
      editing: isThere,
      item: pending?.item ?? null,
      onDelete: isThere ? () => remove(host, place.id, pending, held) : null,
    });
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
    const isDropped = pending !== null && (await host.outbox.remove(pending.item));
    if (held || !isDropped) await deleteReview(held?.id ?? pending?.draft.id ?? "");
    host.changed(placeId);
    return true;
  } catch (error) {
    const lead = error instanceof Error ? error.message : "";
    await confirmDialog({ title: t("places.reviewNotDeleted"), lead, yes: t("places.first.ok"), no: null });
    return false;
  }
}
