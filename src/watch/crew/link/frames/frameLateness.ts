// How late a member's frame came. A connection that stood still hands over at once what it kept, and a frame may be replayed.
import { keepRecent } from "../../../../keepRecent.ts";

/** A frame is compared with the promptest of the time before it, in which the member was heard for so long. */
const HEARD_MS = 20_000;
/** A longer pause counts as silence: only so much of it is time heard. */
const PAUSE_MS = 5000;
const MEMBERS_KEPT = 64;

interface HeardTimes {
  lastM: number;
  /** How long the member was heard in all. */
  heardMs: number;
  /** From the promptest on, each later and slower than the one before. */
  readonly prompt: { readonly heardMs: number; readonly behindMs: number }[];
}

export class FrameLateness {
  private readonly members = new Map<string, HeardTimes>();

  /**
   * Takes a frame by its stamp on the sender's wall clock. Both clocks may be wrong, but they are so for all its frames:
   * what counts is how much further this one lies behind.
   */
  take(member: string, stamp: number, { t, m }: { readonly t: number; readonly m: number }): number {
    const times = this.members.get(member) ?? { lastM: m, heardMs: 0, prompt: [] };
    keepRecent(this.members, member, times, MEMBERS_KEPT);
    times.heardMs += Math.min(PAUSE_MS, m - times.lastM);
    times.lastM = m;
    const { heardMs, prompt } = times;
    const behindMs = t - stamp;
    while ((prompt.at(-1)?.behindMs ?? Number.NEGATIVE_INFINITY) >= behindMs) prompt.pop();
    prompt.push({ heardMs, behindMs });
    while (heardMs - (prompt[0]?.heardMs ?? heardMs) > HEARD_MS) prompt.shift();
    return behindMs - (prompt[0]?.behindMs ?? behindMs);
  }

  /** Without a member: all. */
  forget(member?: string): void {
    if (member === undefined) this.members.clear();
    else this.members.delete(member);
  }
}
