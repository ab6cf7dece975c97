// The manifest of a data release: its index tiers, its root index files and its documents.
import { isRecord, type JsonRecord, recordOf } from "../../json.ts";
import { FetchFailed } from "./fetchFailed.ts";
import { isZoom, type TilePlace } from "./tileKey.ts";

/** Kinds of data, each published on its own. */
export const CADENCES = ["water", "contour", "chart", "ground", "osm", "land", "coast", "art", "tide"] as const;
export type Cadence = (typeof CADENCES)[number];

export const MANIFEST_FORMAT = "quillomarn-blocks";
/** The highest reader level that this build reads. */
export const BLOCK_READER = 2;
/** The zoom of the root index files below the world file. */
export const ROOT_Z = 4;

/** One file of a release. */
export interface FileRef {
  /** Relative to the manifest, or whole. */
  readonly url: string;
  /** What fetching and holding it costs. */
  readonly bytes: number;
  /** Its exact length. */
  readonly size: number;
  /** In lowercase hexadecimal digits: all 64, or the first 16. */
  readonly sha256: string;
}

export interface IndexFile extends FileRef {
  readonly id: string;
  readonly tile: TilePlace;
  readonly cadence: Cadence;
  readonly index: true;
}

export interface ReleaseDoc extends FileRef {
  readonly id: string;
  readonly tile: TilePlace;
  readonly doc: true;
}

/** Blocks whose extent zoom is at least `extentFrom`, and below that of the next tier, are listed in files at zoom `z`. */
export interface IndexTier {
  readonly extentFrom: number;
  readonly z: number;
}

/** Index files by their area, written "z/x/y". */
export type IndexFiles = Readonly<Record<string, FileRef>>;

/** As parsed. Plain data: hosts and the core's store keep it as JSON. */
export interface BlockManifest {
  readonly version: string;
  readonly reader: number;
  /** When the release was built, compared as text; empty when it does not say. */
  readonly built: string;
  /** Where it was read from. */
  readonly url: string;
  /** Versions of earlier releases whose held blocks must no longer be read. */
  readonly withdrawn?: readonly string[];
  readonly index: {
    /** By `extentFrom`, ascending; the first is the world file's. */
    readonly tiers: readonly IndexTier[];
    readonly root: Readonly<Partial<Record<Cadence, IndexFiles>>>;
  };
  /** Ids of the blocks to read ahead. */
  readonly overview: readonly string[];
  /** By path under the data root. */
  readonly docRefs: Readonly<Record<string, ReleaseDoc>>;
}

export function isCadence(value: unknown): value is Cadence {
  return (CADENCES as readonly unknown[]).includes(value);
}

// Names of files

export const indexId = (cadence: Cadence, sha256: string): string => `i-${cadence}-${sha256}`;

export function indexFileUrl(cadence: Cadence, tile: TilePlace, sha256: string): string {
  return `i/${tile.join("/")}-${cadence}-${sha256}.json`;
}

