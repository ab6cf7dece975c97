// Folders on the real disk, gone after the tests of their file.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";

const made: string[] = [];

export function madeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "quillomarn-"));
  made.push(folder);
  return folder;
}

/** A browser leaves thousands of files, and the disk may be busy. */
const REMOVE_MS = 120_000;

afterAll(() => {
  for (const folder of made.splice(0)) rmSync(folder, { recursive: true, force: true });
}, REMOVE_MS);
