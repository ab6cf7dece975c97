// The types that hold every table, and every call of `t`, against the English texts.
import type { English } from "./en/index.ts";
import type { PluralForms } from "./plural.ts";

/** A text, or one text for each plural form; the parameter `n` chooses the form. */
export type Message =
  string | { readonly one?: string; readonly few?: string; readonly many?: string; readonly other: string };

export type Table = Readonly<Record<string, Message>>;

export type MessageKey = keyof English;

/** What a placeholder is filled with. A number gets the language's decimal mark. */
export type Values = Readonly<Record<string, string | number>>;

/** The names of a text's placeholders. */
type Names<Text> = Text extends `${string}{${infer Name}}${infer Rest}` ? Name | Names<Rest> : never;

type NamesOf<M> = M extends string ? Names<M> : Names<M[keyof M]> | "n";

/** The values that a message needs; where the key is one of several, those of all of them. */
export type ValuesOf<Key extends MessageKey> = {
  readonly [Name in Key extends Key ? NamesOf<English[Key]> : never]: Name extends "n" ? number : string | number;
};

type Every<Union> = (Union extends unknown ? (u: Union) => void : never) extends (every: infer E) => void ? E : never;

/** A text with all of these placeholders. */
type Holding<Name extends string> = [Name] extends [never]
  ? string
  : Every<Name extends unknown ? `${string}{${Name}}${string}` : never>;

/** A table in another language: every key of the English one, its placeholders, and the language's plural forms. */
export type Translation<Lang extends keyof PluralForms, EnglishTable> = {
  readonly [Key in keyof EnglishTable]: EnglishTable[Key] extends string
    ? Holding<Names<EnglishTable[Key]>>
    : { readonly [Form in PluralForms[Lang]]: Holding<Names<EnglishTable[Key][keyof EnglishTable[Key]]>> };
};
