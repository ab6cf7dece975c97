// Browsers make no click of a touch while another finger is on the glass, as one of a hand that grabs the phone half
// asleep. What ends an alarm's sound hears it all the same.
import { isNear } from "./doubleTap.ts";

const urgentOf = (target: EventTarget): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>("[data-urgent]") : null;

/**
 * For the whole page. Begun after `heedOnlySeen`, it hears of no touch that came too early. By touches, not by pointers: once
 * a palm has slid over what scrolls, browsers tell of no pointer until the whole hand has left the glass.
 */
export function heedHeldPhone(): void {
  /** Where all fingers were as the last one came down, until one moves, as in a pinch, or presses. */
  let fingers = new Map<number, Touch>();
  const hear = (kind: "touchstart" | "touchmove" | "touchend", heard: (event: TouchEvent) => void) =>
    window.addEventListener(kind, heard, { capture: true, passive: true });
  hear("touchstart", ({ touches }) => {
    fingers = new Map([...touches].map((touch) => [touch.identifier, touch]));
  });
  const heedMoved = ({ touches, changedTouches }: TouchEvent) => {
    const isStill = [...touches, ...changedTouches].every((touch) => {
      const begun = fingers.get(touch.identifier);
      return begun && isNear({ x: begun.clientX, y: begun.clientY }, touch);
    });
    if (!isStill) fingers.clear();
  };
  // A pinch may end where it began.
  hear("touchmove", heedMoved);
  hear("touchend", (event) => {
    heedMoved(event);
    const control = [...event.changedTouches].map(({ target }) => urgentOf(target)).find((one) => one !== null);
    if (fingers.size < 2 || !control) return;
    fingers.clear();
    control.click();
  });
}
