// The names of the area's places: tiles for the chart, and the index that a search reads.
import { gzipSync } from "node:zlib";
import { utf8 } from "../../src/bytes.ts";
import { round } from "../../src/numbers.ts";
import { searchWords } from "../../src/search/searchWords.ts";
import { type AreaObject, OBJECTS } from "./area.ts";
import { textTile } from "./charted.ts";
import { hashOf, type TileSource } from "./tileSource.ts";

interface Place extends Pick<AreaObject, "name" | "lon" | "lat"> {
  readonly cls: string;
  /** The lower, the more important. */
  readonly rank: number;
  readonly pop?: number;
}

const named = ({ name, lon, lat }: AreaObject, cls: string, rank: number): Place => ({ name, lon, lat, cls, rank });

const PLACES: readonly Place[] = [
  named(OBJECTS.hollinIsland, "island", 1),
  named(OBJECTS.pellIsland, "island", 2),
  named(OBJECTS.skerrow, "island", 4),
  named(OBJECTS.westBay, "bay", 3),
  named(OBJECTS.southBay, "bay", 4),
  named(OBJECTS.theLedge, "shoal", 4),
  named(OBJECTS.middleGround, "shoal", 4),
  named(OBJECTS.gullRocks, "reef", 5),
  { name: "Hollin Haven", lon: -29.974, lat: 46.831, cls: "town", rank: 3, pop: 1200 },
];

export function namesSource(): TileSource {
  const features = PLACES.map(({ lon, lat, ...properties }, i) => ({
    type: "Feature",
    id: `name/${i + 1}`,
    properties,
    geometry: { type: "Point", coordinates: [lon, lat] },
  }));
  return textTile("names/v1/c/names", features);
}

const SEARCH = "names/v1/search";
const KEY_LETTERS = 2;

/** Each file holds the places with a word that begins with its key. */
export function searchFiles(built: string): Map<string, Uint8Array> {
  const rows = new Map<string, string[]>();
  for (const { name, cls, rank, lon, lat } of PLACES) {
    const row = [name, cls, rank, round(lon, 5), round(lat, 5), ""].join("\t");
    for (const key of new Set(searchWords(name).map((word) => word.slice(0, KEY_LETTERS)))) {
      rows.set(key, [...(rows.get(key) ?? []), row]);
    }
  }
  const files = new Map<string, Uint8Array>();
  const keys: Record<string, string> = {};
  for (const [key, lines] of rows) {
    const bytes = gzipSync(`${lines.join("\n")}\n`);
    keys[key] = hashOf(bytes).slice(0, 12);
    files.set(`${SEARCH}/c/${key}-${keys[key]}.tsv.gz`, bytes);
  }
  const generic = ["bay", "island", "haven", "rocks", "ground", "ledge", "the"];
  files.set(`${SEARCH}/index.json`, utf8(JSON.stringify({ v: 1, built, generic, keys })));
  return files;
}
