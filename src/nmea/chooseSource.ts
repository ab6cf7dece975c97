// Several instruments may give the same quantity: their latest values side by side, and the choice of one.
import { dropOldest } from "../keepRecent.ts";
import { FRESHNESS_MS, observationDelta, observationFresh, SOURCE_TIE_MS } from "../time/freshness.ts";
import {
  type ClockReading,
  type DepthReading,
  type InstrumentReading,
  readingKey,
  receiverKey,
  type SentenceReading,
  type SourceTable,
  sentenceKey,
  type WindAngleReading,
} from "./reading.ts";

/** An older value takes no part in a choice, whatever its kind. */
const SELECT_STALE_MS = FRESHNESS_MS.position;
/** No boat has as many instruments of one kind. Noise on a line without checksums must not grow a table. */
const SOURCES_MAX = 64;

const DEPTH_SENTENCES: ReadonlySet<string> = new Set(["DBT", "DPT", "DBS", "DBK"]);
const POSITION_SENTENCES: ReadonlySet<string> = new Set(["RMC", "GGA", "GNS", "GLL"]);

function isDepthSentence(type: string): boolean {
  return DEPTH_SENTENCES.has(type);
}

export function isPositionSentence(type: string): boolean {
  return POSITION_SENTENCES.has(type);
}

/** MWV is what instruments send today; VWR and VWT are older and often rounded. */
export function windAngleRank(wind: Pick<WindAngleReading, "source">): number {
  return wind.source === "MWV" ? 2 : 1;
}

/**
 * The newest fresh value, the higher rank at equal times. The source in use is kept while the newest is no more than
 * `tieMs` newer, so that two instruments that take turns do not make the value jump between them.
 */
export function chooseSource<T extends InstrumentReading>(
  table: SourceTable<T> | undefined,
  current: T | undefined,
  now: number,
  rank: (value: T) => number,
  clock?: ClockReading,
  tieMs = SOURCE_TIE_MS,
): T | undefined {
  if (!table) return undefined;
  const currentKey = current && readingKey(current);
  let newest: T | undefined;
  let held: T | undefined;
  for (const [key, value] of table) {
    if (!isFresh(value, now, clock)) continue;
    if (key === currentKey) held = value;
    const newerMs = newest ? observationDelta(value, newest) : 1;
    if (!newest || newerMs > 0 || (newerMs === 0 && rank(value) > rank(newest))) newest = value;
  }
  return held && newest && observationDelta(newest, held) <= tieMs ? held : newest;
}

/** This device's link was stamped by the very clock that is asked: what that may be wrong by makes no reading older. */
function isFresh(reading: InstrumentReading, now: number, clock: ClockReading | undefined): boolean {
  const { observedAt } = reading;
  if (!clock || observedAt === undefined) return observationFresh(reading, now, SELECT_STALE_MS);
  return Math.abs(clock.gpsTime - observedAt) < SELECT_STALE_MS;
}

/** A sentence that applies but gives no value withdraws its source at once, instead of letting it age out. */
export function updateSources<T extends InstrumentReading>(
  table: SourceTable<T> | undefined,
  reading: SentenceReading,
  applies: boolean,
  value: T | undefined,
): SourceTable<T> | undefined {
  if (!applies) return table;
  if (value) return withValue(table, value);
  const key = sentenceKey(reading.sentence);
  return table?.has(key) ? new Map([...table].filter(([other]) => other !== key)) : table;
}

/** A sounder that loses the bottom is not outvoted by its own older soundings in sentences of another type. */
export function updateDepthSources(
  table: SourceTable<DepthReading> | undefined,
  { sentence, depth }: SentenceReading,
): SourceTable<DepthReading> | undefined {
  if (!depth || !isDepthSentence(sentence.type)) return table;
  const sounder = receiverKey(sentence.sender, sentence.talker);
  const others = depth.noBottom && table ? [...table].filter(([key]) => !key.startsWith(sounder)) : undefined;
  return withValue(others ? new Map(others) : table, depth);
}

function withValue<T extends InstrumentReading>(table: SourceTable<T> | undefined, value: T): SourceTable<T> {
  const next = new Map(table);
  next.set(readingKey(value), value);
  if (next.size > SOURCES_MAX) dropOldest(next, ({ time }) => time);
  return next;
}
