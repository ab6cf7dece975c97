// The chart's own place names around the boat, or wherever the search begins.
import { type LatLon, padBbox, validLatLon } from "../../../src/geo.ts";
import { isRecord, recordOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { nameItem } from "../../../src/search/nameItem.ts";
import type { SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { M_PER_NM } from "../../../src/units.ts";
import { TiledProductReader } from "../../../storage/products/tiledProductReader.ts";

const REACH_M = 60 * M_PER_NM;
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

export function chartNamesReader(): ReadNames {
  const reader = new TiledProductReader({
    product: "names",
    label: "names",
    layers: ["names"],
    optional: [],
    meta: () => null,
    valid: isRecord,
  });
  return async ({ lat, lon }) => {
    const { tiles, failures } = await reader.sweep(padBbox([lon, lat, lon, lat], REACH_M), { maxTiles: MAX_TILES });
    const names = tiles.names.flat().flatMap((feature) => chartNameOf(feature) ?? []);
    return names.length === 0 && failures.length > 0 ? null : names;
  };
}

export class NamesNear implements SearchSource {
  readonly id = "names-near";
  private readonly read: ReadNames;
  private readonly commonWords: () => ReadonlySet<string>;
  private reading: Promise<readonly SearchItem[]> | null = null;
  private held: readonly SearchItem[] | null = null;

  constructor(read: ReadNames, common: () => ReadonlySet<string>) {
    this.read = read;
    this.commonWords = common;
  }

  opened(): void {
    this.reading = null;
    this.held = null;
  }

  items({ words, here }: SearchQuery): readonly SearchItem[] | Promise<readonly SearchItem[]> {
    if (words.length === 0) return [];
    // The panel matches them: all of them are at hand.
    if (this.held) return this.held;
    this.reading ??= this.readAround(here);
    return this.reading;
  }

  private readAround(here: LatLon): Promise<readonly SearchItem[]> {
    const reading: Promise<readonly SearchItem[]> = this.read(here)
      .catch(() => null)
      .then((names) => {
        const items = names?.map((name) => nameItem(name, this.commonWords(), true)) ?? [];
        // A search that was opened since reads anew, and so does the next key after a failure.
        if (this.reading === reading) {
          this.held = names && items;
          this.reading = null;
        }
        return items;
      });
    return reading;
  }
}
