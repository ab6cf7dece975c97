// What the types cannot see in the tables.
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { Message, Table } from "./catalogue.ts";
import { CORE_ENGLISH } from "./coreEnglish.ts";
import { CORE } from "./coreTables.ts";
import { NAMESPACES } from "./en/index.ts";

/**
 * One flat table for looking up any key; the first test keeps namespaces apart by prefix, so
 * merging them overwrites nothing.
 */
const ENGLISH: Table = Object.assign({}, ...Object.values(NAMESPACES));
const textsOf = (message: Message) => (typeof message === "string" ? [message] : Object.values(message));
/**
 * The closing brace is optional, so an unclosed "{name" is caught too and then fails to match any
 * English placeholder.
 */
const placeholders = (text: string) => text.match(/\{[^}]*\}?/g) ?? [];

/** What is wrong with one text, whatever its language. */
function faults(key: string, text: string): string[] {
  const english = ENGLISH[key] ?? "";
  // {n} is accepted even where the English text lacks it. The comparison runs one way: a
  // translation may leave out a placeholder, but not invent one.
  const known = [...textsOf(english).flatMap(placeholders), "{n}"];
  // Checks that find nothing yield false or null, and the filter keeps only the messages.
  return [
    text.trim() === "" && "is empty",
    /^\s|\s$/.test(text) && !textsOf(english).some((t) => /^\s|\s$/.test(t)) && "begins or ends with white space",
    text.replace(/\{\w+\}/g, "").match(/[{}]/) && "has a broken placeholder",
    placeholders(text).some((name) => !known.includes(name)) && "has a placeholder that English lacks",
    key.startsWith("crewCore.notice.") && text.length > 80 && "is longer than the 80 characters of a notice",
    key === "crewCore.weather.points" && text.split(" ").length !== 16 && "has not sixteen points",
    / %(?!\{)/.test(text) && "lets a line end before its %",
    key === "account.emailExample" && !text.endsWith("@example.com") && "is an address that somebody may own",
  ].filter((fault) => typeof fault === "string");
}

/**
 * Plural messages are checked form by form, and the report quotes the text to show which form is
 * at fault.
 */
const faultsOf = (table: Table) =>
  Object.entries(table).flatMap(([key, message]) =>
    textsOf(message).flatMap((text) => faults(key, text).map((fault) => `${key} ${fault}: "${text}"`)),
  );

test("English keys begin with their table's name, and no text is faulty", () => {
  for (const [namespace, table] of Object.entries(NAMESPACES)) {
    expect(Object.keys(table).filter((key) => !key.startsWith(`${namespace}.`))).toEqual([]);
    expect(faultsOf(table)).toEqual([]);
  }
});

test("the watch core words nothing that its script does not carry: a sleeper would read the key", () => {
  // The path is relative to the working directory, so the tests have to run from the folder that
  // holds src.
  const files = readdirSync("src/watch", { recursive: true, encoding: "utf8" });
  // Only literal keys in double quotes are found, as in t("a.b"); a key built at run time escapes
  // this scan. Test files are left out.
  const keys = files
    .filter((file) => /(?<!\.test)\.ts$/.test(file))
    .flatMap((file) =>
      [...readFileSync(`src/watch/${file}`, "utf8").matchAll(/\b(?:t|say|unfilled)\("([\w.]+)"/g)].map(
        ([, key = ""]) => key,
      ),
    );
  const carried = Object.assign({}, ...CORE_ENGLISH);
  // Guards the next check: if the pattern stopped matching, an empty list of keys would pass it.
  expect(keys.length).toBeGreaterThan(50);
  expect(keys.filter((key) => !Object.hasOwn(carried, key))).toEqual([]);
});

test.each(Object.entries(CORE))(
  "%s: every table is whole, in the English order, and no text is faulty",
  async (lang, ofCore) => {
    const namespaces = Object.entries(NAMESPACES);
    for (const [namespace, english] of namespaces) {
      // Takes the first export of the module, so a table file should export only its table. With
      // no export at all, the empty default fails the key comparison.
      const [table = {}] = Object.values<Table>(await import(`./${lang}/${namespace}.ts`));
      // Arrays compare by position, so a moved key fails as surely as a missing one.
      expect(Object.keys(table)).toEqual(Object.keys(english));
      expect(faultsOf(table)).toEqual([]);
    }
    // The order of this list matters: a language's core table must hold these six namespaces' keys
    // in exactly this sequence.
    const { core, instruments, crewCore, opsCore, socialCore, dataCore } = NAMESPACES;
    expect(Object.keys(ofCore)).toEqual(
      [core, instruments, crewCore, opsCore, socialCore, dataCore].flatMap((english) => Object.keys(english)),
    );
  },
);
