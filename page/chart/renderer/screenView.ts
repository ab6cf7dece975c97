// What a frame shows in device pixels, and which of the renderer's tiles reach into a part of it.
import type { Map as MapRenderer } from "maplibre-gl";
import { mercX, mercY } from "../../../src/geo.ts";
import type { Strip } from "../depth/depthLayer.ts";
import type { PixelPoint, PixelSize } from "./keptMove.ts";
import { type InnerLayer, insideOf, type PlacedTile } from "./rendererInside.ts";

export interface ScreenView extends PixelSize {
  /** Of a chart that only moved these are the same. */
  readonly shape: string;
  /** The camera's centre, in pixels of the world. */
  readonly at: PixelPoint;
  /** Device pixels for a whole world, and for one of the page's. */
  readonly world: number;
  readonly ratio: number;
  /** Where the camera's centre shows, from the upper left corner. */
  readonly middle: PixelPoint;
  /** Neither turned nor tilted. */
  readonly isUpright: boolean;
}

export function screenView(map: MapRenderer): ScreenView {
  const { transform } = insideOf(map);
  const { zoom, bearing, pitch, width: wide, height: high, center, worldSize, centerOffset } = transform;
  const { width, height } = map.getCanvas();
  const ratio = width / wide;
  const world = worldSize * ratio;
  const shape = [zoom, bearing, pitch, wide, high, width, height, centerOffset.x, centerOffset.y].join();
  return {
    ...{ width, height, shape, world, ratio },
    at: { x: mercX(center.lng) * world, y: mercY(center.lat) * world },
    middle: { x: width / 2 + centerOffset.x * ratio, y: height / 2 + centerOffset.y * ratio },
    isUpright: bearing === 0 && pitch === 0,
  };
}

/** So far a label stands out of its tile: half the widest, and how far one may be moved. */
const LABEL_REACH_PX = 320;

/** The tiles that may draw into a strip of the screen. */
export function tilesNear(
  { at, world, middle, height, ratio, isUpright }: ScreenView,
  tiles: readonly PlacedTile[],
  [left, bottom, wide, high]: Strip,
  { type }: InnerLayer,
): readonly PlacedTile[] {
  if (!isUpright) return tiles;
  const reach = type === "symbol" ? LABEL_REACH_PX * ratio : 1;
  const meets = (start: number, side: number, from: number, length: number): boolean =>
    start - reach < from + length && start + side + reach > from;
  return tiles.filter(({ canonical: { z, x, y }, wrap: turns }) => {
    const side = world / 2 ** z;
    const [column, row] = [(x + turns * 2 ** z) * side, y * side];
    return (
      meets(column - at.x + middle.x, side, left, wide) &&
      meets(row - at.y + middle.y, side, height - bottom - high, high)
    );
  });
}
