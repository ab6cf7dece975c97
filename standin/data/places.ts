// The names of the area's places: tiles for the chart, and the index that a search reads.
import { gzipSync } from "node:zlib";
import { utf8 } from "../../src/bytes.ts";
import { round } from "../../src/numbers.ts";
import { searchWords } from "../../src/search/searchWords.ts";
import { type AreaObject, OBJECTS } from "./area.ts";
import { from, type Metres } from "./charted/chartedFeature.ts";
import { textTile } from "./charted/featureTiles.ts";
import { hashOf, type TileSource } from "./tileSource.ts";

/**
 * Whatever is added here besides `lon` and `lat` ends up in the tile properties, for `namesSource`
 * spreads the rest of a place into them.
 */
interface Place extends Pick<AreaObject, "name" | "lon" | "lat"> {
  readonly cls: string;
  /** The lower, the more important. */
  readonly rank: number;
  /**
   * Reaches the tiles alone: the rows of the search leave it out.
   */
  readonly pop?: number;
}

/**
 * Picks three fields rather than spreading the object, so that its other fields stay out of the
 * tile properties.
 */
const named = ({ name, lon, lat }: AreaObject, cls: string, rank: number): Place => ({ name, lon, lat, cls, rank });

/** So far east and north of an object, under a name of its own. */
function near(at: AreaObject, [east, north]: Metres, name: string, cls: string, rank: number): Place {
  return { name, ...from(at, [east, north]), cls, rank };
}

const { ardvale, ardvaleHarbour, storholm, hollinIsland, pellIsland, agiosNikolaos, islaMayor, southBay } = OBJECTS;

/**
 * Order counts. A feature's id is its position here, from `name/1` on, so a place put in the
 * middle renumbers those after it. The rows of a search file keep this order too.
 */
const PLACES: readonly Place[] = [
  named(hollinIsland, "island", 1),
  named(pellIsland, "island", 2),
  named(OBJECTS.skerrow, "island", 4),
  named(OBJECTS.westBay, "bay", 3),
  named(southBay, "bay", 4),
  named(OBJECTS.theLedge, "shoal", 4),
  named(OBJECTS.middleGround, "shoal", 4),
  named(OBJECTS.gullRocks, "reef", 5),
  { name: "Hollin Haven", lon: -29.974, lat: 46.831, cls: "town", rank: 3, pop: 1200 },
  // The waters, from the ocean to a beach.
  near(hollinIsland, [-5000, -21_500], "North Atlantic Ocean", "ocean", 0),
  near(pellIsland, [-4500, 5200], "Corrie Sea", "sea", 1),
  near(ardvale, [-2200, -8500], "Gulf of Ardvale", "gulf", 2),
  near(hollinIsland, [5800, 2600], "Gannet Sound", "sound", 2),
  near(hollinIsland, [5200, -4300], "The Great Middle Channel", "channel", 3),
  named(OBJECTS.narrows, "strait", 3),
  near(storholm, [200, 2900], "Nørre Fjord", "fjord", 4),
  near(storholm, [-2300, -600], "Østre Bugt", "bay", 4),
  named(ardvaleHarbour, "harbour", 4),
  near(ardvaleHarbour, [-1350, -2300], "Ardvale Road", "anchorage", 4),
  near(islaMayor, [-1100, 700], "Laguna de los Pájaros", "lagoon", 5),
  named(OBJECTS.grindstone, "shoal", 3),
  // Islands and their ends.
  near(ardvale, [-2500, 5600], "The Ardvale Islands", "island_group", 1),
  named(ardvale, "island", 0),
  named(storholm, "island", 2),
  named(agiosNikolaos, "island", 2),
  named(islaMayor, "island", 3),
  named(OBJECTS.islaMenor, "island", 4),
  near(ardvale, [4700, 300], "Cape Farewell", "cape", 2),
  near(islaMayor, [-880, -80], "Cabo de la Buena Esperanza Perdida", "cape", 4),
  near(agiosNikolaos, [1450, 100], "Ακρωτήριο Μαλέας", "cape", 4),
  near(hollinIsland, [300, 3300], "North Foreland of Hollin", "peninsula", 3),
  near(pellIsland, [1200, -450], "Αμμούδι", "beach", 5),
  near(southBay, [-500, 650], "Long Strand", "beach", 5),
  near(ardvaleHarbour, [-480, 480], "Ardvale Marina", "marina", 5),
  // Towns and villages.
  { ...near(ardvaleHarbour, [230, 1170], "Port Ardvale", "town", 2), pop: 8400 },
  near(ardvale, [-3700, 250], "Sankt Olafs Kirkeby", "settlement", 4),
  near(ardvale, [4000, 1700], "Eastness", "settlement", 4),
  near(storholm, [-200, 1500], "Nørby", "settlement", 5),
  near(agiosNikolaos, [-300, 100], "Καστέλλι", "settlement", 3),
  near(islaMayor, [200, 100], "Asunción", "settlement", 3),
  near(hollinIsland, [200, 2200], "Upper Hollin", "settlement", 5),
];

/**
 * Takes the coordinates out of each place for the geometry and leaves name, class, rank and any
 * population as properties.
 */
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
    // The empty last item makes each row end in a tab, so a row has six columns and the sixth is
    // empty. Five decimals of a degree are about a metre.
    const row = [name, cls, rank, round(lon, 5), round(lat, 5), ""].join("\t");
    // The set keeps a place from being listed twice in one file when two of its words begin alike.
    // Words that begin differently put the same row into several files, and a word of one letter
    // gives a key of one letter.
    for (const key of new Set(searchWords(name).map((word) => word.slice(0, KEY_LETTERS)))) {
      rows.set(key, [...(rows.get(key) ?? []), row]);
    }
  }
  const files = new Map<string, Uint8Array>();
  const keys: Record<string, string> = {};
  for (const [key, lines] of rows) {
    const bytes = gzipSync(`${lines.join("\n")}\n`);
    // Hashes the zipped bytes, as they are stored. The same twelve characters go into the file
    // name and into `keys`, so a reader can put the path together from the index alone.
    keys[key] = hashOf(bytes).slice(0, 12);
    files.set(`${SEARCH}/c/${key}-${keys[key]}.tsv.gz`, bytes);
  }
  // Only handed on in the index. Nothing here filters by these words, so they get keys like the
  // others if `searchWords` returns them.
  const generic = ["bay", "island", "haven", "rocks", "ground", "ledge", "the"];
  // The one search file without a hash in its name: a reader starts here and finds the current
  // names of the others in `keys`.
  files.set(`${SEARCH}/index.json`, utf8(JSON.stringify({ v: 1, built, generic, keys })));
  return files;
}
