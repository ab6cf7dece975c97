// Instrument observations as bytes, column by column and compressed as a whole.
import { zlibSync } from "fflate";
import { inflate } from "../inflate.ts";
import { isFiniteNumber } from "../numbers.ts";
import { ChunkReader, ChunkWriter, COORDINATE_SCALE, type ColumnForm } from "./chunkBytes.ts";
import {
  type DepthObservation,
  OBSERVATION_EVENTS,
  type ObservationEvent,
  type ObservationFrame,
  type ObservationSeries,
  type ObservationSpan,
} from "./observationSeries.ts";

/**
 * Packs a series of frames, depths and events into compressed bytes and reads it back. The bytes
 * carry no names of columns, so the order of calls is the format: each read must mirror its write,
 * with the same form and the same word list. After the magic, version and start come frames,
 * depths and events, then the pressure column, and then the places of depths if there are some.
 * Times are written and read against the start in the header. The reader throws on a wrong magic,
 * an unknown version or bytes left over.
 */
const MAGIC = "QMOB";
/** 3 added the pressure, 4 the places of depths. */
const WITH_PRESSURE = 3;
/**
 * Is both the highest version the reader takes and the one that has places. When it is raised, the
 * tests for `=== NEWEST` and the `NEWEST - 1` below need a number of their own, or chunks of
 * version 4 would no longer have their places read.
 */
const NEWEST = 4;
/** Chunks come from other devices too: a few bytes may claim to be very many. */
const MAX_RAW_BYTES = 32 * 2 ** 20;

/** Codes are places in these lists: only ever add at the end. */
const WIND_SOURCES = ["MWD", "MWV", "VWT", "VWR"] as const;
const DEPTH_SOURCES = ["DBS", "DBK", "DPT", "DBT"] as const;
const ALARMS = ["drag", "grounding", "sounder", "weather"] as const;

const tenths: ColumnForm = { scale: 10 };
const whole: ColumnForm = { scale: 1 };
const angle: ColumnForm = { scale: 1, isAngle: true };
const place: ColumnForm = { scale: COORDINATE_SCALE };

/**
 * Picks the fields whose type takes in a number, `t` among them; `-?` keeps undefined out of the
 * resulting union.
 */
type FrameNumber = {
  [Field in keyof ObservationFrame]-?: number extends ObservationFrame[Field] ? Field : never;
}[keyof ObservationFrame];

/** The columns of numbers between and after those of words. */
const WIND: readonly (readonly [FrameNumber, ColumnForm])[] = [
  ["trueWindMeanKt", tenths],
  ["trueWindGustKt", tenths],
  ["trueWindDirDeg", angle],
];
/**
 * The order is that of the bytes. Pressure is missing on purpose of the format: it stands behind
 * the events, because versions before 3 do not have it.
 */
const MOTION: readonly (readonly [FrameNumber, ColumnForm])[] = [
  ["stwKt", tenths],
  ["apparentWindAngleDeg", angle],
  ["apparentWindSpeedKt", tenths],
  ["heelDeg", whole],
  ["trimDeg", whole],
  ["waterTempC", tenths],
];

export interface WrittenObservations {
  readonly start: number;
  readonly end: number;
  /** Compressed. */
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** How many there were before. */
  readonly rawBytes: number;
}

/**
 * Filtering first makes a new array, so sorting does not disturb the caller's list.
 */
const inOrder = <Item extends { readonly t: number }>(items: readonly Item[]): Item[] =>
  items.filter(({ t }) => Number.isFinite(t)).sort((a, b) => a.t - b.t);

/**
 * Looks at the last item of each list, so the lists must be in order of time. An empty list counts
 * as `start`, and the result is never before it.
 */
const lastTime = (start: number, { frames, depths, events }: ObservationSeries): number =>
  Math.max(start, ...[frames, depths, events].map((list) => list.at(-1)?.t ?? start));

// Writing

