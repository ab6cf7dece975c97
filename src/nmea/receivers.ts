// Which of the boat's GPS receivers her position and speed come from: always the same one while it speaks.
import { distanceM, type LatLon } from "../geo.ts";
import { FRESHNESS_MS } from "../time/freshness.ts";
import { leapTo, placeTold } from "./namesakes.ts";
import { type Receiver, type Receivers, receiverKey, type SentenceReading } from "./reading.ts";
import { addressOf } from "./senders.ts";

/** After this silence another receiver stands in. */
const SILENT_MS = 3000;
/** It must have spoken within that silence already: else the whole link was silent. */
const ALONE_MS = 1500;
/** The first one counts again once it has spoken for so long without such a silence. */
const STEADY_MS = 10_000;
/** One that speaks for so long without a speed tells none; any other only lost some sentences. */
const SPEEDLESS_MS = 60_000;
/** While an anchor is set, one that may be wrong, or another boat's, stands in only after this long. */
const DOUBTED_MS = 45_000;
/** And another address of the network that speaks from beyond the circle only after this long. */
const FAR_MS = 180_000;
/** Two receivers of one boat tell places that lie no further apart. */
const ABOARD_M = 30;
/** No boat has as many. Noise on a line without checksums must not grow the table. */
export const RECEIVERS_MAX = 64;

type Chosen = Pick<Receivers, "followed" | "home"> & Partial<Pick<Receivers, "afar">>;
type Beside = Receivers["beside"];

const NOBODY: Receivers = { known: new Map(), followed: "", home: "", afar: "", beside: [], elsewhere: [] };

/** While an anchor is set: where the boat was last judged, and the radius of her circle. */
export interface AnchoredSpot extends LatLon {
  readonly radiusM: number;
  /** No position was judged yet: this is the circle's centre. */
  readonly isCentre?: true;
}

/** Takes what a sentence says of its receiver. Answers the same record when that is nothing. */
export function hearReceiver(
  held: Receivers | undefined,
  reading: SentenceReading,
  spot: AnchoredSpot | null,
): Receivers | undefined {
  const { sentence, position, motion, time } = reading;
  const key = receiverKey(sentence.sender, sentence.talker);
  const before = held?.known.get(key);
  if (!position && !(motion && before)) return held;
  const heardMs = position || !before ? time : before.heardMs;
  const isSteady = before !== undefined && heardMs - before.heardMs <= SILENT_MS;
  const place = placeTold(reading);
  const heard: Receiver = {
    address: addressOf(sentence.sender),
    place: place ?? before?.place ?? null,
    leap: place && before ? leapTo(place, before, time) : (before?.leap ?? null),
    heardMs,
    steadySinceMs: isSteady ? before.steadySinceMs : heardMs,
    beforeMs: (position ? before?.heardMs : before?.beforeMs) ?? Number.NEGATIVE_INFINITY,
    motion: motion ?? before?.motion,
    // Never back: it may have been stamped just before this device's clock was set on.
    motionMs: Math.max(motion ? time : Number.NEGATIVE_INFINITY, before?.motionMs ?? Number.NEGATIVE_INFINITY),
  };
  const { followed, home, afar, beside, elsewhere } = held ?? NOBODY;
  const known = new Map(held?.known).set(key, heard);
  if (known.size > RECEIVERS_MAX) forgetOne(known, { followed, home });
  const now = { known, followed, home, afar, beside: spot ? beside : elsewhere, elsewhere };
  if (before && known.size > 1) {
    now.elsewhere = heardElsewhere(now, heard, before);
    now.beside = spot ? heardBeside(now, heard, before) : now.elsewhere;
  }
  return { ...now, ...choose(now, key, heard, spot) };
}

function forgetOne(known: Map<string, Receiver>, { followed, home }: Chosen): void {
  for (const key of known.keys()) {
    if (key === followed || key === home) continue;
    known.delete(key);
    return;
  }
}

/**
 * Whoever speaks between two words of the boat's own receiver. One that stands in for it counts as her own, unless it was
 * taken for hers from beyond her circle.
 */
function heardBeside({ known, beside, followed, home, afar }: Receivers, heard: Receiver, before: Receiver): Beside {
  const homeAddress = known.get(home)?.address;
  const isStandIn = followed !== afar && heard.address === known.get(followed)?.address;
  const isOwn = heard.address === homeAddress || isStandIn;
  if (!isOwn || heard.heardMs - before.heardMs > STEADY_MS || beside.length >= RECEIVERS_MAX) return beside;
  const told = ["", homeAddress, known.get(followed)?.address, ...beside];
  const news = [...known.values()].find((one) => one.heardMs >= before.heardMs && !told.includes(one.address));
  return news ? [...beside, news.address] : beside;
}

/**
 * Whoever speaks beside the boat's first receiver now, and tells another place: a second gateway of her own tells the
 * same. While that one is silent they are remembered, for the anchor may be dropped then.
 */
function heardElsewhere({ known, elsewhere, home }: Receivers, heard: Receiver, before: Receiver): Beside {
  if (heard !== known.get(home)) return elsewhere;
  const found = new Set<string>();
  for (const { address, place, heardMs } of known.values()) {
    if (address === "" || address === heard.address || heard.heardMs - heardMs >= STEADY_MS) continue;
    // Under way she was somewhere between her last two places.
    const isAboard = [before.place, heard.place].some((at) => !place || !at || distanceM(place, at) <= ABOARD_M);
    if (!isAboard) found.add(address);
  }
  const isSame = found.size === elsewhere.length && elsewhere.every((address) => found.has(address));
  return isSame ? elsewhere : [...found];
}

