/*
 * Opens the store's three files through stubs of the browser's private storage, the first of which
 * tells two impossible sizes before a real one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { openPrivateSlots } from "./privateFiles.ts";

afterEach(() => vi.unstubAllGlobals());

/** A file that tells these sizes, one each time it is opened. Two cannot have it open. */
function madeFile(sizes: number[]) {
  let isOpen = false;
  const createSyncAccessHandle = async () => {
    // A plain error is not tried again, so a handle left open between tries fails the test.
    if (isOpen) throw new Error("still open");
    isOpen = true;
    const size = sizes.shift();
    const close = () => {
      isOpen = false;
    };
    return { getSize: () => size, close };
  };
  return { createSyncAccessHandle };
}

test("a file whose size is nonsense while an earlier worker lets it go is opened again", async () => {
  // openPrivateSlots looks for createSyncAccessHandle on this prototype before it asks for the
  // directory.
  vi.stubGlobal("FileSystemFileHandle", { prototype: madeFile([]) });
  const getFileHandle = async (name: string) => madeFile(name.endsWith("-a") ? [2 ** 64, -1, 7] : [0]);
  // The directory answers for its own subdirectory too.
  const directory = { getDirectoryHandle: async () => directory, getFileHandle };
  vi.stubGlobal("navigator", { storage: { getDirectory: async () => directory } });
  const { files } = await openPrivateSlots();
  expect(files.map((file) => file?.getSize())).toEqual([7, 0, 0]);
});