/** Nothing when there is nothing to keep. */
export function writeObservationChunk(start: number, series: ObservationSeries): WrittenObservations | undefined {
  // A depth with neither a number nor the no-bottom mark says nothing and is dropped before the
  // rows are counted.
  const kept: ObservationSeries = {
    frames: inOrder(series.frames),
    depths: inOrder(series.depths.filter(({ depthM, noBottom }) => noBottom || isFiniteNumber(depthM))),
    events: inOrder(series.events),
  };
  const { frames, depths, events } = kept;
  if (frames.length + depths.length + events.length === 0) return undefined;
  // One depth with both coordinates is enough for version 4; otherwise the two columns are left
  // out and the chunk is marked as version 3.
  const isPlaced = depths.some(({ lat, lon }) => lat !== undefined && lon !== undefined);
  const version = isPlaced ? NEWEST : NEWEST - 1;
  // Rounded before any time is written, so that writer and reader count from the same number.
  const from = Math.round(start);
  const writer = new ChunkWriter();
  writer.ascii(MAGIC);
  writer.unsigned(version);
  writer.unsigned(from);
  writeFrames(writer, from, frames);
  writeDepths(writer, from, depths);
  writer.unsigned(events.length);
  // All event times come first and the events' contents after them, which is how the reader takes
  // them.
  writer.times(
    from,
    events.map(({ t }) => t),
  );
  for (const event of events) writeEvent(writer, event);
  writeColumn(writer, frames, "pressureHpa", tenths);
  if (version === NEWEST) {
    writeColumn(writer, depths, "lat", place);
    writeColumn(writer, depths, "lon", place);
  }
  const raw = writer.finish();
  const bytes = new Uint8Array(zlibSync(raw, { level: 9 }));
  return { start: from, end: Math.round(lastTime(from, kept)), bytes, rawBytes: raw.length };
}

function writeColumn<Field extends string>(
  writer: ChunkWriter,
  rows: readonly { readonly [Name in Field]?: number }[],
  field: Field,
  form: ColumnForm,
): void {
  writer.sparse(
    rows.map((row) => row[field]),
    form,
  );
}

function writeFrames(writer: ChunkWriter, start: number, frames: readonly ObservationFrame[]): void {
  writer.unsigned(frames.length);
  writer.times(
    start,
    frames.map(({ t }) => t),
  );
  for (const [field, form] of WIND) writeColumn(writer, frames, field, form);
  writer.words(
    frames.map(({ trueWindSource }) => trueWindSource),
    WIND_SOURCES,
  );
  writeColumn(writer, frames, "headingDeg", angle);
  // One code for each frame, even without a heading: 0 for none, 1 for a heading not marked as
  // true, 2 for a true one. A heading with headingTrue left undefined therefore comes back as
  // false.
  for (const { headingDeg, headingTrue } of frames) writer.unsigned(headingDeg === undefined ? 0 : headingTrue ? 2 : 1);
  for (const [field, form] of MOTION) writeColumn(writer, frames, field, form);
}

function writeDepths(writer: ChunkWriter, start: number, depths: readonly DepthObservation[]): void {
  writer.unsigned(depths.length);
  writer.times(
    start,
    depths.map(({ t }) => t),
  );
  // The no-bottom mark wins: a depth given along with it is not written.
  writer.sparse(
    depths.map(({ depthM, noBottom }) => (noBottom ? undefined : depthM)),
    tenths,
  );
  for (const { noBottom } of depths) writer.unsigned(noBottom ? 1 : 0);
  writer.words(
    depths.map(({ source }) => source),
    DEPTH_SOURCES,
  );
}

function writeEvent(writer: ChunkWriter, { kind, alarm, who, anchor }: ObservationEvent): void {
  // Counts from 1, so a kind that is not in the list is written as 0.
  writer.unsigned(OBSERVATION_EVENTS.indexOf(kind) + 1);
  writer.word(alarm, ALARMS);
  // Bits tell which parts follow: 1 for the anchor, 2 for who, 4 for the time it was set. An
  // anchor with that time but without who gives 1 + 4 = 5.
  writer.unsigned((anchor ? 1 : 0) + (who === undefined ? 0 : 2) + (anchor?.setAt === undefined ? 0 : 4));
  if (anchor) {
    writer.signed(Math.round(anchor.lat * COORDINATE_SCALE));
    writer.signed(Math.round(anchor.lon * COORDINATE_SCALE));
    writer.unsigned(anchor.radiusM === undefined ? 0 : 1);
    // Kept to a tenth of a metre: 42.37 is written as 424 and read as 42.4. A negative radius
    // becomes 0.
    if (anchor.radiusM !== undefined) writer.unsigned(Math.max(0, Math.round(anchor.radiusM * 10)));
  }
  if (who !== undefined) writer.text(who);
  // Stands after who, although it belongs to the anchor; readEvent takes it in that order.
  if (anchor?.setAt !== undefined) writer.unsigned(Math.max(0, Math.round(anchor.setAt)));
}

// Reading

