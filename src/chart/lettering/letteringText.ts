// Any text in the small Latin alphabet that the engraved letters hold.

const FOLDED: readonly (readonly [of: RegExp, to: string])[] = [
  [/ß/g, "ss"],
  [/æ/g, "ae"],
  [/Æ/g, "AE"],
  [/œ/g, "oe"],
  [/Œ/g, "OE"],
  [/ø/g, "o"],
  [/Ø/g, "O"],
  [/ł/g, "l"],
  [/Ł/g, "L"],
  [/đ/g, "d"],
  [/Đ/g, "D"],
  [/ı/g, "i"],
  [/ð/g, "d"],
  [/Ð/g, "D"],
  [/þ/g, "th"],
  [/Þ/g, "Th"],
  [/ħ/g, "h"],
  [/Ħ/g, "H"],
  [/[‘ʼ`]/g, "'"],
  [/[–—]/g, "-"],
  [/\s+/g, " "],
];

/**
 * Decomposing turns "é" into "e" and a combining mark, which is then removed.
 */
const withoutAccents = (text: string): string => text.normalize("NFD").replace(/\p{M}/gu, "");

/**
 * Accents go first, so that "ǿ" is already a plain "ø" when the table looks for it.
 */
export const letteringText = (text: string): string =>
  FOLDED.reduce((folded, [of, to]) => folded.replace(of, to), withoutAccents(text)).trim();

const GREEK = /[\u0370-\u03ff]/;

/**
 * Letters with ancient accents lie outside the range until decomposing leaves their plain base
 * letter.
 */
export const isGreek = (text: string): boolean => GREEK.test(text.normalize("NFD"));

/** Pairs that are one sound, where a word begins first. */
const GREEK_PAIRS: readonly (readonly [of: RegExp, to: string])[] = [
  [/^μπ/, "b"],
  [/^ντ/, "d"],
  [/^γκ/, "g"],
  [/γγ/g, "ng"],
  [/γξ/g, "nx"],
  [/γχ/g, "nch"],
  [/ου/g, "ou"],
  // Before a voiceless letter, and at a word's end, "υ" is an f.
  [/([αε])υ(?=[θκξπσςτφχψ]|$)/g, "$1f"],
  [/([αε])υ/g, "$1v"],
];

/**
 * Small letters only: latinWord lowers the word first and restores capitals afterwards.
 */
const GREEK_LETTERS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    α: "a",
    β: "v",
    γ: "g",
    δ: "d",
    ε: "e",
    ζ: "z",
    η: "i",
    θ: "th",
    ι: "i",
    κ: "k",
    λ: "l",
    μ: "m",
    ν: "n",
    ξ: "x",
    ο: "o",
    π: "p",
    ρ: "r",
    σ: "s",
    ς: "s",
    τ: "t",
    υ: "y",
    φ: "f",
    χ: "ch",
    ψ: "ps",
    ω: "o",
  }),
);

/**
 * Expects a word already without accents, as the pairs match bare vowels. Pairs go before single
 * letters, or "ου" would end as "oy".
 */
function latinWord(word: string): string {
  if (!GREEK.test(word)) return word;
  const lower = word.toLowerCase();
  const sounds = GREEK_PAIRS.reduce((text, [of, to]) => text.replace(of, to), lower);
  const latin = Array.from(sounds, (letter) => GREEK_LETTERS.get(letter) ?? letter).join("");
  // A word all in capitals stays so: "ΑΙΓΙΝΑ" becomes "aigina", then "AIGINA". Otherwise only the
  // first Latin letter is raised, so "Θηρα" gives "Thira", not "THira".
  if (word === word.toUpperCase() && word !== lower) return latin.toUpperCase();
  const first = word.charAt(0);
  return first === first.toLowerCase() ? latin : latin.charAt(0).toUpperCase() + latin.slice(1);
}

/** Folded, with Greek words in Latin letters. */
export function greekToLatin(text: string): string {
  if (!isGreek(text)) return letteringText(text);
  // The pairs tied to a word's beginning or end need each word alone. The group in the pattern
  // keeps the spaces for joining.
  return letteringText(withoutAccents(text).split(/(\s+)/).map(latinWord).join(""));
}
