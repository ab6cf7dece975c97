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

/** Fails while another worker holds them, and where there is no such storage. A full device still has its watch. */
export async function openPrivateSlots(): Promise<PrivateSlots> {
  const slots = new OpenSlots(await privateRoot());
  try {
    await slots.open();
  } catch (error) {
    if (!(error instanceof DOMException && error.name === "QuotaExceededError")) {
      slots.close();
      throw error;
    }
  }
  return slots;
}

/** A file for which there was no room is empty, refuses what is written, and is made as soon as there is some. */
class OpenSlots implements PrivateSlots {
  readonly files: StoreFiles = [this.file(0), this.file(1), this.file(2)];
  private readonly root: FileSystemDirectoryHandle;
  /** In the order of their names. */
  private readonly handles: FileSystemSyncAccessHandle[] = [];
  private isOpening = false;

  constructor(root: FileSystemDirectoryHandle) {
    this.root = root;
  }

  async open(): Promise<void> {
    for (const name of NAMES.slice(this.handles.length)) this.handles.push(await openFile(this.root, name));
  }

  close(): void {
    for (const handle of this.handles) handle.close();
  }

  private file(index: number): SlotFile {
    const made = () => this.handles[index] ?? this.refuse();
    return {
      getSize: () => this.handles[index]?.getSize() ?? 0,
      read: (buffer, at) => this.handles[index]?.read(buffer as Uint8Array<ArrayBuffer>, { at }) ?? 0,
      write: (bytes, at) => {
        const written = made().write(bytes as Uint8Array<ArrayBuffer>, { at });
        // Some browsers answer a refusal with a huge number.
        return written > bytes.length ? 0 : written;
      },
      truncate: (length) => made().truncate(length),
      flush: () => made().flush(),
    };
  }

  /** The store soon tries it again: perhaps there is room by then. */
  private refuse(): never {
    if (!this.isOpening) {
      this.isOpening = true;
      const end = () => {
        this.isOpening = false;
      };
      this.open().then(end, end);
    }
    throw new Error("no room for the file");
  }
}

async function privateRoot(): Promise<FileSystemDirectoryHandle> {
  if (typeof FileSystemFileHandle === "undefined" || !("createSyncAccessHandle" in FileSystemFileHandle.prototype)) {
    throw new NoPrivateFiles("no synchronous files");
  }
  try {
    return await navigator.storage.getDirectory();
  } catch (error) {
    // Private browsing refuses it.
    throw new NoPrivateFiles("no private storage", { cause: error });
  }
}

async function openFile(root: FileSystemDirectoryHandle, name: string): Promise<FileSystemSyncAccessHandle> {
  const directory = await root.getDirectoryHandle(DIRECTORY, { create: true });
  const file = await directory.getFileHandle(name, { create: true });
  return whenLetGo(() => file.createSyncAccessHandle());
}
