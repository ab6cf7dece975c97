// Cuts names and typed texts into words that can be compared, and tells typing errors.

/** Letters that the decomposition of Unicode leaves as they are, and how they are typed without a special keyboard. */
const PLAIN: ReadonlyMap<string, string> = new Map([
  ["ß", "ss"],
  ["æ", "ae"],
  ["œ", "oe"],
  ["ø", "o"],
  ["ł", "l"],
  ["đ", "d"],
  ["ð", "d"],
  ["þ", "th"],
  ["ı", "i"],
  ["ς", "σ"],
]);
const SPECIAL = new RegExp(`[${[...PLAIN.keys()].join("")}]`, "g");
const ASCII = /^[\0-\x7f]*$/;

function plainText(text: string): string {
  const lower = text.toLowerCase();
  if (ASCII.test(lower)) return lower;
  return lower
    .normalize("NFKD")
    .replace(/\p{M}+/gu, "")
    .replace(SPECIAL, (letter) => PLAIN.get(letter) ?? letter);
}

/** In lower case and without accents. */
export function searchWords(text: string): string[] {
  return plainText(text).match(/[\p{L}\p{N}]+/gu) ?? [];
}

/** One word, however it is written: "St Malo" is Saint-Malo. The longer forms first. */
const SAINTS = ["sainte", "saint", "sankt", "sint", "ste", "st"];
export const isSaint = (word: string): boolean => word.startsWith("s") && SAINTS.includes(word);

/** What follows the word where a text has no blank after it: "town" of "capetown" after "cape". Null: it begins otherwise. */
export function afterWord(text: string, word: string): string | null {
  if (text.startsWith(word)) return text.slice(word.length);
  const form = isSaint(word) ? SAINTS.find((one) => text.startsWith(one)) : undefined;
  return form === undefined ? null : text.slice(form.length);
}

/** The first word that says which one it is: "West" of "The West Bay". */
export function firstWordOf(words: readonly string[], common: ReadonlySet<string>): string | null {
  return words.find((word) => !common.has(word)) ?? words[0] ?? null;
}

/** Short words are too much alike for any slip. */
const slipsIn = (typed: string): number => (typed.length >= 8 ? 2 : typed.length >= 4 ? 1 : 0);

/** Whether `typed` is the word with a typing error: a letter wrong, missing, too many, or two of them swapped. */
export function nearMiss(typed: string, word: string): boolean {
  const slips = slipsIn(typed);
  // Nearly every word ends here, and no work is done for it. The first letter is hardly ever the wrong one.
  if (slips === 0 || Math.abs(typed.length - word.length) > slips) return false;
  const first = typed.charCodeAt(0);
  if (first !== word.charCodeAt(0) && (first !== word.charCodeAt(1) || typed.charCodeAt(1) !== word.charCodeAt(0)))
    return false;
  return differWithin(typed, word, slips, 0, 0);
}

function differWithin(a: string, b: string, slips: number, fromA: number, fromB: number): boolean {
  let i = fromA;
  let j = fromB;
  while (i < a.length && j < b.length && a.charCodeAt(i) === b.charCodeAt(j)) {
    i += 1;
    j += 1;
  }
  const restA = a.length - i;
  const restB = b.length - j;
  if (restA === 0 || restB === 0) return restA + restB <= slips;
  if (slips === 0 || Math.abs(restA - restB) > slips) return false;
  const isSwapped = a.charCodeAt(i) === b.charCodeAt(j + 1) && a.charCodeAt(i + 1) === b.charCodeAt(j);
  return (
    differWithin(a, b, slips - 1, i + 1, j + 1) ||
    differWithin(a, b, slips - 1, i + 1, j) ||
    differWithin(a, b, slips - 1, i, j + 1) ||
    (isSwapped && differWithin(a, b, slips - 1, i + 2, j + 2))
  );
}
