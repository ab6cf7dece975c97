// How much of a log of this device the upload service has: written by the upload, read by the host that keeps the logs.
import { asText, isRecord, type JsonRecord, parseJson } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";

export type LogKind = "nmea" | "alarm-log" | "tape";

/** One log, as the host lists it. */
export interface LogSource {
  readonly kind: LogKind;
  /** The day; of a tape, its name. */
  readonly day: string;
  /** Of an instrument log: the day has several. */
  readonly segment?: string;
  /** The file's bytes. */
  readonly sourceSize: number;
  /** The `state` of its receipt. */
  readonly ledger?: string;
  /** The file's name. */
  readonly name?: string;
  /** Wall-clock milliseconds of its last change. */
  readonly modified?: number;
}

/** The first bytes of a log, which the service holds. Its own further fields stay with it. */
export interface Acknowledged extends JsonRecord {
  readonly offset: number;
  readonly sha256: string;
  /** The wall time at which it was taken here. */
  readonly at: number;
}

/** The range that is being sent. */
export interface PendingRange {
  readonly offset: number;
  readonly length: number;
  /** What the host found in these bytes. */
  readonly meta: JsonRecord;
}

export interface SourceLedger {
  readonly version: 1;
  /** The account that the log was sent for. */
  readonly owner: string;
  readonly ack?: Acknowledged;
  readonly pending?: PendingRange;
}

/** What the host keeps of a log. */
export interface UploadReceipt {
  /** The ledger as a JSON text. */
  readonly state: string;
  /** The bytes acknowledged, -1 without any word of the service. */
  readonly sourceSize: number;
  /** Of these bytes, in hexadecimal digits; empty without any. */
  readonly sha256: string;
  /** Wall-clock milliseconds, 0 for never. */
  readonly uploadedAt: number;
}

export function receiptOf(ledger: SourceLedger): UploadReceipt {
  const { ack } = ledger;
  const state = JSON.stringify(ledger);
  return { state, sourceSize: ack?.offset ?? -1, sha256: ack?.sha256 ?? "", uploadedAt: ack?.at ?? 0 };
}

const isSize = (value: unknown): value is number => isFiniteNumber(value) && Number.isInteger(value) && value >= 0;

/** Nothing for what is no log. */
export function readLogSource(value: unknown): LogSource | undefined {
  if (!isRecord(value)) return undefined;
  const { kind = "nmea", day, segment, sourceSize, ledger, name, modified } = value;
  if (kind !== "nmea" && kind !== "alarm-log" && kind !== "tape") return undefined;
  if (typeof day !== "string" || !isSize(sourceSize)) return undefined;
  return {
    ...{ kind, day, sourceSize },
    ...(typeof segment === "string" && segment !== "" && { segment }),
    ...(typeof ledger === "string" && { ledger }),
    ...(typeof name === "string" && { name }),
    ...(isFiniteNumber(modified) && { modified }),
  };
}

/**
 * The ledger of a log for this account: a new one where there is none, where it is another account's or unreadable.
 * Throws for one that a later build wrote.
 */
export function ledgerFor({ ledger, sourceSize }: LogSource, owner: string): SourceLedger {
  const fresh: SourceLedger = { version: 1, owner };
  const kept = parseJson(ledger);
  if (!isRecord(kept) || kept.owner !== owner) return fresh;
  if (kept.version !== 1) throw new Error("unknown log upload ledger");
  const ack = readAck(kept.ack, sourceSize);
  if (!ack) return fresh;
  const pending = readPending(kept.pending);
  const fits = pending?.offset === ack.offset && pending.offset + pending.length <= sourceSize;
  return { ...fresh, ack, ...(fits && { pending }) };
}

function readAck(value: unknown, sourceSize: number): Acknowledged | undefined {
  if (!isRecord(value)) return undefined;
  const { offset, at } = value;
  const sha256 = asText(value.sha256);
  if (!isSize(offset) || offset > sourceSize || !sha256) return undefined;
  return { ...value, offset, sha256, at: isFiniteNumber(at) ? at : 0 };
}

function readPending(value: unknown): PendingRange | undefined {
  if (!isRecord(value)) return undefined;
  const { offset, length, meta } = value;
  return isSize(offset) && isSize(length) && length > 0 && isRecord(meta) ? { offset, length, meta } : undefined;
}

/** What of the log the service has for this account, as last heard. */
export function heldOf(source: LogSource, owner: string): Acknowledged | undefined {
  try {
    return ledgerFor(source, owner).ack;
  } catch {
    return undefined;
  }
}

/** Whether the service has the whole log for this account. */
export const isSent = (source: LogSource, owner: string): boolean =>
  heldOf(source, owner)?.offset === source.sourceSize;
