// The photos of a place or a review: a strip, and each one large with who showed it.
import { html, nothing } from "lit-html";
import { num, t } from "../../../src/i18n/index.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import type { PlacePhoto } from "../../../src/places/placeRecord.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { confirmDialog, type Dialog } from "../../elements/dialogs.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../elements/photos/photoViewer.ts";
import { PICTURES, pickFile } from "../../elements/pickFile.ts";
import { photoLikes } from "../../model/likes.ts";
import { photoEncoder } from "../../model/photos/photoEncoder.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import type { PhotoTarget } from "../../model/photos/queuedPhoto.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";
import { reportContent } from "../social/reportContent.ts";

interface ShownPhotos {
  readonly place: Pick<ShownPlace, "id" | "name">;
  /**
   * The photos the backend told. Those that wait on this device are laid over them by
   * `photoStore.merged`.
   */
  readonly photos: readonly PlacePhoto[];
  /** Of that review; else the place's own. */
  readonly review?: string;
  /**
   * Null when nobody is signed in: likes are then shown but disabled, and a photo can't be
   * reported.
   */
  readonly account: string | null;
}

/**
 * Leaves the `review` key out when there is none, rather than setting it to undefined.
 */
const targetOf = (place: string, review?: string): PhotoTarget => ({
  ...{ kind: "place", place },
  ...(review !== undefined && { review }),
});

/**
 * The first that fits wins: the artist with the licence, then the name of who added it, then words
 * for a nameless sailor. An artist without a licence is still credited, with the licence left
 * empty.
 */
function creditOf(photo: PlacePhoto | undefined): string {
  if (photo?.artist) return t("places.photoCredit", { artist: photo.artist, licence: photo.licence ?? "" });
  return photo?.name ? t("places.photoBy", { name: photo.name }) : t("places.photoBySailor");
}

/**
 * With `no: null` there is nothing to decline, so callers wait for it and ignore the answer.
 */
const tell = (title: string, lead: string): Promise<boolean | null> =>
  confirmDialog({ title, lead, yes: t("places.first.ok"), no: null });

/**
 * Speaks up when the store answers that it failed; a deletion that went well needs no words.
 */
async function remove(id: string): Promise<void> {
  const { ok, message } = await photoStore.remove(id);
  if (!ok) await tell(t("places.photoNotDeleted"), message ?? "");
}

export function placePhotos({ place, photos, review, account }: ShownPhotos): unknown {
  // By id, since the strip and the viewer deal in ids and the foot needs the whole photo back.
  const known = new Map(photos.map((photo) => [photo.id, photo]));
  // A function and not a list, so that the viewer can ask again after a photo was added or
  // deleted.
  const ids = () => photoStore.merged(targetOf(place.id, review), [...known.keys()]);
  // Null while no viewer is open. The like handler may finish after it closed, hence the `?.` on
  // its draws.
  let viewer: Dialog | null = null;
  // Draws twice: once right after `set`, before the answer is awaited, and once when the answer is
  // in. Awaiting `set` at once would hold back the first draw.
  const like = async (id: string, on: boolean) => {
    const sent = photoLikes.set(id, on);
    viewer?.view.draw();
    const { ok, message } = await sent;
    viewer?.view.draw();
    if (!ok) await tell(t(on ? "places.likePhoto" : "places.unlikePhoto"), message ?? "");
  };
  // Asks `photoLikes` at each draw instead of reading the photo, so a like just given shows
  // although `photos` is still the old list.
  const likeButton = (photo: PlacePhoto) => {
    const { likes, liked } = photoLikes.of(photo);
    const words = t(liked ? "places.unlikePhoto" : "places.likePhoto");
    return html`<button
      type="button"
      class="qm-link"
      aria-pressed=${liked}
      aria-label=${words}
      title=${words}
      ?disabled=${account === null}
      @click=${() => like(photo.id, !liked)}
    >
      ${liked ? "♥" : "♡"} ${likes > 0 ? num(likes) : ""}
    </button>`;
  };
  // What stands under the large photo: the words and delete button for the user's own, else
  // credit, like and report.
  const foot = (id: ViewedPhoto) => {
    if (typeof id !== "string") return nothing;
    const photo = known.get(id);
    // The list does not know what this device has still to send.
    const isMine = !photo || (photo.author_id !== null && photo.author_id === account);
    const button = (words: string, run: () => void) =>
      html`<button type="button" class="qm-link" @click=${run}>${words}</button>`;
    if (isMine) return html`${t("posts.photos.yours")} ${button(t("posts.photos.delete"), () => void remove(id))}`;
    // A report names a person when both the id and the name are known; with one of them missing it
    // concerns the photo alone.
    const person = photo.author_id && photo.name ? { userId: photo.author_id, name: photo.name } : null;
    const report = () =>
      void reportContent("photo", id, t("places.thisPhoto"), { photo: true, ...(person && { person }) });
    return html`<span>${creditOf(photo)}</span> ${likeButton(photo)} ${account === null ? nothing : button(t("posts.photos.report"), report)}`;
  };
  // The strip takes the ids of this moment, the viewer the function that reads them anew.
  return photoStrip(ids(), (start) => {
    viewer = openPhotoViewer({ title: place.name, photos: ids, start, foot, closed: () => (viewer = null) });
  });
}

/** How many the place still takes. */
export const photoRoom = (place: string, photos: readonly PlacePhoto[]): number =>
  PLACE_LIMITS.photos -
  photoStore.merged(
    targetOf(place),
    photos.map(({ id }) => id),
  ).length;

/**
 * Goes from file to question to encoding to queue, and each step may end it. Leaving the picker or
 * the question ends it without a word, while errors from the `try` block are told.
 */
export async function addPlacePhoto({ id, name }: ShownPlace): Promise<void> {
  const picture = await pickFile(PICTURES);
  if (!picture) return;
  const lead = `${t("places.publicPhoto")} ${t("posts.photos.peopleLine")}`;
  if (!(await confirmDialog({ title: t("places.addPhotoOf", { name }), lead, yes: t("posts.photos.addYes") }))) return;
  try {
    // A no here ends it before the picture is encoded, so nothing is queued.
    if (!(await askFirstContribution())) return;
    const photo = await photoEncoder.encode(picture);
    // Thrown to reach the `catch` below, which shows these words as the reason.
    if (!photo.fits) throw new Error(t("posts.photos.pickAnother"));
    await photoStore.queue(targetOf(id), photo);
  } catch (error) {
    await tell(t("places.photoNotAdded"), error instanceof Error ? error.message : "");
  }
}
