// Lines that are added to a file whole or not at all: on a full disk the half of one would spoil the next.
import { appendFileSync, statSync, truncateSync } from "node:fs";

const sizeOf = (path: string): number | undefined => statSync(path, { throwIfNoEntry: false })?.size;

export function appendWhole(path: string, lines: string): void {
  const before = sizeOf(path) ?? 0;
  try {
    appendFileSync(path, lines, { mode: 0o600 });
  } catch (error) {
    if ((sizeOf(path) ?? 0) > before) truncateSync(path, before);
    throw error;
  }
}
