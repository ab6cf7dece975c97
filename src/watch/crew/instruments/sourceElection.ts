// All devices of a crew take a group of readings from the same member, though none tells the others which.
import type { RelayGroup } from "../../../crew/relayGroups.ts";

/** A better source must stay the best for so long, or the crew would go back and forth. */
export const SETTLE_MS = 10_000;

export interface Rank {
  /** A better instrument. */
  readonly tier: number;
  /** How many devices take the group from it. */
  readonly claims: number;
  /** How many members it hears itself. */
  readonly reach: number;
}

/** Of equal ones the first in text order, which is the same on every device. Null for no candidate. */
export function bestSource(candidates: readonly string[], rankOf: (id: string) => Rank): string | null {
  let best: { readonly id: string; readonly rank: Rank } | null = null;
  for (const id of candidates) {
    const rank = rankOf(id);
    if (!best || isBetter(rank, best.rank, id < best.id)) best = { id, rank };
  }
  return best?.id ?? null;
}

function isBetter(a: Rank, b: Rank, isFirst: boolean): boolean {
  const order = a.tier - b.tier || a.claims - b.claims || a.reach - b.reach;
  return order === 0 ? isFirst : order > 0;
}

export interface SourceFacts {
  /** The members that are heard and give the group fresh. */
  readonly fresh: readonly string[];
  /** Also those that are not heard. */
  readonly anyFresh: readonly string[];
  /** Whether the member is heard, and gave the group lately. */
  isRecent(id: string): boolean;
  rankOf(id: string): Rank;
}

export class SourceElection {
  private readonly elected = new Map<RelayGroup, string>();
  /** A better one, which waits to take its place. */
  private readonly settling = new Map<RelayGroup, { readonly id: string; readonly sinceM: number }>();

  get chosen(): ReadonlyMap<RelayGroup, string> {
    return this.elected;
  }

  step(group: RelayGroup, { fresh, anyFresh, isRecent, rankOf }: SourceFacts, m: number): void {
    const current = this.elected.get(group);
    const isKept = current !== undefined && (fresh.length === 0 ? isRecent(current) : fresh.includes(current));
    // A short lapse of the source moves nobody.
    const best = isKept && fresh.length === 0 ? current : bestSource(fresh.length > 0 ? fresh : anyFresh, rankOf);
    const waiting = this.settling.get(group);
    if (isKept && best !== null && best !== current) {
      if (waiting?.id !== best) this.settling.set(group, { id: best, sinceM: m });
      if (waiting?.id !== best || m - waiting.sinceM < SETTLE_MS) return;
    }
    this.settling.delete(group);
    if (best === null) this.elected.delete(group);
    else this.elected.set(group, best);
  }

  forget(id: string): void {
    for (const [group, elected] of this.elected) if (elected === id) this.elected.delete(group);
  }

  clear(): void {
    this.elected.clear();
    this.settling.clear();
  }

  due(): readonly number[] {
    return [...this.settling.values()].map(({ sinceM }) => sinceM + SETTLE_MS);
  }
}
