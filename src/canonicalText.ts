// One text for equal values, whatever the order of their fields: for comparing them and for digests.

/** JSON text without white space, the fields of every record in the order of their names by code unit. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const fields = Object.entries(value).filter(([, field]) => field !== undefined);
  // Names are never equal, so two cases are enough.
  fields.sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${fields.map(([name, field]) => `${JSON.stringify(name)}:${stableStringify(field)}`).join(",")}}`;
}
