// Which of a phone's logs the upload service has, kept in the phone's store.
import { hex } from "../../../bytes.ts";
import { asText, isRecord, type JsonRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { CoreHost } from "../../context.ts";
import type { LogKind, LogSource } from "../../social/logUpload/uploadReceipt.ts";

const KEY = "log-upload.";
const DEVICE_ID_KEY = `${KEY}device-id`;
const KEEP_UNSENT = "keep-unsent";

/** A day's instrument log, and its number within the day. */
export const NMEA_FILE = /^(\d{4}-\d\d-\d\d)-(\d{3,6})\.nmea$/;
export const DAY_FILE = /^\d{4}-\d\d-\d\d(?:-\d{3,6})?\.(?:jsonl|nmea)$/;

export const stemOf = (name: string): string => name.replace(/\.[^.]*$/, "");

/** A log file as the phone lists it. */
export interface LogFileFacts {
  readonly name: string;
  readonly bytes: number;
  /** Wall-clock milliseconds of its last change. */
  readonly modified: number;
  readonly kind?: string;
  /** What the phone itself knows. */
  readonly uploaded?: boolean;
}

export function readLogFiles(value: unknown): LogFileFacts[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((file: unknown) => {
    if (!isRecord(file) || typeof file.name !== "string" || !isFiniteNumber(file.bytes)) return [];
    const { name, bytes, modified, kind, uploaded } = file;
    return {
      ...{ name, bytes, modified: isFiniteNumber(modified) ? modified : 0 },
      ...(typeof kind === "string" && { kind }),
      ...(typeof uploaded === "boolean" && { uploaded }),
    };
  });
}

export class UploadLedger {
  private readonly kv: CoreHost;

  constructor(kv: CoreHost) {
    this.kv = kv;
  }

  /** Throws for a text that is no JSON. */
  record(kind: string, day: string): JsonRecord | null {
    const text = this.kv.kvGet(`${KEY}${kind}.${day}`);
    const record: unknown = text ? JSON.parse(text) : null;
    return isRecord(record) ? record : null;
  }

  mark(kind: string, day: string, record: unknown): void {
    if (!this.kv.kvPut(`${KEY}${kind}.${day}`, JSON.stringify(record ?? null))) {
      throw new Error("log upload receipt not kept");
    }
  }

  /** Logs that were not sent stay; off, every log counts as sent. */
  keepUnsent(day: "uploads" | "tapes" = "uploads"): boolean {
    return this.record("upload-policy", day)?.state === KEEP_UNSENT;
  }

  /** A file that has grown since is not uploaded. */
  uploaded(kind: string, day: string, bytes: unknown): boolean {
    const receipt = this.record(kind, day);
    return receipt !== null && receipt.sourceSize === bytes && Boolean(receipt.sha256);
  }

  /** Keeps the receipt that the core's upload hands over. */
  ledger({ kind, day, segment, value }: JsonRecord): void {
    const stem = segment ? `${String(day)}-${String(segment)}` : String(day);
    this.mark(asText(kind) ?? "nmea", stem, JSON.parse(asText(value) ?? ""));
  }

  list(files: readonly LogFileFacts[]): { readonly deviceId: string; readonly days: readonly LogSource[] } {
    const deviceId = this.deviceId();
    const byName = [...files].sort((a, b) => order(a.name, b.name));
    const of = (kind: LogKind, pattern: RegExp) =>
      byName.filter((file) => file.kind === kind && pattern.test(file.name));
    const nmea = of("nmea", NMEA_FILE)
      .map((file) => {
        const [, day = "", segment = ""] = NMEA_FILE.exec(file.name) ?? [];
        return this.source("nmea", file, day, segment);
      })
      // A stable sort: equal numbers stay in the order of their names.
      .sort((a, b) => order(a.day, b.day) || Number(a.segment) - Number(b.segment));
    const alarms = of("alarm-log", /^\d{4}-\d\d-\d\d(?:-\d{3,6})?\.jsonl$/);
    const tapes = of("tape", /\.jsonl$/);
    return {
      deviceId,
      days: [
        ...nmea,
        ...alarms.map((file) => this.source("alarm-log", file, stemOf(file.name))),
        ...tapes.map((file) => this.source("tape", file, stemOf(file.name))),
      ],
    };
  }

  private source(kind: LogKind, { name, bytes, modified }: LogFileFacts, day: string, segment?: string): LogSource {
    const state = this.record(kind, stemOf(name))?.state;
    return {
      ...{ kind, day, ...(segment !== undefined && { segment }), sourceSize: bytes },
      ...(typeof state === "string" && { ledger: state }),
      ...{ name, modified },
    };
  }

  /** Made once for this phone. */
  private deviceId(): string {
    const kept = this.kv.kvGet(DEVICE_ID_KEY);
    if (kept) return kept;
    const id = uuidv4(Uint8Array.from(this.kv.random(16)));
    if (!this.kv.kvPut(DEVICE_ID_KEY, id)) throw new Error("log device id not kept");
    return id;
  }
}

/** By code units: the order of days. */
export const order = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

function uuidv4(bytes: Uint8Array): string {
  const view = new DataView(bytes.buffer);
  view.setUint8(6, 0x40 | (view.getUint8(6) & 0x0f));
  view.setUint8(8, 0x80 | (view.getUint8(8) & 0x3f));
  return hex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
