// What makes the watched GPS doubtful, as chimes have told. All times are monotonic.
import { recordOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { DOUBT_KINDS, type SourceDoubt } from "../anchor/anchorWatchLine.ts";
import { STALL_REMINDER_MS } from "../host/guardTimings.ts";

type DoubtKind = SourceDoubt["kind"];

/** One that comes back after so long is another, and is told if it lasts. A good moment now and then makes none. */
const GONE_MS = 180_000;
/** A restart takes a moment, in which nothing is gone. */
const MOMENT_MS = 10_000;
/** One that was gone for so long is told as early as the first that came back. */
const FORGOTTEN_MS = 3_600_000;

interface ToldDoubt {
  /** Since when it is gone; null while it is there. */
  readonly goneM: number | null;
  /** Since when another one is there; null while none was. */
  readonly anewM: number | null;
  /** How long another one must last to be told. */
  readonly lastsMs: number;
}

export interface ToldDoubtsSnapshot {
  /** When each was last there. */
  readonly doubtsHeard: { readonly [kind: string]: number };
  readonly doubtsAnew?: { readonly [kind: string]: number };
  /** How long the next of each must last. */
  readonly doubtsLast: { readonly [kind: string]: number };
}

export class ToldDoubts {
  private readonly told = new Map<DoubtKind, ToldDoubt>();
  private nowM = 0;

  /** Nothing of it is left to tell. */
  has(kind: DoubtKind): boolean {
    const told = this.told.get(kind);
    if (told === undefined) return false;
    const { goneM, anewM, lastsMs } = told;
    return goneM !== null || anewM === null || this.nowM - anewM < lastsMs;
  }

  /** From the third on it must last twice as long: one that comes and goes would wake people all night. */
  heard(kind: DoubtKind): void {
    const lastsMs = this.told.has(kind) ? 2 * STALL_REMINDER_MS : STALL_REMINDER_MS;
    this.told.set(kind, { goneM: null, anewM: null, lastsMs });
  }

  forget(kind: DoubtKind): void {
    this.told.delete(kind);
  }

  clear(): void {
    this.told.clear();
  }

  /** Those that are there now. */
  observe(m: number, there: ReadonlySet<DoubtKind>): void {
    this.nowM = m;
    for (const [kind, { goneM, anewM, lastsMs }] of this.told) {
      if (there.has(kind) === (goneM === null)) continue;
      if (goneM === null) {
        this.told.set(kind, { goneM: m, anewM, lastsMs });
        continue;
      }
      const goneMs = m - goneM;
      // The boat's own GPS spoke meanwhile, however briefly.
      const isAnother = goneMs >= (kind === "newAddress" ? MOMENT_MS : GONE_MS);
      this.told.set(kind, {
        goneM: null,
        anewM: isAnother ? m : anewM,
        lastsMs: goneMs >= FORGOTTEN_MS ? STALL_REMINDER_MS : lastsMs,
      });
    }
  }

  snapshot(m: number): ToldDoubtsSnapshot | null {
    if (this.told.size === 0) return null;
    const told = [...this.told];
    const anew = told.flatMap(([kind, { anewM }]) => (anewM === null ? [] : [[kind, anewM] as const]));
    return {
      doubtsHeard: Object.fromEntries(told.map(([kind, { goneM }]) => [kind, goneM ?? m])),
      ...(anew.length > 0 && { doubtsAnew: Object.fromEntries(anew) }),
      doubtsLast: Object.fromEntries(told.map(([kind, { lastsMs }]) => [kind, lastsMs])),
    };
  }

  restore({ doubtsHeard, doubtsAnew, doubtsLast }: { readonly [Field in keyof ToldDoubtsSnapshot]?: unknown }): void {
    for (const kind of DOUBT_KINDS) {
      const goneM = recordOf(doubtsHeard)[kind];
      if (!isFiniteNumber(goneM)) continue;
      const anewM = finiteOrNull(recordOf(doubtsAnew)[kind]);
      this.told.set(kind, { goneM, anewM, lastsMs: finiteOrNull(recordOf(doubtsLast)[kind]) ?? STALL_REMINDER_MS });
    }
  }
}
