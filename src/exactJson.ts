// JSON text that keeps numbers that are not finite, which plain JSON turns into null.
import { isRecord, type JsonRecord, parseJson } from "./json.ts";

type Path = readonly (string | number)[];

/** Where a value holds such a number, and its name. */
type Lost = readonly [Path, string];

export function exactJson(value: unknown): string {
  const lost: Lost[] = [];
  find(value, [], lost);
  return JSON.stringify(lost.length > 0 ? { value, lost } : { value });
}

/** Nothing when the text is not of that form. */
export function parseExactJson(text: string): unknown {
  const parsed = parseJson(text);
  if (!isRecord(parsed)) return undefined;
  const { lost } = parsed;
  if (Array.isArray(lost)) for (const entry of lost) putBack(parsed, entry);
  return parsed.value;
}

function find(value: unknown, path: (string | number)[], lost: Lost[]): void {
  if (typeof value === "number") {
    if (!Number.isFinite(value)) lost.push([[...path], String(value)]);
  } else if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i += 1) within(i, value[i]);
  } else if (typeof value === "object" && value !== null) {
    for (const name in value) within(name, (value as JsonRecord)[name]);
  }
  function within(name: string | number, inner: unknown): void {
    if (typeof inner === "number" ? Number.isFinite(inner) : typeof inner !== "object") return;
    path.push(name);
    find(inner, path, lost);
    path.pop();
  }
}

function putBack(parsed: JsonRecord, entry: unknown): void {
  const [path, name] = Array.isArray(entry) ? entry : [];
  if (!Array.isArray(path)) return;
  let holder: unknown = parsed;
  let place: string | number = "value";
  for (const step of path) {
    holder = own(holder, place);
    place = typeof step === "number" ? step : String(step);
  }
  // Only where the text has a null: what comes from outside must not reach a prototype.
  if (own(holder, place) === null) (holder as Record<string | number, unknown>)[place] = Number(name);
}

function own(holder: unknown, place: string | number): unknown {
  return typeof holder === "object" && holder !== null && Object.hasOwn(holder, place)
    ? (holder as Record<string | number, unknown>)[place]
    : undefined;
}
