/*
 * Puts small rows through sanitizeRecord and mostly compares the whole result, so a field that
 * slips through unmasked or gets lost fails the case. The cases go from masking by key and path,
 * over the cutting of addresses, to the limits on fields, items, text and depth.
 */
import { expect, test } from "vitest";
import { cleanText, sanitizeRecord } from "./sanitize.ts";

/**
 * The default kind holds no "mark", so in most cases only a nested key can bring a value under the
 * rule for chart marks.
 */
const clean = (data: Record<string, unknown>, kind = "anchor-set") => sanitizeRecord(kind, data);

test("secrets and people's own words never reach a log", () => {
  const mark = { name: "Our cove", Notes: "quiet", text: "hi", subtext: "kept", lat: 46.8 };
  expect(clean({ apiKey: "x", refreshTokens: ["a"], deep: { Session_id: 4 }, mark })).toEqual({
    apiKey: "[redacted]",
    refreshTokens: "[redacted]",
    deep: { Session_id: "[redacted]" },
    mark: { name: "[redacted]", Notes: "[redacted]", text: "[redacted]", subtext: "kept", lat: 46.8 },
  });
  // The kind is the first part of the path: "anchor-set.name" keeps the name, "user-mark.name"
  // masks it.
  expect(clean({ name: "Skerry" })).toEqual({ name: "Skerry" });
  expect(clean({ name: "Skerry" }, "user-mark")).toEqual({ name: "[redacted]" });
});

test("web addresses in texts lose what opens private things", () => {
  // The closing quote ends the match and so stays in the text, and "x?y#z" has no scheme, so it is
  // left whole.
  const message = 'Failed: "https://a.example/storage/p/t.jpg?token=abc&x=1", see wss://b.example/live#key and x?y#z';
  const cleaned = 'Failed: "https://a.example/storage/p/t.jpg", see wss://b.example/live and x?y#z';
  expect(clean({ message, stack: "at f (https://a.example/app.js?v=2:1:5)" })).toEqual({
    message: cleaned,
    stack: "at f (https://a.example/app.js)",
  });
  // Cut first: an address at the end of a long text must not keep half of its key.
  const long = `${"x".repeat(1000)} https://a.example/?${"k".repeat(99)}`;
  // What remains is 1000 + 1 + 18 = 1019 characters, under the limit of 1024, so no cut mark
  // follows.
  expect(clean({ long }).long).toBe(`${"x".repeat(1000)} https://a.example/`);
});

test("rows stay small and plain", () => {
  const many = Object.fromEntries(Array.from({ length: 65 }, (_, i) => [`f${i}`, i]));
  // The count is 65 again because 64 fields are kept and "_truncated" takes the place of f64.
  expect(Object.entries(clean(many))).toHaveLength(65);
  expect(clean(many)).toMatchObject({ f63: 63, _truncated: true });
  const list = Array.from({ length: 65 }, (_, i) => i);
  expect(clean({ list }).list).toEqual([...list.slice(0, 64), "[truncated]"]);
  expect(clean({ long: "x".repeat(1025), nul: "a\0b", none: undefined, far: Infinity, big: 5n })).toEqual({
    ...{ long: `${"x".repeat(1024)}...[truncated]`, nul: "a b", none: null, far: null, big: "5" },
  });
  let nested: unknown = "leaf";
  for (let i = 0; i < 7; i += 1) nested = { n: nested };
  // The value holds eight records, one in the other. The seventh is still written, at depth 6, and
  // the eighth becomes the mark, so "leaf" is never reached.
  expect(JSON.stringify(clean({ n: nested }))).toBe(`${'{"n":'.repeat(7)}"[truncated]"${"}".repeat(7)}`);
  // JSON.parse makes "__proto__" an own field, where an object literal would set the prototype.
  // The name that is only a line break trims to nothing and takes the fallback.
  const odd = clean(JSON.parse('{"__proto__": 1, "\\n": 2}'));
  expect(Object.entries(odd)).toEqual([
    ["__proto__", 1],
    ["field", 2],
  ]);
  expect([cleanText("  a\nb ", "x"), cleanText("   ", "event")]).toEqual(["a b", "event"]);
});
