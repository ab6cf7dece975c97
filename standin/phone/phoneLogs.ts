// The phone's log files. What is written, when a new file begins and which ones go, the log policy says.
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, statfsSync, statSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../src/errorMessage.ts";
import { asText, isRecord, type JsonRecord, listOf, recordOf, recordsOf } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { LOG_LIMITS } from "../../src/watch/host/log/logLimits.ts";
import type { HostClock } from "../../src/watch/host/shell/hostClock.ts";
import { appendWhole } from "./appendWhole.ts";

export interface PhoneLogsOptions {
  /** The log policy: answers a request by its `op`, or throws. */
  readonly ask: (request: JsonRecord) => unknown;
  readonly folder: string;
  readonly clock: HostClock;
  readonly warn: (words: string) => void;
}

/** Each log's name for the policy, the folder and upload name, and how its files end. */
const LOGS = {
  alarm: { kind: "alarm-log", end: ".jsonl" },
  tape: { kind: "tape", end: ".jsonl" },
  nmea: { kind: "nmea", end: ".nmea" },
} as const;

/** The most that the page reads at a time, unless it says so. */
const SLICE_BYTES = 2 ** 20;
const SLICE_LINES = 1000;

const numberOr = (value: unknown, usual: number): number => (isFiniteNumber(value) ? value : usual);

type LogName = keyof typeof LOGS;

interface OpenFile {
  readonly name: string;
  bytes: number;
}

export class PhoneLogs {
  private readonly options: PhoneLogsOptions;
  private readonly open = new Map<LogName, OpenFile>();
  /** Of the steps since the last row of costs, by the name of their kind: how many, and how long in all and at most. */
  private steps = new Map<string, [count: number, ns: number, longestNs: number]>();
  private costDueM = 0;
  /** The most bytes of a file. */
  private readonly most = new Map<LogName, number>();

  constructor(options: PhoneLogsOptions) {
    this.options = options;
    for (const log of Object.keys(LOGS) as LogName[]) {
      mkdirSync(this.folderOf(log), { recursive: true, mode: 0o700 });
      this.ask({ op: "open", id: log, kind: log });
      this.most.set(log, Number(this.ask({ op: "segmentBytes", id: log })));
    }
    this.costDueM = Number(this.ask({ op: "cost.begin", id: "alarm", m: this.now().m, cpu: cpuNs() }));
  }

  /** A log row of the core, its loop, the page or the phone itself. `t`: when it was, where that is not now. */
  event(kind: unknown, data: JsonRecord, { source = "phone", t }: { source?: string; t?: unknown } = {}): void {
    this.guarded(() => {
      const now = { ...this.now(), ...(isFiniteNumber(t) && { t }) };
      // As it crosses to a script, whatever its keys are called.
      const request = { op: "event", id: "alarm", ...now, kind, source, data: JSON.parse(JSON.stringify(data)) };
      for (const { line } of recordsOf(this.ask(request))) this.append("alarm", String(line));
    });
  }

  /** Whole lines of an alarm log for the page, from a position on or back from it; or the names of all. */
  read({ name, from, back, lines, bytes, lineBytes }: JsonRecord): JsonRecord {
    if (name === undefined) return { names: this.filesOf("alarm").map((file) => file.name) };
    const whole = this.bytesOf("alarm", String(name));
    const isBack = back === true;
    const at = numberOr(from, isBack ? whole.length : 0);
    const most = { lines: numberOr(lines, SLICE_LINES), bytes: numberOr(bytes, SLICE_BYTES) };
    const first = isBack ? Math.max(0, at - most.bytes) : at;
    const cut = isBack && first > 0 ? whole.indexOf("\n", first) + 1 : first;
    const all = whole.toString("utf8", cut, isBack ? at : at + most.bytes).split("\n");
    const ended = all.slice(0, -1);
    const taken = isBack ? ended.slice(-most.lines) : ended.slice(0, most.lines);
    const length = taken.reduce((sum, line) => sum + Buffer.byteLength(line) + 1, 0);
    const [start, end] = isBack ? [at - length, at] : [at, at + length];
    const read = taken.filter((line) => line.length <= numberOr(lineBytes, SLICE_BYTES));
    return { lines: read, start, end, more: isBack ? start > 0 : end < whole.length };
  }

