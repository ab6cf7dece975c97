// Which of the boat's GPS receivers her position and speed come from: always the same one while it speaks.
import { distanceM, type LatLon } from "../geo.ts";
import { FRESHNESS_MS } from "../time/freshness.ts";
import { type Receiver, type Receivers, receiverKey, type SentenceReading } from "./reading.ts";
import { addressOf } from "./senders.ts";

/** After this silence another receiver stands in. */
const SILENT_MS = 3000;
/** It must have spoken within that silence already: else the whole link was silent. */
const ALONE_MS = 1500;
/** The first one counts again once it has spoken for so long without such a silence. */
const STEADY_MS = 10_000;
/** One that told a speed within this time only lost some sentences, and counts again with the next. */
const SPEEDLESS_MS = 60_000;
/** Another address of the network may be another boat: while an anchor is set it stands in only after this long. */
const OTHER_BOAT_MS = 45_000;
/** No boat has as many. Noise on a line without checksums must not grow the table. */
const RECEIVERS_MAX = 64;

/** While an anchor is set: where the boat was last judged, and the radius of her circle. */
export interface AnchoredSpot extends LatLon {
  readonly radiusM: number;
  /** No position was judged yet: this is the circle's centre. */
  readonly isCentre?: true;
}

/** Takes what a sentence says of its receiver. Answers the same record when that is nothing. */
export function hearReceiver(
  held: Receivers | undefined,
  { sentence, position, motion, time }: SentenceReading,
  spot: AnchoredSpot | null,
): Receivers | undefined {
  const key = receiverKey(sentence.sender, sentence.talker);
  const before = held?.known.get(key);
  if (!position && !(motion && before)) return held;
  const heardMs = position || !before ? time : before.heardMs;
  const isSteady = before !== undefined && heardMs - before.heardMs <= SILENT_MS;
  const heard: Receiver = {
    address: addressOf(sentence.sender),
    place: position ? { lat: position.lat, lon: position.lon } : (before?.place ?? null),
    heardMs,
    steadySinceMs: isSteady ? before.steadySinceMs : heardMs,
    beforeMs: (position ? before?.heardMs : before?.beforeMs) ?? Number.NEGATIVE_INFINITY,
    motion: motion ?? before?.motion,
    motionMs: motion ? time : (before?.motionMs ?? Number.NEGATIVE_INFINITY),
  };
  const known = new Map(held?.known).set(key, heard);
  if (held && known.size > RECEIVERS_MAX) forgetOne(known, held);
  return { known, ...(held ? choose(held, known, key, heard, spot) : first(known, key, heard, spot)) };
}

function forgetOne(known: Map<string, Receiver>, { followed, home }: Receivers): void {
  for (const key of known.keys()) {
    if (key === followed || key === home) continue;
    known.delete(key);
    return;
  }
}

/**
 * The first that is heard counts, unless it lies away from where the boat was judged at anchor: then nobody gives the
 * position. Before she was judged she may as well have dragged out of her circle.
 */
function first(
  known: Receivers["known"],
  key: string,
  heard: Receiver,
  spot: AnchoredSpot | null,
): Pick<Receivers, "followed" | "home"> {
  return spot && !spot.isCentre && mayBeOtherBoat(heard, [], known, spot)
    ? { followed: "", home: "" }
    : { followed: key, home: key };
}

function choose(
  held: Receivers,
  known: Receivers["known"],
  key: string,
  heard: Receiver,
  spot: AnchoredSpot | null,
): Pick<Receivers, "followed" | "home"> {
  const stays = { followed: held.followed, home: held.home };
  const [followed, home] = [known.get(held.followed), known.get(held.home)];
  if (!followed || !home) return first(known, key, heard, spot);
  if (key === held.followed || (spot && mayBeOtherBoat(heard, [followed, home], known, spot))) return stays;
  if (key === held.home) {
    const isBack = heard.heardMs - heard.steadySinceMs >= STEADY_MS && !isBetter(followed, heard);
    return isBack || isSilent(followed, heard) ? { ...stays, followed: key } : stays;
  }
  const isHome = isBetter(heard, home) && heard.heardMs - home.motionMs > SPEEDLESS_MS;
  if (isHome || isBetter(heard, followed) || isSilent(followed, heard)) {
    return { followed: key, home: isHome ? key : held.home };
  }
  return stays;
}

const isSilent = (followed: Receiver, { heardMs, beforeMs }: Receiver): boolean =>
  heardMs - followed.heardMs > SILENT_MS && beforeMs - followed.heardMs > ALONE_MS;

function mayBeOtherBoat(
  { address, place, heardMs }: Receiver,
  trusted: readonly Receiver[],
  known: Receivers["known"],
  spot: AnchoredSpot,
): boolean {
  if (address === "") return false;
  const others = trusted.filter((other) => other.address !== address).map((other) => other.address);
  if (others.length < trusted.length) return false;
  const isHeard = [...known.values()].some(
    (one) => others.includes(one.address) && heardMs - one.heardMs < OTHER_BOAT_MS,
  );
  return isHeard || place === null || distanceM(place, spot) > spot.radiusM;
}

/** Of two at one address the one that also tells a speed: without one no depth alarm arms. */
const isBetter = (a: Receiver, b: Receiver): boolean => a.address === b.address && tellsSpeed(a) && !tellsSpeed(b);

const tellsSpeed = ({ motionMs, heardMs }: Receiver): boolean => heardMs - motionMs < FRESHNESS_MS.motion;

/** After a restart: the boat's position came from that receiver, and stays with it as if it had just spoken. */
export function expectedReceiver(key: string, nowMs: number): Receivers {
  const receiver: Receiver = {
    address: addressOf(key),
    place: null,
    heardMs: nowMs,
    steadySinceMs: nowMs,
    beforeMs: nowMs,
    motion: undefined,
    motionMs: nowMs,
  };
  return { known: new Map([[key, receiver]]), followed: key, home: key };
}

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
    return [key, { ...receiver, ...times }] as const;
  });
  return { known: new Map(moved), ...chosen };
}
