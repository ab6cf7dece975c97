// Slot files over open file descriptors.
import { closeSync, constants, fstatSync, fsyncSync, ftruncateSync, openSync, readSync, writeSync } from "node:fs";
import { join } from "node:path";
import type { StoreFiles } from "../src/coreHost/slotFileKv.ts";
import type { SlotFile } from "../src/coreHost/slotRecord.ts";

const SLOT_NAMES = ["watch-core-kv-a", "watch-core-kv-b", "watch-core-kv-room"] as const;

export interface SlotFiles {
  readonly files: StoreFiles;
  close(): void;
}

export function fdFile(fd: number): SlotFile {
  return {
    getSize: () => fstatSync(fd).size,
    read: (buffer, at) => whole(buffer, (done) => readSync(fd, buffer, done, buffer.length - done, at + done)),
    write: (bytes, at) => whole(bytes, (done) => writeSync(fd, bytes, done, bytes.length - done, at + done)),
    truncate: (length) => ftruncateSync(fd, length),
    flush: () => fsyncSync(fd),
  };
}

/** The system may move fewer bytes than asked for at once. */
function whole(buffer: Uint8Array, move: (done: number) => number): number {
  let done = 0;
  while (done < buffer.length) {
    const moved = move(done);
    if (moved === 0) break;
    done += moved;
  }
  return done;
}

/**
 * Opens the files of a directory, created when missing and never emptied, for their owner alone: they hold the keys
 * and sessions of this device.
 */
export function openSlotFiles(directory: string): SlotFiles {
  const fds: number[] = [];
  const close = () => {
    for (const fd of fds.splice(0)) {
      try {
        closeSync(fd);
      } catch {
        // Nothing was held back: every write was flushed.
      }
    }
  };
  const open = (name: string) => {
    const fd = openSlot(join(directory, name));
    fds.push(fd);
    return fdFile(fd);
  };
  try {
    const files = [open(SLOT_NAMES[0]), open(SLOT_NAMES[1]), open(SLOT_NAMES[2])] as const;
    flushDirectory(directory);
    return { files, close };
  } catch (error) {
    close();
    throw error;
  }
}

function openSlot(path: string): number {
  try {
    // Not "a+": on Linux such a file takes every write at its end, whatever the offset.
    return openSync(path, constants.O_RDWR | constants.O_CREAT, 0o600);
  } catch (error) {
    try {
      // A worn memory card takes no more writes. Whoever writes hears it, and what is kept can be read.
      return openSync(path, constants.O_RDONLY);
    } catch {
      throw error;
    }
  }
}

/** Without it a power cut may take a new file away with all that was flushed into it. */
function flushDirectory(directory: string): void {
  let fd: number | undefined;
  try {
    fd = openSync(directory, constants.O_RDONLY);
    fsyncSync(fd);
  } catch {
    // Windows opens no directories, and needs none of this.
  } finally {
    if (fd !== undefined) closeSync(fd);
  }
}
