// Reads the weather about the boat, one document at a time: the feeds, her feed's pointer, and the tile that holds her.
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";
import type { LatLon } from "../../geo.ts";
import { asText } from "../../json.ts";
import type { StepClock } from "../context.ts";
import type { CoreInput } from "../input.ts";
import type { HttpRequest } from "../request.ts";
import { parseIndex, radarCovers, tileRef, type WeatherIndex } from "./feedPointer.ts";
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";
import { FEEDS_URL, feedAt, feedUrl, parseFeeds, type WeatherFeed } from "./weatherFeeds.ts";
import { parseTile, type WeatherTile } from "./weatherTile.ts";

const FEEDS_MS = 21_600_000;

/** What is held of the weather about the boat. */
export interface HeldWeather {
  readonly index: WeatherIndex | null;
  /** When its radar frame was first seen, wall ms. */
  readonly frameSeenMs: number;
  /** The radar covers the boat's tile. */
  readonly covered: boolean;
  /** The tile that the pointer names for the boat; null for none, a clear sky. */
  readonly wanted: string | null;
  /** An older one stays until the wanted one is there. */
  readonly tile: { readonly key: string; readonly content: WeatherTile } | null;
}

const NOTHING: HeldWeather = { index: null, frameSeenMs: 0, covered: true, wanted: null, tile: null };

/** What a step of reading came to. */
export type WeatherNews =
  | { readonly kind: "read"; readonly boat: LatLon }
  /** No feed holds the boat. */
  | { readonly kind: "nowhere" }
  | { readonly kind: "failed"; readonly why: string };

/** `boat`: where she was when it was asked for. */
type Asked =
  | { readonly what: "feeds" | "pointer"; readonly boat: LatLon }
  | { readonly what: "tile"; readonly boat: LatLon; readonly key: string };

export class WeatherFetch {
  held = NOTHING;
  private feeds: { readonly list: readonly WeatherFeed[]; readonly at: number } | null = null;
  private pending: (Asked & { readonly id: string; readonly m: number }) | null = null;
  private nextM = 0;
  private seq = 0;
  private readonly request: (request: HttpRequest) => void;

  constructor(request: (request: HttpRequest) => void) {
    this.request = request;
  }

  /** Begins with nothing but the feeds. */
  start(m: number): void {
    this.held = NOTHING;
    this.nextM = m;
  }

  /** The answer on its way is no longer wanted. */
  forget(): void {
    this.pending = null;
  }

  hurry(): void {
    this.nextM = 0;
  }

  /** When to read again, monotonic. A request that stays unanswered holds reading up, but not for ever. */
  get due(): number {
    return this.pending ? Math.max(this.nextM, this.pending.m + LIMITS.warningFetchMs) : this.nextM;
  }

  /** The next reading is due only a while after this one. */
  begin({ m }: StepClock): void {
    this.nextM = m + LIMITS.warningFetchMs;
  }

  read(c: StepClock, boat: LatLon): WeatherNews | null {
    if (this.feeds !== null && c.t - this.feeds.at <= FEEDS_MS) return this.readPointer(c, this.feeds.list, boat);
    this.ask(c, FEEDS_URL, { what: "feeds", boat });
    return null;
  }

  private readPointer(c: StepClock, feeds: readonly WeatherFeed[], boat: LatLon): WeatherNews | null {
    const feed = feedAt(feeds, boat);
    if (feed === null) return { kind: "nowhere" };
    this.ask(c, feedUrl(feed), { what: "pointer", boat });
    return null;
  }

  private ask({ m }: StepClock, url: string, asked: Asked, headers?: HttpRequest["headers"]): void {
    this.seq += 1;
    const id = `weather-${this.seq}`;
    this.pending = { ...asked, id, m };
    this.request({ kind: "http", id, method: "GET", url, ...(headers && { headers }) });
  }

  /** Takes an answer. Null when it is none of ours, or leads to the next request. `boat` is where she is now. */
  take(c: StepClock, { id, ok, status, error, body }: CoreInput, boat: LatLon | null): WeatherNews | null {
    const { pending } = this;
    if (pending === null || id !== pending.id) return null;
    this.pending = null;
    if (ok !== true) return { kind: "failed", why: [status, error].join(" ").trim() };
    try {
      return this.use(c, pending, asText(body) ?? "", boat);
    } catch (thrown) {
      return { kind: "failed", why: String(thrown) };
    }
  }

  private use(c: StepClock, asked: Asked, body: string, boat: LatLon | null): WeatherNews | null {
    switch (asked.what) {
      case "feeds": {
        const list = parseFeeds(JSON.parse(body));
        this.feeds = { list, at: c.t };
        return boat && this.readPointer(c, list, boat);
      }
      case "pointer":
        return this.takePointer(c, parseIndex(JSON.parse(body)), asked.boat);
      case "tile":
        this.held = { ...this.held, tile: { key: asked.key, content: parseTile(body) } };
        return { kind: "read", boat: asked.boat };
    }
  }

  private takePointer(c: StepClock, index: WeatherIndex, boat: LatLon): WeatherNews | null {
    const { held } = this;
    const ref = tileRef(index, boat);
    this.held = {
      index,
      frameSeenMs: index.radarMs === held.index?.radarMs ? held.frameSeenMs : c.t,
      covered: radarCovers(index, boat),
      wanted: ref?.key ?? null,
      tile: ref && held.tile,
    };
    if (ref === null || ref.key === held.tile?.key) return { kind: "read", boat };
    this.ask(c, API_ROOT + ref.path, { what: "tile", boat, key: ref.key }, { Range: ref.range });
    return null;
  }
}
