// Every word on a screen comes from a table: one that is written into a template stays English in every language.
import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { parseSync } from "vite";
import { expect, test } from "vitest";

const PAGE = fileURLToPath(new URL("../page/", import.meta.url));
/** Stands where a template has a value. */
const VALUE = "\u0001";
const WORD = /\p{L}{2}/u;
const SHOWN_ATTRIBUTES = /\s(?:aria-label|aria-description|title|placeholder|alt)="([^"]*)"/g;

interface Tagged {
  readonly type: string;
  readonly tag: { readonly name?: string };
  readonly quasi: { readonly quasis: readonly { readonly value: { readonly cooked: string } }[] };
}

function* templatesIn(node: unknown): Generator<string> {
  if (typeof node !== "object" || node === null) return;
  const { type, tag, quasi } = node as Tagged;
  if (type === "TaggedTemplateExpression" && /^(?:html|svg)$/.test(tag.name ?? "")) {
    yield quasi.quasis.map(({ value }) => value.cooked).join(VALUE);
  }
  for (const child of Object.values(node)) yield* templatesIn(child);
}

function wordsOf(template: string): string[] {
  const attributes = [...template.matchAll(SHOWN_ATTRIBUTES)].map(([, text = ""]) => text);
  const texts = template.replace(/<!--.*?-->/gs, "").split(/<[^>]*>/);
  return [...attributes, ...texts].map((text) => text.replaceAll(VALUE, " ").trim()).filter((text) => WORD.test(text));
}

test("no template of the page holds words of its own, but for the product's name", () => {
  const files = readdirSync(PAGE, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".ts"));
  const found = files.flatMap((name) =>
    [...templatesIn(parseSync(name, readFileSync(PAGE + name, "utf8")).program)]
      .flatMap(wordsOf)
      .map((words) => `${name}: ${words}`),
  );
  expect(found).toEqual(["start/signInGate.ts: Quillomarn"]);
});
