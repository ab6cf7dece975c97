// The positions that could be the boat's, and how much each of them is worth.
import { distanceM, type LatLon } from "../../../src/geo.ts";
import type { Ground } from "../../../src/position/aboard/groundAround.ts";
import type { Stamp } from "../../../src/time/freshness.ts";

/** A fix as the rest of the page reads it. */
export interface PositionRef extends LatLon, Stamp {
  /** "self", "boat-gps:…" or a crew device's id. */
  readonly id: string;
  /** The source in the user's words. */
  readonly label: string;
  readonly accuracy: number | null;
  /** Over ground, metres a second and degrees true. */
  readonly speed: number | null;
  readonly heading: number | null;
  /** The crew device that it comes through. */
  readonly via?: { readonly deviceId: string; readonly name: string };
}

export interface FixCandidate extends LatLon {
  /** "self", "boat-gps" or a crew member's id. */
  readonly id: string;
  readonly kind: "self" | "boat-gps" | "crew";
  readonly name?: string;
  readonly accuracyM: number | null;
  readonly ageMs: number;
  /** It hears the boat's instruments: then it is aboard. */
  readonly instrumentLink: boolean;
  readonly ref: PositionRef;
}

export interface Circle extends LatLon {
  readonly radiusM: number;
}

export interface WeighingContext {
  readonly ground: (candidate: FixCandidate) => Ground | null;
  /** Where the boat is held. */
  readonly circles: readonly Circle[];
  /** Where she was last said to be. */
  readonly last: (LatLon & { readonly ageMs: number }) | null;
}

const BOAT_GPS = 2;
const LINKED = 1.5;
const ON_LAND = 0.1;
const ON_WATER = 1.5;
const IN_CIRCLE = 2;
const AGREES = 1.5;
const AGREE_M = 30;
const MOST_AGREEING = 2;
/** How far she may be from where she was: so far at once, and so much more each second. */
const NEAR_M = 20;
const WAY_MPS = 10;
const JUMP_M = 50;
const LEAST_CONTINUITY = 0.05;
const ACCURACY_M = 20;
const UNKNOWN_ACCURACY_M = 20;
const AGE_MS = 3000;

const falling = (value: number, half: number): number => 1 / (1 + (value / half) ** 2);

/** One weight for each candidate. */
export function weighFixCandidates(candidates: readonly FixCandidate[], context: WeighingContext): number[] {
  return candidates.map((candidate) => {
    const { kind, instrumentLink, accuracyM, ageMs } = candidate;
    const ground = context.ground(candidate);
    const isHeld = context.circles.some((circle) => distanceM(circle, candidate) <= circle.radiusM);
    const agreeing = candidates.filter((other) => other !== candidate && distanceM(other, candidate) <= AGREE_M);
    return (
      (kind === "boat-gps" ? BOAT_GPS : 1) *
      (instrumentLink ? LINKED : 1) *
      (ground === "land" ? ON_LAND : ground === "water" ? ON_WATER : 1) *
      (isHeld ? IN_CIRCLE : 1) *
      AGREES ** Math.min(agreeing.length, MOST_AGREEING) *
      continuity(candidate, context.last) *
      falling(accuracyM ?? UNKNOWN_ACCURACY_M, ACCURACY_M) *
      falling(Math.max(0, ageMs), AGE_MS)
    );
  });
}

function continuity(candidate: FixCandidate, last: WeighingContext["last"]): number {
  if (!last) return 1;
  const beyond = distanceM(last, candidate) - (NEAR_M + (WAY_MPS * last.ageMs) / 1000);
  return Math.max(LEAST_CONTINUITY, falling(Math.max(0, beyond), JUMP_M));
}
