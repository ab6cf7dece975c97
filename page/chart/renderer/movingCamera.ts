// Whether the camera is on its way: under a finger, in an ease, or behind a boat that it follows step by step.
import type { Map as MapRenderer } from "maplibre-gl";

/** Even a boat that swings at her anchor takes the next step before. */
const REST_MS = 2000;

const following = new WeakSet<MapRenderer>();

export function hearFollowedSteps(map: MapRenderer): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  map.on("moveend", (event) => {
    if (!("follow" in event) || event.follow !== true) return;
    following.add(map);
    clearTimeout(timer);
    timer = setTimeout(() => {
      following.delete(map);
      // What was left for later belongs in its place now.
      map.triggerRepaint();
    }, REST_MS);
  });
  map.on("remove", () => clearTimeout(timer));
}

export const isCameraMoving = (map: MapRenderer): boolean => map.isMoving() || following.has(map);
