// The backend's database: one file, and one transaction for everything that a request does.
import { rmSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { Refusal } from "../refusal.ts";

// The package is a CommonJS module without names that an import could find.
const sqlite = createRequire(import.meta.url)("node-sqlite3-wasm") as typeof import("node-sqlite3-wasm");

export type SqlValue = string | number | boolean | null | Uint8Array;
/**
 * By the parameter's name without its colon: `{ id }` is `:id` in the statement. One that it does not name is left out.
 * `:clock` is the present in every statement, in wall-clock milliseconds.
 */
export type SqlValues = Readonly<Record<string, SqlValue>>;

/** Another program that uses the file holds its lock for milliseconds. */
const BUSY_MS = 2000;
const REFUSALS: readonly (readonly [failed: string, status: number, code: string])[] = [
  ["UNIQUE", 409, "23505"],
  ["NOT NULL", 400, "23502"],
  ["FOREIGN KEY", 400, "23503"],
  ["CHECK", 400, "23514"],
];

/** A rule takes longer to read than to follow: the statements used last stay prepared. */
const PREPARED_MAX = 400;

interface Prepared {
  readonly statement: InstanceType<typeof sqlite.Statement>;
  /** The parameters that its text names. */
  readonly names: ReadonlySet<string>;
}

export class Database {
  private readonly file: InstanceType<typeof sqlite.Database>;
  /** By their text, the one used last at the end. */
  private readonly prepared = new Map<string, Prepared>();
  private readonly now: () => number;

  constructor(path: string, now: () => number = Date.now) {
    this.now = now;
    removeOldLock(`${path}.lock`);
    this.file = new sqlite.Database(path);
    this.file.exec(`PRAGMA busy_timeout = ${BUSY_MS}; PRAGMA foreign_keys = ON`);
    this.file.exec("CREATE TABLE IF NOT EXISTS schema_steps (subject TEXT PRIMARY KEY, done INTEGER NOT NULL) STRICT");
  }

  /** `Row` tells what the statement selects. Flags come as 0 and 1, and JSON as its text. */
  all<Row extends object>(sql: string, values: SqlValues = {}): Row[] {
    return this.use(sql, values, (statement, named) => statement.all(named) as Row[]);
  }

  get<Row extends object>(sql: string, values: SqlValues = {}): Row | undefined {
    // Read to its end: a statement that is left halfway keeps the file locked.
    return this.all<Row>(sql, values)[0];
  }

  /** Answers how many rows it changed. */
  run(sql: string, values: SqlValues = {}): number {
    return this.use(sql, values, (statement, named) => statement.run(named).changes);
  }

  /** All of it or nothing. Inside another one it is a part of that. Nothing may be waited for in here. */
  transact<Answer>(work: () => Answer): Answer {
    if (this.file.inTransaction) return work();
    this.file.exec("BEGIN IMMEDIATE");
    try {
      const answer = work();
      this.file.exec("COMMIT");
      return answer;
    } catch (error) {
      if (this.file.inTransaction) this.file.exec("ROLLBACK");
      throw refusalOf(error);
    }
  }

  /** Runs those steps of a subject's schema that this file has not seen. Steps are added, never changed. */
  migrate(subject: string, steps: readonly string[]): void {
    this.transact(() => {
      const done = this.get<{ done: number }>("SELECT done FROM schema_steps WHERE subject = :subject", { subject });
      for (const step of steps.slice(done?.done ?? 0)) this.file.exec(step);
      this.run("INSERT OR REPLACE INTO schema_steps VALUES (:subject, :done)", { subject, done: steps.length });
    });
  }

  close(): void {
    for (const sql of this.prepared.keys()) this.forget(sql);
    this.file.close();
  }

  private use<Answer>(
    sql: string,
    values: SqlValues,
    ask: (statement: Prepared["statement"], named: Record<string, SqlValue>) => Answer,
  ): Answer {
    const held = this.prepared.get(sql) ?? {
      statement: this.file.prepare(sql),
      names: new Set(Array.from(sql.matchAll(/:([a-z_]\w*)/gi), ([, name = ""]) => name)),
    };
    this.prepared.delete(sql);
    this.prepared.set(sql, held);
    for (const oldest of this.prepared.keys()) {
      if (this.prepared.size <= PREPARED_MAX) break;
      this.forget(oldest);
    }
    const named: Record<string, SqlValue> = {};
    for (const name of held.names) {
      const value = name === "clock" ? this.now() : Object.hasOwn(values, name) ? values[name] : undefined;
      if (value !== undefined) named[`:${name}`] = value;
    }
    try {
      return ask(held.statement, named);
    } catch (error) {
      this.forget(sql);
      throw error;
    }
  }

  private forget(sql: string): void {
    const held = this.prepared.get(sql);
    this.prepared.delete(sql);
    try {
      held?.statement.finalize();
    } catch {
      // It says once more why it failed.
    }
  }
}

/** The database's errors have no codes, only words. */
function refusalOf(error: unknown): unknown {
  if (!(error instanceof sqlite.SQLite3Error)) return error;
  const refusal = REFUSALS.find(([failed]) => error.message.startsWith(`${failed} constraint failed`));
  return refusal ? new Refusal(refusal[1], refusal[2], error.message) : error;
}

const LOOK_MS = 20;

/** A program that was killed leaves its lock behind, and nobody could open the file again. */
function removeOldLock(path: string): void {
  const heldSinceMs = () => statSync(path, { throwIfNoEntry: false })?.mtimeMs;
  const sinceMs = heldSinceMs();
  if (sinceMs === undefined) return;
  const pause = new Int32Array(new SharedArrayBuffer(4));
  const ageMs = Math.max(0, Date.now() - sinceMs);
  for (let waitMs = BUSY_MS - ageMs; waitMs > 0 && heldSinceMs() === sinceMs; waitMs -= LOOK_MS) {
    Atomics.wait(pause, 0, 0, LOOK_MS);
  }
  if (heldSinceMs() === sinceMs) rmSync(path, { recursive: true, force: true });
}
