// While the tiles of a view arrive, its frames leave the page as much time as they take. Without a graphics processor the
// page waits for each of them, and what the next tiles need of it would wait as well.
import type { Map as MapRenderer } from "maplibre-gl";
import { isCameraMoving } from "./movingCamera.ts";
import { insideOf } from "./rendererInside.ts";

/** An event of the map, for what is not to wait. */
export const DRAW_AT_ONCE = "draw-at-once";

export function paceFrames(map: MapRenderer): boolean {
  const inside = insideOf(map);
  const { _render: render } = inside;
  const { triggerRepaint } = map;
  if (typeof render !== "function" || typeof triggerRepaint !== "function") return false;
  /** Infinity while a frame is drawn. */
  let restedAt = 0;
  let isPutOff = false;
  const askAgain = () => {
    if (!isPutOff) return;
    isPutOff = false;
    map.triggerRepaint();
  };
  inside._render = function (time) {
    const startedAt = performance.now();
    restedAt = Number.POSITIVE_INFINITY;
    isPutOff = false;
    // Runs when the page is done with the frame.
    setTimeout(() => {
      const now = performance.now();
      restedAt = now + (now - startedAt);
      askAgain();
    });
    return render.call(this, time);
  };
  map.triggerRepaint = function () {
    const restMs = restedAt - performance.now();
    const isLater = restMs > 0 && !isCameraMoving(map) && !map.areTilesLoaded();
    if (!isLater) triggerRepaint.call(this);
    else if (!isPutOff && restMs < Number.POSITIVE_INFINITY) setTimeout(askAgain, restMs);
    isPutOff = isLater;
  };
  // Only its next frame asks for what a new view needs.
  for (const event of ["move", DRAW_AT_ONCE]) map.on(event, () => triggerRepaint.call(map));
  return true;
}
