// Until the tiles of a view are there, the renderer shows those of the view before it. Zoomed out by more than a level,
// soundings of the closer view would stand in a clump that nobody can read: they are left out instead.
import type { Map as MapRenderer } from "maplibre-gl";
import { OFFICIAL_SOURCES } from "../official/officialLayers.ts";
import { classOf, insideOf, type RetainedTiles, wrapOnce } from "./rendererInside.ts";

const MOST_LEVELS = 1;

export function leaveOutCrowdedTiles(map: MapRenderer): boolean {
  const shared = classOf(Object.values(insideOf(map).style?.tileManagers ?? {})[0], "_retainLoadedChildren");
  if (!shared) return false;
  if (!wrapOnce(shared, "crowded")) return true;
  const { _retainLoadedChildren: retain } = shared;
  shared._retainLoadedChildren = function (retained, missing) {
    const [first] = missing;
    if (!first || this.id !== OFFICIAL_SOURCES.figures) return retain.call(this, retained, missing);
    const finer: RetainedTiles = {};
    const uncovered = retain.call(this, finer, missing);
    const near = Object.entries(finer).filter(([, { overscaledZ }]) => overscaledZ <= first.overscaledZ + MOST_LEVELS);
    Object.assign(retained, Object.fromEntries(near));
    return near.length === Object.keys(finer).length ? uncovered : missing;
  };
  return true;
}
