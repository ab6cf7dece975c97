// JSON text from outside, read without trust.

export type JsonRecord = { readonly [key: string]: unknown };

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The value if it is a text. */
export const asText = (value: unknown): string | null => (typeof value === "string" ? value : null);

/** The record; an empty one in the place of anything else. */
export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

/** The items of a list; none of anything else. */
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

/** The records among them. */
export const recordsOf = (value: unknown): readonly JsonRecord[] => listOf(value).filter(isRecord);

export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === "string");
}

/** The value of a JSON text, or nothing when the text is missing or is no JSON. */
export function parseJson(text: string | null | undefined): unknown {
  if (typeof text !== "string") return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Values within each other; what devices send to each other has a dozen. */
const NESTED_MAX = 32;

/**
 * The same for a text that another device wrote. Lists within lists without end take few bytes, and whoever walks them runs
 * out of stack: such a text gives nothing.
 */
export function parseSentJson(text: string): unknown {
  const value = parseJson(text);
  return isNestedWithin(value, NESTED_MAX) ? value : undefined;
}

function isNestedWithin(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return true;
  return levels > 0 && Object.values(value).every((inner) => isNestedWithin(inner, levels - 1));
}

/** A record as its JSON text will have it: a number that is not finite is null, at any depth. */
export function withoutInfinities(record: object): JsonRecord {
  const plain: Record<string, unknown> = {};
  for (const field of Object.keys(record)) {
    const value = (record as JsonRecord)[field];
    if (typeof value === "number") plain[field] = Number.isFinite(value) ? value : null;
    else plain[field] = isRecord(value) ? withoutInfinities(value) : value;
  }
  return plain;
}

/** Whether two plain values say the same. It ends at the first difference and makes no text. A field without a value is none. */
export function saysSame(a: unknown, b: unknown): boolean {
  if (a === b || Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a)) return Array.isArray(b) && a.length === b.length && a.every((item, i) => saysSame(item, b[i]));
  return !Array.isArray(b) && hasSameFields(a as JsonRecord, b as JsonRecord);
}

function hasSameFields(a: JsonRecord, b: JsonRecord): boolean {
  let more = 0;
  for (const field in a) {
    const value = a[field];
    if (value === undefined) continue;
    if (!saysSame(value, b[field])) return false;
    more += 1;
  }
  for (const field in b) if (b[field] !== undefined) more -= 1;
  return more === 0;
}
