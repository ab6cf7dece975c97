// Which plural form a number takes in a language.
import type { Lang } from "./languages.ts";

export type PluralForm = "one" | "few" | "many" | "other";

/** The forms that a language's plural messages carry. */
export interface PluralForms {
  /**
   * For es, fr, it and pt, many is the form for whole millions, such as 2,000,000.
   */
  es: "one" | "many" | "other";
  fr: "one" | "many" | "other";
  it: "one" | "many" | "other";
  pt: "one" | "many" | "other";
  hr: "one" | "few" | "other";
  /**
   * Polish keeps other for numbers with decimals; its whole numbers use the three forms before it.
   */
  pl: "one" | "few" | "many" | "other";
  de: "one" | "other";
  nl: "one" | "other";
  el: "one" | "other";
  tr: "one" | "other";
  sv: "one" | "other";
  nb: "one" | "other";
  da: "one" | "other";
  fi: "one" | "other";
}

/** What the rules look at: the number without its sign, its whole part, and its decimals as written. */
interface Operands {
  readonly abs: number;
  readonly i: number;
  /**
   * How many decimals are written: 0 marks a whole number for the rules.
   */
  readonly v: number;
  readonly f: number;
}

type Rule = (o: Operands) => PluralForm;

/**
 * Trailing zeros are lost, since the digits come from String: 1.50 gives v 1 and f 5, while 12.05
 * gives i 12, v 2 and f 5. Text with an exponent, such as "1e+21" or "1e-7", cannot be split at
 * the point, so it counts as having no decimals.
 */
function operands(n: number): Operands {
  const abs = Math.abs(n);
  const text = String(abs);
  const [whole = "0", decimals = ""] = text.split(".");
  if (decimals === "" || text.includes("e")) return { abs, i: Math.floor(abs), v: 0, f: 0 };
  return { abs, i: Number(whole), v: decimals.length, f: Number(decimals) };
}

/**
 * Zero is shut out by name, because 0 % 1_000_000 is also 0.
 */
const isMillions = ({ i, v }: Operands) => v === 0 && i !== 0 && i % 1_000_000 === 0;
const endsInOne = (n: number) => n % 10 === 1 && n % 100 !== 11;
/**
 * 22 and 104 pass, but 12 to 14 and 112 to 114 do not.
 */
const endsInFew = (n: number) => n % 10 >= 2 && n % 10 <= 4 && !(n % 100 >= 12 && n % 100 <= 14);

const exactlyOne: Rule = ({ abs }) => (abs === 1 ? "one" : "other");
const wholeOne: Rule = ({ i, v }) => (i === 1 && v === 0 ? "one" : "other");
const wholeOneOrMillions: Rule = (o) => (o.i === 1 && o.v === 0 ? "one" : isMillions(o) ? "many" : "other");

/**
 * A language without an entry falls back to wholeOne in pluralForm. The types do not tie a rule to
 * PluralForms, so a rule must return only forms listed there for its language.
 */
const RULES: Partial<Record<Lang, Rule>> = {
  el: exactlyOne,
  tr: exactlyOne,
  nb: exactlyOne,
  // Decimals below 2 count as one: 0.5 and 1.5 do, while 0 and 2.5 take other.
  da: ({ abs, i, f }) => (abs === 1 || (f !== 0 && i <= 1) ? "one" : "other"),
  es: (o) => (o.abs === 1 ? "one" : isMillions(o) ? "many" : "other"),
  // Testing the whole part alone makes 0 and 1.5 one as well.
  fr: (o) => (o.i <= 1 ? "one" : isMillions(o) ? "many" : "other"),
  it: wholeOneOrMillions,
  pt: wholeOneOrMillions,
  // 2.1 looks at 1 and gives one; 1.2 looks at 2 and gives few; 5 gives other.
  hr: ({ i, v, f }) => {
    const shown = v === 0 ? i : f; // the decimals decide where there are any
    return endsInOne(shown) ? "one" : endsInFew(shown) ? "few" : "other";
  },
  // Decimals are tested first, so 1.5 is other and never one. 0, 12 and 21 end up as many.
  pl: ({ i, v }) => (v !== 0 ? "other" : i === 1 ? "one" : endsInFew(i) ? "few" : "many"),
};

/**
 * NaN and the infinities take other before operands sees them. The sign does not matter: -1 takes
 * the same form as 1.
 */
export function pluralForm(lang: Lang, n: number): PluralForm {
  return Number.isFinite(n) ? (RULES[lang] ?? wholeOne)(operands(n)) : "other";
}
