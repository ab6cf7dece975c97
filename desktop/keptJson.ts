// Small records on disk that the application can do without.
import { readFileSync, writeFileSync } from "node:fs";
import { parseJson } from "../src/json.ts";

/** Nothing where there is no such file, or none that can be read. */
export function readKept(file: string): unknown {
  try {
    return parseJson(readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
}

/** What can't be written is lost: the next run goes by the earlier record. */
export function keep(file: string, record: object): void {
  try {
    writeFileSync(file, JSON.stringify(record));
  } catch {
    // See above.
  }
}
