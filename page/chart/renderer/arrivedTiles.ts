// Whether all that a source draws about a spot has come.
import type { Map as MapRenderer } from "maplibre-gl";
import { mercX, mercY } from "../../../src/geo.ts";
import { insideOf } from "./rendererInside.ts";

const TILE_PX = 512;
/** One that failed brings nothing more, and one that is fetched anew still shows what it was. */
const ON_THEIR_WAY: ReadonlySet<string> = new Set(["unloaded", "loading"]);

/** For the present view: asks whether the tiles within so many pixels of a spot have come, or failed. */
export function arrivedTiles(
  map: MapRenderer,
  sourceId: string,
  aroundPx: number,
): (lon: number, lat: number) => boolean {
  const tiles = insideOf(map).style?.tileManagers[sourceId];
  const { minzoom = 0, maxzoom = 22 } = tiles?._source ?? {};
  const zoom = map.getZoom();
  if (!tiles || tiles.used === false || zoom < minzoom) return () => true;
  const level = Math.min(Math.floor(zoom), maxzoom);
  const across = 1 << level;
  const arrived = new Set<number>();
  for (const id of tiles.getIds()) {
    const { state, tileID } = tiles.getTileByID(id) ?? {};
    if (!state || !tileID || ON_THEIR_WAY.has(state) || tileID.canonical.z !== level) continue;
    arrived.add(tileID.canonical.y * across + tileID.canonical.x);
  }
  const reach = aroundPx / (TILE_PX * 2 ** (zoom - level));
  return (lon, lat) => {
    const [x, y] = [mercX(lon) * across, mercY(lat) * across];
    for (let row = Math.floor(y - reach); row <= y + reach; row += 1) {
      for (let column = Math.floor(x - reach); column <= x + reach; column += 1) {
        if (!arrived.has(row * across + ((column + across) % across))) return false;
      }
    }
    return true;
  };
}
