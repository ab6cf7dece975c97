// Where the symbols of marks stand on the map: labels and signs keep clear of them.
import { sectorBoxes } from "../../src/chart/marks/lightSectors.ts";
import { markCollisionBox } from "../../src/chart/marks/markCollisionBox.ts";
import type { MarkFeature } from "../../src/chart/marks/markFeature.ts";
import { type PixelBox, toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import { HAZARD_CLASSES } from "../../src/data/features/chartedHazards.ts";
import type { Position } from "../../src/data/geojson.ts";

/** Those that have a dot before they have a symbol. */
const AID_CLASSES: ReadonlySet<string> = new Set(["buoy", "beacon", "light", "fog_signal"]);

/** The room that the symbols of marks take. */
export function markBoxes(marks: readonly MarkFeature[], zoom: number): PixelBox[] {
  return marks.flatMap(({ geometry, properties }) => {
    const points: readonly Position[] =
      geometry.type === "Point" ? [geometry.coordinates] : geometry.type === "MultiPoint" ? geometry.coordinates : [];
    const isDot = (properties._sz ?? 0) > zoom;
    if (isDot && !HAZARD_CLASSES.has(properties.cls) && !AID_CLASSES.has(properties.cls)) return [];
    const { hw, hh, dy } = isDot ? { hw: 5, hh: 5, dy: 0 } : markCollisionBox(properties, zoom);
    const sectors = isDot ? [] : sectorBoxes(properties.sec, properties._rpx0, zoom);
    return points.flatMap(([lon, lat]) => {
      const [x, y] = toWorldPixels(lon, lat, zoom);
      return [{ x, y: y + dy, hw, hh }, ...sectors.map((box) => ({ ...box, x: x + box.x, y: y + box.y }))];
    });
  });
}
