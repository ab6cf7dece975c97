// Gathers instrument sentences that can wait a moment, so that a busy bus does not step the core for each.
import { utf8Length } from "../../../bytes.ts";
import type { Deadline, HostTimers } from "./hostClock.ts";
import { NMEA_JOIN_MAX_BYTES } from "./inputQueue.ts";

/** How long the first line of a batch waits for more. */
const NMEA_BATCH_MS = 250;
export const NMEA_BATCH_LINES = 64;

/**
 * Headings, wind, water, course and satellites may wait. Whatever else comes, positions, depths and AIS above all,
 * sends the batch at once.
 */
export const NMEA_BATCH_PATTERN =
  /^(?:\\[^\\]*\\\s*)*\$[A-Z0-9]{2}(?:HDG|HDT|HDM|MWV|MWD|VWR|VWT|VHW|MTW|MDA|VTG|GSA|GST|VLW|XDR|GSV|XTE|RMB|BOD|GLC|AAM|APB|ZDA)[,*]/;

export interface NmeaLine {
  readonly sentence: string;
  /** Where the line came from. */
  readonly source: string;
  /** Its receipt, wall-clock milliseconds. */
  readonly time: number;
}

export interface HeldBatch {
  readonly lines: readonly NmeaLine[];
  readonly bytes: number;
}

export class NmeaBatch {
  private lines: NmeaLine[] = [];
  private bytes = 0;
  private timer: number | undefined;
  private readonly timers: HostTimers;
  private readonly send: (lines: readonly NmeaLine[], bytes: number) => void;

  constructor(timers: HostTimers, send: (lines: readonly NmeaLine[], bytes: number) => void) {
    this.timers = timers;
    this.send = send;
  }

  add(line: NmeaLine, bytes: number = utf8Length(JSON.stringify(line))): void {
    // One overlong line must not make the good ones before it too large to be taken.
    if (this.bytes + bytes > NMEA_JOIN_MAX_BYTES) this.flush();
    this.lines.push(line);
    this.bytes += bytes;
    if (this.lines.length >= NMEA_BATCH_LINES || !NMEA_BATCH_PATTERN.test(line.sentence)) this.flush();
    else this.timer ??= this.startTimer(NMEA_BATCH_MS);
  }

  /** Answers whether there was anything to send. */
  flush(): boolean {
    if (this.timer !== undefined) this.timers.clear(this.timer);
    this.timer = undefined;
    if (this.lines.length === 0) return false;
    const { lines, bytes } = this;
    this.lines = [];
    this.bytes = 0;
    this.send(lines, bytes);
    return true;
  }

  get held(): HeldBatch {
    return { lines: this.lines, bytes: this.bytes };
  }

  /** When the batch is sent, on the monotonic clock, or null when none waits. */
  sentAt(deadline: Deadline): number | null {
    return this.timer === undefined ? null : deadline(this.timer);
  }

  /** Goes on with a batch that another shell began. */
  hold({ lines, bytes }: HeldBatch, delayMs: number | null): void {
    this.lines = [...lines];
    this.bytes = bytes;
    if (lines.length > 0 && delayMs !== null) this.timer = this.startTimer(delayMs);
  }

  private startTimer(delayMs: number): number | undefined {
    return this.timers.set(() => {
      this.timer = undefined;
      this.flush();
    }, delayMs);
  }
}
