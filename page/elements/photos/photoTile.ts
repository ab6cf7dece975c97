// A photo as a tile, which says whether it still waits, was refused or could not be loaded; and a row of them.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { type Follow, followed } from "../view.ts";
import "./photos.css";
import { shownPhoto } from "./shownPhoto.ts";

const followPhotos: Follow = (changed) => photoStore.onChange(changed);

export interface PhotoTile {
  readonly id: string;
  readonly open: () => void;
  /** Said by a screen reader. */
  readonly label?: string;
}

export const photoTile = ({ id, open, label = t("posts.photos.photo") }: PhotoTile): unknown => html`
  <div class="qm-photo">
    <button type="button" class="qm-photo-open" aria-label=${label} @click=${open}>
      <img alt="" draggable="false" ${shownPhoto(id, "t")} />
    </button>
    ${followed(followPhotos, () => note(id))}
  </div>
`;

/** What stands on the tile. */
function note(id: string): unknown {
  const state = photoStore.state(id);
  const retry = (words: string, run: () => void) =>
    html`<button type="button" class="qm-photo-note" title=${t("posts.photos.retry")} @click=${run}>${words}</button>`;
  if (state?.state === "failed")
    return retry(state.message || t("posts.photos.notSent"), () => void photoStore.retry(id));
  if (state?.state === "waiting") return html`<span class="qm-photo-note">${t("posts.photos.waiting")}</span>`;
  if (state) return html`<span class="qm-photo-note"><span class="qm-spinner"></span></span>`;
  if (photoStore.isFailing(id, "t")) return retry(t("posts.photos.couldntLoad"), () => photoStore.retryLoading());
  return nothing;
}

/** `open` is told which one was pressed. Nothing where there are none. */
export const photoStrip = (ids: readonly string[], open: (at: number) => void): unknown =>
  ids.length === 0
    ? nothing
    : html`<div class="qm-photos">
        ${repeat(
          ids,
          (id) => id,
          (id, at) => photoTile({ id, open: () => open(at), label: t("posts.compose.photoN", { n: at + 1 }) }),
        )}
      </div>`;
