// The islands' outlines, and the vector tiles cut from them.
import { fromGeojsonVt } from "@maplibre/vt-pbf";
import { contours } from "d3-contour";
import GeoJsonVt from "geojson-vt";
import { COAST_LAYER, COAST_MAX_ZOOM, COAST_SOURCE } from "../../src/data/land/coastSource.ts";
import { AREA_BOUNDS, AREA_TILE, type HeightAt } from "./area.ts";
import type { PlacedTile, TileSource } from "./tileSource.ts";

/** Points of the grid that the shore is traced on, to a side: one every 50 m or so. */
const SIDE = 1024;

type Outlines = { readonly type: "MultiPolygon"; readonly coordinates: [lon: number, lat: number][][][] };

/** The shore at mean water, each island a polygon. */
function islandsOf(heightAt: HeightAt): Outlines {
  const [west, south, east, north] = AREA_BOUNDS;
  const lonAt = (column: number) => west + (column / SIDE) * (east - west);
  const latAt = (row: number) => north - (row / SIDE) * (north - south);
  const heights = Array.from({ length: SIDE * SIDE }, (_, i) =>
    heightAt(lonAt((i % SIDE) + 0.5), latAt(Math.floor(i / SIDE) + 0.5)),
  );
  const { coordinates } = contours().size([SIDE, SIDE]).contour(heights, 0);
  const placed = coordinates.map((rings) =>
    rings.map((ring) => ring.map(([column = 0, row = 0]): [number, number] => [lonAt(column), latAt(row)])),
  );
  return { type: "MultiPolygon", coordinates: placed };
}

export function coastSource(heightAt: HeightAt): TileSource {
  const geometry = islandsOf(heightAt);
  const slices = new GeoJsonVt({ type: "Feature", properties: {}, geometry }, { maxZoom: COAST_MAX_ZOOM });
  const tiles: PlacedTile[] = [];
  for (let z = 0; z <= COAST_MAX_ZOOM; z += 1) {
    const [az, ax, ay] = AREA_TILE;
    const down = Math.max(0, z - az);
    const up = Math.max(0, az - z);
    const [x0, y0] = [(ax >> up) << down, (ay >> up) << down];
    for (let x = x0; x < x0 + 2 ** down; x += 1) {
      for (let y = y0; y < y0 + 2 ** down; y += 1) {
        const slice = slices.getTile(z, x, y);
        if (slice && slice.features.length > 0) {
          tiles.push({
            place: [z, x, y],
            bytes: fromGeojsonVt({ [COAST_LAYER]: slice }, { version: 2, extent: 4096 }),
          });
        }
      }
    }
  }
  return { key: COAST_SOURCE, cadence: "coast", codec: "bytes", type: "bin", tiles };
}
