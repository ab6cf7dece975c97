// The store's files in the browser's private storage for this site.
import type { StoreFiles } from "../../src/coreHost/slotFileKv.ts";
import type { SlotFile } from "../../src/coreHost/slotRecord.ts";
import { whenLetGo } from "./heldFile.ts";

const DIRECTORY = "watch-core";
const NAMES = ["watch-core-kv-a", "watch-core-kv-b", "watch-core-kv-room"] as const;

export interface PrivateSlots {
  readonly files: StoreFiles;
  /** Lets others open them. */
  close(): void;
}

/** This browser keeps no private files for the page. */
export class NoPrivateFiles extends Error {}

/** Fails while another worker holds them, and where there is no such storage. */
export async function openPrivateSlots(): Promise<PrivateSlots> {
  const directory = await privateDirectory();
  const handles: FileSystemSyncAccessHandle[] = [];
  const close = () => {
    for (const handle of handles) handle.close();
  };
  try {
    for (const name of NAMES) handles.push(await openFile(directory, name));
  } catch (error) {
    close();
    throw error;
  }
  const [first, second, room] = handles.map(slotFile);
  if (first === undefined || second === undefined || room === undefined) throw new NoPrivateFiles();
  return { files: [first, second, room], close };
}

async function privateDirectory(): Promise<FileSystemDirectoryHandle> {
  if (typeof FileSystemFileHandle === "undefined" || !("createSyncAccessHandle" in FileSystemFileHandle.prototype)) {
    throw new NoPrivateFiles("no synchronous files");
  }
  let root: FileSystemDirectoryHandle;
  try {
    root = await navigator.storage.getDirectory();
  } catch (error) {
    // Private browsing refuses it.
    throw new NoPrivateFiles("no private storage", { cause: error });
  }
  return root.getDirectoryHandle(DIRECTORY, { create: true });
}

async function openFile(directory: FileSystemDirectoryHandle, name: string): Promise<FileSystemSyncAccessHandle> {
  const file = await directory.getFileHandle(name, { create: true });
  return whenLetGo(() => file.createSyncAccessHandle());
}

const slotFile = (handle: FileSystemSyncAccessHandle): SlotFile => ({
  getSize: () => handle.getSize(),
  read: (buffer, at) => handle.read(buffer as Uint8Array<ArrayBuffer>, { at }),
  write: (bytes, at) => handle.write(bytes as Uint8Array<ArrayBuffer>, { at }),
  truncate: (length) => handle.truncate(length),
  flush: () => handle.flush(),
});
