// Notices GPS receivers that tell another place than the one that is judged: either may be the one that stands still.
import { distanceM } from "../../geo.ts";
import type { Receivers } from "../../nmea/reading.ts";
import { FRESHNESS_MS } from "../../time/freshness.ts";
import type { StepClock } from "../context.ts";

/** A single fix may lie far off. */
const LASTS_MS = 10_000;

/** "aboard": one of the two is wrong. "elsewhere": it speaks from another address of the network, perhaps another boat's. */
export type ApartKind = "aboard" | "elsewhere";

export class ReceiversApart {
  private readonly sinceM: { [Kind in ApartKind]: number | null } = { aboard: null, elsewhere: null };
  private nowM = 0;

  /** `radiusM`: of the anchor's circle. */
  take({ t, m }: StepClock, receivers: Receivers | undefined, radiusM: number): void {
    this.nowM = m;
    const far = farFrom(receivers, t, radiusM);
    for (const kind of ["aboard", "elsewhere"] as const) {
      this.sinceM[kind] = far.has(kind) ? (this.sinceM[kind] ?? m) : null;
    }
  }

  get kind(): ApartKind | null {
    const lasts = (kind: ApartKind) => this.nowM - (this.sinceM[kind] ?? this.nowM) >= LASTS_MS;
    return lasts("aboard") ? "aboard" : lasts("elsewhere") ? "elsewhere" : null;
  }
}

function farFrom(receivers: Receivers | undefined, t: number, radiusM: number): ReadonlySet<ApartKind> {
  const far = new Set<ApartKind>();
  const judged = receivers?.known.get(receivers.followed);
  if (!receivers || !judged?.place || receivers.known.size < 2) return far;
  for (const { address, place, heardMs } of receivers.known.values()) {
    if (!place || t - heardMs >= FRESHNESS_MS.position || distanceM(place, judged.place) <= radiusM) continue;
    far.add(address === judged.address ? "aboard" : "elsewhere");
  }
  return far;
}
