// A whole release as files: blocks, the index files that list them, documents and the manifest.

import { utf8 } from "../../src/bytes.ts";
import { BLOCK_FORMAT, BLOCK_VERSION, type Zooms } from "../../src/data/blocks/blockMeta.ts";
import { INDEX_FORMAT } from "../../src/data/blocks/indexFile.ts";
import {
  BLOCK_READER,
  type Cadence,
  type IndexTier,
  indexFileUrl,
  indexTileFor,
  MANIFEST_FORMAT,
  ROOT_Z,
} from "../../src/data/blocks/releaseManifest.ts";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { type AreaObjects, heightAt, heightsOf } from "./area.ts";
import { chartedSources } from "./charted/featureTiles.ts";
import { officialChartSources } from "./charted/officialCharts.ts";
import { coastSource } from "./coast.ts";
import { currentsSource } from "./currentStations.ts";
import { type DepthEncoder, depthSources } from "./depths.ts";
import { documentsOf } from "./documents.ts";
import { type ArchiveTile, envelope, writeArchive } from "./encoders/archiveWriter.ts";
import { landSources } from "./land.ts";
import { namesSource } from "./places.ts";
import { reliefSource } from "./reliefArchive.ts";
import { tideSources } from "./tides.ts";
import { hashOf, type TileSource } from "./tileSource.ts";

/** By their path under the data root. */
export type ReleaseFiles = Map<string, Uint8Array>;

/**
 * What differs from one release to the next. Only `objects` changes the depths; the other sources
 * are passed to `buildRelease` ready made.
 */
export interface ReleaseFacts {
  /** The name of its manifest, which alone is not named by its content. */
  readonly manifest: string;
  readonly version: string;
  readonly built: string;
  readonly objects: AreaObjects;
}

const ROOT = "blocks/v1";
/** Every block of the sample may be read by everyone. */
const SUBJECT = "public";

/**
 * A band cuts the tiles of one cadence into blocks: each block takes the tiles of these zooms that
 * lie under one tile of zoom `extent`. The extent must not be deeper than the lowest zoom.
 */
interface Band {
  readonly cadence: Cadence;
  readonly zooms: Zooms;
  /** The zoom of the areas that one block covers. */
  readonly extent: number;
}

const band = (cadence: Cadence, min: number, max: number, extent: number): Band => ({
  cadence,
  zooms: [min, max],
  extent,
});
/** Cut so that every file, and what the core makes of it, stays below the limits of its hosts. */
const BANDS: readonly Band[] = [
  band("water", 0, 5, 0),
  band("water", 6, 8, 6),
  band("water", 9, 10, 9),
  band("water", 11, 12, 11),
  band("water", 13, 13, 12),
  band("water", 14, 14, 12),
  band("chart", 6, 6, 6),
  band("chart", 9, 9, 9),
  band("chart", 11, 11, 11),
  band("chart", 12, 12, 11),
  band("ground", 2, 2, 0),
  band("ground", 5, 5, 5),
  band("ground", 8, 8, 8),
  band("ground", 11, 11, 9),
  band("osm", 2, 2, 0),
  band("osm", 5, 5, 5),
  band("osm", 8, 8, 8),
  band("osm", 11, 11, 9),
  band("land", 6, 6, 6),
  band("land", 11, 11, 9),
  band("coast", 0, 5, 0),
  band("coast", 6, 10, 6),
  band("tide", 0, 0, 0),
  band("tide", 8, 8, 8),
  band("art", 8, 10, 8),
  band("art", 11, 11, 11),
  band("art", 13, 13, 13),
];

/**
 * Also written into the manifest, so that a reader looks for index files at the same zooms at
 * which `writeIndex` puts them.
 */
const TIERS: readonly IndexTier[] = [
  { extentFrom: 0, z: 0 },
  { extentFrom: 5, z: ROOT_Z },
  { extentFrom: 9, z: 6 },
];

/** What every release holds: all but the depths. */
export const lastingSources = (): readonly TileSource[] => [
  ...landSources(heightAt),
  coastSource(heightAt),
  ...chartedSources(),
  ...officialChartSources(),
  namesSource(),
  ...tideSources(heightAt),
  currentsSource(),
  reliefSource(heightAt),
];

/**
 * Builds from the content up: blocks, then the index files that carry their hashes, then the
 * documents, and last the manifest that names both. `lasting` is not changed, so several releases
 * can share it.
 */
