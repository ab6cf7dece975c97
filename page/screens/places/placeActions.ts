// What the user may do with a place: by whose it is, and whether others see it already.

import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { PlaceDetail } from "../../../src/places/placeDetail.ts";
import { isUnsentAdd, type ShownPlace } from "../../../src/places/shownPlace.ts";
import { confirmDialog, openDialog } from "../../elements/dialogs.ts";
import type { ChartPlaces } from "../../model/places/chartPlaces.ts";
import type { PlaceLists } from "../../model/places/placeLists.ts";
import type { PlaceStandings } from "../../model/places/placeStandings.ts";
import { reportContent } from "../social/reportContent.ts";
import type { PlaceAction } from "./placeCard.ts";
import { type ChangeHost, type ChangeMode, openPlaceChangeForm } from "./placeChangeForm.ts";
import { openPlaceClaim } from "./placeClaim.ts";
import { openPlaceHistory } from "./placeHistory.ts";
import { openSaveToList } from "./saveToList.ts";
import { openPlaceFlagSheet } from "./wrongPlace.ts";

/**
 * Both action builders take the host anew at each call and keep nothing themselves; what they read
 * of it, such as the account, is as it stands at that moment.
 */
export interface PlaceActionsHost extends ChangeHost {
  readonly account: () => string | null;
  readonly places: ChartPlaces;
  readonly standings: PlaceStandings;
  readonly lists: PlaceLists;
  readonly closePlace: () => void;
  /** Aborts when the card closes. */
  readonly cardClosing: () => AbortSignal;
  /** What was read of the place no longer holds: read it anew. */
  readonly changed: (id: string) => void;
}

/** Kinds that a business has. */
const CLAIMABLE = new Set<string>(["harbour", "mooring", "restaurant", "shop", "services"]);

/**
 * Both flags must be true. A place that the user added but that is no longer pending falls through
 * to the ordinary cases.
 */
const isWaitingCheck = ({ own, pending }: ShownPlace): boolean => own?.added === true && pending === true;
/**
 * The null check comes first because a place without an author and a signed-out user would
 * otherwise match, null being equal to null.
 */
const isMine = (place: ShownPlace, { account }: Pick<PlaceActionsHost, "account">): boolean =>
  place.author_id !== null && place.author_id === account();

/**
 * The first case that fits decides, so their order matters: signed out, not sent yet, refused,
 * waiting for a check, one's own or editable, and last a suggestion. A new place whose sending
 * failed is thus treated as unsent and never reaches the refused case.
 */
export function placeOwnActions(
  host: PlaceActionsHost,
  place: ShownPlace,
  detail: PlaceDetail | null,
): readonly PlaceAction[] {
  if (host.account() === null) return [];
  const change = (mode: ChangeMode, label = t("placeEdits.change")): PlaceAction => ({
    label,
    run: () => openPlaceChangeForm(host, mode, place),
  });
  // Without a detail the revision is null, not 0: the form then sends along the values that the
  // user saw, which it leaves out when it has a number.
  const edit = change({ kind: "edit", rev: detail?.rev ?? null });
  const { own } = place;
  // The form and the deletion both work on the outbox item, so an unsent place without one goes on
  // to the later cases.
  if (isUnsentAdd(place) && own?.item !== undefined) {
    const unsent = change({ kind: "unsent", item: own.item, state: own.state ?? null });
    return [unsent, { label: t("placeEdits.delete"), run: () => void deleteUnsent(host, place) }];
  }
  if (own?.why === "failed" && own.item !== undefined) {
    // Holds the outbox item itself, since the form needs its fields and id. It is empty when the
    // refusal was another one, or when the item is no longer among the edits; then the plain pair
    // of buttons stands.
    const late = own.state?.refusal === "stale" && host.outbox.items("place_edit").find(({ id }) => id === own.item);
    // Sent again as it is, it would be refused again. She was told that the place changed: what she says now counts.
    const again = late ? [change({ kind: "edit", rev: 0, refused: late })] : [];
    // "Change" takes the place of "Send again": with one entry in `again`, slice(1) cuts the first
    // of the two buttons and leaves "Change", "Withdraw". With none, slice(0) keeps both, "Send
    // again" and "Withdraw".
    return [...again, ...refusedWrite(host, own.item).slice(again.length)];
  }
  if (isWaitingCheck(place)) {
    return [edit, { label: t("placeEdits.withdraw"), run: () => void withdrawPlace(host, place) }];
  }
  if (isMine(place, host) || detail?.canEdit) return [edit];
  return [change({ kind: "suggest" }, t("placeEdits.suggestChange"))];
}

/** A change that the backend refused stays until it is sent again or given up. */
function refusedWrite({ outbox, places }: PlaceActionsHost, item: string): readonly PlaceAction[] {
  // The item's kind is not at hand here, so it is looked up by id among the withdrawals.
  const isWithdrawal = outbox.items("place_remove").some(({ id }) => id === item);
  const giveUp = async () => {
    places.dropped(item);
    await outbox.remove(item);
  };
  return [
    { label: t("placeEdits.yours.sendAgain"), run: () => void outbox.retry(item) },
    // "Withdraw" would promise that the place goes.
    { label: t(isWithdrawal ? "account.unsent.drop" : "placeEdits.withdraw"), run: () => void giveUp() },
  ];
}

