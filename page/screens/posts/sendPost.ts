// Hands a post to the queues of the device, with its photo, and tells whether the backend refused it at once.
import type { MapPostArgs } from "../../../src/account/outboxItem.ts";
import { postFailureWords } from "../../../src/social/refusalWords.ts";
import type { Outbox } from "../../model/outbox/outbox.ts";
import type { EncodedPhoto } from "../../model/photos/photoEncoder.ts";
import type { PhotoStore } from "../../model/photos/photoStore.ts";
import { timeId } from "../../run/timeId.ts";
import type { PickedPhoto } from "../compose/photoPicker.ts";

export interface PostSender {
  readonly outbox: Pick<Outbox, "add" | "outcome">;
  readonly photos: Pick<PhotoStore, "queue" | "photo" | "state">;
  /** Takes one back that was refused. */
  readonly discard: (id: string) => Promise<unknown>;
}

export interface WrittenPost {
  readonly args: Omit<MapPostArgs, "p_photo_id">;
  readonly photo: Pick<PickedPhoto, "id" | "enc"> | null;
  /** The id of the photo that the refused post had. */
  readonly keptPhoto: string | null;
  /** The refused post that this one takes the place of, once the device keeps this one. */
  readonly mends: string | null;
}

/** Fails with the words to show when the device can't keep it. `refusal`: why the backend does not take it. */
export async function sendPost(
  { outbox, photos, discard }: PostSender,
  { args, photo, keptPhoto, mends }: WrittenPost,
): Promise<{ readonly id: string; readonly refusal: string | null }> {
  const waiting = photo ?? (await unsentPhoto(photos, keptPhoto));
  if (waiting) {
    // The post follows once its photo has arrived.
    const id = timeId();
    await photos.queue({ kind: "map_post", post: { id, args } }, waiting.enc, { id: waiting.id });
    if (mends !== null) await discard(mends);
    return { id, refusal: null };
  }
  const id = await outbox.add("map_post_add", { ...args, p_photo_id: keptPhoto });
  if (mends !== null) await discard(mends);
  const state = await outbox.outcome(id);
  return { id, refusal: state?.state === "failed" ? postFailureWords(state) : null };
}

/** It was the photo that was refused: with its post it leaves the device, so it goes anew. Null: the backend has it. */
async function unsentPhoto(photos: PostSender["photos"], id: string | null): Promise<WrittenPost["photo"]> {
  if (id === null || !photos.state(id)) return null;
  const [f, t] = await Promise.all([photos.photo(id, "f"), photos.photo(id, "t")]);
  const enc: EncodedPhoto | null = f && t && { f, t, fits: true, isResized: false };
  return enc && { id: timeId(), enc };
}
