// Which tiles cover the view is worked out once for each state of the camera, not once for each source.
import type { Map as MapRenderer } from "maplibre-gl";
import { classOf, type InnerCamera, type InnerSource, insideOf, type TileManager, wrapOnce } from "./rendererInside.ts";

/** A list of tiles that the renderer takes for a picture's own place: it asks the camera where that shows. */
class ReadyTiles {
  private readonly tiles: readonly object[];

  constructor(tiles: readonly object[]) {
    this.tiles = tiles;
  }

  map(): object[] {
    return [...this.tiles];
  }
}

/** Pictures have a place of their own. */
const TILED: ReadonlySet<string> = new Set(["vector", "geojson", "raster"]);

/** The renderer makes a new matrix for each state of the camera. */
const memo = new WeakMap<object, Map<string, readonly object[]>>();

export function rememberCoveringTiles(map: MapRenderer): boolean {
  const { style, transform } = insideOf(map);
  const tiles = classOf(Object.values(style?.tileManagers ?? {})[0], "update");
  const camera = classOf(transform, "getVisibleUnwrappedCoordinates");
  if (!tiles || !camera || !transform.inverseProjectionMatrix) return false;
  if (wrapOnce(tiles, "tiles")) wrap(tiles, camera);
  return true;
}

function wrap(shared: TileManager, camera: InnerCamera): void {
  const { update } = shared;
  const { getVisibleUnwrappedCoordinates: visible } = camera;
  camera.getVisibleUnwrappedCoordinates = function (tile) {
    return tile instanceof ReadyTiles ? tile : visible.call(this, tile);
  };
  shared.update = function (this: TileManager, view, terrain) {
    const source = this._source;
    const isTiled = TILED.has(source.type) && source.calculateTileZoom === undefined;
    if (
      terrain ||
      !this.used ||
      this.usedForTerrain ||
      !isTiled ||
      view !== this.map.transform ||
      !view.inverseProjectionMatrix
    ) {
      update.call(this, view, terrain);
      return;
    }
    const tiles = coveringTiles(this.map, view, source);
    source.tileID = new ReadyTiles(source.hasTile ? tiles.filter((tile) => source.hasTile?.(tile)) : tiles);
    try {
      update.call(this, view, terrain);
    } finally {
      source.tileID = undefined;
    }
  };
}

function coveringTiles(map: MapRenderer, view: InnerCamera, source: InnerSource): readonly object[] {
  const key = keyOf(view, source);
  if (key === null) return [];
  const state = view.inverseProjectionMatrix ?? view;
  const known = memo.get(state) ?? new Map<string, readonly object[]>();
  memo.set(state, known);
  let tiles = known.get(key);
  if (!tiles) {
    const { tileSize, minzoom, maxzoom, roundZoom, reparseOverscaled } = source;
    const options = { tileSize, minzoom, maxzoom, roundZoom, reparseOverscaled };
    tiles = map.coveringTiles(options as Parameters<MapRenderer["coveringTiles"]>[0]);
    known.set(key, tiles);
  }
  return tiles;
}

/** Sources whose tiles are the same share a key. Null: the view is too far out for the source. */
export function keyOf(view: InnerCamera, source: InnerSource): string | null {
  const { tileSize, minzoom = 0, maxzoom = 22, roundZoom, reparseOverscaled } = source;
  const exact = view.zoom + Math.log2(view.tileSize / tileSize);
  const covering = Math.max(0, roundZoom ? Math.round(exact) : Math.floor(exact));
  if (covering < minzoom) return null;
  const highest = Math.min(covering, maxzoom);
  const isFlat = view.pitch <= 60 && (view.padding.top ?? 0) < 0.1;
  const lowest = isFlat ? highest : minzoom;
  return [highest, reparseOverscaled ? covering : highest, lowest, view.renderWorldCopies].join("|");
}
