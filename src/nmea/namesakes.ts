// Tells two GPS receivers apart that share one name on one link: positions that leap to and fro are two receivers'.
import { distanceM, type LatLon } from "../geo.ts";
import { FRESHNESS_MS } from "../time/freshness.ts";
import { type Leap, type Receiver, type Receivers, receiverKey, type SentenceReading } from "./reading.ts";
import { saidBy } from "./senders.ts";

/** One receiver that tells two decimals of a minute in some of its sentences leaps by as much. */
const LEAP_M = 27;
/** So long a place is remembered that was left at once. */
const LEFT_MS = 10_000;
/** A receiver that errs for a moment leaps twice: there, and back. */
const LEAPS = 4;
/** Of two that both move either may keep the name. */
const LEAPS_BOTH_MOVE = 8;

const secondOf = (sender: string | undefined): string => `${sender ?? "nmea"} #2`;

const isSame = (a: LatLon, b: LatLon | null | undefined): boolean => a.lat === b?.lat && a.lon === b.lon;

/** Where its receiver is. A sentence that comes too late to count tells nothing of that. */
export const placeTold = ({ position, time }: SentenceReading): LatLon | null =>
  position && time - position.time < FRESHNESS_MS.position ? { lat: position.lat, lon: position.lon } : null;

/**
 * The reading, or the same as said by the second of two receivers with its name. The second is the one that stands still
 * while the other does not, and there is one only while both speak.
 */
export function toldApart(receivers: Receivers | undefined, reading: SentenceReading): SentenceReading {
  const { sentence, position, motion, gnssQuality, gpsError, time } = reading;
  const { sender, talker } = sentence;
  const first = receivers?.known.get(receiverKey(sender, talker));
  if (!first?.place || !(position || motion || gnssQuality || gpsError)) return reading;
  const known = receivers?.known.get(receiverKey(secondOf(sender), talker));
  const second = known && time - known.heardMs < LEFT_MS ? known : undefined;
  const place = placeTold(reading);
  const isSecond = place ? isSecondAt(place, first, second, time) : second && second.heardMs > first.heardMs;
  return isSecond ? saidBy(reading, secondOf(sender)) : reading;
}

function isSecondAt(place: LatLon, first: Receiver, second: Receiver | undefined, time: number): boolean {
  if (!first.place) return false;
  const leapM = distanceM(place, first.place);
  if (leapM <= LEAP_M) return false;
  if (second?.place) return distanceM(place, second.place) < leapM;
  const { from, times } = leapTo(place, first, time) ?? {};
  if (from === undefined || times === undefined || times < LEAPS) return false;
  // In a calm both may repeat their places: which one stands still shows when the other moves.
  if (isSame(first.place, first.leap?.before)) return false;
  return times >= LEAPS_BOTH_MOVE || isSame(place, first.leap?.from);
}

/** How the receiver has leapt to and fro, when it tells that place now. */
export function leapTo(place: LatLon, { place: from, leap }: Receiver, time: number): Leap | null {
  if (!from || distanceM(place, from) <= LEAP_M) return leap;
  const isBack = leap !== null && time - leap.atMs < LEFT_MS && distanceM(place, leap.from) <= LEAP_M;
  return { from, before: leap?.from ?? null, atMs: time, times: isBack ? leap.times + 1 : 1 };
}
