// The second of two quick presses counts for nothing on what has just opened under the finger: nobody has read that yet.

/** As on the chart, where two taps this near in time and place are one gesture. */
const PAIR_MS = 300;
const NEAR_PX = 30;

const CONTROLS = "button, a, input, select, summary, [role=button]";

/** A press on a field's label is one on the field. */
const controlOf = (target: EventTarget | null): Element | null =>
  target instanceof Element ? (target.closest("label") ?? target.closest(CONTROLS)) : null;

const meantBy = (target: EventTarget | null): EventTarget | null => controlOf(target) ?? target;

/** The latest press that counted. */
let last = { meant: null as EventTarget | null, x: 0, y: 0, releasedMs: Number.NEGATIVE_INFINITY };
let isVoid = false;

/** Whoever misses a button, and hits it at once, finds what they pressed first still where it was. */
function isNewUnderFinger({ target, clientX, clientY, timeStamp }: MouseEvent): boolean {
  const { meant, x, y, releasedMs } = last;
  if (timeStamp - releasedMs >= PAIR_MS || Math.hypot(clientX - x, clientY - y) >= NEAR_PX) return false;
  const control = controlOf(target);
  return control !== null && control !== meant && meantBy(document.elementFromPoint(x, y)) !== meant;
}

/** A slider moves before there is a click: it is told that the touch was none of its own. */
function keepSlider(event: MouseEvent): void {
  if (!isVoid || !(event.target instanceof Element) || !event.target.matches("input[type=range]")) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  event.target.dispatchEvent(new PointerEvent("pointercancel"));
}

/** For the whole page. */
export function heedQuickPairs(): void {
  let byMouse = false;
  const pointed = (event: PointerEvent) => {
    byMouse = event.pointerType === "mouse";
    isVoid = !byMouse && isNewUnderFinger(event);
    keepSlider(event);
  };
  // The system counts a mouse's clicks. After a touch this comes as well.
  const clicking = (event: MouseEvent) => {
    if (!byMouse) return;
    isVoid = event.detail > 1 && isNewUnderFinger(event);
    keepSlider(event);
  };
  const clicked = (event: MouseEvent) => {
    // Keys and scripts press nothing by chance.
    if (event.detail === 0 || !event.isTrusted) return;
    if (isVoid) {
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    const { target, clientX: x, clientY: y, timeStamp: releasedMs } = event;
    last = { meant: meantBy(target), x, y, releasedMs };
  };
  window.addEventListener("pointerdown", pointed, true);
  window.addEventListener("mousedown", clicking, true);
  window.addEventListener("click", clicked, true);
}
