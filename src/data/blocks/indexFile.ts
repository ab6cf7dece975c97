// Index files of a data release: the blocks of one cadence in one area.
import type { Cadence, FileRef, IndexFiles } from "./releaseManifest.ts";
import type { TilePlace } from "./tileKey.ts";

export interface BlockEntry extends FileRef {
  /** Its hash, as the index writes it. */
  readonly id: string;
  readonly cadence: Cadence;
  readonly subject: string;
  /** The zooms that it holds. */
  readonly band: readonly [min: number, max: number];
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
