// The user's own photos: the first one is the face that others see.
import { html, nothing } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { confirmDialog } from "../../../elements/dialogs.ts";
import { photoStrip } from "../../../elements/photos/photoTile.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../../elements/photos/photoViewer.ts";
import { profileCards } from "../../../model/account/profileCards.ts";
import { photoStore } from "../../../model/photos/photoStore.ts";
import { addSubjectPhoto, recropPhoto } from "../../social/subjectPhoto.ts";

const OWN = { kind: "person" } as const;
const PHOTOS_MAX = 6;

export function ownPhotos(me: string, name: string): unknown {
  // A function, so the strip, the limit on adding and the open viewer each ask for the list as it
  // is then, including photos added or removed meanwhile.
  const photos = () => photoStore.merged(OWN, profileCards.card(me)?.photos ?? []);
  const view = (start: number) => {
    const viewer = openPhotoViewer({
      title: t("posts.person.photos", { name }),
      start,
      photos,
      // `viewer` is used only once an action has finished, when openPhotoViewer has long returned
      // it; drawing again brings the new order into the viewer.
      foot: (photo) => actions(me, photo, photos(), () => viewer.view.draw()),
    });
  };
  const add = () =>
    addSubjectPhoto(OWN, { title: t("account.profile.addPhoto"), lead: t("account.profile.addPhotoLead") });
  return html`
    ${photoStrip(photos(), view)}
    <div>
      <button type="button" class="qm-button" ?disabled=${photos().length >= PHOTOS_MAX} @click=${add}>
        ${t("posts.photos.add")}
      </button>
    </div>
  `;
}

function actions(me: string, photo: ViewedPhoto, order: readonly string[], changed: () => void): unknown {
  // Only a photo given as a string id can be cropped, moved or removed here; another kind gets no
  // buttons.
  if (typeof photo !== "string") return nothing;
  const crop = async () => {
    if (await recropPhoto(OWN, order, photo)) changed();
  };
  const makeFirst = async () => {
    // Sends the complete order, not just the new first one: picking c from a, b, c gives c, a, b.
    // The card is read again only after a success, and before the redraw, while the redraw follows
    // in either case.
    const { ok } = await photoStore.order([photo, ...order.filter((id) => id !== photo)]);
    if (ok) await profileCards.read(me);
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
  // The button is hidden on the photo that is already first, and disabled as long as
  // `photoStore.state` gives something for one of the ids.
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
