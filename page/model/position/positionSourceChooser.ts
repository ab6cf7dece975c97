// Picks the position that is taken for the boat's, and keeps to it until another one is clearly better.
import type { LatLon } from "../../../src/geo.ts";
import { FRESHNESS_MS } from "../../../src/time/freshness.ts";
import { type Circle, type FixCandidate, type WeighingContext, weighFixCandidates } from "./fixCandidates.ts";

const EVERY_MS = 250;
/** How much better another source must be. */
const KEEPS = 1.5;

export class PositionSourceChooser {
  private readonly everyMs: number;
  private pickId: string | null = null;
  private pickedAt = Number.NEGATIVE_INFINITY;
  private last: (LatLon & { readonly at: number }) | null = null;

  constructor(everyMs = EVERY_MS) {
    this.everyMs = everyMs;
  }

  choose(
    now: number,
    candidates: readonly FixCandidate[],
    circles: readonly Circle[],
    ground: WeighingContext["ground"],
  ): FixCandidate | null {
    const fresh = candidates.filter(({ ageMs }) => ageMs >= 0 && ageMs < FRESHNESS_MS.position);
    const current = fresh.find(({ id }) => id === this.pickId);
    let pick: FixCandidate | null = current ?? null;
    if (!current || now - this.pickedAt >= this.everyMs) {
      const last = this.last && { ...this.last, ageMs: now - this.last.at };
      pick = best(fresh, current, { circles, ground, last });
      this.pickId = pick?.id ?? null;
      this.pickedAt = now;
    }
    if (pick) this.last = { lat: pick.lat, lon: pick.lon, at: now };
    return pick;
  }

  reset(): void {
    this.pickId = null;
    this.pickedAt = Number.NEGATIVE_INFINITY;
    this.last = null;
  }
}

function best(
  candidates: readonly FixCandidate[],
  current: FixCandidate | undefined,
  context: WeighingContext,
): FixCandidate | null {
  const weights = weighFixCandidates(candidates, context);
  const winner = candidates[weights.indexOf(Math.max(...weights))];
  if (!winner || !current || winner === current) return winner ?? null;
  // Alone, so that what others agree with does not decide between these two.
  const [ofCurrent = 0, ofWinner = 0] = weighFixCandidates([current, winner], context);
  return ofCurrent * KEEPS >= ofWinner ? current : winner;
}
