// Where the boat is: the one position that every judge of her safety reads.
import { crewInstrumentSourceText } from "../crew/instrumentSourceText.ts";
import { personsDevice } from "../deviceNames.ts";
import { t as text } from "../i18n/index.ts";
import { type InstrumentSnapshot, receiverKey } from "../nmea/reading.ts";
import { FRESHNESS_MS, observationFresh } from "../time/freshness.ts";
import type { AboardView, CrewAboard } from "./aboard/crewAboard.ts";
import { type BoatGpsFix, boatGpsFix, GPS_UERE_M, phoneSigmaM } from "./boatGpsFix.ts";

/** A fix of this device's own GPS. */
export interface OwnFix {
  readonly lat: number;
  readonly lon: number;
  /** When it was observed, wall ms. */
  readonly time: number;
  /** Metres. */
  readonly accuracy: number;
  /** Over ground, metres per second. */
  readonly speed: number | null;
  /** Course over ground, degrees true. */
  readonly heading: number | null;
}

export interface BoatPosition extends OwnFix, Pick<BoatGpsFix, "observedAt" | "uncertaintyMs" | "deviceId"> {
  /** "boat-gps:…" for the boat's instrument GPS, or a crew device's id. Absent for this device, and a last known spot. */
  readonly id?: string;
  /** The source in the user's words, where it has an id. */
  readonly label?: string;
  /** One-sigma error of each axis, metres. */
  readonly sigmaM?: number;
  /** The resting boat's spot: no source tells where she is now. */
  readonly kind?: "last-known";
}

/** What the boat's position needs to know of a crew member. */
export interface CrewPosition {
  readonly id: string;
  readonly name: string;
  readonly label: string;
  readonly kind: string;
  readonly fix: CrewFix | null;
  /** Only when the member has published a verdict. */
  readonly aboard?: CrewAboard;
}

export interface CrewFix {
  readonly lat: number;
  readonly lon: number;
  readonly hdg: number | null;
  readonly spd: number | null;
  readonly acc: number | null;
  /** Wall ms. */
  readonly fixAt: number;
}

export interface PositionCrew {
  readonly members: readonly CrewPosition[];
}

interface RelayingDevice {
  readonly deviceId: string;
  readonly name: string;
}

export interface SafetySources {
  readonly instruments: InstrumentSnapshot;
  /** Wall ms. */
  readonly now: number;
  readonly crew?: PositionCrew | null;
  /** The crew device that comes first. */
  readonly deviceId?: string | null;
  /** The crew devices that relayed the boat's position and motion. */
  readonly sources?: { readonly position?: RelayingDevice; readonly motion?: RelayingDevice };
  /** Without that device, take the crew's newest fix. True where absent. */
  readonly newest?: boolean;
}

/** The boat's own GPS, else a crew device that is aboard. */
export function boatSafetyReference(from: SafetySources): BoatPosition | null {
  return boatGpsPosition(from) ?? crewPosition(from);
}

/** Whether a position's id names the boat's instrument GPS. */
export const isBoatGps = (id: string): boolean => id.startsWith("boat-gps:");

function boatGpsPosition({ instruments, now, sources }: SafetySources): BoatPosition | null {
  const fix = boatGpsFix(instruments, now, FRESHNESS_MS.position);
  if (!fix) return null;
  // Course and speed may come a moment after their position: until then it stands in, or the source would seem to change.
  const hasMotion = instruments.motion !== undefined;
  const relays = [sources?.position, hasMotion ? sources?.motion : sources?.position];
  const { position, motion } = instruments;
  // Between two receivers lies the distance of their antennas, which is no way that the boat made.
  const receiver = position ? receiverKey(position.sender, position.talker) : "";
  const names = [...relays.map((relay) => relay?.deviceId ?? "local"), receiver, (motion ?? position)?.talker];
  const id = ["boat-gps", ...names].join(":");
  const label = crewInstrumentSourceText(text("core.source.boat"), sources?.position);
  return { ...fix, id, label };
}

function crewPosition({ crew, deviceId, newest = true }: SafetySources): BoatPosition | null {
  let best: (CrewPosition & { readonly fix: CrewFix }) | null = null;
  for (const member of crew?.members ?? []) {
    const { fix } = member;
    if (!fix || member.aboard?.ashore) continue;
    if (member.id === deviceId) {
      best = { ...member, fix };
      break;
    }
    if (newest && (!best || fix.fixAt > best.fix.fixAt)) best = { ...member, fix };
  }
  if (!best) return null;
  const { id, name, label, kind, fix } = best;
  return {
    id,
    label: personsDevice(name, label, kind),
    lat: fix.lat,
    lon: fix.lon,
    accuracy: fix.acc ?? GPS_UERE_M,
    sigmaM: fix.acc === null ? GPS_UERE_M : phoneSigmaM(fix.acc),
    speed: fix.spd,
    heading: fix.hdg,
    time: fix.fixAt,
  };
}

export interface LiveSources {
  readonly instruments: InstrumentSnapshot;
  /** Only members whose fix is live. */
  readonly crew: PositionCrew | null;
  readonly deviceId: string | null;
  readonly own: OwnFix | null;
  readonly aboard: AboardView;
  readonly now: number;
}

/** The best source that may be the boat now, else the spot where she rests. */
export function boatLivePosition({ instruments, crew, deviceId, own, aboard, now }: LiveSources): BoatPosition | null {
  const self = !aboard.ashore && observationFresh(own, now, FRESHNESS_MS.position) ? own : null;
  const eligible = crew && { members: crew.members.filter((member) => aboard.eligible.includes(member.id)) };
  return (
    boatSafetyReference({ instruments, crew: eligible, deviceId, now, newest: self === null }) ??
    self ??
    lastKnown(aboard)
  );
}

function lastKnown({ boat }: AboardView): BoatPosition | null {
  if (!boat?.stopped) return null;
  const { lat, lon, acc, at } = boat;
  return { lat, lon, accuracy: acc, heading: null, speed: 0, time: at, kind: "last-known" };
}
