// Writes a block file: the tiles of an area, each an envelope of its sources' payloads, in one archive.

import { joinedBytes, utf8 } from "../../../src/bytes.ts";
import { archiveTileId, ENVELOPE_MAGIC, ENVELOPE_VERSION } from "../../../src/data/blocks/blockFile.ts";
import type { TilePlace } from "../../../src/data/blocks/tileKey.ts";
import { tileBoundsAt } from "../../../src/geo.ts";
import { varint } from "./varint.ts";

const HEADER_BYTES = 127;
const ARCHIVE_VERSION = 3;
const NOT_COMPRESSED = 1;
/** Whole numbers in the header are so many to a degree. */
const DEGREE = 1e7;

/** The payloads of one tile, by the index of their source. An empty one says that the tile is missing. */
export function envelope(payloads: ReadonlyMap<number, Uint8Array>): Uint8Array {
  const table = [...payloads].flatMap(([index, { length }]) => [...varint(index), ...varint(length)]);
  const head = [...ENVELOPE_MAGIC, ENVELOPE_VERSION, ...varint(payloads.size), ...table];
  return joinedBytes([head, ...payloads.values()]);
}

export interface ArchiveTile {
  readonly place: TilePlace;
  readonly data: Uint8Array;
}

interface Entry {
  readonly id: number;
  readonly data: Uint8Array;
}

/** Offsets are left out where the data of one tile follows that of the tile before. */
function directory(entries: readonly Entry[]): Uint8Array {
  return Uint8Array.from([
    ...varint(entries.length),
    ...entries.flatMap(({ id }, i) => varint(id - (entries[i - 1]?.id ?? 0))),
    ...entries.flatMap(() => varint(1)),
    ...entries.flatMap(({ data }) => varint(data.length)),
    ...entries.flatMap((_, i) => varint(i === 0 ? 1 : 0)),
  ]);
}

/** Small enough for all tiles to stand in the root directory. */
export function writeArchive(
  meta: unknown,
  area: TilePlace,
  [minZoom, maxZoom]: readonly [number, number],
  tiles: readonly ArchiveTile[],
): Uint8Array {
  const entries = tiles.map(({ place, data }): Entry => ({ id: archiveTileId(...place), data }));
  entries.sort((a, b) => a.id - b.id);
  const data = joinedBytes(entries.map((entry) => entry.data));
  const header = Buffer.alloc(HEADER_BYTES);
  header.write("PMTiles");
  header[7] = ARCHIVE_VERSION;
  // The root directory, the metadata, no leaf directories and the tiles: where each begins and how long it is.
  const sections = [directory(entries), utf8(JSON.stringify(meta)), new Uint8Array(), data];
  let at = HEADER_BYTES;
  for (const [i, { length }] of sections.entries()) {
    header.writeBigUInt64LE(BigInt(at), 8 + 16 * i);
    header.writeBigUInt64LE(BigInt(length), 16 + 16 * i);
    at += length;
  }
  // Tiles addressed, entries, and contents.
  for (const field of [72, 80, 88]) header.writeBigUInt64LE(BigInt(entries.length), field);
  header.set([1, NOT_COMPRESSED, NOT_COMPRESSED, 0, minZoom, maxZoom], 96);
  const [west, south, east, north] = tileBoundsAt(...area);
  for (const [i, edge] of [west, south, east, north].entries())
    header.writeInt32LE(Math.round(edge * DEGREE), 102 + 4 * i);
  header[118] = minZoom;
  header.writeInt32LE(Math.round(((west + east) / 2) * DEGREE), 119);
  header.writeInt32LE(Math.round(((south + north) / 2) * DEGREE), 123);
  return joinedBytes([header, ...sections]);
}
