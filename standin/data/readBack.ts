// Reads a release as the product does, from its manifest on. Whatever the product's own parsers refuse fails it.

import { fromUtf8 } from "../../src/bytes.ts";
import { splitLevelFile } from "../../src/chart/hachure/levelFile.ts";
import { PLATE_ZOOM } from "../../src/chart/hachure/plate.ts";
import { decodePlate } from "../../src/chart/hachure/plateFile.ts";
import { RELIEF_DOC, RELIEF_GATE } from "../../src/chart/hachure/reliefGate.ts";
import { API_ROOT, BATHY_DOCS, OFFICIAL_DOC, REGISTRY_DOC } from "../../src/data/bathymetry/dataRoots.ts";
import { validFootprint } from "../../src/data/bathymetry/officialAreas.ts";
import { officialDocRows, withOfficialRows } from "../../src/data/bathymetry/officialRows.ts";
import { parseRegistry } from "../../src/data/bathymetry/registry.ts";
import { type DecodedTile, decodeBlock, type OpenBlock } from "../../src/data/blocks/blockFile.ts";
import { BlockIndex } from "../../src/data/blocks/blockIndex.ts";
import { type BlockEntry, type IndexContent, parseBlockIndexFile } from "../../src/data/blocks/indexFile.ts";
import { type FileRef, fileUrl, parseBlockManifest } from "../../src/data/blocks/releaseManifest.ts";
import { sourceOf, type TileKey } from "../../src/data/blocks/tileKey.ts";
import { OFFICIAL_CHARTS, parseOfficialRegions } from "../../src/data/charts/officialCharts.ts";
import { FEATURES_DOC, FEATURES_PRODUCT, LAYERS } from "../../src/data/features/featuresProduct.ts";
import { decodeTile } from "../../src/data/features/productTile.ts";
import { parseTiledManifest, type TiledProduct } from "../../src/data/features/tiledManifest.ts";
import { COAST_SOURCE } from "../../src/data/land/coastSource.ts";
import { parseDetail, parseIndex } from "../../src/data/land/landTile.ts";
import { onSkippedRow } from "../../src/data/skippedRows.ts";
import { vectorTilePolygons } from "../../src/data/vectorTile.ts";
import type { LatLon } from "../../src/geo.ts";
import { isRecord, recordOf } from "../../src/json.ts";
import {
  CURRENTS_DOC,
  CURRENTS_SOURCE,
  currentsFile,
  parseCurrentStations,
} from "../../src/tide/currents/currentStations.ts";
import { EOT20_DOC, EOT20_GRID_SOURCE, EOT20_SOURCE, eot20Zoom, parseEot20Tile } from "../../src/tide/eot20.ts";
import { NOAA_DOC, NOAA_SOURCE, noaaZoom, parseStations } from "../../src/tide/stations/stationTiles.ts";
import { parseIndex as parsePointer, radarCovers, tileOf, tileRef } from "../../src/watch/weather/feedPointer.ts";
import { FEEDS_URL, feedAt, feedUrl, parseFeeds, WEATHER_PATH } from "../../src/watch/weather/weatherFeeds.ts";
import { parseTile, type WeatherTile } from "../../src/watch/weather/weatherTile.ts";
import type { ReleaseFiles } from "./release.ts";
import { RELIEF_KEY } from "./reliefArchive.ts";
import { hashOf } from "./tileSource.ts";
import type { MadeSquall } from "./weather.ts";

/** The core takes no longer file, and its store no longer value. */
const FILE_MAX_BYTES = 387_072;
/**
 * Counted in characters of text, not in bytes. A value of exactly this length still passes.
 */
const VALUE_MAX = 262_144;
/** Their tiles are stored one by one; those of other blocks as one value. */
const STORED_BY_TILE = "water";
/** The hills are drawn by the page alone. */
const NEVER_STORED = "art";

/**
 * The constructor reads the manifest and then the index files; documents and blocks are read when
 * asked for. Each file read is struck off `#unused`, so that list tells something only after
 * everything else has been visited.
 */
export class ReleaseReader {
  readonly index: BlockIndex;
  readonly #files: ReleaseFiles;
  readonly #unused: Set<string>;
  /**
   * By the id of their entry. `readBlock` asks for tiles one at a time, and without this each of
   * them would check and decode the whole block again.
   */
  readonly #blocks = new Map<string, OpenBlock>();

