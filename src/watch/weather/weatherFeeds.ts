// The weather service divides the world into feeds. Here is which one holds the boat, and where each document lies.
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";
import type { LatLon } from "../../geo.ts";
import { numberField, objectField } from "./weatherFields.ts";

/** Under the data service's root. */
export const WEATHER_PATH = "/weather/v1/";
export const FEEDS_URL = `${API_ROOT}${WEATHER_PATH}feeds.json`;

export interface WeatherFeed {
  readonly id: string;
  /** Its box, in degrees. */
  readonly w: number;
  readonly s: number;
  readonly e: number;
  readonly n: number;
}

/** Throws for a malformed document. */
export function parseFeeds(document: unknown): WeatherFeed[] {
  const { v, feeds } = objectField(document, "feeds");
  if (v !== 1) throw new Error(`weather feeds version ${v}`);
  return Object.entries(objectField(feeds, "feeds")).map(([id, feed]) => {
    const { bounds } = objectField(feed, id);
    if (!Array.isArray(bounds) || bounds.length !== 4) throw new Error(`weather feed ${id} bounds`);
    const [w, s, e, n] = bounds;
    return { id, w: numberField(w, "w"), s: numberField(s, "s"), e: numberField(e, "e"), n: numberField(n, "n") };
  });
}

/** The first feed whose box holds the place, its sides included. */
export function feedAt(feeds: readonly WeatherFeed[], { lat, lon }: LatLon): string | null {
  return feeds.find(({ w, s, e, n }) => lon >= w && lon <= e && lat >= s && lat <= n)?.id ?? null;
}

/** The id is whatever the document names its feeds: it must not lead to another path, nor throw as half a character. */
export const feedUrl = (id: string): string =>
  `${API_ROOT}${WEATHER_PATH}feed/${encodeURIComponent(id.replace(/\p{Surrogate}/gu, "\ufffd"))}.json`;
