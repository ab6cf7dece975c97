// Databases of the browser: opening them once, small key-value stores, and what a failure is called.
import { type DBSchema, type IDBPDatabase, type IDBPTransaction, openDB, type StoreNames, wrap } from "idb";
import { askForRoom, isDiskFull } from "./roomForRecords.ts";

/** For writes of what cannot be fetched or made again: they count once they are on the disk. */
export const STRICT_DURABILITY = { durability: "strict" } as const satisfies IDBTransactionOptions;
export type Durability = NonNullable<IDBTransactionOptions["durability"]>;

/** Resolves when everything written in it stands. */
export async function transactionDone(transaction: {
  readonly done: Promise<void>;
  readonly error: DOMException | null;
}): Promise<void> {
  try {
    await transaction.done;
  } catch (error) {
    // Without an error of its own the transaction was given up by a call of `abort`.
    if (transaction.error) throw transaction.error;
    throw new Error("IndexedDB transaction aborted", { cause: error });
  }
}

interface OpenTransaction {
  readonly durability?: IDBTransactionDurability;
  readonly done: Promise<void>;
  readonly error: DOMException | null;
  abort(): void;
}

/** The work's result once everything that it wrote stands. If it throws, all of it is taken back. */
export async function inTransaction<Result>(
  transaction: OpenTransaction,
  work: () => Promise<Result>,
): Promise<Result> {
  const done = transactionDone(transaction);
  done.catch(() => undefined);
  try {
    const result = await work();
    await done;
    return result;
  } catch (error) {
    try {
      transaction.abort();
    } catch {
      // It ended by itself.
    }
    const isFull = isDiskFull(error) || isDiskFull(transaction.error);
    if (isFull && transaction.durability === STRICT_DURABILITY.durability) askForRoom();
    throw error;
  }
}

export type Upgrade<Schema extends DBSchema | unknown = unknown> = (
  database: IDBPDatabase<Schema>,
  transaction: IDBPTransaction<Schema, StoreNames<Schema>[], "versionchange">,
  oldVersion: number,
) => void | Promise<void>;

export interface OpenOptions<Schema extends DBSchema | unknown = unknown> {
  /** What a failure without words of its own is called. */
  readonly failed?: string;
  /** Fail with these words when another page holds an older version open; without them the opening waits. */
  readonly blocked?: string;
  /** Runs on each fresh connection, before anyone uses it. */
  readonly onOpen?: (database: IDBPDatabase<Schema>) => void | Promise<void>;
}

export type Opener<Schema extends DBSchema | unknown = unknown> = () => Promise<IDBPDatabase<Schema>>;

/** Every caller gets the same connection. It closes for another page's newer version; the next call opens anew. */
export function openVersionedDb<Schema extends DBSchema | unknown = unknown>(
  name: string,
  version: number,
  upgrade: Upgrade<Schema>,
  options: OpenOptions<Schema> = {},
): Opener<Schema> {
  let opened: Promise<IDBPDatabase<Schema>> | undefined;
  return () => {
    if (opened) return opened;
    const opening = openOnce(name, version, upgrade, options, () => {
      if (opened === opening) opened = undefined;
    });
    opened = opening;
    return opening;
  };
}

async function openOnce<Schema extends DBSchema | unknown>(
  name: string,
  version: number,
  upgrade: Upgrade<Schema>,
  { failed, blocked, onOpen }: OpenOptions<Schema>,
  forget: () => void,
): Promise<IDBPDatabase<Schema>> {
  let refuse: ((error: Error) => void) | undefined;
  const refused = new Promise<never>((_, reject) => {
    refuse = reject;
  });
  const opening = openDB<Schema>(name, version, {
    upgrade: (database, oldVersion, _, transaction) => upgrade(database, transaction, oldVersion),
    blocked: () => {
      if (blocked !== undefined) refuse?.(new Error(blocked));
    },
    blocking: (_old, _new, event) => {
      forget();
      if (event.target instanceof IDBDatabase) event.target.close();
    },
    terminated: forget,
  });
  try {
    const database = await Promise.race([opening, refused]);
    await onOpen?.(database);
    return database;
  } catch (error) {
    forget();
    // One that opens after all would hold up the next version.
    opening.then(
      (late) => late.close(),
      () => undefined,
    );
    if (error instanceof Error && error.message !== "") throw error;
    throw new Error(failed ?? "IndexedDB request failed", { cause: error });
  }
}

/** Values under text keys. A write answers whether it stands; a read that fails throws. */
export interface KvStore {
  get(key: string): Promise<unknown>;
  keys(): Promise<string[]>;
  values(): Promise<unknown[]>;
  entries(): Promise<[key: string, value: unknown][]>;
  put(key: string, value: unknown): Promise<boolean>;
  putAll(pairs: Iterable<readonly [key: string, value: unknown]>): Promise<boolean>;
  delete(...keys: readonly string[]): Promise<boolean>;
}

interface KvSchema extends DBSchema {
  kv: { key: IDBValidKey; value: unknown };
}
type KvTransaction<Mode extends IDBTransactionMode> = IDBPTransaction<KvSchema, ["kv"], Mode>;

/** Opened for each operation alone, so that it never stands in anyone's way. */
export function openKvStore(
  name: string,
  factory: IDBFactory | undefined,
  durability: Durability = "default",
): KvStore {
  const run = async <Mode extends "readonly" | "readwrite", Result>(
    mode: Mode,
    work: (transaction: KvTransaction<Mode>) => Promise<Result>,
  ): Promise<Result> => {
    if (!factory) throw new Error("No IndexedDB here");
    const request = factory.open(name, 1);
    request.addEventListener("upgradeneeded", () => request.result.createObjectStore("kv"));
    const database = (await wrap(request)) as unknown as IDBPDatabase<KvSchema>;
    try {
      const transaction = database.transaction("kv", mode, { durability });
      return await inTransaction(transaction, () => work(transaction));
    } finally {
      database.close();
    }
  };
  const write = (work: (transaction: KvTransaction<"readwrite">) => Promise<unknown>): Promise<boolean> =>
    run("readwrite", work).then(
      () => true,
      () => false,
    );
  const putAll: KvStore["putAll"] = (pairs) =>
    write(({ store }) => Promise.all(Array.from(pairs, async ([key, value]) => store.put(value, key))));
  const keys = async () => (await run("readonly", ({ store }) => store.getAllKeys())).map(String);
  const values = () => run("readonly", ({ store }) => store.getAll());
  return {
    get: (key) => run("readonly", ({ store }) => store.get(key)),
    keys,
    values,
    entries: () =>
      run("readonly", async ({ store }) => {
        const [names, held] = await Promise.all([store.getAllKeys(), store.getAll()]);
        return names.map((key, i): [string, unknown] => [String(key), held[i]]);
      }),
    put: (key, value) => putAll([[key, value]]),
    putAll,
    delete: (...gone) => write(({ store }) => Promise.all(gone.map((key) => store.delete(key)))),
  };
}
