// Which of the charted soundings stand on the map: as many as it can bear, the shoalest first.
import type { ChartObject } from "../../data/charts/officialCharts.ts";
import type { Properties } from "../../data/features/feature.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { SelectionCounts } from "../markTiles/markTileMessage.ts";
import { type PixelBox, toWorldPixels } from "../shapes/worldPixels.ts";
import { keepLabels, type LabelTile } from "./keepLabels.ts";

/** Of one figure with the water around it. */
const ROOM = { width: 54, height: 38 };
/** The sea may stand so much higher than the chart's datum. */
const HIGHEST_WATER_M = 16;
const FOOT_M = 0.3048;

/** `around` holds those of the neighbouring tiles too, as far as two figures reach: all tiles choose alike. */
export function selectSoundings(
  around: readonly ChartObject[],
  tile: LabelTile,
): { readonly soundings: readonly ChartObject[]; readonly counts: SelectionCounts } {
  const candidates = around.flatMap((feature) => {
    const { geometry, properties } = feature;
    if (geometry.type !== "Point" || !isFiniteNumber(properties.d)) return [];
    const [lon, lat] = geometry.coordinates;
    return [{ feature, point: geometry.coordinates, ...ROOM, priority: [properties.d, lon, lat] }];
  });
  const { features, counts } = keepLabels(candidates, tile);
  return { soundings: features as readonly ChartObject[], counts };
}

/** What no name or ornament may cover. */
export const isShallowSounding = ({ properties }: { readonly properties: Properties }, shallowM: number): boolean =>
  isFiniteNumber(properties.d) && properties.d <= shallowM;

const MOST_DIGITS = 5;

/** How large a figure may become, whatever the unit and the tide. */
export function soundingBox(shallowM: number): { readonly hw: number; readonly hh: number } {
  const feet = (shallowM + HIGHEST_WATER_M) / FOOT_M;
  const digits = Number.isFinite(feet) ? Math.min(MOST_DIGITS, `${Math.ceil(feet)}`.length) : MOST_DIGITS;
  return { hw: 2 + 2.7 * digits, hh: 6 };
}

export function soundingBoxes(soundings: readonly ChartObject[], shallowM: number, zoom: number): PixelBox[] {
  const size = soundingBox(shallowM);
  return soundings.flatMap(({ geometry }) => {
    if (geometry.type !== "Point") return [];
    const [x, y] = toWorldPixels(geometry.coordinates[0], geometry.coordinates[1], zoom);
    return [{ x, y, ...size }];
  });
}
