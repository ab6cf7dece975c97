// The chart's own layers reckon with the camera themselves: the renderer makes no matrices for them, which it would do
// three times a frame for each.
import type { Map as MapRenderer } from "maplibre-gl";
import { classOf, insideOf } from "./rendererInside.ts";

export function leaveOutLayerMatrices(map: MapRenderer): boolean {
  const camera = classOf(insideOf(map).transform, "getProjectionDataForCustomLayer");
  if (camera) camera.getProjectionDataForCustomLayer = () => ({});
  return camera !== null;
}
