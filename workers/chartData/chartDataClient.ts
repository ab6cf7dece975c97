// The chart tiles as every worker but the compute worker reads them.
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import type { Absent, ReadPurpose, StandInCandidate, TilePixels } from "./portMessages.ts";

export interface TileAsk {
  readonly url: string;
  /** A tile that the release does not have is a hole, not a failure. */
  readonly absentOk: boolean;
  /** False: only looked up. */
  readonly read: boolean;
}

export interface TileReads {
  /** What was there at once. */
  readonly held: ReadonlyMap<string, TilePixels | Absent>;
  /** What is being read: null for a tile that the release does not have. Nobody has to wait for them. */
  readonly reads: ReadonlyMap<string, Promise<TilePixels | null>>;
}

export interface StandIn {
  readonly url: string;
  /** The candidate that the release does not have, where its fallback is given. */
  readonly absent: string | null;
  readonly bytes: TilePixels;
}

export interface ChartDataClient {
  manifest(signal?: AbortSignal): Promise<BathyRegistry>;
  /** For "view" exactly these tiles are held on to until the next call. */
  readAll(items: readonly TileAsk[], signal?: AbortSignal, purpose?: ReadPurpose, cls?: ReadClass): Promise<TileReads>;
  /** Null for a tile that the release does not have, which is a failure unless `absentOk`. */
  tileBytes(
    url: string,
    signal?: AbortSignal,
    absentOk?: boolean,
    purpose?: ReadPurpose,
    cls?: ReadClass,
  ): Promise<TilePixels | null>;
  /** For each tile whether its read waits for a download. */
  waits(urls: readonly string[], signal?: AbortSignal): Promise<readonly boolean[]>;
  /** What is held anywhere on the device. `older`: of older releases too. */
  held(
    urls: readonly string[],
    signal?: AbortSignal,
    older?: boolean,
  ): Promise<ReadonlyMap<string, TilePixels | Absent>>;
  /** For each chain the first of its candidates that is held. */
  standIns(
    chains: readonly (readonly StandInCandidate[])[],
    purpose?: ReadPurpose,
    signal?: AbortSignal,
  ): Promise<readonly (StandIn | null)[]>;
  /** Each gives a function that ends it. */
  onLanded(watcher: (url: string) => void): () => void;
  onBlocksLanded(watcher: () => void): () => void;
  /** A tile changed with the release: it is to be read again. */
  onReplaced(watcher: (url: string) => void): () => void;
  /** Whether the last answer for a tile came from an older release. */
  olderRead(url: string): boolean;
  stats(): Readonly<Record<string, number>>;
}
