// Names of pictures on the map: the map asks for one by its name, and the worker draws what the name says.
import { isRecord, parseJson } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { Theme } from "../../settings/themeRecord.ts";
import type { LetteringStyle } from "./letteringStyle.ts";
import type { LetteringKey } from "./nameStyles.ts";

export const LETTERING_PREFIX = "lettering-";
/**
 * Counts encoded characters, where a single "é" already takes six.
 */
const LONGEST = 4000;

/** What a tile carries of a letter picture: the theme goes before it. */
export const letteringKey = ({ text, style, lane }: LetteringKey): string =>
  encodeURIComponent(JSON.stringify({ text, style, lane }));

/**
 * The theme holds no "~", so the first one ends it and the key may contain more.
 */
export const letteringImageName = (theme: Theme, key: string): string => `${LETTERING_PREFIX}${theme}~${key}`;

const isFace = (value: unknown): value is LetteringStyle["face"] =>
  value === "roman" || value === "italic" || value === "sloped";

/**
 * Builds the style anew from the four known fields, so extras are dropped. `bold` is present only
 * when it was exactly true.
 */
function styleOf(value: unknown): LetteringStyle | null {
  if (!isRecord(value)) return null;
  const { face, bold, cap, track } = value;
  // A cap of zero would make the scale zero, by which letteringBounds divides for its padding.
  if (!isFace(face) || !isFiniteNumber(cap) || cap <= 0 || cap > 100) return null;
  if (!isFiniteNumber(track) || track < 0 || track > 4) return null;
  return { face, ...(bold === true && { bold }), cap, track };
}

export function parseLetteringImage(name: string): (LetteringKey & { readonly theme: Theme }) | null {
  // Without a match all parts are undefined, and the next check answers null.
  const [, theme, encoded] = /^lettering-(day|night)~(.+)$/.exec(name) ?? [];
  if ((theme !== "day" && theme !== "night") || encoded === undefined || encoded.length > LONGEST) return null;
  const key = parseJson(decoded(encoded));
  const style = isRecord(key) ? styleOf(key.style) : null;
  if (!isRecord(key) || !style || typeof key.text !== "string") return null;
  // An unknown lane counts as none, whereas a bad style or text rejects the whole name.
  const lane = key.lane === "land" || key.lane === "water" ? key.lane : null;
  return { theme, text: key.text, style, lane };
}

/**
 * decodeURIComponent throws on a malformed escape such as a lone "%"; here that becomes null.
 */
function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/**
 * The first dash parts theme and depth, a second one is the minus sign: "snd-day--0.6" gives
 * "-0.6". At most one decimal is taken.
 */
const SOUNDING = /^snd-(day|night)-(-?\d{1,5}(?:\.\d)?)$/;

/**
 * The depth stays text, exactly as the name spells it.
 */
export function parseSoundingImage(name: string): { readonly theme: Theme; readonly depth: string } | null {
  const [, theme, depth] = SOUNDING.exec(name) ?? [];
  return (theme === "day" || theme === "night") && depth !== undefined ? { theme, depth } : null;
}
