// Index files of a data release: the blocks of one cadence in one area.
import { isRecord, isTextList, type JsonRecord } from "../../json.ts";
import { BlockCorrupt } from "./blockErrors.ts";
import { isZooms, type Zooms } from "./blockMeta.ts";
import { FetchFailed } from "./fetchFailed.ts";
import {
  type Cadence,
  type FileRef,
  type IndexFiles,
  type IndexTier,
  indexTileFor,
  isCadence,
  isHash,
  parseArea,
  parseFileRef,
  ROOT_Z,
} from "./releaseManifest.ts";
import type { TilePlace } from "./tileKey.ts";

export const INDEX_FORMAT = "quillomarn-blocks-index";
/**
 * An extent is at most the band's first zoom, so this also keeps x and y below 2 ** 24, which the
 * block index needs to join them into one number.
 */
const MAX_BAND_ZOOM = 24;

export interface BlockEntry extends FileRef {
  /** Its hash, as the index writes it. */
  readonly id: string;
  readonly cadence: Cadence;
  readonly subject: string;
  /** The zooms that it holds. */
  readonly band: Zooms;
  readonly sources: readonly string[];
  /** The area that it covers. */
  readonly tile: TilePlace;
}

/** What an index file says. Plain data: the core's store keeps it as JSON. */
export interface IndexContent {
  readonly blocks: readonly BlockEntry[];
  /** Index files of deeper tiers under this area: by zoom, then by "x/y". */
  readonly children: Readonly<Record<string, IndexFiles>>;
  /** Every source that the cadence carries under this area. */
  readonly sources?: readonly string[];
}

/** A block as a list names it. Its cadence is checked against the file's. */
type ListedBlock = Omit<BlockEntry, "cadence"> & { readonly cadence: Cadence | undefined };

/**
 * The length has to be checked too, since `every` would pass a shorter list. Numbers written as
 * text do not match.
 */
const sameTile = (a: readonly unknown[], b: TilePlace): boolean => a.length === 3 && a.every((n, i) => n === b[i]);

/** The blocks of a list of groups. Groups of cadences that this build does not know are passed over. */
export function blockEntries(groups: unknown): ListedBlock[] {
  if (!Array.isArray(groups)) throw new BlockCorrupt("block list: not a list");
  return groups.flatMap((group: unknown) => {
    if (!isRecord(group)) throw new BlockCorrupt("block list: group");
    const cadence = isCadence(group.cadence) ? group.cadence : undefined;
    // A cadence given as an unknown word drops the group before its other fields are looked at.
    // One that is no text at all stays as undefined, and `parseBlockIndexFile` then refuses its
    // blocks.
    return cadence === undefined && typeof group.cadence === "string" ? [] : groupEntries(group, cadence);
  });
}

function groupEntries(group: JsonRecord, cadence: Cadence | undefined): ListedBlock[] {
  const { subject, band, extent, path, sources, blocks } = group;
  // An extent no deeper than the band's first zoom means that a tile of the band can be shifted
  // right to its extent tile. What the list of sources holds is not checked here; `listedBlocks`
  // does that.
  const valid =
    typeof subject === "string" &&
    isZooms(band) &&
    typeof extent === "number" &&
    Number.isInteger(extent) &&
    extent >= 0 &&
    extent <= band[0] &&
    typeof path === "string" &&
    Array.isArray(sources) &&
    Array.isArray(blocks);
  if (!valid) throw new BlockCorrupt("block list: group");
  return blocks.map((item: unknown) => {
    // An item of the wrong form becomes an empty list, so its five values are undefined and the
    // check below refuses it.
    const [x, y, bytes, size, sha256]: unknown[] = Array.isArray(item) && item.length === 5 ? item : [];
    if (!isSize(x) || !isSize(y) || !isSize(bytes) || !isSize(size) || !isHash(sha256)) {
      throw new BlockCorrupt("block list: entry");
    }
    // Nothing is put between path and x, so the path brings its own slash: "a/" with 13 and 11
    // gives "a/13/11-", then the first 16 characters of the hash.
    const url = `${path}${x}/${y}-${sha256.slice(0, 16)}.pmtiles`;
    return { id: sha256, url, bytes, size, sha256, cadence, subject, band, sources, tile: [extent, x, y] };
  });
}

/**
 * Zero passes, as x and y begin there.
 */
const isSize = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0;

