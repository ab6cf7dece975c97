// A boat's track as pages read it: an overview first, then the finer pieces that their view needs.
import { list, number, oneOf, optional, record, text } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";

/** Longitude, latitude and wall ms. */
export type SavedPoint = readonly [lon: number, lat: number, at: number];

const CHUNK_MS = 6 * 3_600_000;
const OVERVIEW_MAX = 400;
const CHUNKS_MAX = 12;

export const trackRequest = record({
  mode: oneOf("overview", "manifest", "detail"),
  since: optional(number()),
  start: optional(number()),
  bounds: optional(list(number(-360, 360), 4)),
  chunks: optional(list(text(20), CHUNKS_MAX)),
});
export type AskedTrack = ReturnType<typeof trackRequest>;

/** From `start` on: what she saved, and the trail that her device drew between. */
export function trackOf({ db }: Asked<string | null>, vessel: string, start: number, until: number): SavedPoint[] {
  return db
    .all<{ lon: number; lat: number; at: number }>(
      `SELECT lon, lat, at FROM boat_fixes WHERE vessel = :vessel AND at BETWEEN :start AND :until
      UNION SELECT value ->> 0, value ->> 1, value ->> 2 FROM boat_tracks, json_each(track)
      WHERE vessel_id = :vessel AND value ->> 2 BETWEEN :start AND :until ORDER BY at`,
      { vessel, start, until },
    )
    .map(({ lon, lat, at }) => [lon, lat, at]);
}

/**
 * `start`: where the track begins; `since`: the time of its last point. An overview comes only when the asker has
 * another one. Chunks are six hours, named by their beginning; `rev` changes with their content.
 */
export function trackPage(points: readonly SavedPoint[], start: number, request: AskedTrack): object {
  const since = points.at(-1)?.[2] ?? start;
  const head = { start, since };
  if (request.mode === "overview") {
    if (request.start === start && request.since === since) return head;
    const every = Math.ceil(points.length / OVERVIEW_MAX);
    return { ...head, overview: points.filter((_, i) => i % every === 0 || i === points.length - 1) };
  }
  const chunks = new Map<string, SavedPoint[]>();
  for (const point of points) {
    const name = String(Math.floor(point[2] / CHUNK_MS) * CHUNK_MS);
    chunks.set(name, [...(chunks.get(name) ?? []), point]);
  }
  const named = [...chunks].map(([id, held]) => ({ id, rev: held.length, points: held }));
  if (request.mode === "detail") return { ...head, detail: named.filter(({ id }) => request.chunks?.includes(id)) };
  const [west = -360, south = -90, east = 360, north = 90] = request.bounds ?? [];
  const isIn = ([lon, lat]: SavedPoint) =>
    lat >= south && lat <= north && (west <= east ? lon >= west && lon <= east : lon >= west || lon <= east);
  return { ...head, chunks: named.filter((chunk) => chunk.points.some(isIn)).map(({ id, rev }) => ({ id, rev })) };
}
