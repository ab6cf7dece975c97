// A figure in the words that a voice says.
import { type Lang, lang } from "../i18n/index.ts";
import { decimalMark } from "../i18n/languages.ts";

const ONES = (
  "zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen " +
  "eighteen nineteen"
).split(" ");
/**
 * Starts at twenty, so the index is the tens digit less two.
 */
const TENS = "twenty thirty forty fifty sixty seventy eighty ninety".split(" ");
const SCALES = ["", " thousand", " million", " billion"];

/** Empty for a text that is no plain figure. Other languages get the digits, which their voices read well. */
export function spokenNumber(figure: string, l: Lang = lang()): string {
  const [, whole, fraction] = /^(\d+)(?:\.(\d+))?$/.exec(figure) ?? [];
  if (whole === undefined) return "";
  if (l !== "en" && l !== "xx") return fraction ? whole + decimalMark(l) + fraction : whole;
  // Decimals are said one by one: "0.25" ends in "two five".
  const digits = [...(fraction ?? "")].map((digit) => ONES[Number(digit)]);
  return digits.length > 0 ? `${wholeWords(whole)} point ${digits.join(" ")}` : wholeWords(whole);
}

function wholeWords(whole: string): string {
  const groups: string[] = [];
  let end = whole.length;
  for (const scale of SCALES) {
    // Takes three digits at a time from the right: "2000013" gives 13, 0 and 2, and the empty
    // group adds no "thousand". Once the digits run out, both bounds stop at 0 and the empty slice
    // counts as 0.
    const group = Number(whole.slice(Math.max(0, end - 3), Math.max(0, end)));
    if (group > 0) groups.unshift(under1000(group) + scale);
    end -= 3;
  }
  return groups.join(" ") || "zero";
}

/** From 1 to 999. */
export function under1000(n: number): string {
  const hundreds = Math.floor(n / 100);
  const rest = n % 100;
  // Below twenty the index is negative and finds nothing, so ONES names the whole rest: 105 leaves
  // 5, while 42 gives "forty" and "two".
  const tens = TENS[Math.floor(rest / 10) - 2];
  const ones = tens === undefined ? rest : rest % 10;
  return [hundreds > 0 && `${ONES[hundreds]} hundred`, tens, ones > 0 && ONES[ones]].filter((word) => word).join(" ");
}