function choose(held: Receivers, key: string, heard: Receiver, spot: AnchoredSpot | null): Chosen {
  const stays = { followed: held.followed, home: held.home };
  const standsIn = { ...stays, followed: key };
  const [followed, home] = [held.known.get(held.followed), held.known.get(held.home)];
  if (!followed || !home) return isFirst(held, heard, spot) ? { followed: key, home: key } : stays;
  // It stood in before the anchor was set.
  if (spot && followed.address !== home.address && held.beside.includes(followed.address)) {
    return { ...stays, followed: held.home };
  }
  if (key === held.followed) return stays;
  if (key === held.home) {
    const isBack = heard.heardMs - heard.steadySinceMs >= STEADY_MS && !isBetter(followed, heard);
    return isBack || isSilent(followed, heard) ? standsIn : stays;
  }
  if (spot && heard.address !== "" && heard.address !== followed.address && heard.address !== home.address) {
    if (!isNewAddress(held, heard, spot)) return stays;
    return { ...standsIn, afar: isWithin(heard.place, spot, spot) ? "" : key };
  }
  // Of two that differ one is wrong: a short silence of the one that counts doesn't make the other right.
  if (spot && !isWithin(heard.place, followed.place ?? spot, spot)) {
    return isSilent(followed, heard, DOUBTED_MS) ? standsIn : stays;
  }
  const speedlessMs = heard.heardMs - Math.max(home.motionMs, home.steadySinceMs);
  const isHome = isBetter(heard, home) && speedlessMs > SPEEDLESS_MS;
  if (isHome) return { followed: key, home: key };
  return isBetter(heard, followed) || isSilent(followed, heard) ? standsIn : stays;
}

/**
 * Whoever is heard first counts, unless it lies away from where the boat was judged at anchor: then nobody gives the
 * position for minutes. Before she was judged she may as well have dragged out of her circle.
 */
function isFirst(held: Receivers, heard: Receiver, spot: AnchoredSpot | null): boolean {
  if (!spot || spot.isCentre || heard.address === "" || isWithin(heard.place, spot, spot)) return true;
  return heard.heardMs - heard.steadySinceMs >= FAR_MS && isNewAddress(held, heard, spot);
}

/** What waited while the device slept comes in one burst, of which two sentences are no more than one. */
function isSilent(followed: Receiver, { heardMs, beforeMs, steadySinceMs }: Receiver, afterMs = SILENT_MS): boolean {
  const hasSpoken = beforeMs - followed.heardMs > ALONE_MS && heardMs - Math.min(beforeMs, steadySinceMs) > ALONE_MS;
  return hasSpoken && heardMs - followed.heardMs > afterMs;
}

const isWithin = (place: LatLon | null, at: LatLon, { radiusM }: AnchoredSpot): boolean =>
  place !== null && distanceM(place, at) <= radiusM;

/**
 * While the own gateway is silent it may have come back with a new address. That is nobody who was heard beside it. Where
 * several speak it is the one that does so from where she was last judged, and nobody if two do. A single one from beyond
 * the circle is most likely she, dragged out of it.
 */
function isNewAddress(
  { known, beside, followed, home, afar }: Receivers,
  heard: Receiver,
  spot: AnchoredSpot,
): boolean {
  if (beside.includes(heard.address) || beside.length >= RECEIVERS_MAX) return false;
  const isNear = isWithin(heard.place, spot, spot);
  const waitMs = isNear ? DOUBTED_MS : FAR_MS;
  for (const [key, { address, place, heardMs }] of known) {
    const isKept = key === home || (key === followed && key !== afar);
    const isFurther = isNear && !isKept && !isWithin(place, spot, spot);
    const mayBeOwn = key === followed || (address !== heard.address && !beside.includes(address));
    if (mayBeOwn && !isFurther && heard.heardMs - heardMs < waitMs) return false;
  }
  return true;
}

/** The address of the network that another than the boat's own receiver stands in from; empty while none does. */
export function standInAddress({ followed, home }: Receivers): string {
  const address = addressOf(followed);
  return address === addressOf(home) ? "" : address;
}

/** The talker that the crew is told where a position may be another boat's. */
export const GUESSED = "?";

/** Of two at one address the one that also tells a speed: without one no depth alarm arms. */
const isBetter = (a: Receiver, b: Receiver): boolean => a.address === b.address && tellsSpeed(a) && !tellsSpeed(b);

const tellsSpeed = ({ motionMs, heardMs }: Receiver): boolean => heardMs - motionMs < FRESHNESS_MS.motion;

/**
 * After a restart: the boat's position came from that receiver, and stays with it as if it had just spoken. `beside`: the
 * addresses heard beside it. `followed`: the one that stood in for it.
 */
export function expectedReceiver(home: string, nowMs: number, beside = NOBODY.beside, followed = home): Receivers {
  // Neither was heard after the other: that would make them two boats'.
  const known = new Map([[followed, expected(followed, nowMs - 1)]]).set(home, expected(home, nowMs));
  return { ...NOBODY, known, followed, home, beside };
}

const expected = (key: string, nowMs: number): Receiver => ({
  address: addressOf(key),
  place: null,
  leap: null,
  heardMs: nowMs,
  steadySinceMs: nowMs,
  beforeMs: nowMs,
  motion: undefined,
  motionMs: nowMs,
});

/** This device's clock went on by so much more than the time that passed. */
export function clockSet({ known, ...chosen }: Receivers, byMs: number): Receivers {
  const moved = [...known].map(([key, receiver]) => {
    const { heardMs, steadySinceMs, beforeMs, motionMs } = receiver;
    const times = {
      heardMs: heardMs + byMs,
      steadySinceMs: steadySinceMs + byMs,
      beforeMs: beforeMs + byMs,
      motionMs: motionMs + byMs,
    };
    return [key, { ...receiver, ...times, leap: null }] as const;
  });
  return { known: new Map(moved), ...chosen };
}
