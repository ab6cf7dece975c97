// The chart map's camera as the anchoring places it: in the window's pixels.
import type { Map as MapRenderer } from "maplibre-gl";
import { deltaLon, type LatLon } from "../../../src/geo.ts";
import type { AnchoringCamera } from "../../model/anchor/anchoringCamera.ts";
import type { Insets } from "../../model/insets.ts";
import type { ChartMap } from "../map/chartMap.ts";
import { project } from "../map/project.ts";

export class AnchoringMapCamera implements AnchoringCamera {
  private readonly map: MapRenderer;
  private readonly chart: Pick<ChartMap, "metresPerPx">;
  /** From the window's edges to those of the map. */
  private readonly pad: (insets: Insets) => Insets;

  constructor(chart: Pick<ChartMap, "map" | "metresPerPx">, pad: (insets: Insets) => Insets) {
    this.map = chart.map;
    this.chart = chart;
    this.pad = pad;
  }

  get zoom(): number {
    return this.map.getZoom();
  }

  get centre(): LatLon {
    const { lng: lon, lat } = this.map.getCenter();
    return { lat, lon };
  }

  metresPerPx(lat: number): number {
    return this.chart.metresPerPx(lat);
  }

  project({ lon, lat }: LatLon): { readonly x: number; readonly y: number } {
    const { x, y } = project(this.map, lon, lat);
    // The renderer counts pixels from the map's own corner. With the map 100 px from the window's
    // left edge, x 40 becomes 140.
    const { left, top } = this.map.getContainer().getBoundingClientRect();
    return { x: x + left, y: y + top };
  }

  /**
   * Returns false, with the camera left where it was, when there are no points or when they fit
   * only from farther out than leastZoom.
   */
  fit(
    points: readonly LatLon[],
    insets: Insets,
    { maxZoom, ms, leastZoom = 0 }: { readonly maxZoom: number; readonly ms: number; readonly leastZoom?: number },
  ): boolean {
    const [first] = points;
    if (!first) return false;
    // Longitudes are counted on from the first point, not taken as they are, so that a box across
    // the date line can stay narrow: with a step of 0.2 degrees, 179.9 and -179.9 become 179.9 and
    // 180.1.
    const lons = points.map(({ lon }) => first.lon + deltaLon(first.lon, lon));
    const lats = points.map(({ lat }) => lat);
    const box: [number, number, number, number] = [
      Math.min(...lons),
      Math.min(...lats),
      Math.max(...lons),
      Math.max(...lats),
    ];
    // The map adds the padding that it has already.
    const [wanted, has] = [this.pad(insets), this.map.getPadding()];
    // If 300 px are wanted at the bottom and the map holds 100 already, 200 are passed on.
    const padding = {
      top: wanted.top - (has.top ?? 0),
      right: wanted.right - (has.right ?? 0),
      bottom: wanted.bottom - (has.bottom ?? 0),
      left: wanted.left - (has.left ?? 0),
    };
    const options = { padding, bearing: this.map.getBearing(), maxZoom };
    // Asked first because this moves nothing. The same box and options then go to fitBounds, so
    // the zoom tested is the zoom reached.
    const camera = this.map.cameraForBounds(box, options);
    if (!camera || (camera.zoom ?? 0) < leastZoom) return false;
    this.map.fitBounds(box, { ...options, duration: ms });
    return true;
  }

  easeTo({ centre, zoom }: { readonly centre?: LatLon; readonly zoom?: number }, ms: number): void {
    // Keys left out keep the map's present value. Zoom is compared with undefined because 0 is a
    // valid zoom.
    this.map.easeTo({
      ...(centre && { center: [centre.lon, centre.lat] }),
      ...(zoom !== undefined && { zoom }),
      duration: ms,
    });
  }

  panBy(x: number, y: number): void {
    this.map.panBy([x, y], { duration: 0 });
  }
}
