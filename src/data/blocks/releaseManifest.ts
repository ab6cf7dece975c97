// The manifest of a data release: its index tiers, its root index files and its documents.
import type { TilePlace } from "./tileKey.ts";

/** Kinds of data, each published on its own. */
export const CADENCES = ["water", "contour", "chart", "ground", "osm", "land", "coast", "art", "tide"] as const;
export type Cadence = (typeof CADENCES)[number];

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
