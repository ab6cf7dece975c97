// The outline of an area that is to be kept for use without a network.
import type { Bbox } from "../../../src/geo.ts";
import type { ChartGroup, ChartHost } from "../map/chartHost.ts";
import { polygonFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";

const SOURCE = "save-area-src";
const YELLOW = "#ffd23f";

export class SaveAreaOutline implements ChartGroup {
  readonly name = "save area";
  private host: ChartHost | undefined;

  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(SOURCE);
    const paint = { "fill-color": YELLOW, "fill-opacity": 0.12 };
    host.addLayer({ id: "save-area-fill", type: "fill", source: SOURCE, paint });
    host.addLayer({
      ...{ id: "save-area-line", type: "line", source: SOURCE },
      paint: { "line-color": YELLOW, "line-width": 3, "line-dasharray": [2, 1.5] },
    });
  }

  /**
   * Null empties the source, while the layers stay. Before addLayers has run the call has no
   * effect, and the box is not kept for later.
   */
  outlineArea(box: Bbox | null): void {
    this.host?.put(SOURCE, box ? polygonFeature(cornersOf(box)) : EMPTY);
  }

  clear(): void {
    this.outlineArea(null);
  }
}

function cornersOf([west, south, to, north]: Bbox): [lon: number, lat: number][] {
  // A box across the 180th meridian has its east below its west: from 170 to -170 becomes 170 to
  // 190, which is 20 degrees wide. Left at -170, the outline would run the long way round the
  // globe.
  const east = to < west ? to + 360 : to;
  return [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
  ];
}
