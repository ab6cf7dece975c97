// Hands a new place to the outbox, with its photos, and tells what became of it.
import type { NewPlaceArgs, OutboxState } from "../../../src/account/outboxItem.ts";
import { outboxFailureWords } from "../../../src/social/refusalWords.ts";
import type { Outbox } from "../../model/outbox/outbox.ts";
import type { PhotoStore } from "../../model/photos/photoStore.ts";
import type { PickedPhoto } from "../compose/photoPicker.ts";
import type { PlaceDraft } from "./placeEditor.ts";

export interface PlaceSending {
  readonly outbox: Pick<Outbox, "add" | "items" | "update" | "outcome" | "remove">;
  readonly photos: Pick<PhotoStore, "queue">;
  /** The chart shows such a place. */
  readonly isThere: (placeId: string) => boolean;
}

export type SentPlace =
  /** The backend has it, or will have it once there is a connection. */
  | { readonly isSent: true; readonly id: string }
  | {
      readonly isSent: false;
      readonly id: string | null;
      readonly words: string;
      readonly match: OutboxState["match"];
    };

interface NewPlace {
  readonly draft: PlaceDraft;
  readonly photos: readonly PickedPhoto[];
  /** It was refused before and is sent again. */
  readonly item: string | null;
  /** It is another place than the one that is there. */
  readonly isDifferent: boolean;
}

const argsOf = ({ kind, name, lat, lon, description }: PlaceDraft, isDifferent: boolean): NewPlaceArgs => ({
  ...{ p_kind: kind, p_name: name.trim(), p_lon: lon, p_lat: lat },
  ...{ p_description: description.trim(), p_different: isDifferent },
});

/** Fails with the words to show when the device can't keep it. */
export async function sendNewPlace({ outbox, photos, isThere }: PlaceSending, place: NewPlace): Promise<SentPlace> {
  const args = argsOf(place.draft, place.isDifferent);
  const isHeld = place.item !== null && outbox.items("place_add").some(({ id }) => id === place.item);
  const isUpdated = isHeld && place.item !== null && (await outbox.update("place_add", place.item, args));
  // It may have gone while its form was open.
  const isLate = place.item !== null && !isUpdated && (isHeld || isThere(place.item));
  const id = place.item !== null && (isHeld || isLate) ? place.item : await outbox.add("place_add", args);
  // At once: the page may close before the place has left, and the photos with it.
  for (const photo of place.photos) {
    await photos.queue({ kind: "place", place: id }, photo.enc, { after: id, id: photo.id });
  }
  if (isLate) {
    // It may have arrived already: then it can only be changed.
    const { p_kind: kind, p_name: name, p_lon: lon, p_lat: lat, p_description: description } = args;
    await outbox.add("place_edit", { p_id: id, p_rev: 0, p_fields: { kind, name, lon, lat, description } });
    return { isSent: true, id };
  }
  const state = await outbox.outcome(id);
  if (state?.state !== "failed") return { isSent: true, id };
  const words = outboxFailureWords(state, "place_add");
  const match = state.refusal === "may_exist" ? state.match : null;
  if (match || place.item !== null) return { isSent: false, id, words, match };
  await outbox.remove(id);
  return { isSent: false, id: null, words, match };
}
