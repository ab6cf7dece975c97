// Which groups of readings this device has been without for long enough to ask the crew for them.
import { bit, RELAY_GROUPS } from "../../../crew/relayGroups.ts";

/** So long in all within the window: then a group is needed. */
const NEED_MISSING_MS = 1000;
const NEED_WINDOW_MS = 10_000;
/** So long without a break must a group be there before it is needed no more. */
export const NEED_GRACE_MS = 1000;

interface Gap {
  readonly fromM: number;
  /** Null while it lasts. */
  readonly toM: number | null;
}

/** Of one group. */
interface Watched {
  gaps: readonly Gap[];
  /** Null while it is missing. */
  freshSinceM: number | null;
  isNeeded: boolean;
}

export class MissingGroups {
  private readonly groups = RELAY_GROUPS.map((group) => ({ bit: bit(group), watched: newWatched() }));

  /** `available`: the groups that some source gives fresh. Answers those that are needed. Both are masks. */
  step(available: number, m: number): number {
    let needed = 0;
    for (const { bit, watched } of this.groups) {
      look(watched, (available & bit) !== 0, m);
      if (watched.isNeeded) needed |= bit;
    }
    return needed;
  }

  /** When that can change by itself. */
  due(lastM: number): readonly number[] {
    return this.groups.flatMap(({ watched: { gaps, freshSinceM, isNeeded } }) => {
      if (isNeeded) return freshSinceM === null ? [] : freshSinceM + NEED_GRACE_MS;
      return gaps.at(-1)?.toM === null ? lastM + NEED_MISSING_MS - missingMs(gaps, lastM) : [];
    });
  }
}

const newWatched = (): Watched => ({ gaps: [], freshSinceM: null, isNeeded: false });

/** One that is fresh and stale in turn within a second stays needed. */
function look(watched: Watched, isThere: boolean, m: number): void {
  const gaps = watched.gaps.filter(({ toM }) => toM === null || toM > m - NEED_WINDOW_MS);
  const last = gaps.at(-1);
  const open = last?.toM === null ? last : null;
  if (isThere) {
    watched.gaps = open ? [...gaps.slice(0, -1), { ...open, toM: m }] : gaps;
    watched.freshSinceM ??= m;
    if (m - watched.freshSinceM >= NEED_GRACE_MS) watched.isNeeded = false;
  } else {
    watched.gaps = open ? gaps : [...gaps, { fromM: m, toM: null }];
    watched.freshSinceM = null;
    if (missingMs(watched.gaps, m) >= NEED_MISSING_MS) watched.isNeeded = true;
  }
}

const missingMs = (gaps: readonly Gap[], m: number): number =>
  gaps.reduce((sum, { fromM, toM }) => sum + Math.max(0, (toM ?? m) - Math.max(fromM, m - NEED_WINDOW_MS)), 0);
