// Folds one reading into the snapshot of the link it came by.
import { FRESHNESS_MS, OBSERVATION_PAIR_MS } from "../time/freshness.ts";
import { updateAttitudeHistory } from "./attitudeHistory.ts";
import { chooseSource, isPositionSentence, updateDepthSources, updateSources, windAngleRank } from "./chooseSource.ts";
import { toldApart } from "./namesakes.ts";
import {
  type Draft,
  type InstrumentSnapshot,
  type PositionReading,
  receiverKey,
  type SentenceReading,
  type SourceTable,
} from "./reading.ts";
import { type AnchoredSpot, clockSet, hearReceiver } from "./receivers.ts";

type DraftSnapshot = Draft<InstrumentSnapshot>;

/** Kinds of which simply the latest value counts, whatever its source. */
const LATEST = ["heading", "stw", "waterTemperature", "pressure", "attitude"] as const;

/** Always a new record; the given one and its tables stay as they are. */
export function applyNmeaReading(
  snapshot: InstrumentSnapshot,
  told: SentenceReading,
  spot: AnchoredSpot | null = null,
): InstrumentSnapshot {
  const reading = toldApart(snapshot._receivers, told);
  const next: DraftSnapshot = { ...snapshot };
  for (const key of LATEST) if (reading[key]) set(next, key, reading[key]);
  updateTables(next, reading);
  set(next, "_receivers", hearReceiver(next._receivers, reading, spot));
  if (!isOtherReceiver(next, reading)) takeAccuracy(next, reading);
  chooseValues(next, reading);
  chooseMotion(next, reading);
  return next;
}

/** Nothing but whose GPS it was, after this device's clock went on by so much more than the time that passed. */
export function onlyReceivers({ _receivers }: InstrumentSnapshot, clockSetByMs = 0): InstrumentSnapshot {
  return _receivers ? { _receivers: clockSet(_receivers, clockSetByMs) } : {};
}

/** Sets the member, or takes it out. Removing only what is there keeps the record fast. */
function set<K extends keyof DraftSnapshot>(next: DraftSnapshot, key: K, value: DraftSnapshot[K] | undefined): void {
  if (value !== undefined) next[key] = value;
  else if (next[key] !== undefined) delete next[key];
}

/** A receiver that gives positions of its own, which do not count now. */
function isOtherReceiver({ _receivers }: InstrumentSnapshot, { sentence }: SentenceReading): boolean {
  if (!_receivers) return false;
  const key = receiverKey(sentence.sender, sentence.talker);
  return key !== _receivers.followed && _receivers.known.has(key);
}

function takeAccuracy(next: DraftSnapshot, { gpsError, gnssQuality }: SentenceReading): void {
  if (gpsError) next.gpsError = gpsError;
  const { hdop, talker, time } = gnssQuality ?? {};
  if (hdop && hdop > 0 && talker !== undefined && time !== undefined) next.hdop = { hdop, talker, time };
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
  // One receiver sends the same fix in several sentences, up to a second apart.
  set(next, "position", chooseSource(followedPositions(next), next.position, time, equal, clock, OBSERVATION_PAIR_MS));
}

function followedPositions({
  _receivers,
  _positionSources,
}: InstrumentSnapshot): SourceTable<PositionReading> | undefined {
  if (!_positionSources || !_receivers) return _positionSources;
  const { known, followed } = _receivers;
  if (known.size < 2 && known.has(followed)) return _positionSources;
  return new Map([..._positionSources].filter(([, { sender, talker }]) => receiverKey(sender, talker) === followed));
}

/** The speed of the receiver that gives the position. While that tells none, one of a device that gives no position. */
function chooseMotion(next: DraftSnapshot, { sentence, motion, time }: SentenceReading): void {
  const { known, followed } = next._receivers ?? {};
  const receiver = followed === undefined ? undefined : known?.get(followed);
  if (receiver?.motion && time - receiver.motionMs < FRESHNESS_MS.motion) next.motion = receiver.motion;
  else if (motion && !known?.has(receiverKey(sentence.sender, sentence.talker))) next.motion = motion;
}
