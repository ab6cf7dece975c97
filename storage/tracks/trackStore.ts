// Everything that is recorded along a track on this device: positions, observations, and the tracks themselves.
import { packChunk } from "../../src/track/packedChunk.ts";
import {
  quantizeFix,
  type TrackFix,
  type TrackMeta,
  tenMinuteSlotStart,
  validFix,
  validTrack,
} from "../../src/track/trackFix.ts";
import { countTrackFixes, readTrackFixChunk, writeTrackFixChunk } from "../../src/track/trackFixChunk.ts";
import { inTransaction, STRICT_DURABILITY } from "../database.ts";
import { migrateFixes } from "./fixMigration.ts";
import { ObservationStore, slotsBetween } from "./observationStore.ts";
import { type ChunkRecord, chunkToReplace, decodeChunk, openTrackDatabase } from "./trackDatabase.ts";

/**
 * Keeps positions as packed chunks, one for each ten-minute slot, and tracks as records of their
 * own. Every write of positions goes through writeFixes, which merges new fixes with what the slot
 * already holds and replaces the chunk; the migration of singly kept fixes takes the same path.
 * fixesBetween reads the single records as well as the chunks, so it does not wait for the
 * migration. Where two fixes share a time the later in the list wins, so the order in which lists
 * are joined matters.
 */
export class TrackStore extends ObservationStore {
  private migration: Promise<void> | undefined;

  constructor(open = openTrackDatabase()) {
    super(open);
  }

  /** Once for each store; a failed one is tried again. */
  private migrate(): Promise<void> {
    // The promise is shared, so callers that come while it runs wait for the same migration. It is
    // handed writeFixes and not putFixes, which would itself wait for this promise.
    this.migration ??= migrateFixes(this.open, (fixes) => this.writeFixes(fixes)).then((isDone) => {
      if (!isDone) this.migration = undefined;
    });
    return this.migration;
  }

  // Positions

  /** Of several at one time the last counts. */
  async putFixes(fixes: readonly unknown[]): Promise<void> {
    await this.migrate();
    // Entries that are not valid fixes are dropped without failing the rest. Rounding comes before
    // the merge, so that times are compared as a chunk keeps them.
    await this.writeFixes(fixes.filter(validFix).map(quantizeFix));
  }

  private async writeFixes(fixes: readonly TrackFix[]): Promise<void> {
    const groups = new Map<number, TrackFix[]>();
    for (const fix of fixes) {
      const start = tenMinuteSlotStart(fix.t);
      const group = groups.get(start);
      if (group) group.push(fix);
      else groups.set(start, [fix]);
    }
    if (groups.size === 0) return;
    const transaction = (await this.open()).transaction("fixChunks", "readwrite", STRICT_DURABILITY);
    const { store } = transaction;
    const write = async () => {
      for (const [start, group] of groups) {
        // Reading and writing share one readwrite transaction, so no other write to this store can
        // come in between. What was there goes first and the new group after it, which lets the
        // new fix win at an equal time.
        const before = await chunkToReplace(store, "fixChunks", start, readTrackFixChunk);
        await store.put(encodeFixes(start, oncePerTime([...(before ?? []), ...group])));
      }
    };
    await inTransaction(transaction, write);
  }

  async fixesBetween(from: number, to: number): Promise<TrackFix[]> {
    const database = await this.open();
    // IDBKeyRange.bound throws when its lower end is above its upper one. With from after to, the
    // smaller of the two is taken, and the filter at the end then leaves nothing.
    const [records, old] = await Promise.all([
      database.getAll("fixChunks", slotsBetween(from, to)),
      database.getAll("fixes", IDBKeyRange.bound(Math.min(from, to), to)),
    ]);
    // Single records go first, so a fix from a chunk wins over one with the same time.
    const fixes = oncePerTime([...old.filter(validFix).map(quantizeFix), ...fixesOf(records)]);
    // Chunks cover whole slots and bring in fixes beyond the edges. Both ends count as inside.
    return fixes.filter(({ t }) => t >= from && t <= to);
  }

  loadFixes(): Promise<TrackFix[]> {
    return this.fixesBetween(Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY);
  }

