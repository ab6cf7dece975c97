// One text for equal values, whatever the order of their fields: for comparing them and for digests.
import type { JsonRecord } from "./json.ts";

/** JSON text without white space, the fields of every record in the order of their names by code unit. */
export function stableStringify(value: unknown): string {
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(",")}]`;
  const record = value as JsonRecord;
  let fields = "";
  for (const name of Object.keys(record).sort()) {
    const field = record[name];
    if (field !== undefined) fields += `${fields && ","}${JSON.stringify(name)}:${stableStringify(field)}`;
  }
  return `{${fields}}`;
}
