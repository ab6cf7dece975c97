// What the devices of a boat tell each other of publishing her place, and which of them does it.
import { isRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";

/** A device that was last heard so long ago no longer counts. */
export const BEAT_TTL_MS = 90_000;
/** Devices of one boat that are remembered; a crew has fewer. */
const PEERS_MAX = 64;

const DEVICE = /^[0-9a-f]{12}$/;

/** 2: the boat's own GPS; 1: the GPS of a device aboard; 0: nothing to publish. */
export type PublishTier = 0 | 1 | 2;

export type BeatFix = readonly [
  lon: number,
  lat: number,
  headingDeg: number | null,
  speedMps: number | null,
  fixTime: number,
];

export interface BoatBeat {
  readonly v: 1;
  /** "bye": the device leaves the boat's channel. */
  readonly k: "beat" | "bye";
  readonly d: string;
  readonly tier: PublishTier;
  /** The server let this device publish. */
  readonly hold: boolean;
  readonly aboard: boolean;
  /** Wall ms at which the boat's track began; null when it does not record, or does not know. */
  readonly start: number | null;
  readonly fix: BeatFix | null;
}

export const byeOf = (d: string): BoatBeat => ({
  ...{ v: 1, k: "bye", d, tier: 0, hold: false, aboard: false, start: null, fix: null },
});

const isTier = (value: unknown): value is PublishTier => value === 0 || value === 1 || value === 2;
const isNumberOrNull = (value: unknown): value is number | null => value === null || isFiniteNumber(value);

export function parseBeat(value: unknown): BoatBeat | null {
  if (!isRecord(value) || value.v !== 1) return null;
  const { k, d, tier, hold, aboard, start, fix } = value;
  if ((k !== "beat" && k !== "bye") || typeof d !== "string" || !DEVICE.test(d) || !isTier(tier)) return null;
  if (typeof hold !== "boolean" || typeof aboard !== "boolean" || !isNumberOrNull(start)) return null;
  if (fix !== null && !isBeatFix(fix)) return null;
  return { v: 1, k, d, tier, hold, aboard, start, fix };
}

function isBeatFix(value: unknown): value is BeatFix {
  if (!Array.isArray(value) || value.length !== 5) return false;
  const [lon, lat, heading, speed, time] = value;
  return [lon, lat, time].every(isFiniteNumber) && isNumberOrNull(heading) && isNumberOrNull(speed);
}

/** The beats of the boat's other devices. */
export class BoatBeats {
  private readonly peers = new Map<string, { readonly beat: BoatBeat; readonly seenM: number }>();

  clear(): void {
    this.peers.clear();
  }

  receive(payload: unknown, m: number, self: string): void {
    const beat = parseBeat(payload);
    if (!beat || beat.d === self) return;
    if (beat.k === "bye") this.peers.delete(beat.d);
    else if (this.peers.has(beat.d) || this.peers.size < PEERS_MAX) this.peers.set(beat.d, { beat, seenM: m });
  }

  live(m: number): BoatBeat[] {
    for (const [device, { seenM }] of this.peers) {
      if (m - seenM >= BEAT_TTL_MS) this.peers.delete(device);
    }
    return [...this.peers.values()].map(({ beat }) => beat);
  }

  /** Every device comes to the same answer: the best position, then who publishes already, then the smallest id. */
  elect(own: BoatBeat, m: number): string | null {
    const able = [...this.live(m), own].filter(({ tier }) => tier > 0);
    const best = Math.max(...able.map(({ tier }) => tier));
    const first = able.filter(({ tier }) => tier === best);
    const holders = first.filter(({ hold }) => hold);
    const ids = (holders.length > 0 ? holders : first).map(({ d }) => d);
    return ids.sort()[0] ?? null;
  }

  earliestStart(m: number): number | null {
    const starts = this.live(m).flatMap(({ start }) => (start === null ? [] : [start]));
    return starts.length > 0 ? Math.min(...starts) : null;
  }
}
