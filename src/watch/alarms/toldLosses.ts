// How often the anchor watch's lost position has chimed of late. All times are monotonic.
import { isRecord } from "../../json.ts";
import { finiteOrNull } from "../../numbers.ts";
import { STALL_REMINDER_MS } from "../host/guardTimings.ts";

/**
 * So long the next loss lasts that may chime, by how many have. Whoever heard three knows that the position comes and goes,
 * as below deck: a drag is told whenever it comes, and only what lasts is worth waking anybody.
 */
const LASTS_MS = [0, 0, 0, STALL_REMINDER_MS] as const;
const LASTS_MAX_MS = 2 * STALL_REMINDER_MS;
/** Once the position was there for so long the next loss is news. */
const FORGOTTEN_MS = 3_600_000;

export interface ToldLossesSnapshot {
  readonly chimes: number;
  readonly isLost: boolean;
  readonly sinceM: number;
}

export class ToldLosses {
  private chimes = 0;
  private isLost = false;
  /** Since when the position is lost, or there. */
  private sinceM = 0;

  observe(m: number, isLost: boolean): void {
    if (isLost !== this.isLost) this.sinceM = m;
    this.isLost = isLost;
    if (!isLost && m - this.sinceM >= FORGOTTEN_MS) this.chimes = 0;
  }

  /** Whether the loss that lasts now may. */
  mayChime(m: number): boolean {
    return m - this.sinceM >= (LASTS_MS[this.chimes] ?? LASTS_MAX_MS);
  }

  heard(): void {
    this.chimes += 1;
  }

  clear(): void {
    this.chimes = 0;
    this.isLost = false;
  }

  snapshot(): ToldLossesSnapshot {
    const { chimes, isLost, sinceM } = this;
    return { chimes, isLost, sinceM };
  }

  restore(stored: unknown): void {
    if (!isRecord(stored)) return;
    this.chimes = finiteOrNull(stored.chimes) ?? 0;
    this.isLost = stored.isLost === true;
    this.sinceM = finiteOrNull(stored.sinceM) ?? 0;
  }
}
