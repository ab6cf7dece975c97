// One reader's part of the data release in the core's store: what it wants, what is kept of it, and under which keys.
import type { RetryPace } from "../../backoff.ts";
import type { Covers, DocAnswer } from "../../data/blocks/answers.ts";
import type { Zooms } from "../../data/blocks/blockMeta.ts";
import type { BlockEntry, IndexContent } from "../../data/blocks/indexFile.ts";
import type { BlockManifest, Cadence, IndexFile, ReleaseDoc } from "../../data/blocks/releaseManifest.ts";
import type { TileKey, TilePlace } from "../../data/blocks/tileKey.ts";
import type { Bbox, LatLon } from "../../geo.ts";
import type { PartContext } from "../context.ts";
import type { CoreInput } from "../input.ts";

export const DAY_MS = 86_400_000;
/** After this a release is looked up again, and so is a file that no sooner try could change. */
export const RECHECK_MS = DAY_MS;
export const SLOW_PACE: RetryPace = { firstMs: 60_000, capMs: 3_600_000 };

// ---- what a reader says of itself, and what it gets

/** The text kept for a tile. `kind` is its type in the block: "json", "fbin", "bin" and the like. */
export type TileText = (bytes: Uint8Array, source: string, kind: string) => string;

interface UseBase {
  /** Begins its store keys, request ids and log kinds. */
  readonly name: string;
  /** Whose index files it reads. The first is meant where an index file names none. */
  readonly cadences: readonly [Cadence, ...Cadence[]];
  /** The tile sources it keeps. */
  readonly sources: readonly string[] | "*";
  /** The documents it reads. A path that ends in "/" means all under it. */
  readonly docs: readonly string[];
  /** Which of its documents are missing in a release, or not such as this build reads: it stays with an earlier one then. */
  readonly unread?: (release: Pick<ReaderBlocks, "doc">) => readonly string[];
  /** How much of what no saved area needs survives eviction, in characters. */
  readonly keepBytes: number;
  /** It keeps the blocks of saved areas, and takes the page's commands about them. */
  readonly pins: boolean;
  /** Saved areas plan only blocks that hold this zoom. */
  readonly pinZoom?: number;
  /** Saved areas plan only blocks that reach this zoom or a finer one. */
  readonly pinMinZoom?: number;
  /** Its page hands it what the page holds: saved areas' blocks, and files whose own read failed. */
  readonly given?: boolean;
  /** `SLOW_PACE` without one. */
  readonly retry?: RetryPace;
}

/** Its tiles are stored as they are coded, one value each, and the reader decodes them. */
export interface CodedUse extends UseBase {
  readonly coded: true;
}

/** A block's tiles become texts when it is taken, and are stored together. */
export interface TextUse extends UseBase {
  readonly coded?: false;
  readonly text: TileText;
}

export type BlockUse = CodedUse | TextUse;

/**
 * What a reader asks of its `CoreBlocks`. In each of its steps it calls `step`, then `want` when what it wants or
 * `wantKey` changed, then `send`.
 */
export interface ReaderBlocks {
  /** Grows when what a tile or a document reads may have changed. */
  readonly version: number;
  /** Changes with the version, with saved areas and the page's own release, and each minute: it is time to `want` again. */
  wantKey(m: number): string;
  /** The boat's last fix: the nearest saved area is fetched first. */
  focus: LatLon | null;

  step(context: PartContext, input: CoreInput): void;
  /** Replaces what is wanted: tiles, most urgent first, and documents by path. */
  want(context: PartContext, keys: readonly TileKey[], docs?: readonly string[]): void;
  send(context: PartContext): void;

  /**
   * The text held for a tile: the use's own. For a coded use the first letter of the codec ("t" terrain, "u" u32,
   * "b" bytes) and the payload in base64url, or `MISSING_TILE`.
   */
  tile(key: TileKey): string | undefined;
  has(key: TileKey): boolean;
  /** The id of the block that the tile is read from now. */
  locate(key: TileKey): string | undefined;
  /** False while the block of an earlier release stands in, or none is held. */
  current(key: TileKey): boolean;
  /** Whether the release that is read has a tile there. */
  covers(key: TileKey): Covers;
  /** A document of the release that is read: the same object as long as it stands. */
  doc(path: string): DocAnswer;

  /** The read that the tile waits on failed, and there is no hope of it soon. */
  failed(key: TileKey): boolean;
  /** Some read of this use failed like that. */
  readonly failing: boolean;