/** The index file of a cadence at an area, given the manifest's tiers. */
export function parseBlockIndexFile(
  json: unknown,
  tiers: readonly IndexTier[],
  tile: TilePlace,
  cadence: Cadence,
): IndexContent {
  const what = `block index ${cadence} ${tile.join("/")}`;
  const invalid = (why: string) => new FetchFailed("invalid", `${what}: ${why}`);
  if (!isRecord(json)) throw invalid("not an object");
  // Another format counts as "update", not "invalid": the file may be newer than this build.
  if (json.format !== INDEX_FORMAT) throw new FetchFailed("update", `${what}: format ${json.format}`);
  // The file has to name the area and cadence it was asked for, since the index files its content
  // under those.
  if (!Array.isArray(json.tile) || !sameTile(json.tile, tile)) throw invalid("tile");
  if (json.cadence !== cadence) throw invalid(`cadence ${json.cadence}`);

  const listed = listedBlocks(json.groups, invalid);
  // Nothing is filtered out: a block passes or the whole file is refused. The filter only narrows
  // the type to a known cadence.
  const blocks = listed.filter((block): block is BlockEntry => {
    const file = block.cadence === cadence && indexTileFor(tiers, block.tile);
    if (!file || !sameTile(file, tile)) throw new FetchFailed("invalid", `block ${block.id}: not of ${what}`);
    return true;
  });
  // Missing children mean none. Sources that are no list of texts are left out, and the index then
  // rules out no source for this area.
  return {
    blocks,
    children: json.children === undefined ? {} : parseChildren(json.children, tiers, tile, cadence, invalid),
    ...(isTextList(json.sources) ? { sources: json.sources } : {}),
  };
}

type Refusal = (why: string) => FetchFailed;

function listedBlocks(groups: unknown, invalid: Refusal): ListedBlock[] {
  let blocks: ListedBlock[];
  try {
    blocks = blockEntries(groups);
  } catch (error) {
    // `blockEntries` reports a corrupt block; for an index file the same fault is an invalid
    // document. Other errors pass unchanged.
    throw error instanceof BlockCorrupt ? invalid(error.message) : error;
  }
  // Ids are looked up across the index, where a second block of the same id would replace the
  // first.
  const ids = new Set<string>();
  for (const { id, band, tile, sources } of blocks) {
    if (ids.has(id)) throw invalid(`block ${id} twice`);
    ids.add(id);
    // At extent 5 there are 32 tiles a side, so x and y run from 0 to 31.
    const side = 2 ** tile[0];
    const named = sources.every((source: unknown) => typeof source === "string" && source !== "");
    if (band[1] > MAX_BAND_ZOOM || tile[1] >= side || tile[2] >= side || !named) throw invalid(`block ${id}`);
  }
  return blocks;
}

function parseChildren(
  children: unknown,
  tiers: readonly IndexTier[],
  [rootZ, rootX, rootY]: TilePlace,
  cadence: Cadence,
  invalid: Refusal,
): Record<string, IndexFiles> {
  // Only a file at `ROOT_Z` may name children. At another zoom even an empty record is refused.
  if (rootZ !== ROOT_Z || !isRecord(children)) throw invalid("children");
  const parseFiles = (zoom: number, areas: unknown): IndexFiles => {
    if (!isRecord(areas)) throw invalid(`index ${cadence} z${zoom}`);
    const files = Object.entries(areas).map(([key, value]): [string, FileRef] => {
      const tile = parseArea(key, zoom);
      const name = `${cadence} ${zoom}/${key}`;
      if (!tile) throw invalid(`index area ${name}`);
      const [, x, y] = tile;
      // Shifted up to the root's zoom, a child has to land on the root: with `ROOT_Z` 4, 6/26/22
      // gives 26 >> 2 = 6 and 22 >> 2 = 5, so it belongs under 4/6/5.
      if (x >> (zoom - ROOT_Z) !== rootX || y >> (zoom - ROOT_Z) !== rootY) {
        throw invalid(`index area ${name} not under ${rootZ}/${rootX}/${rootY}`);
      }
      const file = parseFileRef(value, cadence, tile);
      if (!file) throw invalid(`index file ${cadence} ${tile.join("/")}`);
      return [`${x}/${y}`, file];
    });
    return Object.fromEntries(files);
  };
  return Object.fromEntries(
    Object.entries(children).map(([key, areas]) => {
      const zoom = Number(key);
      // Written as a negation so that a key that is no number is refused too, as NaN fails each
      // comparison. A deeper zoom also keeps the shift in `parseFiles` positive.
      if (!(zoom > ROOT_Z) || !tiers.some(({ z }) => z === zoom)) throw invalid(`children at z${key}`);
      // The key is written anew from the number, so "06" becomes "6".
      return [`${zoom}`, parseFiles(zoom, areas)];
    }),
  );
}
