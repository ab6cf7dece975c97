// Which values each sentence type gives, and by which reader.
import type { Draft, InstrumentKey, InstrumentValues, NmeaSentence, SentenceReading } from "../reading.ts";
import {
  attitudeFromXdr,
  depthFromDepthTriplet,
  depthFromDpt,
  headingFromHdg,
  headingFromHdm,
  headingFromHdt,
  pressureFromMda,
  pressureFromXdr,
  stwFromVhw,
  waterTemperatureFromMtw,
} from "./boatReadings.ts";
import { INVALID, type Invalid, isLetter } from "./fields.ts";
import {
  gpsErrorFromGst,
  gpsErrorFromPgrme,
  motionFrom,
  motionFromVtg,
  positionFromGga,
  positionFromGll,
  positionFromGns,
  positionFromRmc,
  qualityFromGga,
  qualityFromGns,
  qualityFromGsa,
} from "./gnssReadings.ts";
import { windFromMwd, windFromMwv, windFromVwrVwt } from "./windReadings.ts";

/**
 * parseReading hands its own reading in as this record, so the readers write straight into the
 * result.
 */
type Values = Partial<InstrumentValues>;
/**
 * Undefined means there is nothing to report and the sentence stands; INVALID means the sentence
 * as a whole must be refused.
 */
type ValueReader<K extends InstrumentKey> = (
  s: NmeaSentence,
  time: number,
) => InstrumentValues[K] | undefined | Invalid;
/** Puts a sentence's values into the record. False refuses the sentence. */
type SentenceReader = (into: Values, sentence: NmeaSentence, time: number) => boolean;

function put<K extends InstrumentKey>(into: Values, key: K, value: InstrumentValues[K] | undefined | Invalid): boolean {
  // Has to come before the store below, which would otherwise put the marker into the record as a
  // value.
  if (value === INVALID) return false;
  if (value !== undefined) into[key] = value;
  return true;
}

function gives<K extends InstrumentKey>(key: K, read: ValueReader<K>): SentenceReader {
  return (into, sentence, time) => put(into, key, read(sentence, time));
}

/**
 * The keys are the types that splitSentence makes: the last three letters of the address, or the
 * whole address when it starts with P, hence PGRME. Sentences that give one value go through
 * `gives`; those that give several, or choose their key by a field, have a function of their own.
 * VWR and VWT share a reader and differ only in the key.
 */
const READERS: ReadonlyMap<string, SentenceReader> = new Map([
  ["DBT", gives("depth", (s, time) => depthFromDepthTriplet(s, time, "transducer"))],
  ["DBS", gives("depth", (s, time) => depthFromDepthTriplet(s, time, "surface"))],
  ["DBK", gives("depth", (s, time) => depthFromDepthTriplet(s, time, "keel"))],
  ["DPT", gives("depth", depthFromDpt)],
  ["HDG", gives("heading", headingFromHdg)],
  ["HDT", gives("heading", headingFromHdt)],
  ["HDM", gives("heading", headingFromHdm)],
  ["MWV", readMwv],
  ["MWD", gives("trueWindDirection", windFromMwd)],
  ["VWR", gives("apparentWind", windFromVwrVwt)],
  ["VWT", gives("trueWindAngle", windFromVwrVwt)],
  ["VHW", gives("stw", stwFromVhw)],
  ["MTW", gives("waterTemperature", waterTemperatureFromMtw)],
  ["MDA", gives("pressure", pressureFromMda)],
  ["XDR", readXdr],
  ["GGA", readGga],
  ["RMC", readRmc],
  ["VTG", gives("motion", motionFromVtg)],
  ["GLL", gives("position", positionFromGll)],
  ["GNS", readGns],
  ["GSA", gives("gnssQuality", qualityFromGsa)],
  ["PGRME", gives("gpsError", gpsErrorFromPgrme)],
  ["GST", gives("gpsError", gpsErrorFromGst)],
]);

function readMwv(into: Values, sentence: NmeaSentence, time: number): boolean {
  const wind = windFromMwv(sentence, time);
  if (isLetter(sentence.fields[1], "R")) return put(into, "apparentWind", wind);
  if (isLetter(sentence.fields[1], "T")) return put(into, "trueWindAngle", wind);
  // With any other reference letter a readable wind has no key to go under: the sentence is
  // accepted without it, and only INVALID refuses.
  return wind !== INVALID;
}

function readXdr(into: Values, sentence: NmeaSentence, time: number): boolean {
  return (
    put(into, "pressure", pressureFromXdr(sentence, time)) && put(into, "attitude", attitudeFromXdr(sentence, time))
  );
}

function readGga(into: Values, sentence: NmeaSentence, time: number): boolean {
  // Quality goes first because it alone can refuse: a fix type of 1.5 stops here, before a
  // position is read.
  return (
    put(into, "gnssQuality", qualityFromGga(sentence, time)) && put(into, "position", positionFromGga(sentence, time))
  );
}

function readGns(into: Values, sentence: NmeaSentence, time: number): boolean {
  return (
    put(into, "gnssQuality", qualityFromGns(sentence, time)) && put(into, "position", positionFromGns(sentence, time))
  );
}

/** Without a valid position the speed and course are worth nothing either. */
function readRmc(into: Values, sentence: NmeaSentence, time: number): boolean {
  const position = positionFromRmc(sentence, time);
  const { fields } = sentence;
  // No position is no refusal: status V gives a reading without values. A blank speed, in turn,
  // loses the motion but keeps the position.
  return (
    !position ||
    (put(into, "position", position) && put(into, "motion", motionFrom(sentence, time, fields[6], fields[7])))
  );
}

/** The values of a sentence, none for a type that nobody reads; nothing when the sentence must be refused. */
export function parseReading(sentence: NmeaSentence, time: number): Draft<SentenceReading> | undefined {
  const reading: Draft<SentenceReading> = { sentence, time };
  const read = READERS.get(sentence.type);
  // On a refusal the reading is dropped even if some values were already put in, so callers never
  // see half a sentence. An unknown type has no reader and returns with sentence and time only.
  return !read || read(reading, sentence, time) ? reading : undefined;
}
