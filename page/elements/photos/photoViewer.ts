// One photo on the whole page, with the next and the one before. Two fingers enlarge it.
import { html, nothing } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import { t } from "../../../src/i18n/index.ts";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { type Dialog, openDialog } from "../dialogs.ts";
import { icon } from "../icon.ts";
import "./photos.css";
import { WHOLE, zoomed } from "./photoZoom.ts";
import { shownPhoto, type ViewedPhoto } from "./shownPhoto.ts";

export type { ViewedPhoto } from "./shownPhoto.ts";

export interface PhotoViewer {
  readonly title: string;
  /** Asked at every drawing: an action may take one away. */
  readonly photos: () => readonly ViewedPhoto[];
  /**
   * An index into `photos`; one beyond the end shows the last.
   */
  readonly start?: number;
  /** Who showed it, and what can be done with it. */
  readonly foot?: (photo: ViewedPhoto, at: number) => unknown;
  /**
   * Told however the viewer was closed, after it has let go of its listeners.
   */
  readonly closed?: () => void;
}

/** A finger moved so far across means the next one. */
const SWIPE_PX = 40;

/**
 * Shared by the whole page, so that one listener, set once as the module loads, can close every
 * viewer. A viewer is added on opening and taken out in its `closed`.
 */
const open = new Set<Dialog>();
// Who may see a photo is not the next one to sign in.
onOtherAccount(() => {
  // Closing takes the viewer out of the set during the loop, which a Set allows.
  for (const viewer of open) viewer.close();
});

/** It closes by itself when no photo is left. */
export function openPhotoViewer({ title, photos, start = 0, foot, closed }: PhotoViewer): Dialog {
  let at = start;
  let view = WHOLE;
  const fingers = new Map<number, { readonly x: number; readonly y: number }>();
  /** Where a finger that may turn the page came down. */
  let downX: number | null = null;
  const turn = (by: number) => {
    const next = at + by;
    // The ends don't join up. The photos are counted anew, since some may have gone since the last
    // drawing.
    if (next < 0 || next >= photos().length) return;
    at = next;
    view = WHOLE;
    dialog.view.draw();
  };
  const zoom = (frame: EventTarget | null, change: Parameters<typeof zoomed>[1]) => {
    const image = frame instanceof HTMLElement && frame.querySelector("img");
    // Until the picture has loaded its natural size is 0, and there is nothing to reckon the zoom
    // from.
    if (!image || image.naturalWidth === 0) return;
    const picture = { width: image.naturalWidth, height: image.naturalHeight };
    view = zoomed(view, change, picture, { width: frame.clientWidth, height: frame.clientHeight });
    dialog.view.draw();
  };
  const keys = (event: KeyboardEvent) => {
    if (event.key === "ArrowLeft") turn(-1);
    if (event.key === "ArrowRight") turn(1);
  };
  const down = ({ pointerId, clientX: x, clientY: y, currentTarget }: PointerEvent) => {
    if (currentTarget instanceof HTMLElement) currentTarget.setPointerCapture(pointerId);
    fingers.set(pointerId, { x, y });
    // Only a single finger on a picture that isn't enlarged can turn the page. A second finger
    // sets this to null, so the end of a pinch turns nothing; on an enlarged picture one finger
    // moves it instead.
    downX = fingers.size === 1 && view.zoom === 1 ? x : null;
  };
  const drag = ({ pointerId, clientX: x, clientY: y, currentTarget }: PointerEvent) => {
    const before = fingers.get(pointerId);
    if (!before) return;
    const [other] = [...fingers].flatMap(([id, finger]) => (id === pointerId ? [] : [finger]));
    fingers.set(pointerId, { x, y });
    // The picture stays put during a possible swipe. The finger's place was still noted above, so
    // that a second finger coming down starts from where the first is now, without a jump.
    if (downX !== null) return;
    // Each of two fingers moves the picture by half.
    const share = 1 / fingers.size;
    const moved = { x: (x - before.x) * share, y: (y - before.y) * share };
    if (!other) return zoom(currentTarget, { moved });
    // At least 1, so that two fingers on the same point cause no division by zero. From 100 to 150
    // px apart, `by` is 1.5.
    const spread = (from: typeof before) => Math.max(1, Math.hypot(from.x - other.x, from.y - other.y));
    const between = { clientX: (x + other.x) / 2, clientY: (y + other.y) / 2 };
    // The zoom is centred on the point midway between the fingers, measured from the middle of the
    // frame.
    zoom(currentTarget, { moved, by: spread({ x, y }) / spread(before), about: fromMiddle(between, currentTarget) });
  };
  const lifted = ({ pointerId, clientX }: PointerEvent) => {
    fingers.delete(pointerId);
    // Judged only when the finger lifts: down at 300 and up at 250 is -50, past the 40 needed, and
    // a move to the left brings the next photo.
    const moved = downX === null ? 0 : clientX - downX;
    downX = null;
    if (Math.abs(moved) >= SWIPE_PX) turn(moved < 0 ? 1 : -1);
  };
  const wheel = (event: WheelEvent) => {
    event.preventDefault();
    const { currentTarget, deltaY } = event;
    // Equal turns cancel out: a deltaY of -100 enlarges by about 1.65, and 100 undoes it. The zoom
    // is centred on the mouse.
    zoom(currentTarget, { by: Math.exp(-deltaY / 200), about: fromMiddle(event, currentTarget) });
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
    // The list may have become shorter: with the last of three shown and one deleted, `at` goes
    // from 2 to 1. In an empty list it becomes -1, which finds no photo.
    at = Math.min(at, all.length - 1);
    const photo = all[at];
    if (photo === undefined) {
      // Put off until the running code is done. On the first drawing `dialog` and `releases` may
      // not be set yet, and closing needs both.
      queueMicrotask(() => dialog.close());
      return nothing;
    }
    const count = html`<span aria-live="polite">${at + 1} / ${all.length}</span>`;
    return html`
      <div
        class="qm-viewer-picture"
        @pointerdown=${down}
        @pointermove=${drag}
        @pointerup=${lifted}
        @pointercancel=${lifted}
        @wheel=${wheel}
      >
        <img
          alt=${t("posts.compose.photoN", { n: at + 1 })}
          draggable="false"
          style=${styleMap({ transform: `translate(${view.x}px, ${view.y}px) scale(${view.zoom})` })}
          ${shownPhoto(photo, "f")}
        />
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
    // The one place for tidying up, whoever closes the viewer: the cross, another account or an
    // empty list.
    closed: () => {
      open.delete(dialog);
      for (const release of releases) release();
      closed?.();
    },
  });
  open.add(dialog);
  // Drawing asks `photos` again, so this is enough to drop a photo that has gone, or to close
  // after the last one.
  const changed = () => dialog.view.draw();
  // Each of these returns the function that ends its listening; left uncalled, a closed viewer
  // would go on being drawn.
  const releases = [photoStore.onChange(changed), blocksChanged.add(changed)];
  dialog.view.root.addEventListener("keydown", keys);
  return dialog;
}

/** Of the frame that the picture stands in. */
function fromMiddle({ clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">, frame: EventTarget | null) {
  if (!(frame instanceof HTMLElement)) return WHOLE;
  const { left, top, width, height } = frame.getBoundingClientRect();
  // Left of the middle and above it are negative: in a frame 300 px wide that starts at 0, a
  // clientX of 200 gives 50, and 100 gives -50.
  return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
}