  /** The whole of a log file; nothing where there is no such file. */
  bytesOf(log: LogName, name: string): Buffer {
    const isKnown = this.filesOf(log).some((file) => file.name === name);
    return isKnown ? readFileSync(join(this.folderOf(log), name)) : Buffer.alloc(0);
  }

  /** A step of the core. */
  step(input: string, output: string | null, error: string | null): void {
    this.guarded(() => {
      // The file first: a new one begins with a whole row.
      this.fileFor("tape");
      const line = String(this.ask({ op: "tape", id: "tape", ...this.now(), input, output, error }));
      try {
        this.append("tape", line);
      } catch (failure) {
        // The next one must not tell only what changed since a line that is not there.
        this.ask({ op: "tape.reset", id: "tape" });
        throw failure;
      }
    });
  }

  /** What keeps the phone awake now, by the ledger's names. */
  holds(modes: Readonly<Record<string, number>>): void {
    for (const [key, mode] of Object.entries(modes)) this.ask({ op: "power.hold", key, mode, m: this.now().m });
  }

  /** "tick" may be asked often: a row comes every ten minutes. "battery" has one where the charger came or went. */
  power(why: "start" | "tick" | "battery" | "stop", facts: JsonRecord): void {
    const { m } = this.now();
    if (why === "start") this.ask({ op: "power.start", m });
    const { row } = recordOf(this.ask({ op: "power.sample", why, m, facts }));
    if (isRecord(row)) this.event("power-ledger", row);
  }

  /** A step of that kind took so long. Each minute a row tells where the processor's time went. */
  cost(kind: string, ms: number): void {
    const name = String(this.ask({ op: "cost.kind", id: "alarm", kind }));
    const [count, ns, longestNs] = this.steps.get(name) ?? [0, 0, 0];
    const tookNs = ms * 1e6;
    this.steps.set(name, [count + 1, ns + tookNs, Math.max(longestNs, tookNs)]);
    const { m } = this.now();
    if (m < this.costDueM) return;
    // This phone counts none of its own stages, timers and wakes.
    const none = Array.from({ length: LOG_LIMITS.costTimers }, () => [0, 0, 0]);
    const facts = [...none, 0, [0, 0], ...this.steps.values()];
    const { row, nextDueMs } = recordOf(this.ask({ op: "cost.sample", id: "alarm", m, cpu: cpuNs(), facts }));
    this.steps = new Map();
    this.costDueM = Number(nextDueMs);
    if (isRecord(row)) this.event("core-cost", row);
  }

  /** What an instrument said. */
  sentence(sentence: string): void {
    this.guarded(() => this.append("nmea", `${this.options.clock.now()} ${sentence}`));
  }

  /** Performs a "log-upload" request of the core. Answers its input. */
  async upload({ id, action, opts }: JsonRecord): Promise<JsonRecord> {
    try {
      const result = action === "list" ? this.ask({ op: "upload.list", files: this.files() }) : await this.take(opts);
      return { kind: "log-upload", id, ok: true, result };
    } catch (error) {
      return { kind: "log-upload", id, ok: false, error: errorMessage(error) };
    }
  }