/**
 * Everything here acts on a place that others know. A place that waits for its check, or that has
 * a write of the user in the outbox, gets no such menu.
 */
export function placeMoreActions(
  host: PlaceActionsHost,
  place: ShownPlace,
  detail: PlaceDetail | null,
): readonly PlaceAction[] {
  if (host.account() === null || isWaitingCheck(place) || place.own?.item !== undefined) return [];
  const { pending = false, source, kind } = place;
  // Counts for the claim alone. Someone who may edit without being the author can still flag and
  // report, as those ask only for authorship.
  const mayChange = isMine(place, host) || detail?.canEdit === true;
  const actions: PlaceAction[] = [{ label: t("placeEdits.saveToList"), run: () => openSaveToList(host.lists, place) }];
  const isOthers = !isMine(place, host);
  if (isOthers && !pending) {
    actions.push({
      label: t(detail?.myFlag ? "placeEdits.changeReport" : "placeEdits.flagTitle"),
      run: () => void flag(host, place),
    });
  }
  if (!pending) {
    actions.push({
      label: t("placeEdits.history"),
      run: () => openPlaceHistory(place, () => host.changed(place.id)),
    });
  }
  // Whoever can change the place already has no need to claim it. Until the detail is read canEdit
  // is unknown and counts as no; the card asks again at its next draw.
  if (source === "quillomarn" && CLAIMABLE.has(kind) && !mayChange) {
    actions.push({ label: t("placeEdits.claimTitle"), run: () => openPlaceClaim(place) });
  }
  if (isOthers) actions.push({ label: t("placeEdits.report"), run: () => void report(host, place) });
  return actions;
}

async function flag(host: PlaceActionsHost, place: ShownPlace): Promise<void> {
  // A sheet that was dismissed, or that sent nothing, answers false, and what was read of the
  // place is kept.
  if (await openPlaceFlagSheet(place, host.places.near(place))) host.changed(place.id);
}

/** Who reported a place does not see it any more. */
async function report(host: PlaceActionsHost, { id }: ShownPlace): Promise<void> {
  if (!(await reportContent("place", id, t("placeEdits.thisPlace")))) return;
  // Noted before the place is read anew, so that whatever `changed` sets off already finds the id
  // among the reported ones.
  host.standings.addReported(id);
  host.changed(id);
}

/**
 * Nothing is sent to the backend here: the place exists just as an outbox item, and removing that
 * item is the whole deletion.
 */
async function deleteUnsent(host: PlaceActionsHost, { own }: ShownPlace): Promise<void> {
  const isSure = await confirmDialog({
    title: t("placeEdits.deleteTitle"),
    lead: t("placeEdits.deleteLead"),
    yes: t("placeEdits.delete"),
    danger: true,
    signal: host.cardClosing(),
  });
  // The second test also narrows the type, since `own` was taken from the place as it was when the
  // button was drawn.
  if (!isSure || own?.item === undefined) return;
  // The card closes first, so it does not stand open on a place that is being taken away beneath
  // it.
  host.closePlace();
  host.places.dropped(own.item);
  await host.outbox.remove(own.item);
}

/** Answers whether it is withdrawn. */
export async function withdrawPlace(host: PlaceActionsHost, place: ShownPlace): Promise<boolean> {
  const { id, name } = place;
  const isSure = await confirmDialog({
    title: t("placeEdits.withdrawTitle", { name }),
    lead: t("placeEdits.withdrawLead"),
    yes: t("placeEdits.withdraw"),
    no: t("placeEdits.cancel"),
    danger: true,
    signal: host.cardClosing(),
  });
  if (!isSure) return false;
  try {
    // An item that adds a place has the id of that place. If it is still in the outbox, taking it
    // out is enough; if it is not there, or remove answers false, a withdrawal is queued for the
    // same id.
    const isUnsent = host.outbox.items("place_add").some((item) => item.id === id);
    host.places.dropped(id);
    // It may have left while the question stood.
    if (!isUnsent || !(await host.outbox.remove(id))) await host.outbox.add("place_remove", { p_id: id });
  } catch (error) {
    const words = error instanceof Error ? error.message : "";
    // The click handler names `dialog` inside its own initializer. That works because it runs on a
    // click, long after the const was assigned.
    const dialog = openDialog({
      title: () => t("placeEdits.withdrawFailed"),
      content: () => html`<p>${words}</p>
        <div class="qm-actions">
          <button type="button" class="qm-button primary" data-focus @click=${() => dialog.close()}>
            ${t("places.first.ok")}
          </button>
        </div>`,
    });
    // The card stays open after a failure, and the caller learns that the place was not withdrawn.
    return false;
  }
  // Reached once the item is removed or the withdrawal is queued, not when the backend has carried
  // it out.
  host.changed(id);
  host.closePlace();
  return true;
}
