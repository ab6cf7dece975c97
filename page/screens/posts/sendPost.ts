// Hands a post to the queues of the device, with its photo, and tells whether the backend refused it at once.
import type { MapPostArgs } from "../../../src/account/outboxItem.ts";
import { postFailureWords } from "../../../src/social/refusalWords.ts";
import type { Outbox } from "../../model/outbox/outbox.ts";
import type { PhotoStore } from "../../model/photos/photoStore.ts";
import { timeId } from "../../run/timeId.ts";
import type { PickedPhoto } from "../compose/photoPicker.ts";

export interface PostSender {
  readonly outbox: Pick<Outbox, "add" | "outcome">;
  readonly photos: Pick<PhotoStore, "queue">;
}

export interface WrittenPost {
  readonly args: Omit<MapPostArgs, "p_photo_id">;
  readonly photo: PickedPhoto | null;
  /** The id of a photo that the backend has already. */
  readonly keptPhoto: string | null;
}

/** Fails with the words to show when the device can't keep it. `refusal`: why the backend does not take it. */
export async function sendPost(
  { outbox, photos }: PostSender,
  { args, photo, keptPhoto }: WrittenPost,
): Promise<{ readonly id: string; readonly refusal: string | null }> {
  if (photo) {
    // The post follows once its photo has arrived.
    const id = timeId();
    await photos.queue({ kind: "map_post", post: { id, args } }, photo.enc, { id: photo.id });
    return { id, refusal: null };
  }
  const id = await outbox.add("map_post_add", { ...args, p_photo_id: keptPhoto });
  const state = await outbox.outcome(id);
  return { id, refusal: state?.state === "failed" ? postFailureWords(state) : null };
}
