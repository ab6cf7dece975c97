// One photo as large as the page has room for, with the next and the one before.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { type Dialog, openDialog } from "../dialogs.ts";
import { icon } from "../icon.ts";
import "./photos.css";
import { shownPhoto } from "./shownPhoto.ts";

/** Its id, or the picture itself while nothing else knows it. */
export type ViewedPhoto = string | Blob;

export interface PhotoViewer {
  readonly title: string;
  /** Asked at every drawing: an action may take one away. */
  readonly photos: () => readonly ViewedPhoto[];
  readonly start?: number;
  /** Who showed it, and what can be done with it. */
  readonly foot?: (photo: ViewedPhoto, at: number) => unknown;
  readonly closed?: () => void;
}

/** A finger moved so far across means the next one. */
const SWIPE_PX = 40;

const open = new Set<Dialog>();
// Who may see a photo is not the next one to sign in.
onOtherAccount(() => {
  for (const viewer of open) viewer.close();
});

/** It closes by itself when no photo is left. */
export function openPhotoViewer({ title, photos, start = 0, foot, closed }: PhotoViewer): Dialog {
  let at = start;
  let downX: number | null = null;
  const turn = (by: number) => {
    const next = at + by;
    if (next < 0 || next >= photos().length) return;
    at = next;
    dialog.view.draw();
  };
  const keys = (event: KeyboardEvent) => {
    if (event.key === "ArrowLeft") turn(-1);
    if (event.key === "ArrowRight") turn(1);
  };
  const lifted = ({ clientX }: PointerEvent) => {
    const moved = downX === null ? 0 : clientX - downX;
    downX = null;
    if (Math.abs(moved) >= SWIPE_PX) turn(moved < 0 ? 1 : -1);
  };
  const button = (words: string, name: "back" | "next" | "cross", run: () => void, isOff = false) =>
    html`<button
      type="button"
      class="qm-button icon"
      title=${words}
      aria-label=${words}
      ?disabled=${isOff}
      ?data-focus=${name === "cross"}
      @click=${run}
    >
      ${icon(name)}
    </button>`;
  const content = () => {
    const all = photos();
    at = Math.min(at, all.length - 1);
    const photo = all[at];
    if (photo === undefined) {
      queueMicrotask(() => dialog.close());
      return nothing;
    }
    const count = html`<span aria-live="polite">${at + 1} / ${all.length}</span>`;
    return html`
      <div class="qm-viewer-picture" @pointerdown=${(event: PointerEvent) => (downX = event.clientX)} @pointerup=${lifted}>
        <img alt=${t("posts.compose.photoN", { n: at + 1 })} draggable="false" ${shownPhoto(photo, "f")} />
      </div>
      <div class="qm-viewer-foot">
        ${
          all.length > 1
            ? html`${button(t("posts.photos.previous"), "back", () => turn(-1), at === 0)} ${count}
              ${button(t("posts.photos.next"), "next", () => turn(1), at === all.length - 1)}`
            : nothing
        }
        <div class="qm-viewer-actions">${foot?.(photo, at) ?? nothing}</div>
        ${button(t("posts.photos.close"), "cross", () => dialog.close())}
      </div>
    `;
  };
  const dialog = openDialog({
    ...{ title, content, className: "qm-viewer" },
    closed: () => {
      open.delete(dialog);
      release();
      closed?.();
    },
  });
  open.add(dialog);
  const release = photoStore.onChange(() => dialog.view.draw());
  dialog.view.root.addEventListener("keydown", keys);
  return dialog;
}