export function buildRelease(
  { manifest: name, version, built, objects }: ReleaseFacts,
  encoder: DepthEncoder,
  lasting: readonly TileSource[],
): ReleaseFiles {
  const sources = [...depthSources(heightsOf(objects), encoder), ...lasting];
  const files: ReleaseFiles = new Map();
  // Paths in the manifest and the index are relative to this root, while the keys of `files`
  // include it.
  const put = (path: string, bytes: Uint8Array) => files.set(`${ROOT}/${path}`, bytes);
  // A tile whose zoom lies in no band of its cadence ends up in no block, so a source with a new
  // zoom needs a band as well.
  const blocks = BANDS.flatMap((each) => blocksOf(each, sources));
  for (const block of blocks) put(block.path, block.bytes);
  const manifest = {
    format: MANIFEST_FORMAT,
    reader: BLOCK_READER,
    version,
    built,
    withdrawn: [],
    index: { tiers: TIERS, root: writeIndex(blocks, put) },
    overview: {},
    docRefs: writeDocuments(documentsOf(sources, built), put),
  };
  put(name, jsonBytes(manifest));
  return files;
}

type Put = (path: string, bytes: Uint8Array) => void;
/**
 * Hashes are taken over these bytes, so even another order of the properties gives a file another
 * name.
 */
const jsonBytes = (value: unknown): Uint8Array => utf8(JSON.stringify(value));

// Blocks

interface Block {
  readonly band: Band;
  readonly tile: TilePlace;
  readonly sources: readonly string[];
  readonly path: string;
  readonly bytes: Uint8Array;
}

/**
 * Groups come out in the order in which their keys first appear, and items keep their order within
 * them. File contents, and so their hashes, depend on this.
 */
function grouped<Item>(items: Iterable<Item>, keyOf: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}

/**
 * The tile of a lower zoom that contains this one: each zoom up halves x and y. From [11, 835,
 * 722] to zoom 9 both shift by 2, which gives [9, 208, 180]. `zoom` must not exceed the place's
 * own.
 */
const above = ([z, x, y]: TilePlace, zoom: number): TilePlace => [zoom, x >> (z - zoom), y >> (z - zoom)];
/**
 * For example `b/water/6-8/`, or `b/chart/6/` for a band of a single zoom.
 */
const pathOf = ({ cadence, zooms: [min, max] }: Band): string => `b/${cadence}/${min === max ? min : `${min}-${max}`}/`;

function blocksOf(each: Band, sources: readonly TileSource[]): Block[] {
  const { cadence, zooms, extent } = each;
  const tiles = sources
    .filter((source) => source.cadence === cadence)
    .flatMap((source) => source.tiles.map((tile) => ({ source, ...tile })))
    .filter(({ place: [z] }) => z >= zooms[0] && z <= zooms[1]);
  // One block for each area that has tiles. A band without tiles gives none, so no empty block is
  // written.
  return [...grouped(tiles, ({ place }) => above(place, extent).join("/")).values()].flatMap((within) => {
    const [first] = within;
    if (!first) return [];
    const tile = above(first.place, extent);
    // One entry for each source in the block. A payload is numbered by its position here and
    // `meta.sources` keeps the same order, which ties the two together. `indexOf` below looks for
    // the very object, so no two sources of a cadence may share a key.
    const held = [...grouped(within, ({ source }) => source.key).values()].flatMap(([one]) => one?.source ?? []);
    const meta = {
      format: BLOCK_FORMAT,
      v: BLOCK_VERSION,
      cadence,
      subject: SUBJECT,
      tile,
      zooms,
      sources: held.map(({ key, codec, type }) => ({ key, zooms, codec, type })),
    };
    // Puts the tiles that different sources have at one place into a single envelope, as the
    // archive holds one entry for a place.
    const envelopes = [...grouped(within, ({ place }) => place.join("/")).values()].flatMap((parts): ArchiveTile[] => {
      const [part] = parts;
      const payloads = new Map(parts.map(({ source, bytes }) => [held.indexOf(source), bytes]));
      return part ? [{ place: part.place, data: envelope(payloads) }] : [];
    });
    const bytes = writeArchive(meta, tile, zooms, envelopes);
    const path = `${pathOf(each)}${tile[1]}/${tile[2]}-${hashOf(bytes)}.pmtiles`;
    return [{ band: each, tile, sources: held.map(({ key }) => key), path, bytes }];
  });
}

