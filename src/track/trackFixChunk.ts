// Recorded positions as bytes, column by column.
import { ChunkReader, ChunkWriter, type ColumnForm } from "./chunkBytes.ts";
import { unpackChunk } from "./packedChunk.ts";
import type { TrackFix } from "./trackFix.ts";

const MAGIC = "QMFX";
const VERSIONS = [1, 2, 3, 4] as const;
/** 1 has no heading; 3 is finer and names vessels; 4 ends with a list that only its writers use. */
export type FixChunkVersion = (typeof VERSIONS)[number];
const USUAL: FixChunkVersion = 3;
const NEWEST: FixChunkVersion = 4;

interface FixForms {
  readonly accuracy: ColumnForm;
  readonly speed: ColumnForm;
  readonly angle: ColumnForm;
}

/**
 * From version 3 on these values keep a thousandth, as `quantizeFix` leaves them. Before that
 * accuracy and angles keep a tenth and speed a hundredth, so 5.123 comes back as 5.12. Writer and
 * reader both take their scales from here: changing a number for an existing version would misread
 * the chunks written with it.
 */
function formsOf(version: FixChunkVersion): FixForms {
  const [accuracy, speed, angle] = version >= 3 ? [1000, 1000, 1000] : [10, 100, 10];
  return { accuracy: { scale: accuracy }, speed: { scale: speed }, angle: { scale: angle, isAngle: true } };
}

/** Fixes may come in any order. They are rounded as `quantizeFix` rounds. */
export function writeTrackFixChunk(
  start: number,
  fixes: readonly TrackFix[],
  version: FixChunkVersion = USUAL,
): Uint8Array<ArrayBuffer> {
  // `toSorted` copies, so the caller's array keeps its order, and fixes of equal time stay in
  // theirs. The columns below are all mapped from this one array, so that index i means the same
  // fix in each.
  const sorted = fixes.toSorted((a, b) => a.t - b.t);
  const { accuracy, speed, angle } = formsOf(version);
  const from = Math.round(start);
  const writer = new ChunkWriter();
  writer.ascii(MAGIC);
  writer.unsigned(version);
  writer.unsigned(from);
  writer.unsigned(sorted.length);
  const column = <Value>(of: (fix: TrackFix) => Value): Value[] => sorted.map(of);
  writer.times(
    from,
    column(({ t }) => t),
  );
  writer.degrees(column(({ lat }) => lat));
  writer.degrees(column(({ lon }) => lon));
  writer.sparse(
    column((fix) => fix.accuracy),
    accuracy,
  );
  writer.sparse(
    column((fix) => fix.speed),
    speed,
  );
  writer.sparse(
    column((fix) => fix.course),
    angle,
  );
  if (version >= 2)
    writer.sparse(
      column((fix) => fix.heading),
      angle,
    );
  if (version >= 3) {
    for (const { vesselId = "", aboard } of sorted) {
      writer.text(vesselId);
      // Three states, because an unknown `aboard` must not come back as false: 0 for undefined, 1
      // for false, 2 for true.
      writer.unsigned(aboard === undefined ? 0 : aboard ? 2 : 1);
    }
  }
  if (version === NEWEST) writer.unsigned(0);
  return writer.finish();
}

function readHead(bytes: Uint8Array) {
  const reader = new ChunkReader(unpackChunk(bytes));
  if (reader.ascii(MAGIC.length) !== MAGIC) throw new Error("bad track-fix chunk magic");
  const written = reader.unsigned();
  const version = VERSIONS.find((known) => known === written);
  if (!version) throw new Error(`unsupported track-fix chunk v${written}`);
  // Properties are evaluated in the order written, so `start` is read before `count`, as the
  // writer puts them. The reader is left at the times.
  return { reader, version, start: reader.unsigned(), count: reader.count() };
}

/** How many positions a chunk has, without reading them. */
export const countTrackFixes = (bytes: Uint8Array): number => readHead(bytes).count;

/** Throws when the bytes are damaged or of a newer version. */
export function readTrackFixChunk(bytes: Uint8Array): TrackFix[] {
  const { reader, version, start, count } = readHead(bytes);
  const { accuracy, speed, angle } = formsOf(version);
  const times = reader.times(start, count);
  const lats = reader.degrees(count);
  const lons = reader.degrees(count);
  const accuracies = reader.sparse(count, accuracy);
  const speeds = reader.sparse(count, speed);
  const courses = reader.sparse(count, angle);
  const headings = version >= 2 ? reader.sparse(count, angle) : [];
  const fixes = times.map((t, i): TrackFix => {
    const heading = headings[i];
    // Vessel and aboard flag alternate fix by fix after the columns, so both are read here, in
    // this order, even where a fix has neither.
    const vesselId = version >= 3 ? reader.text() : "";
    const aboard = version >= 3 ? reader.unsigned() : 0;
    return {
      t,
      lat: lats[i] ?? 0,
      lon: lons[i] ?? 0,
      accuracy: accuracies[i] ?? null,
      speed: speeds[i] ?? null,
      course: courses[i] ?? null,
      ...(heading !== undefined && { heading }),
      ...(vesselId !== "" && { vesselId }),
      ...(aboard !== 0 && { aboard: aboard === 2 }),
    };
  });
  if (version === NEWEST) skipList(reader);
  if (!reader.isAtEnd) throw new Error("trailing track-fix chunk bytes");
  return fixes;
}

/**
 * Moves past the list that ends a version 4 chunk, so that the check for trailing bytes can pass.
 * An entry is a text, a number, a count and twice that many steps: a count of 3 is followed by 6.
 * `writeTrackFixChunk` writes a count of 0, for which the loop does not run.
 */
function skipList(reader: ChunkReader): void {
  for (let left = reader.count(); left > 0; left -= 1) {
    reader.text();
    reader.unsigned();
    reader.steps(2 * reader.count());
  }
}
