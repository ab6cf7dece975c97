// Message keys to words, shown in one language and spoken in the voice's. Each script says which tables it carries.
import type { Message, MessageKey, Table, Values, ValuesOf } from "./catalogue.ts";
import { decimalMark, type Lang } from "./languages.ts";
import { pluralForm } from "./plural.ts";
import { pseudoTable } from "./pseudo.ts";

export type { MessageKey, Values } from "./catalogue.ts";
export type { Lang } from "./languages.ts";

/** A language with its words; without a table every key falls back to English. */
interface Words {
  readonly lang: Lang;
  readonly table: Table | null;
}

let english: Table = {};
let shown: Words = { lang: "en", table: null };
let voice: Words | null = null;
let voiceTagged: string | null = null;

/** Gives this script its English tables, once, before anything is worded. */
export function useEnglish(tables: readonly Table[]): void {
  english = Object.assign({}, ...tables);
}

const own = (table: Table | null, key: string): Message | undefined =>
  table !== null && Object.hasOwn(table, key) ? table[key] : undefined;

function read({ lang, table }: Words, key: string, values: Values | undefined): string {
  const translated = own(table, key);
  const message = translated ?? own(english, key) ?? key;
  if (typeof message === "string") return fill(message, values, lang);
  // An English text takes the English form: its "1 message" must not stand for 21 where 21 counts as "one".
  const form = pluralForm(
    translated === undefined ? "en" : lang,
    typeof values?.n === "number" ? values.n : Number.NaN,
  );
  return fill(message[form] ?? message.other, values, lang);
}

/** No second argument where the message has no placeholder. */
type Given<Key extends MessageKey> = [keyof ValuesOf<Key>] extends [never] ? [] : [values: ValuesOf<Key>];

/** The key's text in the shown language. */
export function t<Key extends MessageKey>(key: Key, ...[values]: Given<Key>): string {
  return read(shown, key, values);
}

/** The key's text in the voice's language. */
export function say<Key extends MessageKey>(key: Key, ...[values]: Given<Key>): string {
  return read(voice ?? shown, key, values);
}

/** The text of a key that is known only when the program runs, such as one from a record; the key itself if it has none. */
export function wordsOf(key: string, values?: Values): string {
  return read(shown, key, values);
}

/** A name that stands for long, worded whenever it is drawn: the language may change meanwhile, or its words come late. */
export type Worded = string | (() => string);

export const worded = (words: Worded): string => (typeof words === "string" ? words : words());

/** The key's text with its placeholders left in, for a host or a template that fills them. */
export function unfilled(key: MessageKey): string {
  return read(shown, key, undefined);
}

const decimal = (text: string, lang: Lang) => text.replace(".", decimalMark(lang));

/** The text with each `{name}` replaced by its value; one without a value stays. */
export function fill(text: string, values: Values | undefined, lang: Lang = shown.lang): string {
  if (values === undefined) return text;
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined;
    if (value === undefined) return placeholder;
    return typeof value === "number" ? decimal(String(value), lang) : value;
  });
}

/** A number with the shown language's decimal mark. */
export const num = (n: number): string => decimal(String(n), shown.lang);

/** A number with that many decimals and the shown language's decimal mark. */
export const fixed = (n: number, digits: number): string => decimal(n.toFixed(digits), shown.lang);

/** Between a head and what it is about, where no text has both. */
export const colon = (): string => (shown.lang === "fr" ? "\u00a0: " : ": ");

/** A list as a sentence has it: "a, b and c". */
export function andList(items: readonly string[]): string {
  const last = items.at(-1) ?? "";
  return items.length < 2 ? last : t("core.list.and", { rest: items.slice(0, -1).join(", "), last });
}

export function setLang(next: Lang, table?: Table | undefined): void {
  shown = { lang: next, table: next === "en" ? null : next === "xx" ? pseudoTable(english) : (table ?? null) };
}

export const lang = (): Lang => shown.lang;

/** The language that words are spoken in where it differs from the shown one, and the tag to name the voice by. */
export function setVoice(next: Lang | null, table?: Table | undefined, tag?: string): void {
  voice = next === null ? null : { lang: next, table: table ?? null };
  voiceTagged = tag ?? null;
}

export const voiceLang = (): Lang | null => voice?.lang ?? null;

/** The language tag that a speech request names its voice by. */
export const voiceTag = (): string => voiceTagged ?? voice?.lang ?? (shown.lang === "xx" ? "en" : shown.lang);
