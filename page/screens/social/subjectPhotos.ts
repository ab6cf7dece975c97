// The photos of somebody or of a boat, for whoever may change them: the first one is what others see in lists.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../elements/photos/photoViewer.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { addSubjectPhoto, type PhotoSubject, recropPhoto } from "./subjectPhoto.ts";

/**
 * Draws the strip of a subject's photos with a button to add one, and gives each photo in the
 * viewer its actions: make first, crop and remove. The list comes from the photo store, which
 * merges the known photos with its own, and it is asked for again whenever it is needed. An action
 * changes the store first and then redraws the viewer, which picks up the new list that way.
 */
export interface SubjectPhotos {
  readonly subject: PhotoSubject;
  /** What the viewer calls them. */
  readonly title: string;
  /** As the backend has them. */
  readonly known: () => readonly string[];
  /** Their order has changed there. */
  readonly readAgain: () => Promise<unknown>;
  /** The question before a new one. */
  readonly add: { readonly title: string; readonly lead: string };
}

/**
 * Counted on the merged list: the button works with 5 photos and is disabled from 6 on.
 */
const PHOTOS_MAX = 6;

export function subjectPhotos(shown: SubjectPhotos): unknown {
  const { subject, title, known, add } = shown;
  const photos = () => photoStore.merged(subject, known());
  const view = (start: number) => {
    // The order handed to the actions is the list as it stands at this draw of the foot. The
    // redraw after a change replaces it, and viewer is read only then, once it has been assigned.
    const foot = (photo: ViewedPhoto) => actions(shown, photo, photos(), () => viewer.view.draw());
    const viewer = openPhotoViewer({ title, start, photos, foot });
  };
  return html`
    ${photoStrip(photos(), view)}
    <div>
      <button
        type="button"
        class="qm-button"
        ?disabled=${photos().length >= PHOTOS_MAX}
        @click=${() => addSubjectPhoto(subject, add)}
      >
        ${t("posts.photos.add")}
      </button>
    </div>
  `;
}

function actions(
  { subject, readAgain }: SubjectPhotos,
  photo: ViewedPhoto,
  order: readonly string[],
  changed: () => void,
): unknown {
  // Only photos known by a string id can be ordered, cropped or removed, so any other kind gets no
  // buttons.
  if (typeof photo !== "string") return nothing;
  const crop = async () => {
    if (await recropPhoto(subject, order, photo)) changed();
  };
  const makeFirst = async () => {
    // Moves the photo to the front and keeps the rest in sequence: for c in a, b, c the new order
    // is c, a, b.
    const { ok } = await photoStore.order([photo, ...order.filter((id) => id !== photo)]);
    // Has to finish before the redraw, because the list is built on known(), which would otherwise
    // still give the old order.
    if (ok) await readAgain();
    changed();
  };
  const remove = async () => {
    const { ok, message } = await photoStore.remove(photo);
    if (ok) changed();
    else
      await confirmDialog({
        title: t("posts.photos.notDeleted"),
        lead: message ?? "",
        yes: t("boatPage.ok"),
        no: null,
      });
  };
  // The first photo needs no button to make it first. The button is disabled as long as the store
  // reports a state for any photo of the list, not just for this one.
  return html`
    <button
      type="button"
      class="qm-button"
      ?hidden=${order[0] === photo}
      ?disabled=${order.some((id) => photoStore.state(id))}
      @click=${makeFirst}
    >
      ${t("posts.photos.makeFirst")}
    </button>
    <button type="button" class="qm-button" @click=${crop}>${t("posts.photos.crop")}</button>
    <button type="button" class="qm-button danger" @click=${remove}>${t("posts.photos.remove")}</button>
  `;
}
