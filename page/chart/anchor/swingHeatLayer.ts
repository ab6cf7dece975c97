// Where the boat has lain since she was anchored, as hexagons: the longer she was there, the stronger they are.
import type { Feature } from "geojson";
import { type LatLon, metresFrom, offsetMetres } from "../../../src/geo.ts";
import { hexCentre, unpackGrid } from "../../../src/watch/swing/hexGrid.ts";
import type { SwingGrid } from "../../../src/watch/swing/swingGrids.ts";
import type { SwingHeatScale } from "../../model/anchor/anchoringFacts.ts";
import type { ChartHost } from "../map/chartHost.ts";
import { polygonFeature } from "../map/features.ts";
import { HEAT } from "./anchorLayers.ts";

/**
 * What set is given; both the grid and the scale go into its comparison key, so changing the scale
 * alone draws the heat again.
 */
export interface ShownSwingHeat {
  readonly grid: SwingGrid;
  readonly scale: SwingHeatScale;
}

/** Metres from the newest position. */
interface HeatBox {
  /**
   * Origin of the four sides below, which are metres east and north of it, negative to the west
   * and south.
   */
  readonly end: LatLon;
  readonly w: number;
  readonly s: number;
  readonly e: number;
  readonly n: number;
}

/** Positions beside the heat belong to it. */
const MARGIN_M = 5;

/** 0 to 1. */
function heatWeight(ms: number, peakMs: number, scale: SwingHeatScale): number {
  // Written as a negation so that NaN ends here too; a peak of 0 would otherwise divide by zero.
  if (!(peakMs > 0)) return 0;
  // With a peak of one hour, a cell of one minute weighs 60/3600, about 0.02, on the linear scale,
  // but ln 61 / ln 3601, about 0.5, on the other. The added 1 in log1p keeps a cell of 0 ms at
  // weight 0.
  return scale === "linear" ? ms / peakMs : Math.log1p(ms / 1000) / Math.log1p(peakMs / 1000);
}

export function heatFeatures({ grid, scale }: ShownSwingHeat): Feature[] {
  // A grid that cannot be unpacked counts as one without cells, and set then keeps no box for it.
  const cells = unpackGrid(grid.h) ?? [];
  // The leading 0 keeps the peak from becoming -Infinity when there are no cells.
  const peak = Math.max(0, ...cells.map(({ ms }) => ms));
  return cells.map((cell) => {
    const { x, y } = hexCentre(cell, grid.m);
    const corners = [0, 1, 2, 3, 4, 5].map((k) => {
      // The corners lie at -30, 30, 90, 150, 210 and 270 degrees from east, so a hexagon points
      // north and south and has upright sides east and west. Those sides are grid.m apart when the
      // corners reach grid.m / √3 from the centre: 5.77 m for 10 m.
      const angle = ((60 * k - 30) * Math.PI) / 180;
      const reach = grid.m / Math.sqrt(3);
      return offsetMetres(grid, x + reach * Math.cos(angle), y + reach * Math.sin(angle));
    });
    return polygonFeature(corners, { w: heatWeight(cell.ms, peak, scale) });
  });
}

export class SwingHeatLayer {
  private readonly host: ChartHost;
  /**
   * Key of the heat last put. The empty string equals no JSON array, so the first call to set gets
   * through, even with null.
   */
  private drawn = "";
  private box: HeatBox | null = null;

  constructor(host: ChartHost) {
    this.host = host;
  }

  /** There are hexagons on the chart. */
  get isShown(): boolean {
    return this.box !== null;
  }

  set(heat: ShownSwingHeat | null): void {
    const { scale, grid } = heat ?? {};
    const drawn = JSON.stringify([scale, grid?.m, grid?.lat, grid?.lon, grid?.h]);
    if (drawn === this.drawn) return;
    const features = heat ? heatFeatures(heat) : [];
    this.box = grid && features.length > 0 ? boxOf(grid, features) : null;
    // The key is taken over only in the callback, so until that has run the same heat is put again
    // instead of being skipped.
    this.host.put(HEAT, { type: "FeatureCollection", features }, () => {
      this.drawn = drawn;
    });
  }

  holds(place: LatLon): boolean {
    const { box } = this;
    if (!box) return false;
    const [east, north] = metresFrom(box.end, place);
    return (
      east >= box.w - MARGIN_M && east <= box.e + MARGIN_M && north >= box.s - MARGIN_M && north <= box.n + MARGIN_M
    );
  }
}

/**
 * Needs at least one feature, which set makes sure of: Math.min of nothing is Infinity. One point
 * of each hexagon, the first of its outer ring, spans the box. GeoJSON stores longitude before
 * latitude.
 */
function boxOf({ end: [lat, lon] }: SwingGrid, features: readonly Feature[]): HeatBox {
  const end = { lat, lon };
  const corners = features.flatMap(({ geometry }) => {
    const corner = geometry.type === "Polygon" ? geometry.coordinates[0]?.[0] : undefined;
    return corner ? [metresFrom(end, { lon: corner[0] ?? 0, lat: corner[1] ?? 0 })] : [];
  });
  const easts = corners.map(([east]) => east);
  const norths = corners.map(([, north]) => north);
  return { end, w: Math.min(...easts), s: Math.min(...norths), e: Math.max(...easts), n: Math.max(...norths) };
}
