// Lets an alarm about merely shallow water sound a minute at a time: again only when there is clearly less water.

/** What a judgement says of the water that the bare keel keeps. */
export interface ShallowFacts {
  /** Merely shallow: the bare keel keeps water, only the wanted clearance is broken. */
  readonly shallow: boolean;
  /** Water left under the bare keel, metres; not a number when nobody knows. */
  readonly clearM: number;
  /** Its uncertainty, metres. */
  readonly sigmaM: number | null;
}

export type ShallowBurst =
  /** `since` and `at` on the monotonic clock. `leastM` is infinite until a depth was seen. */
  | { readonly kind: "sounding"; readonly since: number; readonly leastM: number }
  | { readonly kind: "quiet"; readonly clearM: number; readonly at: number };

export const SHALLOW_BURST_MS = 60_000;
/** Readings that differ by less say nothing new. */
export const SIGMA_TRIVIAL_M = 0.5;

function least(leastM: number, { shallow, clearM }: ShallowFacts): number {
  return shallow && Number.isFinite(clearM) ? Math.min(leastM, clearM) : leastM;
}

/** Whether there is less water than that by more than the depth's uncertainty, or the alarm is no longer mild. */
export function materiallyLess(fromM: number, { shallow, clearM, sigmaM }: ShallowFacts): boolean {
  if (!shallow || !Number.isFinite(clearM)) return true;
  const sigma = sigmaM !== null && Number.isFinite(sigmaM) ? sigmaM : 0;
  return clearM < fromM - Math.max(sigma, SIGMA_TRIVIAL_M);
}

/** The burst after a judgement, or after time alone; the same object when nothing changed. */
export function stepShallow(burst: ShallowBurst | null, now: number, facts: ShallowFacts): ShallowBurst {
  if (burst === null || (burst.kind === "quiet" && materiallyLess(burst.clearM, facts))) {
    return { kind: "sounding", since: now, leastM: least(Number.POSITIVE_INFINITY, facts) };
  }
  if (burst.kind === "quiet") return burst;
  const leastM = least(burst.leastM, facts);
  if (facts.shallow && now - burst.since >= SHALLOW_BURST_MS && Number.isFinite(leastM)) {
    return { kind: "quiet", clearM: leastM, at: now };
  }
  return leastM === burst.leastM ? burst : { ...burst, leastM };
}

/** When a sounding burst has lasted its minute. */
export function burstDue(burst: ShallowBurst | null): number | undefined {
  return burst?.kind === "sounding" ? burst.since + SHALLOW_BURST_MS : undefined;
}
