// The tide model of a place, with the pieces of the chart release that it is made from.
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import {
  EOT20_DOC,
  EOT20_GRID_SOURCE,
  EOT20_SOURCE,
  Eot20Error,
  type Eot20Tile,
  eot20Zoom,
  parseEot20Tile,
  sampleEot20,
  tileFor,
} from "../../src/tide/eot20.ts";
import { globalModel } from "../../src/tide/globalModel.ts";
import { heldWaterAt } from "../../src/tide/heldWater.ts";
import { noaaModel, stationBlend } from "../../src/tide/stations/stationBlend.ts";
import type { StationRow } from "../../src/tide/stations/stationTable.ts";
import {
  NOAA_DOC,
  NOAA_SOURCE,
  noaaZoom,
  parseStations,
  type StationRecord,
  StationsError,
} from "../../src/tide/stations/stationTiles.ts";
import type { TideModel } from "../../src/tide/tideModel.ts";
import { type BlockTile, pieceIsCurrent, readReleaseDoc, readTile, releaseToRead } from "../blocks/blockReads.ts";
import { keepSet } from "../blocks/keepSets.ts";
import { ReleaseCache } from "../blocks/releaseCache.ts";
import { ReleaseList } from "../blocks/releaseList.ts";
import { type SharedReads, sharedRead } from "../blocks/sharedRead.ts";

/**
 * `stations` replaces the table in which the blend is looked up, and `cls` is handed on to the
 * block reads.
 */
export interface TideModelOptions {
  readonly stations?: readonly StationRow[];
  readonly cls?: ReadClass;
  /** Keeps the blocks that the model came from under this name. */
  readonly keep?: string;
}

/** Null where no tide applies. */
export async function tideModelAt(
  lon: number,
  lat: number,
  signal?: AbortSignal,
  { stations, cls = "view", keep }: TideModelOptions = {},
): Promise<TideModel | null> {
  // Answered before anything is read, so such a place needs no release at all.
  if (heldWaterAt(lon, lat)) return null;
  const blend = stationBlend(lon, lat, stations);
  const [nearest] = blend ?? [];
  // No blend, or an empty one, falls through to the global model. The first of the blend gives its
  // name to the error.
  if (blend && nearest) {
    // The tile is looked up by the place, not by the station, so one tile is read however many
    // stations are blended.
    return named(`NOAA station ${nearest.name}`, signal, async () =>
      noaaModel(blend, await loadTile(STATIONS, lon, lat, cls, signal, keep)),
    );
  }
  // A null tile is no failure: it goes on as null, and `globalModel` may still have an answer, as
  // it has near some ports.
  const tile = await named("EOT20 tide model", signal, () => loadTile(EOT20, lon, lat, cls, signal, keep));
  return globalModel(lon, lat, tile && sampleEot20(tile, lon, lat));
}

/**
 * Puts the name of the model before an error, so the message reads like "EOT20 tide model: HTTP
 * 404", and keeps the first error as the cause.
 */
async function named<Result>(
  what: string,
  signal: AbortSignal | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (cause) {
    // Callers must be able to recognise their own cancellation, so it passes unchanged.
    if (signal?.aborted) throw cause;
    throw new Error(`${what}: ${errorMessage(cause)}`, { cause });
  }
}

// Tiles --------------------------------------------------------------------------------------------------------------

/** Each place that is looked up asks for the list of tiles. */
const LIST_AGAIN = { firstMs: 5000, capMs: 300_000 } as const;

/**
 * What `loadTile` needs to know of one sort of tile. Each kind has its own `cache` and `reads`,
 * since the ids in them name only release and tile, and would clash between kinds.
 */
interface TileKind<Tile> {
  readonly doc: string;
  readonly list: ReleaseList<unknown>;
  readonly zoom: (manifest: unknown) => number;
  readonly sources: readonly string[];
  readonly parse: (name: string, pieces: readonly (BlockTile | "absent")[]) => Tile;
  readonly cache: ReleaseCache<Tile>;
  readonly reads: SharedReads<Tile>;
}

const textOf = (piece: BlockTile): string => new TextDecoder().decode(piece.bytes);

/** Null where the release has no such tile. */
const EOT20: TileKind<Eot20Tile | null> = {
  doc: EOT20_DOC,
  list: new ReleaseList(LIST_AGAIN),
  zoom: eot20Zoom,
  sources: [EOT20_SOURCE, EOT20_GRID_SOURCE],
  // The pieces come in the order of `sources`: header first, then grid.
  parse: (name, [header, grid]) => {
    // Both missing means there is no tide data here, while one without the other is damage and
    // throws.
    if (header === "absent" && grid === "absent") return null;
    if (!header || !grid || header === "absent" || grid === "absent") {
      throw new Eot20Error(`EOT20 ${name}: half a tile in its block`);
    }
    return parseEot20Tile(name, textOf(header), grid.bytes);
  },
  cache: new ReleaseCache(),
  reads: new Map(),
};

const STATIONS: TileKind<ReadonlyMap<string, StationRecord>> = {
  doc: NOAA_DOC,
  list: new ReleaseList(LIST_AGAIN),
  zoom: noaaZoom,
  sources: [NOAA_SOURCE],
  parse: (name, [piece]) => {
    // Tiles of this kind are asked for only where `stationBlend` found stations, so a missing
    // piece is an error here and not an empty place.
    if (!piece || piece === "absent") {
      throw new StationsError(`NOAA stations ${name}: no piece in the release under the stations' cover`);
    }
    return parseStations(`NOAA stations ${name}`, textOf(piece));
  },
  cache: new ReleaseCache(),
  reads: new Map(),
};

/**
 * Goes from release to list, zoom, tile and pieces, and reads the pieces only when neither the
 * cache nor a running read has the tile.
 */
async function loadTile<Tile>(
  { doc, list, zoom, sources, parse, cache, reads }: TileKind<Tile>,
  lon: number,
  lat: number,
  cls: ReadClass,
  signal?: AbortSignal,
  keep?: string,
): Promise<Tile> {
  // What fails before there is a release says nothing of its lists.
  const release = await releaseToRead(signal);
  const z = zoom(await list.of(release, () => readReleaseDoc(doc, cls)));
  // The list is read without the signal, so a cancellation in the meantime shows only here.
  signal?.throwIfAborted();
  const { x, y } = tileFor(lon, lat, z);
  const keys = sources.map((source) => ({ source, z, x, y }));
  // Noted before the cache is asked, or a tile already held would never come under the name to
  // keep.
  if (keep !== undefined && !signal?.aborted) keepSet(keep).add(keys);
  const name = `${z}/${x}/${y}`;
  // With the release in the id, such as "r1|8/122/88", a new release finds nothing of the old one.
  const id = `${release}|${name}`;
  const held = cache.get(id);
  // Null is a held answer too: the release has no such tile. Testing for truth would read it again
  // each time.
  if (held !== undefined) return held;
  return sharedRead(
    reads,
    id,
    async (ended) => {
      // These reads get `ended` and not the caller's signal, since others may be waiting for the
      // same tile. `Promise.all` keeps the order that `parse` relies on.
      const pieces = await Promise.all(keys.map((key) => readTile(key, cls, ended)));
      const tile = parse(name, pieces);
      // A piece may have come from an older release, while the followed one's could not be had.
      const isCurrent = pieces.every((piece) => piece === "absent" || pieceIsCurrent(piece));
      // A tile with an older piece is handed out but not held, so the next lookup tries again for
      // the current one.
      return isCurrent ? cache.hold(release, id, tile) : tile;
    },
    signal,
  );
}
