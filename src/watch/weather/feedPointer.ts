// The pointer of a weather feed: its radar frame, the state of its sources, and where the frame's tiles lie.

import { fromB64url } from "../../bytes.ts";
import type { LatLon } from "../../geo.ts";
import { asText, isRecord, type JsonRecord, listOf, recordOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { WEATHER_PATH } from "./weatherFeeds.ts";
import { numberField, objectField, wholeField } from "./weatherFields.ts";

export interface WeatherIndex {
  readonly feed: string;
  // Times in wall ms, 0 where there is none.
  /** Of the newest source. */
  readonly frameMs: number;
  readonly radarMs: number;
  readonly lightningMs: number;
  readonly lightningStatus: string;
  readonly edgesMs: number;
  readonly edgesStatus: string;
  /** The rain is predicted beyond the radar frame. */
  readonly nowcastRan: boolean;
  readonly tileDeg: number;
  /** The name of the file that holds the frame's tiles. */
  readonly cells: string | null;
  /** Offset and length of each tile in that file, unread. */
  readonly spans: JsonRecord;
  /** One bit for each tile that the radar covers, unread. */
  readonly cover: JsonRecord | null;
}

/** Bytes of a cells file. */
export interface WeatherTileRef {
  /** Under the data service's root. */
  readonly path: string;
  /** The value of the request's Range header. */
  readonly range: string;
  /** Equal keys name the same bytes. */
  readonly key: string;
}

const msOf = (seconds: unknown): number => (isFiniteNumber(seconds) ? Math.trunc(seconds * 1000) : 0);
const sourceMs = (source: unknown): number => (isRecord(source) ? msOf(source.t) : 0);
const sourceStatus = (source: unknown, fallback: string): string =>
  (isRecord(source) && asText(source.status)) || fallback;

/** Throws for a malformed pointer. */
export function parseIndex(document: unknown): WeatherIndex {
  const pointer = objectField(document, "pointer");
  if (pointer.v !== 1) throw new Error(`weather index version ${pointer.v}`);
  const feed = asText(pointer.feed);
  if (feed === null || !/^[a-z0-9-]+$/.test(feed)) throw new Error("weather pointer without its feed");
  const sources = recordOf(pointer.sources);
  const { edges, lightning } = sources;
  const radarMs = msOf(pointer.now);
  const edgesMs = sourceMs(edges);
  const cells = asText(pointer.cells);
  const predicted = listOf(pointer.predicted);
  return {
    feed,
    frameMs: Object.values(sources).reduce<number>((newest, source) => Math.max(newest, sourceMs(source)), 0),
    radarMs,
    lightningMs: sourceMs(lightning),
    lightningStatus: sourceStatus(lightning, "none"),
    edgesMs: edgesMs > 0 ? edgesMs : radarMs,
    edgesStatus: sourceStatus(edges, "missing"),
    nowcastRan: radarMs > 0 && predicted.some((seconds) => msOf(seconds) > radarMs),
    tileDeg: numberField(pointer.tileDeg, "tileDeg"),
    cells: cells !== null && /^[0-9a-f]{12}$/.test(cells) ? cells : null,
    spans: recordOf(pointer.spans),
    cover: isRecord(pointer.cover) ? pointer.cover : null,
  };
}

const cellOf = ({ tileDeg }: WeatherIndex, { lat, lon }: LatLon): [column: number, row: number] => [
  Math.floor(lon / tileDeg),
  Math.floor(lat / tileDeg),
];

/** The key of the tile that holds the place: its column, "_" and its row, counted from 0° N 0° E. */
export const tileOf = (index: WeatherIndex, place: LatLon): string => cellOf(index, place).join("_");

/** Null where the frame has no weather: a clear sky. Throws for a span that is no pair of numbers. */
export function tileRef(index: WeatherIndex, place: LatLon): WeatherTileRef | null {
  const { feed, cells, spans } = index;
  const span = spans[tileOf(index, place)];
  if (cells === null || !Array.isArray(span) || span.length !== 2) return null;
  const offset = wholeField(span[0], "offset");
  const length = wholeField(span[1], "length");
  if (offset < 0 || length <= 0) return null;
  const path = `${WEATHER_PATH}cells/${feed}/${cells}.bin`;
  const range = `bytes=${offset}-${offset + length - 1}`;
  return { path, range, key: `${path} ${range}` };
}

/** Throws for a malformed cover. */
export function radarCovers(index: WeatherIndex, place: LatLon): boolean {
  const { cover } = index;
  if (cover === null) return false;
  const [column, row] = cellOf(index, place);
  const x = column - wholeField(cover.i0, "cover.i0");
  const y = row - wholeField(cover.j0, "cover.j0");
  const width = wholeField(cover.w, "cover.w");
  const height = wholeField(cover.h, "cover.h");
  const bits = asText(cover.bits);
  if (!(x >= 0 && y >= 0 && x < width && y < height) || bits === null) return false;
  const k = y * width + x;
  return ((fromB64url(bits)[Math.floor(k / 8)] ?? 0) & (128 >> (k % 8))) !== 0;
}
