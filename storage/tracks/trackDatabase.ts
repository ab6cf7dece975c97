// The database of recorded positions, instrument observations and tracks.
import type { DBSchema, IDBPDatabase } from "idb";
import type { ObservationSummary } from "../../src/track/observationSummary.ts";
import type { TrackMeta } from "../../src/track/trackFix.ts";
import { type Opener, openVersionedDb } from "../database.ts";

const TRACK_STORE = "quillomarn-track-store";
const VERSION = 3;

/** Ten minutes of something, as bytes. */
export interface ChunkRecord {
  readonly start: number;
  readonly end: number;
  readonly version: 1;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly rawBytes: number;
  /** How many positions it has; earlier builds did not note it. */
  readonly count?: number;
}

export interface SummaryRecord extends ObservationSummary {
  readonly start: number;
}

export interface TrackSchema extends DBSchema {
  /** Single positions of earlier builds, until they are moved into chunks. */
  fixes: { key: number; value: { readonly t: number } };
  fixChunks: { key: number; value: ChunkRecord };
  observationChunks: { key: number; value: ChunkRecord };
  observationSummaries: { key: number; value: SummaryRecord };
  tracks: { key: string; value: TrackMeta; indexes: { "by-start": number } };
}
export type ChunkStoreName = "fixChunks" | "observationChunks";

export function openTrackDatabase(name = TRACK_STORE): Opener<TrackSchema> {
  return openVersionedDb<TrackSchema>(name, VERSION, createStores, {
    failed: "track store database could not open",
    blocked: "track store database upgrade is blocked",
    // Observations without a time once gathered under 0.
    onOpen: async (database) => {
      await Promise.all([database.delete("observationChunks", 0), database.delete("observationSummaries", 0)]);
    },
  });
}

function createStores(database: IDBPDatabase<TrackSchema>): void {
  const { objectStoreNames: there } = database;
  if (!there.contains("fixes")) database.createObjectStore("fixes", { keyPath: "t" });
  for (const name of ["fixChunks", "observationChunks", "observationSummaries"] as const) {
    if (!there.contains(name)) database.createObjectStore(name, { keyPath: "start" });
  }
  if (there.contains("tracks")) return;
  database.createObjectStore("tracks", { keyPath: "id" }).createIndex("by-start", "start");
}

/** Databases of earlier builds hold chunk bytes in other forms. */
export function chunkBytes({ bytes }: { readonly bytes: unknown }): Uint8Array<ArrayBuffer> {
  if (bytes instanceof Uint8Array) return new Uint8Array(bytes);
  if (bytes instanceof ArrayBuffer) return new Uint8Array(bytes);
  if (Array.isArray(bytes)) return Uint8Array.from(bytes);
  throw new Error("missing chunk bytes");
}

const CORRUPT: Readonly<Record<ChunkStoreName, string>> = {
  fixChunks: "track store: corrupt fix chunk skipped",
  observationChunks: "track store: corrupt observation chunk skipped",
};

/** What a chunk holds; nothing, with a warning, when it cannot be read. */
export function decodeChunk<Content>(
  name: ChunkStoreName,
  record: ChunkRecord,
  read: (bytes: Uint8Array<ArrayBuffer>) => Content,
): Content | undefined {
  try {
    return read(chunkBytes(record));
  } catch (error) {
    console.warn(CORRUPT[name], record.start, error);
    return undefined;
  }
}

/** A store of chunks within a transaction. */
export interface ChunkRecords {
  get(start: number): Promise<ChunkRecord | undefined>;
  getKey(start: number): Promise<number | undefined>;
  put(record: ChunkRecord): Promise<unknown>;
  delete(start: number): Promise<unknown>;
}

/**
 * The content of the chunk that is about to be written anew. One that cannot be read, as after a return to an older
 * build, is put aside under the next free key: it is read again once that succeeds.
 */
export async function chunkToReplace<Content>(
  store: ChunkRecords,
  name: ChunkStoreName,
  start: number,
  read: (bytes: Uint8Array<ArrayBuffer>) => Content,
): Promise<Content | undefined> {
  const record = await store.get(start);
  if (!record) return undefined;
  const content = decodeChunk(name, record, read);
  if (content !== undefined) return content;
  let free = start + 1;
  while ((await store.getKey(free)) !== undefined) free += 1;
  await store.put({ ...record, start: free });
  return undefined;
}
