// Folds one reading into the snapshot of the link it came by.
import { FRESHNESS_MS, OBSERVATION_PAIR_MS, observationFresh, observedMs, SOURCE_TIE_MS } from "../time/freshness.ts";
import { updateAttitudeHistory } from "./attitudeHistory.ts";
import { chooseSource, isPositionSentence, updateDepthSources, updateSources, windAngleRank } from "./chooseSource.ts";
import type { Draft, InstrumentSnapshot, MotionReading, PositionReading, SentenceReading } from "./reading.ts";

type DraftSnapshot = Draft<InstrumentSnapshot>;

/** Kinds of which simply the latest value counts, whatever its source. */
const LATEST = ["heading", "stw", "waterTemperature", "pressure", "attitude", "gpsError", "motion"] as const;

/** Always a new record; the given one and its tables stay as they are. */
export function applyNmeaReading(snapshot: InstrumentSnapshot, reading: SentenceReading): InstrumentSnapshot {
  const next: DraftSnapshot = { ...snapshot };
  for (const key of LATEST) if (reading[key]) set(next, key, reading[key]);
  const { hdop, talker, time } = reading.gnssQuality ?? {};
  if (hdop && hdop > 0 && talker !== undefined && time !== undefined) next.hdop = { hdop, talker, time };
  updateTables(next, reading);
  chooseValues(next, reading);
  keepPairedMotion(next, snapshot.motion, reading);
  return next;
}

/** Sets the member, or takes it out. Removing only what is there keeps the record fast. */
function set<K extends keyof DraftSnapshot>(next: DraftSnapshot, key: K, value: DraftSnapshot[K] | undefined): void {
  if (value !== undefined) next[key] = value;
  else if (next[key] !== undefined) delete next[key];
}

function updateTables(next: DraftSnapshot, reading: SentenceReading): void {
  const { sentence, apparentWind, trueWindAngle, trueWindDirection, position } = reading;
  const { type, fields } = sentence;
  const reference = type === "MWV" ? fields[1]?.toUpperCase() : undefined;
  const hasApparent = apparentWind !== undefined || reference === "R" || type === "VWR";
  const hasTrueAngle = trueWindAngle !== undefined || reference === "T" || type === "VWT";
  const hasTrueDirection = trueWindDirection !== undefined || type === "MWD";
  set(next, "_depthSources", filled(updateDepthSources(next._depthSources, reading)));
  set(
    next,
    "_apparentWindSources",
    filled(updateSources(next._apparentWindSources, reading, hasApparent, apparentWind)),
  );
  set(
    next,
    "_trueWindAngleSources",
    filled(updateSources(next._trueWindAngleSources, reading, hasTrueAngle, trueWindAngle)),
  );
  set(
    next,
    "_trueWindDirectionSources",
    filled(updateSources(next._trueWindDirectionSources, reading, hasTrueDirection, trueWindDirection)),
  );
  set(
    next,
    "_positionSources",
    filled(updateSources(next._positionSources, reading, isPositionSentence(type), position)),
  );
  set(next, "_attitudeHistory", updateAttitudeHistory(next._attitudeHistory, reading.attitude, reading.time));
}

function filled<T extends ReadonlyMap<string, unknown>>(table: T | undefined): T | undefined {
  return table && table.size > 0 ? table : undefined;
}

function chooseValues(next: DraftSnapshot, { time, clock }: SentenceReading): void {
  const equal = () => 0;
  set(next, "depth", chooseSource(next._depthSources, next.depth, time, equal, clock));
  set(next, "apparentWind", chooseSource(next._apparentWindSources, next.apparentWind, time, windAngleRank, clock));
  set(next, "trueWindAngle", chooseSource(next._trueWindAngleSources, next.trueWindAngle, time, windAngleRank, clock));
  set(
    next,
    "trueWindDirection",
    chooseSource(next._trueWindDirectionSources, next.trueWindDirection, time, equal, clock),
  );
  set(next, "position", chooseSource(next._positionSources, next.position, time, equal, clock, positionTieMs));
}

/** One receiver sends the same fix in several sentences, up to a second apart. */
function positionTieMs(held: PositionReading, newest: PositionReading): number {
  return held.talker === newest.talker ? OBSERVATION_PAIR_MS : SOURCE_TIE_MS;
}

/** A motion of the receiver that gives the position is not replaced by one of another receiver. */
function keepPairedMotion(next: DraftSnapshot, previous: MotionReading | undefined, reading: SentenceReading): void {
  const { position } = next;
  const { motion, time, clock } = reading;
  if (!position || !motion || !previous || !observationFresh(previous, time, FRESHNESS_MS.motion, clock)) return;
  if (!pairs(motion, position) && pairs(previous, position)) next.motion = previous;
}

function pairs(motion: MotionReading, position: PositionReading): boolean {
  return (
    motion.talker === position.talker && Math.abs(observedMs(motion) - observedMs(position)) <= OBSERVATION_PAIR_MS
  );
}
