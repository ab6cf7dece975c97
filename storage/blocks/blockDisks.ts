// Where the bytes of data blocks lie: private files, else a database, else memory.
import type { DBSchema } from "idb";
import type { DiskKind } from "../../src/data/blocks/blockChannel.ts";
import { type Opener, openVersionedDb, transactionDone } from "../database.ts";

type Bytes = Uint8Array<ArrayBuffer>;

/** All that a reader needs; the one host of the blocks has the whole disk. */
export interface BlockReader {
  /** Nothing when the file is not there. */
  read(id: string): Promise<Bytes | undefined>;
}

export interface BlockDisk extends BlockReader {
  readonly kind: DiskKind;
  list(): Promise<string[]>;
  size(id: string): Promise<number>;
  /** Throws what `isDiskFull` knows when there is no room. */
  write(id: string, bytes: Bytes): Promise<void>;
  /** A file that is not there counts as removed. */
  remove(id: string): Promise<void>;
}

const isNamed = (error: unknown, name: string): boolean => error instanceof Error && error.name === name;
const isMissing = (error: unknown): boolean => isNamed(error, "NotFoundError");

// Private files

const READ_TRIES = 4;

/** Throws where the browser offers no private files. */
export async function openOpfsDisk(name: string): Promise<BlockDisk> {
  const root = await navigator.storage.getDirectory();
  const directory = await root.getDirectoryHandle(name, { create: true });
  const read = async (id: string, triesLeft = READ_TRIES - 1): Promise<Bytes | undefined> => {
    try {
      const file = await (await directory.getFileHandle(id)).getFile();
      return new Uint8Array(await file.arrayBuffer());
    } catch (error) {
      // A file that is being replaced is gone for a moment, and whoever opened it before can no longer read it.
      const mayBeThere = isMissing(error) || isNamed(error, "NotReadableError");
      if (mayBeThere && triesLeft > 0) return read(id, triesLeft - 1);
      if (isMissing(error)) return undefined;
      throw error;
    }
  };
  const remove = (id: string) =>
    directory.removeEntry(id).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
    });
  return {
    kind: "opfs",
    read: (id) => read(id),
    remove,
    list: async () => {
      const ids: string[] = [];
      for await (const id of directory.keys()) ids.push(id);
      return ids;
    },
    size: async (id) => (await (await directory.getFileHandle(id)).getFile()).size,
    write: async (id, bytes) => {
      const handle = await directory.getFileHandle(id, { create: true });
      try {
        await (typeof handle.createWritable === "function" ? replaceFile : writeInPlace)(handle, bytes);
      } catch (error) {
        // Nobody may take an empty or half-written file for the block.
        await remove(id);
        throw error;
      }
    },
  };
}

/** The file changes only once everything is written. */
async function replaceFile(handle: FileSystemFileHandle, bytes: Bytes): Promise<void> {
  const stream = await handle.createWritable();
  await stream.write(bytes);
  await stream.close();
}

/** Workers alone have it. */
interface InPlace {
  createSyncAccessHandle?(): Promise<{
    truncate(size: number): void;
    write(bytes: Bytes): number;
    flush(): void;
    close(): void;
  }>;
}

/** For older browsers. A file cut short by a crash is found out by its hash when it is read. */
async function writeInPlace(handle: FileSystemFileHandle & InPlace, bytes: Bytes): Promise<void> {
  const access = await handle.createSyncAccessHandle?.();
  if (!access) throw new Error("private files cannot be written here");
  try {
    access.truncate(0);
    if (access.write(bytes) < bytes.length) throw new DOMException("file cut short", "QuotaExceededError");
    access.flush();
  } finally {
    access.close();
  }
}

// A database

interface BlockFiles extends DBSchema {
  blocks: { key: string; value: Bytes };
}

export function idbDisk(name: string): BlockDisk {
  const open: Opener<BlockFiles> = openVersionedDb(name, 1, (database) => void database.createObjectStore("blocks"));
  const read = async (id: string) => (await open()).get("blocks", id);
  const change = async (work: (store: IdbStore) => Promise<unknown>) => {
    const transaction = (await open()).transaction("blocks", "readwrite", { durability: "relaxed" });
    await Promise.all([work(transaction.store), transactionDone(transaction)]);
  };
  return {
    kind: "idb",
    read,
    list: async () => (await open()).getAllKeys("blocks"),
    size: async (id) => (await read(id))?.length ?? 0,
    write: (id, bytes) => change((store) => store.put(bytes, id)),
    remove: (id) => change((store) => store.delete(id)),
  };
}

interface IdbStore {
  put(bytes: Bytes, id: string): Promise<unknown>;
  delete(id: string): Promise<unknown>;
}

// Memory

interface MemoryAsk {
  readonly id: string;
  /** The channel to answer on: only the asker needs the bytes. */
  readonly reply: string;
}

/** Disk and host may have one name: who greets the host is no reader of the disk. */
const memoryChannel = (name: string): BroadcastChannel => new BroadcastChannel(`${name}-memory`);

/** Gone with its worker. Other contexts read it over a channel of its name. */
export function memoryDisk(name: string): BlockDisk {
  const files = new Map<string, Bytes>();
  const channel = memoryChannel(name);
  channel.onmessage = ({ data: { id, reply } }: MessageEvent<MemoryAsk>) => {
    const answer = new BroadcastChannel(reply);
    answer.postMessage(files.get(id) ?? null);
    answer.close();
  };
  return {
    kind: "memory",
    read: async (id) => files.get(id),
    list: async () => [...files.keys()],
    size: async (id) => files.get(id)?.length ?? 0,
    write: async (id, bytes) => void files.set(id, bytes),
    remove: async (id) => void files.delete(id),
  };
}

const MEMORY_ANSWER_MS = 5000;

function distantMemory(name: string): BlockReader {
  const read = (id: string) =>
    new Promise<Bytes | undefined>((resolve) => {
      const reply = `${name}-${crypto.getRandomValues(new Uint32Array(2)).join("-")}`;
      const answer = new BroadcastChannel(reply);
      const end = (bytes: Bytes | undefined) => {
        clearTimeout(timer);
        answer.close();
        resolve(bytes);
      };
      const timer = setTimeout(end, MEMORY_ANSWER_MS, undefined);
      answer.onmessage = ({ data }: MessageEvent<Bytes | null>) => end(data ?? undefined);
      const channel = memoryChannel(name);
      channel.postMessage({ id, reply } satisfies MemoryAsk);
      channel.close();
    });
  return { read };
}

/** The disk that the host writes, for readers in any context. */
export async function openBlockReader(kind: DiskKind, name: string): Promise<BlockReader> {
  if (kind === "opfs") return openOpfsDisk(name);
  return kind === "idb" ? idbDisk(name) : distantMemory(name);
}
