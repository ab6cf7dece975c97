// Receivers of the bus that say they have no fix, and go on sending their last position by another message.
import { dropOldest } from "../../keepRecent.ts";
import type { SentenceReading } from "../reading.ts";

/** Says whether there is a fix, once a second; the rapid position says nothing of that. */
const GNSS_POSITION = 129029;
const RAPID_POSITION = 129025;
/** So long one word of it holds. */
const SAID_MS = 5000;
const SENDERS_MAX = 64;

export class LostFixes {
  /** When each sender last said so. */
  private readonly lost = new Map<string, number>();

  /** The reading of a frame, without its position while its sender has no fix: that withdraws the one that is held. */
  checked(reading: SentenceReading, pgn: number, sender: string): SentenceReading {
    if (pgn === GNSS_POSITION) this.note(sender, reading);
    const lostMs = pgn === RAPID_POSITION ? this.lost.get(sender) : undefined;
    if (lostMs === undefined || reading.time - lostMs > SAID_MS) return reading;
    const { position: _, ...rest } = reading;
    return rest;
  }

  private note(sender: string, { position, time }: SentenceReading): void {
    if (position) {
      this.lost.delete(sender);
      return;
    }
    this.lost.set(sender, time);
    if (this.lost.size > SENDERS_MAX) dropOldest(this.lost, (lostMs) => lostMs);
  }
}