  async countFixes(from: number, to: number): Promise<number> {
    return (await this.fixesBetween(from, to)).length;
  }

  /** How many positions each chunk has that reaches into the time, by its start. */
  async fixCounts(from: number, to: number): Promise<ReadonlyMap<number, number>> {
    await this.migrate();
    const records = await (await this.open()).getAll("fixChunks", slotsBetween(from, to));
    return new Map(
      records.flatMap((record) => {
        const count = record.count ?? decodeChunk("fixChunks", record, countTrackFixes);
        // Left out are chunks that cannot be counted and those put aside, whose key is not the
        // start of a slot; otherwise their positions could be counted beside those of the regular
        // chunk.
        return count === undefined || record.start !== tenMinuteSlotStart(record.start) ? [] : [[record.start, count]];
      }),
    );
  }

  /** The start of the first chunk, or of what earlier builds kept singly: no position is older. */
  async firstFixSlot(): Promise<number | null> {
    const database = await this.open();
    // IndexedDB gives keys in ascending order, so a limit of one finds the smallest without
    // reading a record. An empty store leaves its variable undefined, which becomes infinity
    // below.
    const [[chunk], [old]] = await Promise.all([
      database.getAllKeys("fixChunks", null, 1),
      database.getAllKeys("fixes", null, 1),
    ]);
    const first = Math.min(chunk ?? Number.POSITIVE_INFINITY, old ?? Number.POSITIVE_INFINITY);
    return Number.isFinite(first) ? tenMinuteSlotStart(first) : null;
  }

  // Tracks

  /** The newest first. */
  async listTracks(): Promise<TrackMeta[]> {
    const tracks = await (await this.open()).getAll("tracks");
    return tracks.filter(validTrack).sort((a, b) => b.start - a.start);
  }

  putTrack(track: TrackMeta): Promise<void> {
    return this.replaceTracks([track], []);
  }

  async replaceTracks(put: readonly TrackMeta[], gone: readonly string[]): Promise<void> {
    // Checked before anything is opened: one invalid track, and nothing is deleted or written.
    if (!put.every(validTrack)) throw new Error("invalid track metadata");
    const transaction = (await this.open()).transaction("tracks", "readwrite", STRICT_DURABILITY);
    const { store } = transaction;
    // Deletions are requested before the puts, so a track whose id is in both lists is there
    // afterwards.
    await inTransaction(transaction, () =>
      Promise.all([...gone.map((id) => store.delete(id)), ...put.map(async (track) => store.put(track))]),
    );
  }
}

function fixesOf(records: readonly ChunkRecord[]): TrackFix[] {
  // A chunk put aside has a key of its own, and is older than what was written in its place.
  const isAside = ({ start }: ChunkRecord) => start !== tenMinuteSlotStart(start);
  // Chunks put aside go first, so that oncePerTime prefers what the regular chunks say.
  const ordered = [...records.filter(isAside), ...records.filter((record) => !isAside(record))];
  return ordered.flatMap((record) => decodeChunk("fixChunks", record, readTrackFixChunk) ?? []);
}

function oncePerTime(fixes: readonly TrackFix[]): TrackFix[] {
  // A Map keeps the last value for a key but the place of the first, hence the sort. Times 5, 3, 5
  // give two fixes: the one at 3, then the second of those at 5.
  return [...new Map(fixes.map((fix) => [fix.t, fix])).values()].sort((a, b) => a.t - b.t);
}

/** A chunk replaces the one before: it must give back exactly what went in. */
function encodeFixes(start: number, fixes: readonly TrackFix[]): ChunkRecord {
  const rounded = fixes.map(quantizeFix);
  const bytes = writeTrackFixChunk(start, rounded);
  if (JSON.stringify(readTrackFixChunk(bytes)) !== JSON.stringify(rounded)) {
    throw new Error("track-fix chunk failed round-trip verification");
  }
  // The fixes come sorted, so the last has the latest time; with none the chunk ends where it
  // starts.
  const [end, count] = [rounded.at(-1)?.t ?? start, rounded.length];
  return { start, end, version: 1, bytes: packChunk(bytes), rawBytes: bytes.length, count };
}
