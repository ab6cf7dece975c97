// What makes the watched GPS doubtful, as chimes have told. All times are monotonic.
import { recordOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { DOUBT_KINDS, type SourceDoubt } from "../anchor/anchorWatchLine.ts";
import { isLasting } from "./liveness.ts";

type DoubtKind = SourceDoubt["kind"];

/** A doubt that was gone for so long is another one: what was heard of it in a calm must not hide what comes at night. */
const GONE_MS = 3_600_000;
/** It was not gone: a restart takes a moment. */
const MOMENT_MS = 10_000;

interface ToldDoubt {
  /** Since when it is gone; null while it is there. */
  readonly goneM: number | null;
  /** Since when another one is there, which is told if it lasts; null while none was. */
  readonly anewM: number | null;
}

export interface ToldDoubtsSnapshot {
  /** When each was last there. */
  readonly doubtsHeard: { readonly [kind: string]: number };
  readonly doubtsAnew?: { readonly [kind: string]: number };
}

export class ToldDoubts {
  private readonly told = new Map<DoubtKind, ToldDoubt>();

  has(kind: DoubtKind): boolean {
    return this.told.has(kind);
  }

  heard(kind: DoubtKind): void {
    this.told.set(kind, { goneM: null, anewM: null });
  }

  forget(kind: DoubtKind): void {
    this.told.delete(kind);
  }

  clear(): void {
    this.told.clear();
  }

  /** Those that are there now. As with a loss, another one is told once more when it lasts. */
  observe(m: number, there: ReadonlySet<DoubtKind>): void {
    for (const [kind, { goneM, anewM }] of this.told) {
      if (!there.has(kind)) this.told.set(kind, { goneM: goneM ?? m, anewM });
      else if (goneM !== null) {
        const goneMs = m - goneM;
        // The boat's own GPS spoke meanwhile, however briefly.
        const isAnother = kind === "newAddress" || goneMs >= GONE_MS;
        this.told.set(kind, { goneM: null, anewM: isAnother && goneMs >= MOMENT_MS ? m : anewM });
      } else if (anewM !== null && isLasting(m, anewM)) this.told.delete(kind);
    }
  }

  snapshot(m: number): ToldDoubtsSnapshot | null {
    if (this.told.size === 0) return null;
    const told = [...this.told];
    const anew = told.flatMap(([kind, { anewM }]) => (anewM === null ? [] : [[kind, anewM] as const]));
    return {
      doubtsHeard: Object.fromEntries(told.map(([kind, { goneM }]) => [kind, goneM ?? m])),
      ...(anew.length > 0 && { doubtsAnew: Object.fromEntries(anew) }),
    };
  }

  restore(stored: { readonly doubtsHeard?: unknown; readonly doubtsAnew?: unknown }): void {
    for (const kind of DOUBT_KINDS) {
      const goneM = recordOf(stored.doubtsHeard)[kind];
      if (isFiniteNumber(goneM)) this.told.set(kind, { goneM, anewM: finiteOrNull(recordOf(stored.doubtsAnew)[kind]) });
    }
  }
}
