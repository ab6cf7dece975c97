// The chart's own place names around the boat, or wherever the search begins.
import { distanceM, type LatLon, padBbox, validLatLon } from "../../../src/geo.ts";
import { isRecord, recordOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { nameItem } from "../../../src/search/nameItem.ts";
import type { SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { M_PER_NM } from "../../../src/units.ts";
import { TiledProductReader } from "../../../storage/products/tiledProductReader.ts";

const REACH_M = 60 * M_PER_NM;
const NEAREST_REACH_M = 5 * M_PER_NM;
/** Tiles are narrow near the poles. */
const MAX_TILES = 200;

export interface ChartName extends LatLon {
  readonly name: string;
  readonly cls: string;
  readonly rank: number;
}

/** Null: nothing could be read. */
export type ReadNames = (around: LatLon) => Promise<readonly ChartName[] | null>;

function chartNameOf(feature: unknown): ChartName | null {
  const { properties, geometry } = recordOf(feature);
  const { name, cls, rank } = recordOf(properties);
  const { type, coordinates } = recordOf(geometry);
  const [lon, lat]: readonly unknown[] = type === "Point" && Array.isArray(coordinates) ? coordinates : [];
  if (typeof name !== "string" || name === "" || typeof cls !== "string" || !isFiniteNumber(rank)) return null;
  return isFiniteNumber(lat) && isFiniteNumber(lon) && validLatLon(lat, lon) ? { name, cls, rank, lat, lon } : null;
}

interface NamesAround {
  readonly names: readonly ChartName[];
  /** Some of the chart there could not be read. */
  readonly isPartial: boolean;
}

function namesReader(): (around: LatLon, reachM: number) => Promise<NamesAround> {
  const reader = new TiledProductReader({
    product: "names",
    label: "names",
    layers: ["names"],
    optional: [],
    meta: () => null,
    valid: isRecord,
  });
  return async ({ lat, lon }, reachM) => {
    const { tiles, failures } = await reader.sweep(padBbox([lon, lat, lon, lat], reachM), { maxTiles: MAX_TILES });
    return {
      names: tiles.names.flat().flatMap((feature) => chartNameOf(feature) ?? []),
      isPartial: failures.length > 0,
    };
  };
}

export function chartNamesReader(): ReadNames {
  const read = namesReader();
  return async (around) => {
    const { names, isPartial } = await read(around, REACH_M);
    return names.length === 0 && isPartial ? null : names;
  };
}

export interface NearestName {
  /** Null: there is none within a few miles. */
  readonly near: { readonly name: string; readonly m: number } | null;
  /** Not all of the chart there could be read: another name may be nearer. */
  readonly partial: boolean;
}

let readNearest: ReturnType<typeof namesReader> | null = null;

/** What sailors would call the waters there. */
export async function nearestNamedPlace(lon: number, lat: number): Promise<NearestName> {
  readNearest ??= namesReader();
  const { names, isPartial } = await readNearest({ lat, lon }, NEAREST_REACH_M);
  let near: NearestName["near"] = null;
  for (const { name, ...at } of names) {
    const m = distanceM({ lat, lon }, at);
    if (m <= NEAREST_REACH_M && (!near || m < near.m)) near = { name, m };
  }
  return { near, partial: isPartial };
}

/** Where the search looks from. On a page just opened that is the chart's middle, until the boat is heard. */
export interface SearchPlace {
  now(): LatLon;
  onChange(hear: () => void): () => void;
}

export class NamesNear implements SearchSource {
  readonly id = "names-near";
  private readonly read: ReadNames;
  private readonly place: SearchPlace;
  private around: LatLon | null = null;
  private reading: Promise<readonly ChartName[]> | null = null;
  private held: readonly ChartName[] | null = null;
  /** Made once, not at every key. The common words may arrive after the names. */
  private made: { readonly names: readonly ChartName[]; readonly common: number; readonly items: SearchItem[] } | null =
    null;

  constructor(read: ReadNames, place: SearchPlace) {
    this.read = read;
    this.place = place;
  }

  opened(): void {
    this.reading = null;
    this.held = null;
  }

  onChange(hear: () => void): () => void {
    return this.place.onChange(() => {
      if (this.isElsewhere(this.place.now())) hear();
    });
  }

  private isElsewhere(here: LatLon): boolean {
    return this.around !== null && distanceM(this.around, here) > REACH_M / 2;
  }

  items({ words, here, common }: SearchQuery): readonly SearchItem[] | Promise<readonly SearchItem[]> {
    if (words.length === 0) return [];
    if (this.isElsewhere(here)) this.opened();
    // The panel matches them: all of them are at hand.
    if (this.held) return this.itemsOf(this.held, common);
    this.reading ??= this.readAround(here);
    return this.reading.then((names) => this.itemsOf(names, common));
  }

  private itemsOf(names: readonly ChartName[], common: ReadonlySet<string>): readonly SearchItem[] {
    if (this.made?.names !== names || this.made.common !== common.size) {
      this.made = { names, common: common.size, items: names.map((name) => nameItem(name, common, true)) };
    }
    return this.made.items;
  }

  private readAround(here: LatLon): Promise<readonly ChartName[]> {
    this.around = here;
    const reading: Promise<readonly ChartName[]> = this.read(here)
      .catch(() => null)
      .then((names) => {
        // A search that was opened since reads anew, and so does the next key after a failure.
        if (this.reading === reading) {
          this.held = names;
          this.reading = null;
        }
        return names ?? [];
      });
    return reading;
  }
}