  /** A block that the reader itself wants is in hand, to be taken in bulk steps. */
  readonly takingOwn: boolean;
  /** This step may do bulk work. */
  readonly bulkStep: boolean;
  /** Takes bulk work of the reader's own off the step's budget. */
  spend(bytes: number): void;
  /** What the page is asked for: the same list until it changes. */
  readonly asked: readonly BlockAsk[];
}

/** In a coded use: the release lists the tile but could not make it. */
export const MISSING_TILE = "M";

// ---- what the store holds. Releases written by earlier runs are read back: the field names stay.

/** The part of a followed manifest that concerns the use, and the wall time at which it was last read or confirmed. */
export interface HeldManifest {
  readonly m: BlockManifest;
  readonly at: number;
}

/** The release from which a block was asked: its version, build time and reader level. */
export interface ReleaseStamp {
  readonly v: string;
  readonly bt: string;
  readonly r: number;
}

export function stampOf({ version, built, reader }: BlockManifest): ReleaseStamp {
  return { v: version, bt: built, r: reader };
}

/** A held block. Never changed in place. */
export interface HeldEntry extends Partial<ReleaseStamp> {
  /** The area it covers. */
  readonly t: TilePlace;
  readonly b: Zooms;
  /** Those of its sources that the use keeps. */
  readonly s: readonly string[];
  /** Wall time of the take. */
  readonly at: number;
  /** The day it was last wanted. */
  readonly w: number;
  /** Its size in characters. */
  readonly n?: number;
  /** Coded uses: its tiles, in the order of their store values. */
  readonly k?: readonly string[];
}

export interface HeldIndexFile {
  readonly tile: TilePlace;
  readonly got: IndexContent;
  readonly c?: Cadence;
}

/** A box that the page saved for use without a network. */
export interface PinnedArea {
  readonly bbox: Bbox;
  /** The blocks pinned for it. All were held when the pin was made. */
  readonly ids: readonly string[];
  /** While it is fetched: the blocks it needs in the release `v`. */
  readonly plan?: readonly string[];
  readonly v?: string;
}

/** A take that began `n` times and did not end, the last time at the wall time `at`. */
export interface TakeMark {
  readonly n: number;
  readonly at: number;
}

/** The text of a tile key: also the name of a tile in a block's record. */
export const tileName = ({ source, z, x, y }: TileKey): string => `${source}/${z}/${x}/${y}`;
export const dayOf = (wallMs: number): number => Math.floor(wallMs / DAY_MS);

export const blockStoreKeys = (use: string) => ({
  release: `${use}.release`,
  /** The one that follows, while its files are on their way. */
  next: `${use}.next`,
  /** The held set, in pieces. */
  held: (piece: number) => (piece === 0 ? `${use}.held` : `${use}.held.${piece}`),
  pins: `${use}.pins`,
  indexFiles: `${use}.xs`,
  indexFile: (id: string) => `${use}.x.${id}`,
  doc: (sha256: string) => `${use}.d.${sha256.slice(0, 16)}`,
  block: (id: string) => `${use}.b.${id}`,
  codedTile: (id: string, i: number) => `${use}.t.${id}.${i}`,
  taking: `${use}.taking`,
});
export type BlockStoreKeys = ReturnType<typeof blockStoreKeys>;

// ---- reads under way

/** A wanted file. `key` is its id. */
export type ReadJob = DocJob | IndexJob | BlockJob;

export interface DocJob {
  readonly kind: "doc";
  readonly key: string;
  readonly file: ReleaseDoc;
}

export interface IndexJob {
  readonly kind: "index";
  readonly key: string;
  readonly file: IndexFile;
}

export interface BlockJob {
  readonly kind: "block";
  readonly key: string;
  readonly file: BlockEntry;
  /** The release followed when the job was made. */
  readonly from: ReleaseStamp;
  /** Wanted for a saved area only. */
  readonly pin: boolean;
  /** For a saved area far from the boat. */
  readonly far: boolean;
}

export const isPin = (job: ReadJob): boolean => job.kind === "block" && job.pin;

/** A file that the page is asked for: a block's, index file's or document's id, or `MANIFEST_ASK`. */
export interface BlockAsk {
  readonly id: string;
  readonly block: string;
}

/** The page's own release manifest. */
export const MANIFEST_ASK = "manifest";
