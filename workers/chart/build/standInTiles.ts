// What a frame is drawn from while its own tiles are on their way: coarser tiles, or finer ones put together.
import type { PickedTile, TilePick } from "../../../src/chart/depth/routedMosaics.ts";
import { tileWords } from "../../../src/chart/depth/terrainTiles.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { TileRoute } from "../../../src/data/bathymetry/tileRouting.ts";
import { TILE } from "../../../src/data/tiles/tileGrid.ts";
import type { ChartDataClient } from "../../chartData/chartDataClient.ts";
import { ABSENT, type Absent, type StandInCandidate, type TilePixels } from "../../chartData/portMessages.ts";
import type { RequestPlan } from "./framePlanning.ts";
import type { FrameTiles } from "./frameTiles.ts";
import { coarserRoutes, type FinerLadder, finerRoutes } from "./tileLadders.ts";

/** Finer tiles are looked for so many zooms down. */
const DEEPEST = 3;

/**
 * With gaps it is still worth drawing, but pick takes a whole one before any coarser tile and a
 * broken one only after them.
 */
export interface FinerStandIn extends PickedTile {
  /** Every tile below was at hand. */
  readonly whole: boolean;
}

/**
 * Sorts pixels from ABSENT and from undefined by typeof alone. A null would pass as pixels, so
 * none may get into the maps.
 */
const isTile = (value: unknown): value is TilePixels => typeof value === "object";

/** Of each texel's finer ones the highest: a shoal is never drawn deeper than it is. Nothing where none was at hand. */
export function finerStandIn(
  { routes, levels, coverage, src, interval }: FinerLadder,
  held: ReadonlyMap<string, TilePixels | Absent>,
): FinerStandIn | undefined {
  // It starts as zeros, so the part of a tile that is not at hand stays transparent.
  const out = new Uint32Array(TILE * TILE);
  const side = 2 ** levels;
  // With levels 2, side is 4: sixteen finer tiles fill a block of TILE / 4 texels squared each,
  // and one texel here stands for 4 by 4 of theirs.
  const part = TILE / side;
  let digits = "";
  let hasPixels = false;
  for (const { route, qx, qy } of routes) {
    const pixels = held.get(route.url);
    // A tile known to be ABSENT counts as at hand, for waiting would not bring it. Only an unknown
    // one gives "0" and keeps the result from being whole.
    digits += pixels === undefined ? "0" : "1";
    if (!isTile(pixels) || pixels.length !== 4 * TILE * TILE) continue;
    hasPixels = true;
    const words = tileWords(pixels);
    for (let j = 0; j < part; j += 1) {
      for (let i = 0; i < part; i += 1) {
        out[(qy * part + j) * TILE + qx * part + i] = highest(words, i * side, j * side, side, coverage);
      }
    }
  }
  if (!hasPixels) return undefined;
  // The digits go into the name, so that the same place put together from other tiles gets another
  // one: with the second of four not at hand it begins "finer:1011:".
  const url = `finer:${digits}:${routes[0]?.route.url}`;
  return { whole: !digits.includes("0"), bytes: new Uint8Array(out.buffer), url, src, interval };
}

/**
 * Gives one word of the square unchanged, never a blend, since the bytes of a texel encode a
 * single value. When all are transparent it gives 0, which is transparent too.
 */
function highest(words: Uint32Array, i0: number, j0: number, side: number, coverage: boolean): number {
  let best = 0;
  // Below any real value, so that a texel of value 0 still wins over none at all.
  let most = -1;
  for (let j = j0; j < j0 + side; j += 1) {
    for (let i = i0; i < i0 + side; i += 1) {
      const word = words[j * TILE + i] as number;
      if (word >>> 24 === 0) continue;
      const red = word & 255;
      // Red is the lowest byte of a word but weighs most in the value, so the bytes are turned
      // round: red 1, green 2, blue 3 compare as 0x010203, or 66051. For coverage a red of exactly
      // 1 beats everything else.
      const value = coverage ? Number(red === 1) : (red << 16) | (word & 0xff00) | ((word >>> 16) & 255);
      if (value <= most) continue;
      most = value;
      best = word;
    }
  }
  return best;
}

/**
 * Works in two steps: fetch asks the client and fills the maps, then pick answers from them
 * without waiting while a frame is painted. What lands between two fetches is seen through the
 * shared FrameTiles.
 */
export class StandInTiles {
  /** Coarser tiles that were found, and those that the release does not have. */
  readonly coarser = new Map<string, TilePixels | Absent>();
  /**
   * By the address of the tile that is replaced, not of those it was made from.
   */
  readonly finer = new Map<string, FinerStandIn>();
  /** Of the last paint: tiles not drawn at all, and those of them that the view itself needs. */
  readonly missing = new Set<string>();
  readonly loading = new Set<string>();

  private readonly registry: BathyRegistry;
  private readonly plan: RequestPlan;
  private readonly tiles: FrameTiles;
  private readonly client: ChartDataClient;
  private readonly signal: AbortSignal;
  /**
   * Addresses whose finer tiles were looked for. That happens once for each, whereas coarser ones
   * are asked for at every fetch until one is in hand.
   */
  private readonly tried = new Set<string>();

