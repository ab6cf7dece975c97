// Browsers make no click of a touch while another finger is on the glass, as one of a hand that grabs the phone half
// asleep. What ends an alarm's sound hears it all the same.
import { isNear } from "./doubleTap.ts";

const urgentOf = (target: EventTarget | null | undefined): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>("[data-urgent]") : null;

/** For the whole page. Begun after `heedOnlySeen`, it hears of no touch that came too early. */
export function heedHeldPhone(): void {
  /** How the fingers went down, until one moves, as in a pinch, or presses: the hand does something else then. */
  const fingers = new Map<number, PointerEvent>();
  let isAlone = true;
  const hear = (kind: "pointerdown" | "pointermove" | "pointerup", heard: (event: PointerEvent) => void) =>
    window.addEventListener(kind, heard, true);
  hear("pointerdown", (event) => {
    isAlone = event.isPrimary;
    if (isAlone) fingers.clear();
    fingers.set(event.pointerId, event);
  });
  hear("pointermove", (event) => {
    const { clientX: x, clientY: y } = fingers.get(event.pointerId) ?? event;
    if (!isNear({ x, y }, event)) fingers.clear();
  });
  hear("pointerup", ({ pointerId }) => {
    const control = urgentOf(fingers.get(pointerId)?.target);
    if (isAlone || !control) return;
    fingers.clear();
    control.click();
  });
}
