// The recording of the watch core's steps: the first line of a file is a whole step, each further one only what changed.
import { isRecord, type JsonRecord } from "../../../json.ts";
import type { TapeRow } from "./tapeRedaction.ts";

const REMOVED = "$remove";

type Changing = { [field: string]: unknown };

const isSame = (a: unknown, b: unknown): boolean =>
  a === b || (typeof a === "object" && typeof b === "object" && JSON.stringify(a) === JSON.stringify(b));

/** Sets a field as plain data, also one named "__proto__". */
function set(record: Changing, field: string, value: unknown): void {
  if (field !== "__proto__") record[field] = value;
  else Object.defineProperty(record, field, { value, writable: true, enumerable: true, configurable: true });
}

const own = (record: JsonRecord, field: string): unknown => (Object.hasOwn(record, field) ? record[field] : undefined);

export function diff(before: JsonRecord, after: JsonRecord): JsonRecord {
  const delta: Changing = {};
  const removed = Object.keys(before).filter((field) => !Object.hasOwn(after, field));
  if (removed.length > 0) delta[REMOVED] = removed;
  for (const field of Object.keys(after)) {
    const [was, is] = [own(before, field), after[field]];
    if (isRecord(was) && isRecord(is)) {
      const inner = diff(was, is);
      if (Object.keys(inner).length > 0) set(delta, field, inner);
    } else if (!Object.hasOwn(before, field) || !isSame(was, is)) set(delta, field, is);
  }
  return delta;
}

function apply(row: Changing, delta: JsonRecord): void {
  const removed = delta[REMOVED];
  if (Array.isArray(removed)) for (const field of removed) delete row[String(field)];
  for (const [field, change] of Object.entries(delta)) {
    if (field === REMOVED) continue;
    const value = own(row, field);
    if (isRecord(change) && isRecord(value)) apply(value as Changing, change);
    else set(row, field, structuredCopy(change));
  }
}

/** Bare script engines have no `structuredClone`, and these are JSON values. */
const structuredCopy = <Value>(value: Value): Value =>
  value === undefined ? value : (JSON.parse(JSON.stringify(value)) as Value);

/** A sentence is one text with its time: one change a line in the place of two. */
function shortSentence(row: TapeRow): TapeRow {
  const { input } = row;
  if (!isRecord(input) || input.kind !== "nmea" || !("t" in input)) return row;
  const { kind: _kind, t, sentence, ...more } = input;
  return { ...row, input: { ...more, nmea: `${String(t)} ${String(sentence)}` } };
}

export class WatchTapeWriter {
  private before: TapeRow | undefined;

  /** The next line begins a file. */
  reset(): void {
    this.before = undefined;
  }

  /** The line of a row that nobody changes from now on. */
  take(row: TapeRow): JsonRecord {
    const { before } = this;
    const next = shortSentence(row);
    this.before = next;
    return before ? diff(before, next) : { tape: 1, row: next };
  }

  write(row: TapeRow): JsonRecord {
    return this.take(structuredCopy(row));
  }
}

export class WatchTapeReader {
  private row: Changing | undefined;

  /** The whole row that a parsed line stands for. */
  read(line: unknown): JsonRecord {
    const delta = isRecord(line) ? line : {};
    if ("tape" in delta) {
      if (delta.tape !== 1 || !isRecord(delta.row)) throw new Error("unknown watch tape header");
      this.row = structuredCopy(delta.row);
    } else {
      if (!this.row) throw new Error("watch tape missing segment header");
      apply(this.row, delta);
    }
    const { input, ...row } = structuredCopy(this.row);
    if (!isRecord(input) || typeof input.nmea !== "string") return { ...row, input };
    const { nmea, ...more } = input;
    const blank = nmea.indexOf(" ");
    const sentence = { t: Number(nmea.slice(0, blank)), kind: "nmea", sentence: nmea.slice(blank + 1) };
    return { ...row, input: { ...more, ...sentence } };
  }
}