// Index files

type FileReference = readonly [hash: string, bytes: number, size: number];

/** Writes the deepest files first, for those above name them. Gives the root files of each cadence. */
function writeIndex(blocks: readonly Block[], put: Put): Record<string, Record<string, FileReference>> {
  // Cadences are indexed apart from each other, each with root files of its own.
  const root: Record<string, Record<string, FileReference>> = {};
  for (const [cadence, all] of grouped(blocks, (block) => block.band.cadence)) {
    const files = grouped(all, ({ tile }) => (indexTileFor(TIERS, tile) ?? []).join("/"));
    // Includes roots that have no blocks themselves but lie over a deeper file. These are written
    // with empty `groups`, or nothing would lead to the files below.
    const areas = new Set([...files.keys()].flatMap((area) => rootsOver(area)));
    const write = (area: string, more: object): FileReference => {
      const tile = placeOf(area);
      const groups = groupsOf(files.get(area) ?? []);
      const bytes = jsonBytes({ format: INDEX_FORMAT, tile, cadence, groups, ...more });
      const hash = hashOf(bytes);
      put(indexFileUrl(all[0]?.band.cadence ?? "water", tile, hash), bytes);
      // The length stands twice because the file is stored as it is, so its size stored and its
      // size unpacked are the same.
      return [hash, bytes.length, bytes.length];
    };
    root[cadence] = Object.fromEntries(
      [...areas].map((area) => {
        const under = [...files.keys()].filter((other) => other !== area && rootsOver(other).includes(area));
        const children: Record<string, Record<string, FileReference>> = {};
        for (const child of under) {
          const [z, x, y] = placeOf(child);
          // The child is written here, before its parent, since its hash becomes part of the
          // parent's bytes. Children are sorted by zoom and then by `x/y`.
          children[z] = { ...children[z], [`${x}/${y}`]: write(child, {}) };
        }
        // The blocks of the file and of those below it, so that a root file names every source to
        // be found under it.
        const listed = [area, ...under].flatMap((file) => files.get(file) ?? []);
        const sources = [...new Set(listed.flatMap((block) => block.sources))];
        return [area, write(area, { sources, ...(under.length > 0 ? { children } : {}) })];
      }),
    );
  }
  return root;
}

function placeOf(area: string): TilePlace {
  const [z = 0, x = 0, y = 0] = area.split("/").map(Number);
  return [z, x, y];
}

/** The manifest names files down to zoom 4; a deeper one is named by the file over it. */
function rootsOver(area: string): string[] {
  // With roots at zoom 4, `6/26/22` gives `4/6/5`, both numbers shifted by 2, while `4/6/5` and
  // `0/0/0` give themselves.
  const place = placeOf(area);
  return [place[0] > ROOT_Z ? above(place, ROOT_Z).join("/") : area];
}

/** Blocks of one band that hold the same sources are listed together. */
function groupsOf(blocks: readonly Block[]): object[] {
  // The sources are compared as joined text, so the same ones in another order make a group of
  // their own.
  return [...grouped(blocks, ({ band: each, sources }) => `${pathOf(each)} ${sources}`).values()].flatMap((alike) => {
    const [first] = alike;
    if (!first) return [];
    const { band: each, sources } = first;
    return [
      {
        cadence: each.cadence,
        subject: SUBJECT,
        band: each.zooms,
        extent: each.extent,
        path: pathOf(each),
        sources,
        blocks: alike.map(({ tile, bytes }) => [tile[1], tile[2], bytes.length, bytes.length, hashOf(bytes)]),
      },
    ];
  });
}

// Documents

function writeDocuments(documents: ReadonlyMap<string, unknown>, put: Put): Record<string, object> {
  return Object.fromEntries(
    [...documents].map(([path, document]) => {
      const bytes = jsonBytes(document);
      const sha256 = hashOf(bytes);
      // `names/v1/tiles.json` becomes `d/names-v1-tiles-`, its hash and `.json`. Readers ask by
      // the old path, which stays the key of the reference.
      const url = `d/${path.replace(/\.json$/, "").replaceAll("/", "-")}-${sha256}.json`;
      put(url, bytes);
      return [path, { url, bytes: bytes.length, size: bytes.length, sha256 }];
    }),
  );
}
