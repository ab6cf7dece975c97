// The islands' outlines, and the vector tiles cut from them. Small maps of the world have its real land beside them.
import { createRequire } from "node:module";
import { fromGeojsonVt } from "@maplibre/vt-pbf";
import { contours } from "d3-contour";
import type { Position } from "geojson";
import GeoJsonVt from "geojson-vt";
import { feature } from "topojson-client";
import type { GeometryCollection, Topology } from "topojson-specification";
import { COAST_LAYER, COAST_MAX_ZOOM, COAST_SOURCE } from "../../src/data/land/coastSource.ts";
import { besideLon } from "../../src/track/thinTrail.ts";
import { AREA_BOUNDS, AREA_TILE, type HeightAt } from "./area.ts";
import type { PlacedTile, TileSource } from "./tileSource.ts";

/** Points of the grid that the shore is traced on, to a side: one every 50 m or so. */
const SIDE = 1024;
/** Nearer than this the islands lie alone in their ocean. */
const WORLD_MAX_ZOOM = 2;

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

/**
 * The atlas is made for globes: its rings run on over the 180° line, and round the pole. On a flat map each point lies
 * beside the one before, and what went round the world closes along the pole.
 */
function flatRing(ring: readonly Position[]): Position[] {
  let before = ring[0]?.[0] ?? 0;
  const flat = ring.map(([lon = 0, lat = 0]): Position => {
    before = besideLon(lon, before);
    return [before, lat];
  });
  const [first, last] = [flat[0], flat.at(-1)];
  if (!first || !last || Math.abs((last[0] ?? 0) - (first[0] ?? 0)) < 180) return flat;
  const pole = (last[1] ?? 0) < 0 ? -90 : 90;
  return [...flat, [last[0] ?? 0, pole], [first[0] ?? 0, pole], first];
}

function worldLand() {
  const atlas: Topology<{ land: GeometryCollection }> = createRequire(import.meta.url)("world-atlas/land-50m.json");
  return feature(atlas, atlas.objects.land).features.map(({ geometry }) => {
    const polygons = geometry.type === "MultiPolygon" ? geometry.coordinates : [];
    const coordinates = polygons.map((rings) => rings.map(flatRing));
    return { type: "Feature", properties: {}, geometry: { type: "MultiPolygon", coordinates } } as const;
  });
}

/** The tiles of a zoom in which the sample's area lies. */
function* areaTiles(z: number): Generator<[x: number, y: number]> {
  const [az, ax, ay] = AREA_TILE;
  const down = Math.max(0, z - az);
  const up = Math.max(0, az - z);
  const [x0, y0] = [(ax >> up) << down, (ay >> up) << down];
  for (let x = x0; x < x0 + 2 ** down; x += 1) for (let y = y0; y < y0 + 2 ** down; y += 1) yield [x, y];
}

function* worldTiles(z: number): Generator<[x: number, y: number]> {
  for (let x = 0; x < 2 ** z; x += 1) for (let y = 0; y < 2 ** z; y += 1) yield [x, y];
}

export function coastSource(heightAt: HeightAt): TileSource {
  const islands = { type: "Feature", properties: {}, geometry: islandsOf(heightAt) } as const;
  const near = new GeoJsonVt(islands, { maxZoom: COAST_MAX_ZOOM });
  const world = new GeoJsonVt(
    { type: "FeatureCollection", features: [...worldLand(), islands] },
    { maxZoom: WORLD_MAX_ZOOM },
  );
  const tiles: PlacedTile[] = [];
  for (let z = 0; z <= COAST_MAX_ZOOM; z += 1) {
    const isWorld = z <= WORLD_MAX_ZOOM;
    for (const [x, y] of isWorld ? worldTiles(z) : areaTiles(z)) {
      const slice = (isWorld ? world : near).getTile(z, x, y);
      if (!slice?.features.length) continue;
      tiles.push({
        place: [z, x, y],
        bytes: fromGeojsonVt({ [COAST_LAYER]: slice }, { version: 2, extent: 4096 }),
      });
    }
  }
  return { key: COAST_SOURCE, cadence: "coast", codec: "bytes", type: "bin", tiles };
}
