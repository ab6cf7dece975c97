// Whether the user points with a mouse or touches the screen: as the last press told, and as the device says before it.
import { t } from "../../../src/i18n/index.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";

const changes = new Listeners<boolean>();
let isMouse: boolean | null = null;

const byMouse = (): boolean => isMouse ?? window.matchMedia("(hover: hover) and (pointer: fine)").matches;

if (typeof window !== "undefined") {
  window.addEventListener(
    "pointerdown",
    ({ pointerType }) => {
      const before = byMouse();
      isMouse = pointerType === "mouse";
      if (isMouse !== before) changes.tell(isMouse);
    },
    true,
  );
}

/** The gesture that picks a place on the chart. */
export const gestureWords = (): string =>
  t(byMouse() ? "anchorTools.gestureRightClick" : "anchorTools.gestureLongPress");

export const onPointing = (changed: () => void): Release => changes.add(changed);