  private async take(opts: unknown): Promise<JsonRecord> {
    const step = recordOf(opts);
    if (step.action === "ledger") return { kept: this.ask({ op: "upload.ledger", step }) };
    // Only a file of the list: the name came from outside the phone's program.
    const file = this.files().find(({ name, kind }) => name === step.name && kind === step.kind);
    if (!file) throw new Error("no such log");
    const bytes = readFileSync(join(this.options.folder, file.kind, file.name));
    const [offset, length] = [Number(step.offset), Number(step.length)];
    const range = bytes.subarray(offset, offset + length);
    if (range.length !== length) throw new Error("the log is shorter");
    if (step.action === "put") return this.put(step, range);
    const prefixSha256 = sha256(bytes.subarray(0, offset));
    if (length === 0) return { meta: { prefixSha256 } };
    const endSha256 = sha256(bytes.subarray(0, offset + length));
    return { meta: { prefixSha256, sha256: sha256(range), endSha256, lastNewline: range.lastIndexOf(10) + 1 } };
  }

  private async put({ url, headers, timeoutMs }: JsonRecord, range: Buffer): Promise<JsonRecord> {
    const signal = AbortSignal.timeout(Number(timeoutMs));
    const sent = headers as Readonly<Record<string, string>>;
    const { ok, status } = await fetch(String(url), {
      method: "PUT",
      headers: sent,
      body: new Uint8Array(range),
      signal,
    });
    if (!ok) throw new Error(`the storage answered ${status}`);
    return {};
  }

  private ask(request: JsonRecord): unknown {
    return this.options.ask(request);
  }

  private now(): { readonly t: number; readonly m: number } {
    const { clock } = this.options;
    return { t: clock.now(), m: clock.mono() };
  }

  /** A log that cannot be written never stops the watch. */
  private guarded(write: () => void): void {
    try {
      write();
    } catch (error) {
      this.options.warn(`a log was not written: ${errorMessage(error)}`);
    }
  }

  private append(log: LogName, line: string): void {
    const file = this.fileFor(log);
    const text = `${line}\n`;
    appendWhole(join(this.folderOf(log), file.name), text);
    file.bytes += Buffer.byteLength(text);
  }

  /** The file of this day, or its next piece when it is full. */
  private fileFor(log: LogName): OpenFile {
    const day = new Date(this.options.clock.now()).toISOString().slice(0, 10);
    const before = this.open.get(log);
    if (before?.name.startsWith(day) && before.bytes < (this.most.get(log) ?? 0)) return before;
    const pieces = readdirSync(this.folderOf(log)).filter((name) => name.startsWith(day));
    const last = Math.max(0, ...pieces.map((name) => Number(/-(\d+)\.\w+$/.exec(name)?.[1])));
    const file = { name: `${day}-${String(last + 1).padStart(3, "0")}${LOGS[log].end}`, bytes: 0 };
    this.open.set(log, file);
    if (log === "tape") this.ask({ op: "tape.reset", id: log });
    this.prune(log, file.name);
    return file;
  }

  private prune(log: LogName, active: string): void {
    const files = this.filesOf(log);
    const { bavail, bsize } = statfsSync(this.options.folder);
    const disk = { freeBytes: bavail * bsize };
    const gone = listOf(this.ask({ op: "prune", id: log, t: this.options.clock.now(), active, files, ...disk }));
    for (const name of gone) rmSync(join(this.folderOf(log), String(name)), { force: true });
    if (gone.length === 0) return;
    for (const lost of listOf(this.ask({ op: "prune.lost", id: log }))) {
      const line = asText(lost) ?? "";
      this.options.warn(line);
      // Of the other logs it is a row, for whoever looks for the file later.
      if (log !== "nmea") this.guarded(() => this.append("alarm", line));
    }
  }

  private folderOf(log: LogName): string {
    return join(this.options.folder, LOGS[log].kind);
  }

  private files() {
    return (Object.keys(LOGS) as LogName[]).flatMap((log) => this.filesOf(log));
  }

  private filesOf(log: LogName) {
    const folder = this.folderOf(log);
    return readdirSync(folder).map((name) => {
      const { size, mtimeMs } = statSync(join(folder, name));
      return { name, kind: LOGS[log].kind, bytes: size, modified: mtimeMs };
    });
  }
}

/** The processor's time that this program has had. */
const cpuNs = (): number => {
  const { user, system } = process.cpuUsage();
  return (user + system) * 1000;
};

const sha256 = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");
