// The photos on which somebody or a boat is tagged: each large, with its tags and the way to its log entry.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { TaggedPhoto } from "../../../src/social/photoTag.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../elements/photos/photoViewer.ts";
import { followed } from "../../elements/view.ts";
import { photoTags } from "../../model/social/photoTags.ts";
import { reportContent } from "../social/reportContent.ts";
import { TagStrip } from "./tagStrip.ts";

export interface TaggedPhotosOptions {
  readonly title: string;
  readonly openEntry: (entry: string) => void;
}

/**
 * Tags may arrive after the viewer has opened. The link to the entry needs them, so it follows
 * them on its own beside the strip.
 */
const followTags = (changed: () => void) => photoTags.onChange(changed);

export function openTaggedPhotos(
  photos: readonly Pick<TaggedPhoto, "photo" | "entry">[],
  start: number,
  { title, openEntry }: TaggedPhotosOptions,
): void {
  // The viewer's own list. Taking a photo out makes a new one and leaves the caller's as it was.
  let shown = photos;
  const strip = new TagStrip({
    tookOff: (tag) => {
      // With the tag gone the photo no longer belongs here. The viewer has to be drawn again, as
      // it asks for its photos only through a function.
      shown = shown.filter(({ photo }) => photo !== tag.photo);
      viewer.view.draw();
    },
  });
  const fromEntry = (photo: string) => {
    // The first tag is enough: it tells who made it and whether that was the user. Until the tags
    // are read there is none, and the links stay away.
    const [tag] = photoTags.of(photo) ?? [];
    const entry = shown.find((one) => one.photo === photo)?.entry;
    if (!tag || !entry) return nothing;
    // Closes the viewer before the entry opens, so that it does not stay on top.
    const open = () => {
      viewer.close();
      openEntry(entry);
    };
    const report = () => void reportContent("photo", photo, t("posts.photos.thisPhoto"), { photo: true });
    const name = tag.byName?.trim() || t("social.news.aSailor");
    return html`<button type="button" class="qm-link" @click=${open}>${t("posts.photos.fromEntry", { name })}</button>
      ${
        tag.mine
          ? nothing
          : html`<button type="button" class="qm-link" @click=${report}>${t("posts.photos.report")}</button>`
      }`;
  };
  // Only photos given as a string have tags to look up; other kinds get no foot.
  const foot = (photo: ViewedPhoto) =>
    typeof photo === "string" ? html`${strip.of(photo)} ${followed(followTags, () => fromEntry(photo))}` : nothing;
  // The photos are given as a function, so a draw after a removal sees the shorter list.
  const viewer = openPhotoViewer({ title, start, foot, photos: () => shown.map(({ photo }) => photo) });
}

/**
 * How many the strip shows. The viewer gets them all.
 */
const SHOWN = 4;

/** Nothing while there are none. `name`: who or what is on them. */
export function photosOfSection(
  photos: readonly TaggedPhoto[],
  name: string,
  openEntry: (entry: string) => void,
  heading = t("boatPage.tags.photosOf", { name }),
): unknown {
  if (photos.length === 0) return nothing;
  // The strip is cut from the start of the list, so a place in it is the same place in the whole:
  // pressing the third opens the viewer at 2, and the user can go on past the fourth.
  const open = (start: number) => openTaggedPhotos(photos, start, { title: name, openEntry });
  // The button for all stands from five photos on; with four the strip already shows each of them.
  return html`<section class="qm-photos-of">
    <h3>${heading}</h3>
    ${photoStrip(
      photos.slice(0, SHOWN).map(({ photo }) => photo),
      open,
    )}
    ${
      photos.length > SHOWN
        ? html`<button type="button" class="qm-link" @click=${() => open(0)}>
            ${t("boatPage.tags.allPhotos", { count: photos.length })}
          </button>`
        : nothing
    }
  </section>`;
}
