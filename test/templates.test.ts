// Every word on a screen comes from a table: one that is written into a template stays English in every language. And it
// is looked up when it is drawn: one that a screen keeps from when it was made stays in the language of that time.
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

interface Called {
  readonly type: string;
  readonly callee: { readonly name?: string };
  readonly arguments: readonly { readonly value?: unknown }[];
}

/** The keys that are worded as soon as the code runs, not in a function that runs later. */
function* wordedIn(node: unknown): Generator<unknown> {
  if (typeof node !== "object" || node === null) return;
  const { type, callee, arguments: given } = node as Called;
  if (/Function/.test(type)) return;
  if (type === "CallExpression" && callee.name === "t") yield given[0]?.value;
  for (const child of Object.values(node)) yield* wordedIn(child);
}

interface Member {
  readonly type: string;
  readonly kind?: string;
  readonly value?: { readonly body?: unknown };
}

function* wordedWhenMade(node: unknown): Generator<unknown> {
  if (typeof node !== "object" || node === null) return;
  const { type, kind, value } = node as Member;
  if (type === "MethodDefinition" && kind === "constructor") yield* wordedIn(value?.body);
  if (type === "PropertyDefinition") yield* wordedIn(value);
  for (const child of Object.values(node)) yield* wordedWhenMade(child);
}

function wordsOf(template: string): string[] {
  const attributes = [...template.matchAll(SHOWN_ATTRIBUTES)].map(([, text = ""]) => text);
  const texts = template.replace(/<!--.*?-->/gs, "").split(/<[^>]*>/);
  return [...attributes, ...texts].map((text) => text.replaceAll(VALUE, " ").trim()).filter((text) => WORD.test(text));
}

const MODULES = readdirSync(PAGE, { recursive: true, encoding: "utf8" })
  .filter((name) => name.endsWith(".ts"))
  .map((name) => ({ name, program: parseSync(name, readFileSync(PAGE + name, "utf8")).program }));

test("no template of the page holds words of its own, but for the product's name", () => {
  const found = MODULES.flatMap(({ name, program }) =>
    [...templatesIn(program)].flatMap(wordsOf).map((words) => `${name}: ${words}`),
  );
  expect(found.sort()).toEqual(["screens/settings/creditsPage.ts: Quillomarn", "start/signInGate.ts: Quillomarn"]);
});

test("nothing keeps words from when it was made, but for those that are said anew in a moment", () => {
  const found = MODULES.flatMap(({ name, program }) => [...wordedWhenMade(program)].map((key) => `${name}: ${key}`));
  expect(found.sort()).toEqual([
    "model/position/boatSource.ts: chart.boatFrom.thisDevice",
    "screens/account/signIn/signInForm.ts: account.login.signingIn",
  ]);
});
