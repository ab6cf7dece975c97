// The languages the words exist in, and how a language tag names one of them.

export const LANGS = [
  "en",
  "es",
  "fr",
  "de",
  "it",
  "pt",
  "nl",
  "el",
  "hr",
  "tr",
  "sv",
  "nb",
  "da",
  "fi",
  "pl",
] as const;

/** A supported language, or the pseudo-language that shows which words come from no table. */
export type Lang = (typeof LANGS)[number] | "xx";

const LANG_OF: ReadonlyMap<string, Lang> = new Map<string, Lang>([
  ...LANGS.map((lang) => [lang, lang] as const),
  ["no", "nb"],
  ["nn", "nb"],
  ["xx", "xx"],
]);

/** The first part of a language tag: "en" of " EN_gb". */
export function primarySubtag(tag: string): string {
  return tag.trim().toLowerCase().split(/[-_]/, 1)[0] ?? "";
}

/** The supported language of a language tag. */
export function langOf(tag: string | null | undefined): Lang | null {
  return LANG_OF.get(primarySubtag(tag ?? "")) ?? null;
}

/** The first of a user's languages that has words here. */
export function firstLang(tags: readonly string[]): Lang {
  return langOf(tags.find((tag) => langOf(tag) !== null)) ?? "en";
}

export function decimalMark(lang: Lang): "." | "," {
  return lang === "en" || lang === "xx" ? "." : ",";
}
