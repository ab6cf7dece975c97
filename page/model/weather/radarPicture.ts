// The storm cells of a view, where they go and when: from the tiles by which the watch judges squalls.

import { API_ROOT } from "../../../src/data/bathymetry/dataRoots.ts";
import { type Bbox, bboxIntersects, distanceM, type LatLon } from "../../../src/geo.ts";
import { isRecord } from "../../../src/json.ts";
import { parseIndex, tileRef, type WeatherIndex, type WeatherTileRef } from "../../../src/watch/weather/feedPointer.ts";
import { WATCH_WEATHER_THRESHOLDS } from "../../../src/watch/weather/thresholds.ts";
import { FEEDS_URL, feedUrl, parseFeeds, type WeatherFeed } from "../../../src/watch/weather/weatherFeeds.ts";
import {
  type NowcastCell,
  parseTile,
  type SquallEdge,
  type WeatherTile,
} from "../../../src/watch/weather/weatherTile.ts";

export interface StormPath {
  readonly points: readonly LatLon[];
  /** When it arrives at its last point, wall ms. */
  readonly atMs: number;
  readonly warns: boolean;
}

export interface StormPicture {
  /** Outlines of heavy rain, and the lines before it. */
  readonly cores: readonly { readonly line: readonly LatLon[]; readonly warns: boolean }[];
  readonly paths: readonly StormPath[];
}

/** "none": nobody watches the sky there. */
export type RadarAnswer =
  { readonly kind: "read"; readonly picture: StormPicture } | { readonly kind: "none" | "failed" };

/** Heavy rain of this strength is what the watch warns of. */
const WARNS_DBZ = 50;
/** A predicted cell this far from the rain is that of another storm. */
const SAME_STORM_M = 30_000;
/** More tiles than a sensible view has. */
const TILES_MAX = 16;

const middleOf = (points: readonly LatLon[]): LatLon => ({
  lat: points.reduce((sum, { lat }) => sum + lat, 0) / points.length,
  lon: points.reduce((sum, { lon }) => sum + lon, 0) / points.length,
});

/** A storm that lies across two tiles stands in both. */
export function stormPicture(tiles: readonly WeatherTile[], frameMs: number): StormPicture {
  const edges = [...new Map(tiles.flatMap((tile) => tile.edges).map((edge) => [edge.id, edge])).values()];
  const cells = [...new Map(tiles.flatMap((tile) => tile.nowcastCells).map((cell) => [cell.id, cell])).values()];
  return {
    cores: edges.flatMap(coresOf),
    paths: edges.flatMap((edge) => pathOf(edge, cells, frameMs) ?? []),
  };
}

function coresOf({ edge, core45, core50, maxDbz }: SquallEdge): StormPicture["cores"] {
  const warns = maxDbz >= WARNS_DBZ;
  const closed = (ring: readonly LatLon[]) => [...ring, ...ring.slice(0, 1)];
  return [edge, closed(core45), closed(core50)].filter(({ length }) => length > 1).map((line) => ({ line, warns }));
}

/** From the rain to where it will be: each predicted frame has the cell that is nearest to the one before. */
function pathOf(
  { core45, core50, edge, maxDbz }: SquallEdge,
  cells: readonly NowcastCell[],
  frameMs: number,
): StormPath | null {
  const rain = [core50, core45, edge].find(({ length }) => length > 0);
  if (!rain) return null;
  const points = [middleOf(rain)];
  let leadMin = 0;
  for (const lead of [...new Set(cells.map((cell) => cell.leadMin))].sort((a, b) => a - b)) {
    const from = points.at(-1);
    if (!from || lead <= 0) continue;
    const [next] = cells
      .filter((cell) => cell.leadMin === lead)
      .sort((a, b) => distanceM(from, a) - distanceM(from, b));
    if (!next || distanceM(from, next) > SAME_STORM_M) break;
    points.push({ lat: next.lat, lon: next.lon });
    leadMin = lead;
  }
  return points.length > 1 ? { points, atMs: frameMs + 60_000 * leadMin, warns: maxDbz >= WARNS_DBZ } : null;
}

export interface RadarReads {
  /** The text of a document of the weather service; throws where it cannot be had. */
  readonly text: (url: string, range?: string) => Promise<string>;
  /** Ms since 1970. */
  readonly now: () => number;
}

export class RadarPicture {
  private readonly reads: RadarReads;
  private feeds: readonly WeatherFeed[] | null = null;
  /** By the bytes that they were read from. */
  private tiles = new Map<string, WeatherTile>();

  constructor(reads: RadarReads) {
    this.reads = reads;
  }

  async read(view: Bbox): Promise<RadarAnswer> {
    try {
      this.feeds ??= parseFeeds(JSON.parse(await this.reads.text(FEEDS_URL)));
      const [west, south, east, north] = view;
      const feed = this.feeds.find(({ w, s, e, n }) => w <= east && e >= west && s <= north && n >= south);
      if (!feed) return { kind: "none" };
      const pointer: unknown = JSON.parse(await this.reads.text(feedUrl(feed.id)));
      const index = parseIndex(isRecord(pointer) ? pointer : {});
      // Its storms have gone on, and the watch does not judge by it either.
      const ageMs = this.reads.now() - index.radarMs;
      if (ageMs > WATCH_WEATHER_THRESHOLDS.warningStaleAgeMs) return { kind: "failed" };
      return { kind: "read", picture: stormPicture(await this.tilesIn(index, view), index.radarMs) };
    } catch (error) {
      console.warn("weather radar: not read", error);
      // The list of feeds may be another one by now.
      this.feeds = null;
      return { kind: "failed" };
    }
  }

  private async tilesIn(index: WeatherIndex, view: Bbox): Promise<readonly WeatherTile[]> {
    const { tileDeg } = index;
    const [west, south, east, north] = view;
    const middle = middleOf([
      { lat: south, lon: west },
      { lat: north, lon: east },
    ]);
    // By those that the frame has, however small it says that its tiles are. A wide view shows what lies in its middle.
    const inView = Object.keys(index.spans).flatMap((key) => {
      const [column = Number.NaN, row = Number.NaN] = key.split("_").map(Number);
      const [lon, lat] = [column * tileDeg, row * tileDeg];
      const isInView = bboxIntersects([lon, lat, lon + tileDeg, lat + tileDeg], view);
      return isInView ? [{ lat: lat + tileDeg / 2, lon: lon + tileDeg / 2 }] : [];
    });
    const nearest = inView.sort((a, b) => distanceM(middle, a) - distanceM(middle, b)).slice(0, TILES_MAX);
    const refs = nearest.flatMap((place) => tileRef(index, place) ?? []);
    const read = async ({ key, path, range }: WeatherTileRef) => {
      const tile = this.tiles.get(key) ?? parseTile(await this.reads.text(API_ROOT + path, range));
      return [key, tile] as const;
    };
    this.tiles = new Map(await Promise.all(refs.map(read)));
    return [...this.tiles.values()];
  }
}