/** Where to fetch a file: addresses without a scheme are relative to the manifest. */
export function fileUrl(manifest: Pick<BlockManifest, "url">, file: Pick<FileRef, "url">): string {
  if (/^[a-z][a-z0-9+.-]*:/i.test(file.url)) return file.url;
  return manifest.url.slice(0, manifest.url.lastIndexOf("/") + 1) + file.url.replace(/^\.\//, "");
}

// Which index file lists a block

/** The area of the index file that lists the block of a tile. */
export function indexTileFor(tiers: readonly IndexTier[], [extent, x, y]: TilePlace): TilePlace | undefined {
  const tier = tiers.findLast(({ extentFrom }) => extentFrom <= extent);
  return tier && [tier.z, x >> (extent - tier.z), y >> (extent - tier.z)];
}

/** The index files to read one after the other until the block of a tile is known. */
export function indexChain(tiers: readonly IndexTier[], tile: TilePlace): TilePlace[] {
  const file = indexTileFor(tiers, tile);
  if (!file) return [];
  const [z, x, y] = file;
  return z <= ROOT_Z ? [file] : [[ROOT_Z, x >> (z - ROOT_Z), y >> (z - ROOT_Z)], file];
}

// Parsing

const isCount = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 1;

/** A hash of 64 lowercase hexadecimal digits, or its first 16. */
export function isHash(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{16}(?:[0-9a-f]{48})?$/.test(value);
}

/** The numbers of a text like "3/5", if it has so many and each but the zoom lies within the zoom's grid. */
export function parseArea(text: string, z?: number): TilePlace | undefined {
  if (!/^\d+(?:\/\d+)+$/.test(text)) return undefined;
  const numbers = z === undefined ? text.split("/").map(Number) : [z, ...text.split("/").map(Number)];
  const [zoom = 0, x = 0, y = 0] = numbers;
  return numbers.length === 3 && x < 2 ** zoom && y < 2 ** zoom ? [zoom, x, y] : undefined;
}

/** An index file as its parent refers to it: short hash, cost and length. */
export function parseFileRef(value: unknown, cadence: Cadence, tile: TilePlace): FileRef | undefined {
  if (!Array.isArray(value) || value.length !== 3) return undefined;
  const [sha256, bytes, size]: unknown[] = value;
  if (!isHash(sha256) || sha256.length !== 16 || !isCount(bytes) || !isCount(size)) return undefined;
  return { url: indexFileUrl(cadence, tile, sha256), bytes, size, sha256 };
}

function invalid(why: string): FetchFailed {
  return new FetchFailed("invalid", `block manifest: ${why}`);
}

export function parseBlockManifest(json: unknown, url: string): BlockManifest {
  if (!isRecord(json)) throw invalid("not an object");
  const { format, reader, version, index, withdrawn } = json;
  if (format !== MANIFEST_FORMAT) {
    throw new FetchFailed("update", `block manifest: format ${format} is not ${MANIFEST_FORMAT}`);
  }
  if (!isCount(reader)) throw invalid("reader");
  if (reader > BLOCK_READER) {
    throw new FetchFailed("update", `block manifest: reader ${reader} is above this build's ${BLOCK_READER}`);
  }
  if (typeof version !== "string" || version === "") throw invalid("no version");
  if (!isRecord(index) || !Array.isArray(index.tiers) || !isRecord(index.root)) throw invalid("index");
  const gone = Array.isArray(withdrawn) ? withdrawn.filter((old: unknown) => typeof old === "string") : [];
  return {
    version,
    reader,
    built: typeof json.built === "string" ? json.built : "",
    url,
    ...(gone.length > 0 ? { withdrawn: gone } : {}),
    index: { tiers: parseTiers(index.tiers), root: parseRoot(index.root) },
    overview: parseOverview(json.overview),
    docRefs: parseDocRefs(json.docRefs),
  };
}

function parseTiers(list: readonly unknown[]): IndexTier[] {
  const tiers = list.map((tier, n) => {
    if (!isRecord(tier) || !isZoom(tier.extentFrom) || !isZoom(tier.z, tier.extentFrom)) {
      throw invalid(`index tier ${n}`);
    }
    return { extentFrom: tier.extentFrom, z: tier.z };
  });
  tiers.sort((a, b) => a.extentFrom - b.extentFrom);
  if (tiers[0]?.extentFrom !== 0) throw invalid("no z0 tier");
  return tiers;
}

function parseRoot(root: JsonRecord): Partial<Record<Cadence, IndexFiles>> {
  const parsed: Partial<Record<Cadence, IndexFiles>> = {};
  for (const [cadence, files] of Object.entries(root)) {
    // One of a newer release form; it may look like anything.
    if (!isCadence(cadence)) continue;
    if (!isRecord(files)) throw invalid(`index ${cadence}`);
    parsed[cadence] = Object.fromEntries(
      Object.entries(files).map(([key, value]) => {
        const tile = parseArea(key);
        if (!tile || (tile[0] !== 0 && tile[0] !== ROOT_Z)) throw invalid(`index root ${cadence} ${key}`);
        const file = parseFileRef(value, cadence, tile);
        if (!file) throw invalid(`index file ${cadence} ${tile.join("/")}`);
        return [tile.join("/"), file];
      }),
    );
  }
  return parsed;
}

function parseOverview(overview: unknown): string[] {
  if (overview === undefined) return [];
  if (!isRecord(overview)) throw invalid("overview");
  return Object.entries(overview).flatMap(([cadence, ids]) => {
    if (!isCadence(cadence)) return [];
    if (!Array.isArray(ids) || !ids.every(isHash)) throw invalid("overview");
    return ids;
  });
}

function parseDocRefs(docRefs: unknown): Record<string, ReleaseDoc> {
  if (!isRecord(docRefs)) throw invalid("docRefs");
  return Object.fromEntries(
    Object.entries(docRefs).map(([path, doc]) => {
      const { url, bytes, size, sha256 } = recordOf(doc);
      if (typeof url !== "string" || url === "" || !isCount(bytes) || !isCount(size) || !isHash(sha256)) {
        throw invalid(`doc ${path}`);
      }
      return [path, { id: `d-${sha256}`, url, bytes, size, sha256, tile: [0, 0, 0], doc: true }];
    }),
  );
}
