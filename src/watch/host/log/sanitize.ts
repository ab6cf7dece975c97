// Keeps secrets and people's own words out of the logs, and every row small.
import { isRecord, type JsonRecord } from "../../../json.ts";

const MAX_FIELDS = 64;
const MAX_ITEMS = 64;
const MAX_DEPTH = 6;
const MAX_TEXT = 1024;
const CUT = "[truncated]";
const REDACTED = "[redacted]";
const SECRET = /token|secret|password|authorization|cookie|session|jwt|accesskey|apikey|api_key|credential|bearer/i;

/** Behind the path stands what opens private things: a signature, a token, the key of a link. */
const ADDRESS_END = /(\b[a-z][a-z\d+.-]*:\/\/[^\s"'<>?#]*)[?#][^\s"'<>)]*/gi;

export const withoutAddressKeys = (text: string): string =>
  text.includes("://") ? text.replace(ADDRESS_END, "$1") : text;

function clip(text: string): string {
  const clean = withoutAddressKeys(text).replaceAll("\0", " ");
  return clean.length > MAX_TEXT ? `${clean.slice(0, MAX_TEXT)}...${CUT}` : clean;
}

/** One line of bounded length; `fallback` when nothing is left of it. */
export function cleanText(text: string, fallback: string): string {
  return clip(text.trim().replace(/[\r\n]/g, " ") || fallback);
}

/** What somebody wrote on a mark of the chart is theirs. */
function isPrivate(path: string, key: string): boolean {
  if (SECRET.test(key)) return true;
  return /mark/i.test(path) && (/name|note|content/i.test(key) || /^(?:text|description)$/i.test(key));
}

/** `path`: the row's kind and the keys down to the value, joined by points. `key`: the last of them. */
export function sanitize(value: unknown, path: string, key: string, depth: number): unknown {
  if (isPrivate(path, key)) return REDACTED;
  if (value === null || value === undefined) return null;
  if (typeof value === "boolean") return value;
  if (typeof value === "number") return Number.isFinite(value) ? value : null;
  if (typeof value === "string") return clip(value);
  const isList = Array.isArray(value);
  if (!isList && !isRecord(value)) return clip(String(value));
  if (depth >= MAX_DEPTH) return CUT;
  if (!isList) return sanitizeRecord(path, value, depth + 1);
  const items = value.slice(0, MAX_ITEMS).map((item: unknown) => sanitize(item, path, key, depth + 1));
  return value.length > MAX_ITEMS ? [...items, CUT] : items;
}

export function sanitizeRecord(path: string, record: JsonRecord, depth = 0): JsonRecord {
  const clean: [string, unknown][] = [];
  for (const [name, value] of Object.entries(record)) {
    if (clean.length === MAX_FIELDS) {
      clean.push(["_truncated", true]);
      break;
    }
    const key = cleanText(name, "field");
    clean.push([key, sanitize(value, `${path}.${key}`, key, depth)]);
  }
  // Also a field named "__proto__" is an ordinary one.
  return Object.fromEntries(clean);
}
