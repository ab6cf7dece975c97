/*
 * Times a durable write of one small value beside 100 large ones, in the slot files and as one
 * whole JSON file, and then the opening of the slot files. The store is filled while the module
 * loads, so that this work is in none of the timings.
 */
import { renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, bench, describe } from "vitest";
import { openSlotFiles } from "../../node/fdFile.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { SlotFileKv } from "./slotFileKv.ts";

const KEYS = 100;
const VALUE = "x".repeat(50_000);
const folder = madeFolder();
const slots = openSlotFiles(folder);
afterAll(() => {
  slots.close();
});

const store = new SlotFileKv(slots.files);
const values: Record<string, string> = {};
for (let i = 0; i < KEYS; i += 1) {
  store.put(`large.${i}`, VALUE);
  values[`large.${i}`] = VALUE;
}

let count = 0;
const next = () => {
  count += 1;
  return `${count}`.padEnd(400);
};

describe("a value of 400 bytes kept durably beside 5 MB of others", () => {
  bench("put into the slot files", () => {
    if (!store.put("small", next())) throw new Error("not kept");
  });
  bench("all values in one file, written anew and put in place of the old one", () => {
    values.small = next();
    const file = join(folder, "whole.json");
    // Flushed before the rename, as the slot files flush each put: both ways pay for reaching the
    // disk.
    writeFileSync(`${file}.new`, JSON.stringify(values), { flush: true });
    renameSync(`${file}.new`, file);
  });
});

describe("opening", () => {
  bench("the slot files with 5 MB live", () => {
    new SlotFileKv(slots.files);
  });
});
