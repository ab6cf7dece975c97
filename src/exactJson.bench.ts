// A watch state's way to the page as text: beside plain JSON, which loses infinite numbers, and beside a replacer.
import { bench, describe } from "vitest";
import { exactJson, parseExactJson } from "./exactJson.ts";

const state = Array.from({ length: 300 }, (_, i) => ({
  id: `boat ${i}`,
  name: i % 3 === 0 ? null : "Quill",
  touchSec: i % 50 === 0 ? Number.POSITIVE_INFINITY : i,
  track: Array.from({ length: 100 }, (_, k) => k * 1.37 + i),
}));

const replaced = (_: string, value: unknown) =>
  typeof value === "number" && !Number.isFinite(value) ? { lost: String(value) } : value;

describe("300 boats to text", () => {
  bench("exactly", () => {
    exactJson(state);
  });
  bench("plainly", () => {
    JSON.stringify(state);
  });
  bench("with a replacer", () => {
    JSON.stringify(state, replaced);
  });
});

describe("300 boats from text", () => {
  const [exact, plain] = [exactJson(state), JSON.stringify(state)];
  bench("exactly", () => {
    parseExactJson(exact);
  });
  bench("plainly", () => {
    JSON.parse(plain);
  });
});
