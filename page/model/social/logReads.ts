// Log entries as the backend has them: each one, and those of a boat or a person, kept while the page is open.
import { recordsOf } from "../../../src/json.ts";
import { type LogEntry, logEntryTitle, parseLogEntry } from "../../../src/social/logbookEntry.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend, isNoList } from "../../backend/backendCall.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { blocksChanged } from "../account/blockedPeople.ts";
import { onOtherAccount } from "../account/otherAccount.ts";
import type { Outcome } from "../outcome.ts";

/** Whose entries. */
export type LogOwner = { readonly vessel: string } | { readonly person: string };

const keyOf = (owner: LogOwner): string => ("vessel" in owner ? `vessel ${owner.vessel}` : `person ${owner.person}`);

export class LogReads {
  private readonly call: CallBackend;
  private readonly listeners = new Listeners<void>();
  private logs = new Map<string, readonly LogEntry[]>();
  private entries = new Map<string, LogEntry>();
  private readonly asked = new Set<string>();
  /** Of each owner the last read counts. */
  private readonly latest = new Map<string, object>();
  /** What was asked before a deletion still has the entry. */
  private deletions = 0;

  constructor(call: CallBackend = callBackend) {
    this.call = call;
  }

  /** As last read, the newest first; null: never. */
  log(owner: LogOwner): readonly LogEntry[] | null {
    return this.logs.get(keyOf(owner)) ?? null;
  }

  /** Answers whether it came. What was read before stays when it doesn't. */
  async readLog(owner: LogOwner): Promise<boolean> {
    const { logs, deletions } = this;
    const read = {};
    this.latest.set(keyOf(owner), read);
    const args = "vessel" in owner ? { p_vessel: owner.vessel } : { p_user: owner.person };
    const { data, problem } = await this.call("log_entries", args);
    if (logs !== this.logs) return false;
    // Whoever asked later tells how it went.
    if (this.latest.get(keyOf(owner)) !== read) return true;
    if (problem || isNoList(data)) return false;
    if (deletions !== this.deletions) return this.readLog(owner);
    logs.set(
      keyOf(owner),
      recordsOf(data).flatMap((row) => parseLogEntry(row) ?? []),
    );
    this.listeners.tell();
    return true;
  }

  /** What any list or read knows of it. */
  entry(id: string): LogEntry | null {
    return this.entries.get(id) ?? [...this.logs.values()].flat().find((entry) => entry.id === id) ?? null;
  }

  /** The first question about one that is not known reads it; its answer is told to the listeners. */
  titleOf(id: string): string | null {
    const known = this.entry(id);
    if (!known && !this.asked.has(id)) {
      this.asked.add(id);
      void this.readEntry(id).catch(() => this.asked.delete(id));
    }
    return known && logEntryTitle(known);
  }

  /** Null: it is not there for this account. Fails when nobody can tell. */
  async readEntry(id: string): Promise<LogEntry | null> {
    const { entries } = this;
    const { data, problem } = await this.call("log_entry", { p_id: id });
    if (problem) throw problem;
    const entry = parseLogEntry(data);
    if (entries !== this.entries) return entry;
    if (entry) entries.set(id, entry);
    else this.drop(id);
    this.listeners.tell();
    return entry;
  }

  async delete(id: string): Promise<Outcome> {
    const { problem } = await this.call("log_entry_delete", { p_id: id });
    if (problem) return { ok: false, message: problemWords(problem) };
    this.deletions += 1;
    this.drop(id);
    this.listeners.tell();
    return { ok: true };
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  forget(): void {
    this.logs = new Map();
    this.entries = new Map();
    this.asked.clear();
    this.listeners.tell();
  }

  private drop(id: string): void {
    this.entries.delete(id);
    for (const [key, log] of this.logs) {
      this.logs.set(
        key,
        log.filter((entry) => entry.id !== id),
      );
    }
  }
}

export const logReads = new LogReads();

onOtherAccount(() => logReads.forget());
blocksChanged.add(() => logReads.forget());