  constructor(files: ReleaseFiles, manifest = "blocks/v1/manifest.json") {
    this.#files = files;
    this.#unused = new Set(files.keys());
    // The manifest goes through `#file` and not `#bytes`: no reference gives its size or hash, as
    // it is where the references begin.
    this.index = new BlockIndex(parseBlockManifest(JSON.parse(fromUtf8(this.#file(manifest))), manifest));
    for (const [cadence, roots] of Object.entries(this.index.manifest.index.root)) {
      // A cadence that is listed without a root file would otherwise go unnoticed, since the loop
      // below would simply find nothing to read for it.
      if (Object.keys(roots).length === 0) throw new Error(`no index files of ${cadence}`);
    }
    // Goes round again because an index file can name deeper ones, which `filesUnder` can tell of
    // only once their parent has been added. It ends when a round finds no file left to read.
    for (let files = this.#unread(); files.length > 0; files = this.#unread()) {
      for (const file of files) {
        const json: unknown = JSON.parse(fromUtf8(this.#bytes(file)));
        const content = parseBlockIndexFile(json, this.index.manifest.index.tiers, file.tile, file.cadence);
        // Measures the parsed content written out again, not the file as it came, because the
        // parser may give it another shape.
        checkValue(JSON.stringify(content satisfies IndexContent).length, file.url);
        this.index.addFile(file, content);
      }
    }
  }

  #unread() {
    // West, south, east, north: the whole map, which in Web Mercator ends a little beyond 85
    // degrees.
    return this.index.filesUnder([-180, -85, 180, 85]);
  }

  /**
   * Every read of a file passes through here, as this is what strikes it off the unused ones. A
   * path that leads nowhere throws.
   */
  #file(path: string): Uint8Array {
    const bytes = this.#files.get(path);
    if (!bytes) throw new Error(`${path} is not there`);
    this.#unused.delete(path);
    return bytes;
  }

  /** The files that nothing has led to. */
  get unused(): readonly string[] {
    return [...this.#unused];
  }

  /**
   * Checks a file against the reference that led to it: first the size, with the upper limit, then
   * the hash.
   */
  #bytes(file: FileRef): Uint8Array {
    const bytes = this.#file(fileUrl(this.index.manifest, file));
    if (bytes.length !== file.size || bytes.length > FILE_MAX_BYTES)
      throw new Error(`${file.url}: ${bytes.length} bytes`);
    // The reference may give a longer hash than `hashOf` does; it only has to begin with it. A
    // shorter one is refused.
    if (!file.sha256.startsWith(hashOf(bytes))) throw new Error(`${file.url}: not the hash that the release gives`);
    return bytes;
  }

  /**
   * Gives undefined for a path that the manifest does not list and leaves it to the caller to
   * refuse that. A listed document whose file is absent or altered throws.
   */
  document(path: string): unknown {
    const doc = this.index.manifest.docRefs[path];
    if (!doc) return undefined;
    const text = fromUtf8(this.#bytes(doc));
    checkValue(text.length, path);
    return JSON.parse(text);
  }

  blocks(): BlockEntry[] {
    return this.index.allIn([-180, -85, 180, 85]);
  }

  open(entry: BlockEntry): OpenBlock {
    let block = this.#blocks.get(entry.id);
    if (!block) {
      block = decodeBlock(this.#bytes(entry));
      const { tile, zooms } = block.meta;
      // Compares as text, for example `6,26,22 6,8`: the tile of the block, then its first and
      // last zoom. This catches an index entry that points to a sound block of some other area or
      // band.
      if (`${tile} ${zooms}` !== `${entry.tile} ${entry.band}`) throw new Error(`${entry.url}: of another place`);
      this.#blocks.set(entry.id, block);
    }
    return block;
  }

  /** Nothing where the release has no such tile. */
  tile(key: TileKey): DecodedTile | undefined {
    const entry = this.index.blockFor(key);
    if (typeof entry === "string") return undefined;
    const tile = this.open(entry).tile(key.source, key.z, key.x, key.y);
    // Here the index led to a block that should hold the tile, so its absence is an error. Other
    // answers that are not a tile count as an empty place and give undefined.
    if (tile === "missing") throw new Error(`${key.source}/${key.z}/${key.x}/${key.y} is missing`);
    return typeof tile === "object" ? tile : undefined;
  }
}

function checkValue(characters: number, what: string): void {
  if (characters > VALUE_MAX) throw new Error(`${what}: ${characters} characters are too long to be stored`);
}

/**
 * A place counts once for each source that has a tile there, so `tiles` can exceed the number of
 * places.
 */
export interface Reading {
  readonly blocks: number;
  readonly tiles: number;
}

/** Throws at the first thing that is refused. */
export function readBack(files: ReleaseFiles, manifest?: string): Reading {
  // Parsers report a row they skip through this hook and would then carry on. Throwing from it
  // turns a skipped row into a failed release.
  onSkippedRow((line) => {
    throw new Error(line);
  });
  try {
    const reader = new ReleaseReader(files, manifest);
    readDocuments(reader);
    const blocks = reader.blocks();
    const tiles = blocks.reduce((count, entry) => count + readBlock(reader, entry), 0);
    // Has to come last: documents and blocks strike off their files only while they are read. A
    // file left over was written but is named by nothing.
    if (reader.unused.length > 0) throw new Error(`nothing leads to ${reader.unused.join(", ")}`);
    return { blocks: blocks.length, tiles };
  } finally {
    // The hook is shared by the whole process, so it is taken back even after a failure. Otherwise
    // a later skipped row elsewhere would throw as well.
    onSkippedRow(undefined);
  }
}

/**
 * Just enough of a product for `parseTiledManifest` to check the names: one layer, no optional
 * ones, and any record passes as a feature.
 */
const NAMES_PRODUCT: TiledProduct<"names", null, object> = {
  product: "names",
  layers: ["names"],
  optional: [],
  meta: () => null,
  valid: isRecord,
  held: (features) => features,
};

function readDocuments(reader: ReleaseReader): void {
  const official = officialDocRows(reader.document(`${BATHY_DOCS}/${OFFICIAL_DOC}`));
  // Merged before parsing, so that the outlines of official regions are checked along with those
  // of the registry.
  const merged = withOfficialRows(reader.document(`${BATHY_DOCS}/${REGISTRY_DOC}`), official);
  for (const { id, footprintUrl } of parseRegistry(merged, BATHY_DOCS).regions) {
    // A region may do without an outline, but one that names a document must have a valid one
    // there.
    if (footprintUrl !== undefined && !validFootprint(reader.document(footprintUrl)))
      throw new Error(`${id}: no outline at ${footprintUrl}`);
  }
  parseTiledManifest(FEATURES_PRODUCT, reader.document(FEATURES_DOC));
  // Its tiles are named by archives alone.
  for (const { archive } of parseOfficialRegions(recordOf(reader.document("charts/v1/tiles.json"))).regions) {
    // The tile 0/0/0 is never fetched. The address only has the form from which `sourceOf` derives
    // the key that blocks list for this archive.
    const source = sourceOf(`${API_ROOT}/charts/v1/${archive}/0/0/0.json.gz`, API_ROOT);
    if (!reader.blocks().some(({ sources }) => sources.includes(source))) throw new Error(`no tiles of ${archive}`);
  }
  parseTiledManifest(NAMES_PRODUCT, reader.document("names/v1/tiles.json"));
  eot20Zoom(reader.document(EOT20_DOC));
  noaaZoom(reader.document(NOAA_DOC));
  currentsFile(reader.document(CURRENTS_DOC));
  const relief = reader.document(RELIEF_DOC);
  if (!isRecord(relief) || relief.format !== RELIEF_GATE.format)
    throw new Error("the list of relief archives is refused");
}

/** Decodes every tile of a block. */
function readBlock(reader: ReleaseReader, entry: BlockEntry): number {
  const [extent, x, y] = entry.tile;
  const { meta } = reader.open(entry);
  let count = 0;
  let stored = 0;
  for (const { key: source, zooms } of meta.sources) {
    for (let z = zooms[0]; z <= zooms[1]; z += 1) {
      // Tiles along one edge of the block's area at this zoom. With extent 9 and zoom 11 it is 4,
      // so `i` runs over 16 tiles, and `i` = 6 is the one 2 columns east and 1 row south of the
      // first.
      const side = 2 ** (z - extent);
      for (let i = 0; i < side * side; i += 1) {
        const key = { source, z, x: x * side + (i % side), y: y * side + Math.floor(i / side) };
        const tile = reader.tile(key);
        // Gaps are allowed: a block need not fill its area.
        if (!tile) continue;
        count += 1;
        // The length in base64, four characters for three bytes: 300 bytes count as 400. Pictures
        // add nothing to the sum.
        stored += tile.kind === "rgba" ? 0 : Math.ceil((tile.bytes.length * 4) / 3);
        readTile(reader, key, tile);
      }
    }
  }
  // The sum runs over all sources and zooms of the block, because they are stored together as one
  // value.
  if (entry.cadence !== STORED_BY_TILE && entry.cadence !== NEVER_STORED) checkValue(stored, entry.url);
  if (count === 0) throw new Error(`${entry.url} is empty`);
  return count;
}

/** What the product makes of the tiles of a source. */
const READERS: Readonly<Record<string, (tile: Uint8Array, key: TileKey, reader: ReleaseReader) => unknown>> = {
  "land/v1/i": (tile, { x, y }) => parseIndex(fromUtf8(tile), x, y),
  "land/v1/c": (tile, { x, y }) => parseDetail(fromUtf8(tile), x, y),
  ...Object.fromEntries(
    LAYERS.map((layer) => [
      `features/v1/c/${layer}`,
      (tile: Uint8Array) => decodeTile(tile, FEATURES_PRODUCT.valid, layer === "land" ? "json" : "bin"),
    ]),
  ),
  "names/v1/c/names": (tile) => decodeTile(tile, isRecord, "json"),
  [COAST_SOURCE]: (tile) => vectorTilePolygons(tile),
  // A tile of this source can be read only with the grid tile of the same place. Without that the
  // result is undefined, which `readTile` takes as a refusal.
  [EOT20_SOURCE]: (tile, key, reader) => {
    const grid = reader.tile({ ...key, source: EOT20_GRID_SOURCE });
    return grid && parseEot20Tile(`${key.x}/${key.y}`, fromUtf8(tile), grid.bytes);
  },
  [CURRENTS_SOURCE]: (tile) => parseCurrentStations(JSON.parse(fromUtf8(tile))),
  [NOAA_SOURCE]: (tile) => parseStations(NOAA_SOURCE, fromUtf8(tile)),
  // One source, two formats: plates at `PLATE_ZOOM` and level files at the other zooms.
  [RELIEF_KEY]: (tile, { z, x, y }) => (z === PLATE_ZOOM ? decodePlate(tile, x, y) : splitLevelFile(tile)),
};

const readCharted = (tile: Uint8Array) => decodeTile(tile, OFFICIAL_CHARTS.valid, "json");

function readTile(reader: ReleaseReader, key: TileKey, tile: DecodedTile): void {
  if (tile.kind === "rgba") {
    if (tile.width !== 256 || tile.height !== 256) throw new Error(`${key.source}: ${tile.width}x${tile.height}`);
    return;
  }
  // Chart archives share one reader, found by the prefix of their key. A source without a reader
  // passes once its block has been decoded.
  const read = READERS[key.source] ?? (key.source.startsWith("charts/") ? readCharted : undefined);
  // A reader refuses by giving undefined or by throwing; other results are dropped.
  if (read && read(tile.bytes, key, reader) === undefined) {
    throw new Error(`${key.source}/${key.z}/${key.x}/${key.y} is refused`);
  }
}

/** The weather at a place as the product reads it, one document after the other. Throws where it finds none. */
export function readWeather(squall: MadeSquall, nowMs: number, place: LatLon): WeatherTile {
  const read = (path: string): string => {
    const text = squall.document(path.slice(WEATHER_PATH.length), nowMs);
    if (text === undefined) throw new Error(`${path} is not there`);
    return text;
  };
  const json = (url: string): unknown => JSON.parse(read(url.slice(API_ROOT.length)));
  const feed = feedAt(parseFeeds(json(FEEDS_URL)), place);
  const index = feed === null ? null : parsePointer(json(feedUrl(feed)));
  const ref = index && tileRef(index, place);
  if (!index || !ref || !radarCovers(index, place)) throw new Error(`no weather at ${place.lat}, ${place.lon}`);
  // Both ends of a range are included, hence the `last + 1` below: `bytes=100-299` gives 100 and
  // 299, and the slice from 100 to 300 holds 200 characters.
  const [from = 0, last = 0] = ref.range.slice("bytes=".length).split("-").map(Number);
  const tile = parseTile(read(ref.path).slice(from, last + 1));
  // The tile must be the one for this place and must carry an alarm; good weather counts as a
  // failure here.
  if (tile.tile !== tileOf(index, place) || !tile.alarm) throw new Error(`${ref.key} holds ${tile.tile}`);
  return tile;
}
