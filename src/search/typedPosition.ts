// Reads a typed position, in the forms that sailors, plotters, phones and other programs write.
import { type LatLon, validLatLon } from "../geo.ts";

/** A number as it stands in the text. */
export interface NumberPart {
  /**
   * Kept as text: the count of digits tells a packed form, and leading zeros count too, as in
   * "0204312".
   */
  readonly int: string;
  readonly frac: string;
  /**
   * Apart from the digits, so that "-0 30" can still become negative.
   */
  readonly sign: "-" | "+" | "";
  /** The mark right behind it. */
  readonly unit: "°" | "'" | '"' | "";
  /** Its fraction follows a comma. */
  readonly decComma: boolean;
}

/**
 * Blanks make no token. `blankFollows` keeps the one trace of them that matters later: whether a
 * comma may split the halves.
 */
export type PositionToken =
  | { readonly type: "number"; readonly part: NumberPart }
  | { readonly type: "letter"; readonly letter: "N" | "S" | "E" | "W" }
  | { readonly type: "separator"; readonly mark: string; readonly blankFollows: boolean };

/** Of degrees, minutes and seconds. */
const UNITS = ["°", "'", '"'] as const;
const MAX_LENGTH = 80;

/** The marks of phone keyboards and of other programs, as the plain ones. */
const PLAIN_MARKS: readonly (readonly [written: RegExp, plain: string])[] = [
  [/[’‘′‵ʹʼ´`]/g, "'"],
  [/[”“″ʺ]|''/g, '"'],
  [/[º˚]/g, "°"],
  [/[−–]/g, "-"],
];

/**
 * The order counts: curly single marks become plain first, so that two of them in a row are then
 * read as seconds. Capitals let "n" and "e" pass as letters.
 */
const plainMarks = (text: string): string =>
  PLAIN_MARKS.reduce((plain, [written, mark]) => plain.replace(written, mark), text.trim()).toUpperCase();

/** "looks-like": the text is meant as a position, but is none that can be read. Null: it is something else. */
export function parsePosition(text: string): LatLon | "looks-like" | null {
  const plain = plainMarks(text);
  const tokens = plain.length > MAX_LENGTH ? null : tokenizePosition(plain);
  if (!tokens) return null;
  const isLettered = tokens.some(({ type }) => type === "letter");
  const position = isLettered ? parseLetteredPosition(tokens) : parseBarePosition(tokens, plain.includes("."));
  if (position && validLatLon(position.lat, position.lon)) return position;
  const numbers = numbersIn(tokens);
  // A single number may be a buoy's, and whole ones a date.
  const isMeant = numbers.length > 1 && (isLettered || numbers.some(({ frac, unit }) => frac !== "" || unit !== ""));
  // "91.5, 20.5" is meant as a position although its latitude is out of range; "2026-12-30" has no
  // letter, fraction or unit.
  return isMeant ? "looks-like" : null;
}

const isDigit = (char: string | undefined): boolean => char !== undefined && char >= "0" && char <= "9";
const isBlank = (char: string | undefined): boolean => char !== undefined && /\s/.test(char);
const unitOf = (char: string | undefined): NumberPart["unit"] => UNITS.find((unit) => unit === char) ?? "";

/** Null: the text is no position. */
export function tokenizePosition(text: string): readonly PositionToken[] | null {
  // One mark for the whole text: with a point anywhere, commas only separate, as in "38.5,20.5";
  // without one, a comma between digits begins a fraction.
  const decimalMark = text.includes(".") ? "." : ",";
  const tokens: PositionToken[] = [];
  for (let at = 0; at < text.length; ) {
    const char = text.charAt(at);
    const before = text[at - 1];
    // A minus right behind a digit is a separator and no sign, so "2026-12-30" gives three numbers
    // without signs.
    const mayBeSigned = before === undefined || isBlank(before) || ",;/NSEW".includes(before);
    const sign = (char === "-" || char === "+") && isDigit(text[at + 1]) && mayBeSigned ? char : "";
    if (sign !== "" || isDigit(char)) {
      const number = numberAt(text, at + sign.length, decimalMark);
      const follows = text[number.end];
      // One more mark leaves the number in doubt: "38.5.2", or "38,7,20,7", where nothing tells
      // which comma splits.
      if (follows === "." || (follows === decimalMark && isDigit(text[number.end + 1]))) return null;
      const { int, frac } = number;
      const decComma = frac !== "" && decimalMark === ",";
      tokens.push({ type: "number", part: { int, frac, sign, unit: unitOf(follows), decComma } });
      // Only the number is passed over. Its unit is met again as a separator token, at which the
      // halves are not split.
      at = number.end;
      continue;
    }
    if (char === "N" || char === "S" || char === "E" || char === "W") tokens.push({ type: "letter", letter: char });
    else if ("°'\":-,;/".includes(char))
      tokens.push({ type: "separator", mark: char, blankFollows: isBlank(text[at + 1]) });
    else if (!isBlank(char)) return null;
    at += 1;
  }
  return tokens;
}

function numberAt(text: string, from: number, decimalMark: string): { int: string; frac: string; end: number } {
  const digitsAt = (start: number): string => {
    let end = start;
    while (isDigit(text[end])) end += 1;
    return text.slice(start, end);
  };
  const int = digitsAt(from);
  const end = from + int.length;
  // A mark without a digit behind it is not taken: the comma of "38, 20" is left to become a
  // separator.
  const frac = text[end] === decimalMark ? digitsAt(end + 1) : "";
  return { int, frac, end: frac === "" ? end : end + 1 + frac.length };
}

const numbersIn = (tokens: readonly PositionToken[]): readonly NumberPart[] =>
  tokens.flatMap((token) => (token.type === "number" ? [token.part] : []));

/** With the letters before both halves, or behind both. */
export function parseLetteredPosition(tokens: readonly PositionToken[]): LatLon | null {
  const letters = tokens.flatMap((token, at) => (token.type === "letter" ? [{ letter: token.letter, at }] : []));
  const [first, second] = letters;
  if (!first || !second || letters.length > 2) return null;
  const isNorthSouth = ({ letter }: typeof first) => letter === "N" || letter === "S";
  if (isNorthSouth(first) === isNorthSouth(second)) return null;
  const firstNumber = tokens.findIndex(({ type }) => type === "number");
  const lastNumber = tokens.findLastIndex(({ type }) => type === "number");
  // The letters give the direction, so a sign beside them is refused, as in "N -38 E 20".
  if (firstNumber < 0 || numbersIn(tokens).some(({ sign }) => sign !== "")) return null;

  const between = tokens.slice(first.at, second.at);
  let halves: readonly [readonly PositionToken[], readonly PositionToken[]];
  // "N 38 E 20" has each letter before its numbers, "38 N 20 E" behind them. "N 38 42.5 20 43.2 E"
  // fits neither, since nothing shows where its first half ends.
  if (first.at < firstNumber && second.at < lastNumber) halves = [between, tokens.slice(second.at)];
  else if (first.at > firstNumber && second.at > lastNumber) halves = [tokens.slice(0, first.at), between];
  else return null;

  const [one, other] = [
    angleValue(numbersIn(halves[0]), true, first.letter === "S" || first.letter === "W"),
    angleValue(numbersIn(halves[1]), true, second.letter === "S" || second.letter === "W"),
  ];
  if (one === null || other === null) return null;
  // The letters decide which half is the latitude, so "20 43.2 E 38 42.5 N" may begin with the
  // longitude.
  return isNorthSouth(first) ? { lat: one, lon: other } : { lat: other, lon: one };
}

function parseBarePosition(tokens: readonly PositionToken[], hasPoint: boolean): LatLon | null {
  const halves = splitPositionHalves(tokens, hasPoint);
  // Packed forms need their letters: 3842 alone is no angle.
  const [lat, lon] = halves?.map((half) => angleValue(half, false)) ?? [];
  // A text that cannot be split leaves both undefined, and a bad angle is null; asking for the
  // type refuses both and still lets 0 pass.
  return typeof lat === "number" && typeof lon === "number" ? { lat, lon } : null;
}

type Halves = readonly [readonly NumberPart[], readonly NumberPart[]];

/** Where no letters say it: latitude first. */
export function splitPositionHalves(tokens: readonly PositionToken[], hasPoint: boolean): Halves | null {
  const splitting = tokens.filter((token) => token.type === "separator" && ",;/".includes(token.mark));
  const [only] = splitting;
  const numbers = numbersIn(tokens);
  if (only === undefined) {
    // Two, four or six numbers are shared evenly: "38 42.5 20 43.2" gives two to each half. An odd
    // count cannot be shared.
    const half = numbers.length / 2;
    return half === 1 || half === 2 || half === 3 ? [numbers.slice(0, half), numbers.slice(half)] : null;
  }
  if (splitting.length > 1 || only.type !== "separator") return null;
  const at = tokens.indexOf(only);
  const halves: Halves = [numbersIn(tokens.slice(0, at)), numbersIn(tokens.slice(at))];
  if (hasPoint || only.mark === ";") return halves;
  // A comma here may be that of a fraction.
  const isSplit = only.mark === "," && only.blankFollows;
  // "38,7, 20,7" passes: a blank follows the splitting comma, and both halves have a comma
  // fraction. "38, 20" does not, as its numbers are whole.
  return isSplit && halves.every((half) => half.length === 1 && half[0]?.decComma) ? halves : null;
}

/** Degrees out of one to three numbers. `isNegated`: of the south or the west. */
export function angleValue(parts: readonly NumberPart[], allowPacked: boolean, isNegated = false): number | null {
  const [first] = parts;
  const isPacked = parts.length === 1 && first?.unit === "" && first.int.length >= 4 && allowPacked;
  const pieces = isPacked ? unpacked(first) : parts;
  if (!pieces || !first || pieces.length > UNITS.length) return null;
  let degrees = 0;
  for (const [i, { int, frac, sign, unit }] of pieces.entries()) {
    const isLast = i === pieces.length - 1;
    // A sign may stand only on the first number and a fraction only on the last, and a unit must
    // suit its place: "38'42" fails because its first number is marked as minutes.
    if ((i > 0 && sign !== "") || (!isLast && frac !== "") || (unit !== "" && unit !== UNITS[i])) return null;
    const value = Number(`${int}.${frac || 0}`);
    // Minutes and seconds stay below 60. The degrees have no limit here; `parsePosition` checks
    // them with `validLatLon`.
    if (i > 0 && value >= 60) return null;
    // 38, 42 and 30 give 38 + 42/60 + 30/3600, about 38.7083.
    degrees += value / 60 ** i;
  }
  return isNegated !== (first.sign === "-") ? -degrees : degrees;
}

/** DDMM, DDDMM, DDMMSS or DDDMMSS, with the fraction of the last. */
function unpacked(part: NumberPart): readonly NumberPart[] | null {
  const { int } = part;
  if (int.length > 7) return null;
  // Counted from the end, as the degrees may have two digits or three: "3842" becomes 38 and 42,
  // "0204312" becomes 020, 43 and 12.
  const cuts = int.length <= 5 ? [-2] : [-4, -2];
  const starts = [0, ...cuts.map((cut) => int.length + cut)];
  return starts.map((start, i) => {
    const isLast = i === starts.length - 1;
    return {
      ...part,
      int: int.slice(start, starts[i + 1]),
      frac: isLast ? part.frac : "",
      sign: i === 0 ? part.sign : "",
    };
  });
}