/** Throws when the bytes are damaged or of a newer version. */
export function readObservationChunk(compressed: Uint8Array): ObservationSpan {
  const reader = new ChunkReader(inflate(compressed, MAX_RAW_BYTES));
  if (reader.ascii(MAGIC.length) !== MAGIC) throw new Error("bad observation chunk magic");
  const version = reader.unsigned();
  if (version < 1 || version > NEWEST) throw new Error(`unsupported observation chunk v${version}`);
  const start = reader.unsigned();
  let frames = readFrames(reader, start);
  let depths = readDepths(reader, start);
  // The times are read in full before the first callback, and the callbacks then read one event
  // each, in the order of the bytes.
  const events = reader.times(start, reader.count()).flatMap((t) => readEvent(reader, t) ?? []);
  if (version >= WITH_PRESSURE) frames = withColumns(frames, { pressureHpa: reader.sparse(frames.length, tenths) });
  if (version === NEWEST) {
    // The list is evaluated from left to right, so lat is read before lon, as written.
    const [lat, lon] = [reader.sparse(depths.length, place), reader.sparse(depths.length, place)];
    depths = depths.map((depth, i) => {
      const at = { lat: lat[i], lon: lon[i] };
      // Half a place is no place: with one coordinate missing the depth stays without both.
      return at.lat === undefined || at.lon === undefined ? depth : { ...depth, lat: at.lat, lon: at.lon };
    });
  }
  // Bytes left over mean that reads and writes went out of step.
  if (!reader.isAtEnd) throw new Error("trailing observation chunk bytes");
  const series = { frames, depths, events };
  // The end is reckoned from what was read, so it can be earlier than the writer's when the last
  // event was of an unknown kind.
  return { start, end: lastTime(start, series), ...series };
}

type Columns<Row> = { readonly [Field in keyof Row]?: readonly (Row[Field] | undefined)[] };

/** Adds to each row what its columns hold; a value that is not there leaves no field. */
function withColumns<Row extends object>(rows: readonly Row[], columns: Columns<Row>): Row[] {
  // Each column must have a value or undefined at the index of every row, as values are matched by
  // place alone.
  const filled: [string, readonly unknown[]][] = Object.entries(columns);
  return rows.map((row, i) => {
    const added = filled.filter(([, values]) => values[i] !== undefined).map(([field, values]) => [field, values[i]]);
    return { ...row, ...Object.fromEntries(added) };
  });
}

function readFrames(reader: ChunkReader, start: number): ObservationFrame[] {
  const times = reader.times(start, reader.count());
  // Each call moves the reader on, so calling it is part of the order: WIND here, MOTION only
  // after the heading codes.
  const numbers = (fields: typeof WIND) =>
    Object.fromEntries(fields.map(([field, form]) => [field, reader.sparse(times.length, form)]));
  const wind = numbers(WIND);
  const trueWindSource = reader.words(times.length, WIND_SOURCES);
  const headingDeg = reader.sparse(times.length, angle);
  const references = times.map(() => reader.unsigned());
  const headingTrue = references.map((reference) => (reference === 0 ? undefined : reference === 2));
  const rows = times.map((t): ObservationFrame => ({ t }));
  // The MOTION columns are read while this object is built, after all the reads above.
  return withColumns(rows, { ...wind, trueWindSource, headingDeg, headingTrue, ...numbers(MOTION) });
}

function readDepths(reader: ChunkReader, start: number): DepthObservation[] {
  const times = reader.times(start, reader.count());
  const depthM = reader.sparse(times.length, tenths);
  const noBottom = times.map(() => (reader.unsigned() === 1 ? true : undefined));
  const source = reader.words(times.length, DEPTH_SOURCES);
  return withColumns(
    times.map((t): DepthObservation => ({ t })),
    { depthM, noBottom, source },
  );
}

/** Nothing for a kind of a newer build. */
function readEvent(reader: ChunkReader, t: number): ObservationEvent | undefined {
  const kind = OBSERVATION_EVENTS[reader.unsigned() - 1];
  const alarm = reader.word(ALARMS);
  const flags = reader.unsigned();
  const at = flags & 1 ? readAnchor(reader) : undefined;
  const who = flags & 2 ? reader.text() : undefined;
  const setAt = flags & 4 ? reader.unsigned() : undefined;
  // Checked only after all parts were read; returning earlier would leave the reader in the middle
  // of this event and spoil the next.
  if (!kind) return undefined;
  return {
    t,
    kind,
    ...(alarm !== undefined && { alarm }),
    ...(who !== undefined && { who }),
    ...(at && { anchor: { ...at, ...(setAt !== undefined && { setAt }) } }),
  };
}

function readAnchor(reader: ChunkReader): { lat: number; lon: number; radiusM?: number } {
  // Properties are evaluated as they stand, so swapping the two would swap latitude and longitude.
  const at = { lat: reader.signed() / COORDINATE_SCALE, lon: reader.signed() / COORDINATE_SCALE };
  return reader.unsigned() === 1 ? { ...at, radiusM: reader.unsigned() / 10 } : at;
}
