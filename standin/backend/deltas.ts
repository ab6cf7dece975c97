// What changed for an account, told to all its devices on its inbox.
import type { Asked } from "./asked.ts";
import { nextStampUs } from "./store/stamps.ts";

export interface Delta {
  /** What kind of thing changed, and which: "boat" and "<vessel>:<device>", "records" and the table. */
  readonly family: string;
  readonly stream: string;
  readonly data: unknown;
}

export function tellDelta({ db, nowMs, tell }: Asked<string | null>, account: string, delta: Delta): void {
  tell(`inbox-${account}`, "delta", { v: 1, epoch: "1", cursor: nextStampUs(db, nowMs), ...delta });
}
