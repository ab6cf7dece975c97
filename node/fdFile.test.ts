import { constants } from "node:fs";
import { expect, test, vi } from "vitest";
import { SlotFileKv } from "../src/coreHost/slotFileKv.ts";
import { madeFolder } from "../test/made/madeFolder.ts";
import { openSlotFiles } from "./fdFile.ts";

/** The memory card is worn: it takes no more writes. */
const card = vi.hoisted(() => ({ isWorn: false }));
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const openSync: typeof fs.openSync = (path, flags, mode) => {
    if (card.isWorn && flags !== constants.O_RDONLY) throw new Error("EROFS: read-only file system");
    return fs.openSync(path, flags, mode);
  };
  return { ...fs, openSync };
});

test("a store that can no longer be written is still read, and keeps nothing new", () => {
  const folder = madeFolder();
  const before = openSlotFiles(folder);
  expect(new SlotFileKv(before.files).put("anchor", "down")).toBe(true);
  before.close();
  card.isWorn = true;
  const { files, close } = openSlotFiles(folder);
  const store = new SlotFileKv(files);
  expect([store.get("anchor"), store.put("anchor", "up"), store.get("anchor")]).toEqual(["down", false, "down"]);
  close();
});
