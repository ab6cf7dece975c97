// Where the charted names stand on the screen: the names of vessels keep clear of them.
import type { Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import { isNamesSource, namesInTiles } from "./nameLayers.ts";

const STEP_PX = 18;

interface WrittenName extends LatLon {
  /** From there to the middle of the name. */
  readonly dx: number;
  readonly dy: number;
  readonly w: number;
  readonly h: number;
}

export class WrittenNames {
  private readonly map: MapRenderer;
  private readonly isEngraved: () => boolean;
  /** Looked up once for each view and each new tile, not with each frame. */
  private names: readonly WrittenName[] | null = null;

  constructor(map: MapRenderer, isEngraved: () => boolean) {
    this.map = map;
    this.isEngraved = isEngraved;
    const forget = () => {
      this.names = null;
    };
    map.on("moveend", forget);
    map.on("sourcedata", ({ sourceId }) => {
      if (isNamesSource(sourceId)) forget();
    });
  }

  /** Points all over each name in sight. */
  points(): readonly ScreenPoint[] {
    const { map } = this;
    this.names ??= namesInTiles(map, this.isEngraved()).flatMap(({ lon, lat, dx, dy, properties }) => {
      const [w, h] = [Number(properties.w), Number(properties.h)];
      return w > 0 && h > 0 ? [{ lon, lat, dx, dy, w, h }] : [];
    });
    const { width, height } = mapSize(map);
    return this.names.flatMap(({ lon, lat, dx, dy, w, h }) => {
      const at = project(map, lon, lat);
      const [x, y] = [at.x + dx, at.y + dy];
      if (x < -w / 2 || y < -h / 2 || x > width + w / 2 || y > height + h / 2) return [];
      const [columns, rows] = [Math.ceil(w / STEP_PX), Math.ceil(h / STEP_PX)];
      return Array.from({ length: columns * rows }, (_, i) => ({
        x: x + (((i % columns) + 0.5) / columns - 0.5) * w,
        y: y + ((Math.floor(i / columns) + 0.5) / rows - 0.5) * h,
      }));
    });
  }
}
