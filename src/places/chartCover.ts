// Whether the chart has depths of its own at a place, beyond the coarse ones of the whole earth.
import { officialAt } from "../data/bathymetry/officialAreas.ts";
import { officialAreasOf } from "../data/bathymetry/officialRows.ts";
import type { BathyRegistry } from "../data/bathymetry/registry.ts";
import { regionForTile } from "../data/bathymetry/tileRouting.ts";
import { lat2tileY, lon2tileX } from "../data/tiles/tileGrid.ts";
import type { LatLon } from "../geo.ts";

/** Tiles of two kilometres. */
const TILE_ZOOM = 14;

/** Each place is looked up once for a release. */
export function chartCoverOf(registry: BathyRegistry): (place: LatLon) => boolean {
  const areas = officialAreasOf(registry);
  const known = new WeakMap<LatLon, boolean>();
  return (place) => {
    const before = known.get(place);
    if (before !== undefined) return before;
    const { lon, lat } = place;
    const [x, y] = [Math.floor(lon2tileX(lon, TILE_ZOOM)), Math.floor(lat2tileY(lat, TILE_ZOOM))];
    const isCovered = officialAt(areas, lon, lat) || regionForTile(registry, TILE_ZOOM, x, y) !== undefined;
    known.set(place, isCovered);
    return isCovered;
  };
}
