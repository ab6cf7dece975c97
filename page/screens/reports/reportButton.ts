// The floating button over the chart that reports a problem. It can be dragged out of the way, and stays there.
import { t } from "../../../src/i18n/index.ts";
import { isRecord, parseJson } from "../../../src/json.ts";
import { clamp, isFiniteNumber } from "../../../src/numbers.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";

const KEY = "quillomarn:report-button";
/** A finger that presses is never quite still. */
const DRAG_PX = 8;

export function reportButton(press: () => void): HTMLElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "qm-tool qm-report-button";
  // The title and the label are set as part of the draw, so a redraw renews them together with the
  // icon.
  const words = () => {
    const title = t("account.bug.button");
    button.title = title;
    button.setAttribute("aria-label", title);
    return icon("report");
  };
  new View(words, { root: button });

  /** As fractions of the room that it can move in. */
  const put = (x: number, y: number) => {
    // Values beyond the edges are pulled back: -0.2 is written as 0.0000 and 1.3 as 1.0000.
    button.style.setProperty("--bug-x", clamp(x, 0, 1).toFixed(4));
    button.style.setProperty("--bug-y", clamp(y, 0, 1).toFixed(4));
    button.dataset.placed = "";
  };
  const kept = parseJson(deviceTexts.getItem(KEY));
  // Unless both numbers are there and finite, nothing is put, and the button stays without its
  // `placed` mark.
  if (isRecord(kept) && isFiniteNumber(kept.x) && isFiniteNumber(kept.y)) put(kept.x, kept.y);

  let from: { readonly x: number; readonly y: number; readonly left: number; readonly top: number } | null = null;
  let isDragged = false;
  button.addEventListener("pointerdown", ({ clientX: x, clientY: y, pointerId, button: which }) => {
    // Only the main button of a mouse starts a drag; a touch reports 0 as well.
    if (which !== 0) return;
    const { left, top } = button.getBoundingClientRect();
    from = { x, y, left, top };
    isDragged = false;
    // Keeps the moves coming to the button when the finger runs ahead of it.
    button.setPointerCapture(pointerId);
  });
  button.addEventListener("pointermove", ({ clientX, clientY }) => {
    const room = button.parentElement?.getBoundingClientRect();
    if (!from || !room) return;
    const [dx, dy] = [clientX - from.x, clientY - from.y];
    // 5 px across and 6 down make 7.8, still a press; 6 and 6 make 8.5, a drag. Once begun, a drag
    // may come back near its start without stopping.
    if (!isDragged && Math.hypot(dx, dy) < DRAG_PX) return;
    isDragged = true;
    button.dataset.drag = "";
    const { offsetWidth, offsetHeight } = button;
    // In a room 400 wide, a button 50 wide that began at 100 and moved by 75 stands at 175 / 350 =
    // 0.5. The floor of 1 avoids dividing by zero where the button fills the room.
    put(
      (from.left + dx - room.left) / Math.max(1, room.width - offsetWidth),
      (from.top + dy - room.top) / Math.max(1, room.height - offsetHeight),
    );
  });
  // Leaves `isDragged` set, because the click comes after `pointerup` and must still see it.
  const end = () => {
    if (isDragged) {
      // Read back from the style, so what is stored is already clamped and rounded.
      const [x, y] = ["--bug-x", "--bug-y"].map((name) => Number(button.style.getPropertyValue(name)));
      deviceTexts.setItem(KEY, JSON.stringify({ x, y }));
    }
    from = null;
    delete button.dataset.drag;
  };
  button.addEventListener("pointerup", end);
  button.addEventListener("pointercancel", end);
  button.addEventListener("click", () => {
    // The end of a drag is a click too.
    if (!isDragged) press();
    isDragged = false;
  });
  return button;
}
