// Which of a phone's log files go so that the phone does not fill up. What the upload service lacks goes last.
import { isRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { alarmLogRow } from "./alarmLogPolicy.ts";
import { LOG_LIMITS } from "./logLimits.ts";
import { DAY_FILE, type LogFileFacts, NMEA_FILE, order, stemOf, type UploadLedger } from "./uploadLedger.ts";

const DAY_MS = 86_400_000;
const PRUNE_EVERY_MS = 60_000;
/**
 * Takes the date from "2026-06-20.jsonl" and "2026-06-20-001.jsonl" alike. An alarm log with
 * another name has no day, so age alone never removes it.
 */
const ALARM_DAY = /^(\d{4}-\d\d-\d\d)(?:-\d{3})?\.jsonl$/;
const WHY_LOST = "over the last-resort byte limit or out of disk, never uploaded";

export type LogHandleKind = "alarm" | "tape" | "nmea";

interface MarkedFile extends LogFileFacts {
  /** Sent, or nobody asked to keep what is unsent. */
  readonly uploaded: boolean;
  /**
   * There is a receipt and unsent files are being kept. Where they are not kept this is false,
   * though uploaded is true.
   */
  readonly acked: boolean;
}

export interface PruneRequest {
  /** Wall-clock milliseconds. */
  readonly now: number;
  /** The name of the file that is being written. */
  readonly active: string;
  readonly files: readonly LogFileFacts[];
  /** The caller has asked whether one is due. */
  readonly prepared: boolean;
  /** -1 when the phone cannot tell. */
  readonly freeBytes: number;
}

const utcDay = (t: number): string => new Date(t).toISOString().slice(0, 10);
const bytesOf = (files: readonly LogFileFacts[]): number => files.reduce((sum, { bytes }) => sum + bytes, 0);

/** The less room the device has, the less of it the logs take. */
export function capForFreeSpace(cap: number, freeBytes: unknown): number {
  const { freeSpaceFloorBytes, freeSpaceLowBytes, segmentBytes } = LOG_LIMITS;
  // Unknown space, given as -1 or as no number, leaves the cap alone, as does plenty of it.
  if (!isFiniteNumber(freeBytes) || freeBytes < 0 || freeBytes >= freeSpaceLowBytes) return cap;
  if (freeBytes < freeSpaceFloorBytes) return Math.min(cap, segmentBytes);
  // Between 128 and 512 MiB free, a cap of 64 MiB becomes 16. The quarter is never less than one
  // segment, and the outer min keeps a small cap from being raised.
  return Math.min(cap, Math.max(segmentBytes, Math.floor(cap / 4)));
}

/** Folders of earlier builds, to be deleted. */
export function strayDirectories(entries: unknown): string[] {
  if (!Array.isArray(entries)) return [];
  const orphans: readonly unknown[] = LOG_LIMITS.filesDirOrphans;
  return entries.flatMap((entry: unknown) =>
    isRecord(entry) && entry.isDir === true && typeof entry.name === "string" && orphans.includes(entry.name)
      ? entry.name
      : [],
  );
}

export class LogRetention {
  readonly maxBytes: number;
  private readonly kind: LogHandleKind;
  private readonly keepMs: number;
  /**
   * Time of the last look; 0 means there was none, so the first call of due() says yes.
   */
  private last = 0;
  /**
   * Names from the latest prune only; lastResort fills it and lossLines reads it.
   */
  private lost: string[] = [];
  private prunedAt = 0;

  constructor(kind: LogHandleKind, keepMs?: number, maxBytes?: number) {
    this.kind = kind;
    this.keepMs = Math.max(0, keepMs ?? LOG_LIMITS.keepMs);
    this.maxBytes = maxBytes ?? (kind === "alarm" ? LOG_LIMITS.alarmBytes : LOG_LIMITS.tapeBytes);
  }

  /** Whether to look at the files now. Notes the time when it is. */
  due(now: number): boolean {
    if (this.kind === "tape") return true;
    const isSoon = this.last !== 0 && now - this.last < PRUNE_EVERY_MS;
    // When the clock was set back, now is less than last. Other logs are then due at once, while
    // alarm logs wait until a minute past the old time.
    if (isSoon && (this.kind === "alarm" || now >= this.last)) return false;
    this.last = now;
    return true;
  }

  /** The names of the files to delete. */
  prune(ledger: UploadLedger, { now, active, files, prepared, freeBytes }: PruneRequest): string[] {
    // A caller that has just asked due() must say so with prepared: asking again here would answer
    // no within the same minute. A prune that is not due also leaves the lost names of the one
    // before.
    if (!prepared && !this.due(now)) return [];
    const isOurs = (name: string) => (this.kind === "nmea" ? NMEA_FILE.test(name) : name.endsWith(".jsonl"));
    // Foreign files drop out before any size is added up. The sort puts the oldest first, and the
    // loops below rely on it, as they delete from the front.
    const marked = this.marked(ledger, files)
      .filter(({ name }) => isOurs(name))
      .sort((a, b) => order(a.name, b.name));
    this.lost = [];
    this.prunedAt = now;
    const prune = { now, active, cap: capForFreeSpace(this.maxBytes, freeBytes), freeBytes };
    if (this.kind === "alarm") return this.pruneAlarms(marked, prune);
    return this.kind === "tape" ? this.pruneTapes(marked, prune) : this.pruneNmea(marked, prune);
  }

  /** A line for each file that the last prune deleted though nobody has it. */
  lossLines(): string[] {
    if (this.kind === "nmea") return this.lost.map((name) => `UNSENT NMEA DELETED ${name}: ${WHY_LOST}`);
    return this.lost.map((file) =>
      alarmLogRow({
        ...{ t: this.prunedAt, elapsedMs: null, kind: "log-unsent-deleted", source: "native-log" },
        data: { file, ...(this.kind === "tape" && { log: "tape" }), why: WHY_LOST },
      }),
    );
  }

  private marked(ledger: UploadLedger, files: readonly LogFileFacts[]): MarkedFile[] {
    const keeps = ledger.keepUnsent(this.kind === "tape" ? "tapes" : "uploads");
    const kind = this.kind === "alarm" ? "alarm-log" : this.kind;
    return files.map((file) => {
      const { name, bytes } = file;
      // A function, so that the ledger is asked only when unsent files are kept and the caller has
      // not said whether this file was sent.
      const hasReceipt = () => DAY_FILE.test(name) && ledger.uploaded(kind, stemOf(name), bytes);
      const acked = keeps && (file.uploaded ?? hasReceipt());
      return { ...file, uploaded: !keeps || acked, acked };
    });
  }

  private pruneAlarms(files: readonly MarkedFile[], { now, active, cap, freeBytes }: Prune): string[] {
    const isOld = ({ name, uploaded }: MarkedFile) => {
      // The age runs from the end of the UTC day in the name, not from the file's own time. With
      // seven days to keep, the log of 1 June goes once 9 June has begun.
      const [, day] = ALARM_DAY.exec(name) ?? [];
      return day !== undefined && name !== active && uploaded && now - (Date.parse(day) + DAY_MS) > this.keepMs;
    };
    // With "2026-06-20-001.jsonl" active, "2026-06-20.jsonl" is spared too.
    const spared = [active, `${active.slice(0, 10)}.jsonl`];
    const old = files.filter(isOld);
    let left = files.filter((file) => !old.includes(file));
    const gone = old.map(({ name }) => name);
    let total = bytesOf(left);
    for (const file of left) {
      // The last file stays even when it alone is over the cap.
      if (total <= cap || left.length <= 1) break;
      // Files passed over still count in the total, so later ones that were sent go in their
      // place.
      if (spared.includes(file.name) || !file.uploaded) continue;
      gone.push(file.name);
      total -= file.bytes;
      // Makes a new array and leaves the one being looped over as it is, so no file is skipped.
      left = left.filter((other) => other !== file);
    }
    const limit = capForFreeSpace(LOG_LIMITS.alarmLastResortBytes, freeBytes);
    return [...gone, ...this.lastResort(left, limit, ({ name }) => spared.includes(name))];
  }

  private pruneTapes(files: readonly MarkedFile[], { now, active, cap, freeBytes }: Prune): string[] {
    // Names begin with the date, so comparing text compares days. At noon on 20 June with seven
    // days to keep, oldest is "2026-06-13", and pieces of that day still sort after it and stay.
    const [today, oldest] = [utcDay(now), utcDay(now - this.keepMs)];
    const dayCap = Math.min(LOG_LIMITS.tapeDayBytes, cap);
    const isToday = ({ name }: LogFileFacts) => name.startsWith(today);
    let total = bytesOf(files);
    let todays = bytesOf(files.filter(isToday));
    // The callback also lowers the two totals, so each decision depends on the files before it:
    // deleting stops as soon as both caps are met.
    const gone = files.filter((file) => {
      if (file.name === active || !file.uploaded) return false;
      // A piece stays if it is recent, the total fits, and it is not one of today's while today is
      // over its own cap. Older days never pay for today's cap alone.
      if (file.name >= oldest && total <= cap && !(isToday(file) && todays > dayCap)) return false;
      total -= file.bytes;
      if (isToday(file)) todays -= file.bytes;
      return true;
    });
    const left = files.filter((file) => !gone.includes(file));
    const limit = capForFreeSpace(LOG_LIMITS.tapeLastResortBytes, freeBytes);
    return [...gone.map(({ name }) => name), ...this.lastResort(left, limit, ({ name }) => name === active)];
  }

  private pruneNmea(files: readonly MarkedFile[], { now, active, freeBytes }: Prune): string[] {
    const today = utcDay(now);
    const isSpared = ({ name }: LogFileFacts) => name === active || name.startsWith(today);
    // With a receipt a file goes whatever its age; without one, only when it is old and unsent
    // files are not being kept. No size cap applies here, only the last resort below.
    const gone = files.filter(
      (file) => !isSpared(file) && (file.acked || (now - file.modified > this.keepMs && file.uploaded)),
    );
    const left = files.filter((file) => !gone.includes(file));
    // Scarce space lowers this limit too: with less than 128 MiB free it falls from 512 MiB to one
    // segment of 8.
    const limit = capForFreeSpace(LOG_LIMITS.nmeaLastResortBytes, freeBytes);
    return [...gone.map(({ name }) => name), ...this.lastResort(left, limit, isSpared)];
  }

  /** The oldest go whether anybody has them or not. */
  private lastResort(files: readonly MarkedFile[], limit: number, isSpared: (file: LogFileFacts) => boolean): string[] {
    const gone: string[] = [];
    let total = bytesOf(files);
    for (const file of files) {
      if (total <= limit) break;
      // Spared files count towards the total but never go, so the rest may still be over the limit
      // when the loop ends.
      if (isSpared(file)) continue;
      gone.push(file.name);
      total -= file.bytes;
    }
    this.lost.push(...gone);
    return gone;
  }
}

/**
 * What one prune hands to the rule of its kind. The cap is already fitted to the free space;
 * freeBytes comes along because the last-resort limit has to be fitted in the same way.
 */
interface Prune {
  readonly now: number;
  readonly active: string;
  readonly cap: number;
  readonly freeBytes: number;
}
