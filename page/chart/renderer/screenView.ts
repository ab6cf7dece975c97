// What a frame shows, in device pixels.
import type { Map as MapRenderer } from "maplibre-gl";
import { mercX, mercY } from "../../../src/geo.ts";
import type { PixelPoint, PixelSize } from "./keptMove.ts";
import { insideOf } from "./rendererInside.ts";

export interface ScreenView extends PixelSize {
  /** Of a chart that only moved these are the same. */
  readonly shape: string;
  /** The camera's centre, in pixels of the world. */
  readonly at: PixelPoint;
  /** Device pixels for a whole world. */
  readonly world: number;
  /** Neither turned nor tilted. */
  readonly isUpright: boolean;
}

export function screenView(map: MapRenderer): ScreenView {
  const { transform } = insideOf(map);
  const { zoom, bearing, pitch, width: wide, height: high, center, worldSize, centerOffset } = transform;
  const { width, height } = map.getCanvas();
  const world = (worldSize * width) / wide;
  const shape = [zoom, bearing, pitch, wide, high, width, height, centerOffset.x, centerOffset.y].join();
  return {
    ...{ width, height, shape, world },
    at: { x: mercX(center.lng) * world, y: mercY(center.lat) * world },
    isUpright: bearing === 0 && pitch === 0,
  };
}
