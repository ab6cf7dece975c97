// With each step of a move the renderer copies the camera four times, so that others can correct the copy. Nobody does.
import type { Map as MapRenderer } from "maplibre-gl";
import { insideOf } from "./rendererInside.ts";

export function leaveOutCameraCopies(map: MapRenderer): boolean {
  const inside = insideOf(map);
  const { _applyUpdatedTransform: correct } = inside;
  if (typeof correct !== "function") return false;
  inside._applyUpdatedTransform = function (camera) {
    if (camera !== this.transform || this.terrain || this.transformCameraUpdate) correct.call(this, camera);
  };
  return true;
}
