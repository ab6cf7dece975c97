// Positions of earlier builds, one record each, move into chunks.
import { quantizeFix, type TrackFix, tenMinuteSlotStart, validFix } from "../../src/track/trackFix.ts";
import { readTrackFixChunk } from "../../src/track/trackFixChunk.ts";
import type { Opener } from "../database.ts";
import { decodeChunk, type TrackSchema } from "./trackDatabase.ts";

const keyOf = ({ t, lat, lon, accuracy, speed, course }: TrackFix): string =>
  [t, lat, lon, accuracy, speed, course].join();

/** Answers whether nothing is left to move. The old records go only once all of them are found in chunks. */
export async function migrateFixes(
  open: Opener<TrackSchema>,
  writeFixes: (fixes: readonly TrackFix[]) => Promise<void>,
): Promise<boolean> {
  try {
    const database = await open();
    const old = (await database.getAll("fixes")).filter(validFix).map(quantizeFix);
    if (old.length === 0) return true;
    await writeFixes(old);
    const found = new Set<string>();
    for (const start of new Set(old.map(({ t }) => tenMinuteSlotStart(t)))) {
      const record = await database.get("fixChunks", start);
      const fixes = record && decodeChunk("fixChunks", record, readTrackFixChunk);
      for (const fix of fixes ?? []) found.add(keyOf(fix));
    }
    if (!old.every((fix) => found.has(keyOf(fix)))) {
      throw new Error("track-fix migration verification missed old points");
    }
    await database.clear("fixes");
    return true;
  } catch (error) {
    console.warn("track store: fix migration failed; keeping old records", error);
    return false;
  }
}