  constructor(
    registry: BathyRegistry,
    plan: RequestPlan,
    tiles: FrameTiles,
    client: ChartDataClient,
    signal: AbortSignal,
  ) {
    this.registry = registry;
    this.plan = plan;
    this.tiles = tiles;
    this.client = client;
    this.signal = signal;
  }

  get size(): number {
    return this.coarser.size + this.finer.size;
  }

  beginPaint(): void {
    this.missing.clear();
    this.loading.clear();
  }

  /** Gives the build another tile for one that is not there yet. */
  readonly pick: TilePick = (route) => {
    const read = this.tiles.values.get(route.url) === ABSENT && route.fallback ? route.fallback : route;
    const { url } = read;
    if (this.plan.band.has(url)) {
      this.missing.add(url);
      return null;
    }
    const finer = this.finer.get(url);
    const standIn = finer?.whole ? finer : this.coarserOf(read);
    if (standIn) return standIn;
    this.loading.add(url);
    this.missing.add(url);
    // A finer one with gaps is drawn as a last resort, and the tile still counts as missing and
    // loading.
    return finer ?? null;
  };

  /** Looks on the device for whatever could stand in for the tiles that are not there. */
  async fetch(): Promise<void> {
    await this.fetchCoarser();
    await this.fetchFiner();
  }

  private coarserOf({ src, url }: TileRoute): PickedTile | undefined {
    for (const route of coarserRoutes(this.registry, src, url)) {
      // The fallback of a coarser tile is used only once that tile is known to be absent; until
      // then the next coarser one is tried.
      const found =
        this.inHand(route) ?? (route.fallback && this.isAbsent(route) ? this.inHand(route.fallback) : undefined);
      if (found) return found;
    }
    return undefined;
  }

  private inHand({ url, src, interval }: TileRoute): PickedTile | undefined {
    const own = this.tiles.values.get(url);
    const bytes = isTile(own) ? own : this.coarser.get(url);
    return isTile(bytes) ? { bytes, url, src, interval } : undefined;
  }

  private isAbsent({ url }: TileRoute): boolean {
    return (this.tiles.values.get(url) ?? this.coarser.get(url)) === ABSENT;
  }

  /** The depth tiles that the view needs and does not have. */
  private open(): Pick<TileRoute, "src" | "url">[] {
    const open: Pick<TileRoute, "src" | "url">[] = [];
    const { values } = this.tiles;
    // An absent tile without a fallback is not open: there is nothing left to wait for.
    for (const [url, { fallback, src, contour }] of this.plan.reads) {
      if (contour || this.plan.band.has(url)) continue;
      const value = values.get(url);
      if (value === undefined) open.push({ url, src });
      else if (value === ABSENT && fallback && !values.has(fallback.url)) open.push(fallback);
    }
    return open;
  }

  private async fetchCoarser(): Promise<void> {
    const chains = new Map<string, StandInCandidate[]>();
    for (const { src, url } of this.open()) {
      const chain: StandInCandidate[] = [];
      for (const route of coarserRoutes(this.registry, src, url)) {
        // Whatever is coarser than a tile in hand would never be picked, so the chain stops there.
        // It stays empty when the nearest is in hand.
        if (this.inHand(route) || (route.fallback && this.inHand(route.fallback))) break;
        chain.push([route.url, route.fallback?.url ?? null]);
      }
      const [first] = chain;
      // Neighbours under the same coarser tile share its address as their key, so four of them ask
      // with one chain.
      if (first) chains.set(first[0], chain);
    }
    if (chains.size === 0) return;
    for (const found of await this.client.standIns([...chains.values()], this.plan.purpose, this.signal)) {
      if (!found) continue;
      this.coarser.set(found.url, found.bytes);
      // Noted so that isAbsent lets coarserOf go on to the fallback that was found in its place.
      if (found.absent !== null) this.coarser.set(found.absent, ABSENT);
    }
  }

  private async fetchFiner(): Promise<void> {
    let ladders = this.open().flatMap(({ src, url }) => {
      if (this.tried.has(url)) return [];
      this.tried.add(url);
      const ladder = finerRoutes(this.registry, src, url);
      return ladder ? [{ url, ladder }] : [];
    });
    // Each round goes one zoom deeper, for the places where nothing was at hand: 4 tiles for a
    // place, then 16, then 64 at DEEPEST.
    while (ladders.length > 0) {
      const urls = ladders.flatMap(({ ladder }) => ladder.routes.map(({ route }) => route.url));
      const held = await this.client.held(urls, this.signal, true).catch(() => null);
      if (!held) return;
      ladders = ladders.flatMap(({ url, ladder }) => {
        const standIn = finerStandIn(ladder, held);
        if (standIn) {
          this.finer.set(url, standIn);
          return [];
        }
        const next =
          ladder.levels < DEEPEST ? finerRoutes(this.registry, ladder.src, url, ladder.levels + 1) : undefined;
        return next ? [{ url, ladder: next }] : [];
      });
    }
  }
}
