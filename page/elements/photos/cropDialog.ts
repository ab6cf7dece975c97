// Chooses the part of a picture that others will see.
import { html, nothing } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import { t } from "../../../src/i18n/index.ts";
import type { PhotoCrop } from "../../model/photos/photoEncoder.ts";
import { type Dialog, openDialog } from "../dialogs.ts";
import { CENTRE, cropOf, moved, ZOOM_MAX } from "./cropView.ts";
import "./photos.css";

/**
 * `isRound` also sets the shape of the part that is cut out: 1 to 1 when true, otherwise 4 to 3.
 */
export interface CropQuestion {
  readonly picture: Blob;
  readonly title: string;
  readonly lead?: string;
  readonly yes: string;
  /** Of a person; a boat is longer than high. */
  readonly isRound: boolean;
}

/**
 * A share of the frame, not of the picture or of pixels.
 */
const STEP = 0.1;
/**
 * The arrows say where to look, so the picture goes the other way: ArrowLeft pushes it a tenth of
 * the frame to the right, and more of its left side shows.
 */
const ARROWS: Readonly<Record<string, { x?: number; y?: number }>> = {
  ArrowLeft: { x: STEP },
  ArrowRight: { x: -STEP },
  ArrowUp: { y: STEP },
  ArrowDown: { y: -STEP },
};

/** Null when the user gave up. Fails for what is no picture. */
export async function cropDialog({ picture, title, lead, yes, isRound }: CropQuestion): Promise<PhotoCrop | null> {
  const url = URL.createObjectURL(picture);
  try {
    const image = new Image();
    image.src = url;
    // Rejects for what the browser can't decode, which is how the caller hears of it. The natural
    // size below is only known after this.
    await image.decode();
    image.alt = "";
    image.draggable = false;
    const ratio = image.naturalWidth / image.naturalHeight;
    // The `await` matters: without it, `finally` would revoke the URL while the dialog is still
    // open.
    return await askCrop(image, ratio, { title, yes, isRound, ...(lead !== undefined && { lead }) });
  } finally {
    URL.revokeObjectURL(url);
  }
}

function askCrop(
  image: HTMLImageElement,
  ratio: number,
  { title, lead, yes, isRound }: Omit<CropQuestion, "picture">,
): Promise<PhotoCrop | null> {
  const frameRatio = isRound ? 1 : 4 / 3;
  // The last known place of each finger that is down, by pointer id.
  const fingers = new Map<number, { x: number; y: number }>();
  let view = CENTRE;
  let answer: PhotoCrop | null = null;
  // Each gesture, key and slider step comes through here, so `moved` holds the zoom and the edges
  // to their limits in one place.
  const move = (by: Parameters<typeof moved>[1]) => {
    view = moved(view, by, ratio, frameRatio);
    dialog.view.draw();
  };
  const down = (event: PointerEvent) => {
    // Keeps the moves and the lift coming here when the finger leaves the frame; a lift that went
    // elsewhere would leave its entry in `fingers`.
    if (event.currentTarget instanceof HTMLElement) event.currentTarget.setPointerCapture(event.pointerId);
    fingers.set(event.pointerId, { x: event.clientX, y: event.clientY });
  };
  const drag = ({ pointerId, clientX: x, clientY: y, currentTarget }: PointerEvent) => {
    const before = fingers.get(pointerId);
    // A mouse that only hovers has no entry, and moves nothing.
    if (!before || !(currentTarget instanceof HTMLElement)) return;
    const [other] = [...fingers].flatMap(([id, finger]) => (id === pointerId ? [] : [finger]));
    fingers.set(pointerId, { x, y });
    // With one finger this is 1 before and after, so the zoom stays as it is. Two fingers that go
    // from 100 to 150 px apart give 1.5.
    const spread = (from: { x: number; y: number }) => (other ? Math.hypot(from.x - other.x, from.y - other.y) : 1);
    const { clientWidth, clientHeight } = currentTarget;
    // Each of two fingers moves the picture by half.
    const share = 1 / fingers.size;
    // Pixels become shares of the frame: one finger going 30 px across a frame of 300 gives 0.1.
    // The divisor is at least 1, as two fingers may stand on the same point.
    move({
      x: ((x - before.x) * share) / clientWidth,
      y: ((y - before.y) * share) / clientHeight,
      zoom: spread({ x, y }) / Math.max(1, spread(before)),
    });
  };
  const up = ({ pointerId }: PointerEvent) => fingers.delete(pointerId);
  const wheel = (event: WheelEvent) => {
    event.preventDefault();
    // The exponent makes equal turns cancel out: a deltaY of -100 enlarges by about 1.22, and 100
    // takes just that back.
    move({ zoom: Math.exp(-event.deltaY / 500) });
  };
  const keys = (event: KeyboardEvent) => {
    const step = ARROWS[event.key] ?? { "+": { zoom: 1.2 }, "-": { zoom: 1 / 1.2 } }[event.key];
    if (!step) return;
    // Only for the keys used here; others, such as Tab, keep their effect.
    event.preventDefault();
    move(step);
  };
  const slide = ({ currentTarget }: Event) => {
    // The slider tells the zoom itself, while `moved` takes a factor: from 2 to 3 it is 1.5.
    if (currentTarget instanceof HTMLInputElement) move({ zoom: Number(currentTarget.value) / view.zoom });
  };
  const hint = t(matchMedia("(pointer: coarse)").matches ? "posts.photos.cropHintTouch" : "posts.photos.cropHintMouse");
  const take = () => {
    // Set before closing, because `closed` resolves with whatever `answer` holds by then. Closed
    // in another way it is still null.
    answer = cropOf(view, ratio, frameRatio);
    dialog.close();
  };
  const content = () => {
    // The whole picture is laid out so that the chosen part fills the frame. For a width of 0.5
    // and a left of 0.25, it is 200% wide and starts at -50%.
    const { left, top, width, height } = cropOf(view, ratio, frameRatio);
    const share = (value: number) => `${value * 100}%`;
    const shown = {
      ...{ left: share(-left / width), top: share(-top / height) },
      ...{ width: share(1 / width), height: share(1 / height) },
    };
    return html`
      ${lead ? html`<p>${lead}</p>` : nothing}
      <div
        class="qm-crop"
        ?data-round=${isRound}
        role="img"
        aria-label=${hint}
        tabindex="0"
        @pointerdown=${down}
        @pointermove=${drag}
        @pointerup=${up}
        @pointercancel=${up}
        @wheel=${wheel}
        @keydown=${keys}
      >
        <div style=${styleMap(shown)}>${image}</div>
      </div>
      <input
        class="qm-crop-zoom"
        type="range"
        min="1"
        max=${ZOOM_MAX}
        step="0.01"
        aria-label=${hint}
        .value=${String(view.zoom)}
        @input=${slide}
      />
      <p class="qm-hint qm-crop-hint">${hint}</p>
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("posts.photos.cancel")}</button>
        <button type="button" class="qm-button primary" data-focus @click=${take}>${yes}</button>
      </div>
    `;
  };
  // Declared apart from its value because the handlers above refer to it; they read it only once
  // the dialog is open.
  let dialog: Dialog;
  return new Promise((resolve) => {
    dialog = openDialog({ title, content, closed: () => resolve(answer), className: "qm-crop-card" });
  });
}
