// Where each letter of an engraved text stands, and how much room the text takes.
import type { BankFace, GlyphBank, LetterGlyph } from "./glyphBank.ts";
import type { LetteringStyle } from "./letteringStyle.ts";
import { greekToLatin, isGreek } from "./letteringText.ts";

export interface PlacedGlyph {
  readonly glyph: LetterGlyph;
  /** Where the pen stood, in units of the bank. */
  readonly x: number;
  /** How far it is raised: negative. */
  readonly dy: number;
  readonly scale: number;
}

export interface LetteringLayout {
  readonly glyphs: readonly PlacedGlyph[];
  /** How far the whole text moves the pen. */
  readonly width: number;
  /** How far an upright line leans to the right, for each unit of height. */
  readonly slant: number;
}

/** In units of the bank, but for the size of the picture. */
export interface LetteringBounds {
  readonly left: number;
  /** The baseline, below the picture's upper edge. */
  readonly baseline: number;
  readonly pad: number;
  /** CSS pixels for a unit. */
  readonly scale: number;
  /** Of the picture in CSS pixels. */
  readonly w: number;
  readonly h: number;
}

const SLOPE = 0.22;
const RAISED_SCALE = 0.62;
/** As fractions of the capital height. */
const RAISED_BY = 0.4;
const RAISED_GAP = 0.03;
const MARGIN = 0.06;
/** A lane is a strip that the text keeps free of lines, drawn around its letters. */
const LANE_MARGIN = 0.2;
const SPACED_OUT = 0.1;

const faceOf = ({ face, bold }: LetteringStyle): BankFace => (face === "italic" ? "italic" : bold ? "bold" : "roman");

/** Whether the bank has all of a text's letters: it would be another word without some. */
export const isEngravable = (bank: GlyphBank, text: string): boolean =>
  [...greekToLatin(text)].every((letter) => letter === " " || bank.faces.roman.glyphs.has(letter));

/** Names of places are put into Latin letters, the page's own words never. */
export const isEngravedAsWritten = (bank: GlyphBank, text: string): boolean =>
  !isGreek(text) && isEngravable(bank, text);

export function layoutLettering(bank: GlyphBank, text: string, style: LetteringStyle): LetteringLayout {
  const face = bank.faces[faceOf(style)];
  const track = style.track * bank.cap;
  const wordGap = face.space * (style.track > SPACED_OUT ? 1.4 : 1) + 2 * track;
  const glyphs: PlacedGlyph[] = [];
  let x = 0;
  const words = greekToLatin(style.face === "sloped" ? text.toUpperCase() : text).split(" ");
  for (const [i, word] of words.entries()) {
    if (i > 0) x += wordGap;
    let before: { readonly letter: string; readonly scale: number } | null = null;
    let raised = false;
    for (const letter of word) {
      if (letter === "^") {
        raised = true;
        continue;
      }
      const glyph = face.glyphs.get(letter);
      if (!glyph) continue;
      const scale = raised ? RAISED_SCALE : 1;
      if (before) {
        const isApart = raised || before.scale !== 1;
        x += isApart ? RAISED_GAP * bank.cap : (face.kern.get(before.letter + letter) ?? 0) + track;
      }
      glyphs.push({ glyph, x, dy: raised ? -RAISED_BY * bank.cap : 0, scale });
      x += glyph.advance * scale;
      before = { letter, scale };
      raised = false;
    }
  }
  return { glyphs, width: x, slant: style.face === "sloped" ? SLOPE : 0 };
}

/** The picture that holds the text, centred on the middle of its capitals. */
export function letteringBounds(
  bank: GlyphBank,
  { glyphs, slant }: LetteringLayout,
  cap: number,
  isLane = false,
): LetteringBounds {
  let [left, right, top, bottom] = glyphs.length > 0 ? [Infinity, -Infinity, Infinity, -Infinity] : [0, bank.cap, 0, 0];
  if (glyphs.length === 0) top = -bank.cap;
  for (const { glyph, x, dy, scale } of glyphs) {
    const { ink } = glyph;
    // Leaning moves what stands high to the right, and what hangs low to the left.
    left = Math.min(left, x + scale * ink.left - slant * (dy + scale * ink.bottom));
    right = Math.max(right, x + scale * ink.right - slant * (dy + scale * ink.top));
    top = Math.min(top, dy + scale * ink.top);
    bottom = Math.max(bottom, dy + scale * ink.bottom);
  }
  const scale = cap / bank.cap;
  const middle = -bank.cap / 2;
  const half = Math.max(middle - top, bottom - middle);
  const pad = (isLane ? LANE_MARGIN : MARGIN + 0.06) * bank.cap + 2 / scale;
  const w = (right - left + 2 * pad) * scale;
  const h = (2 * half + 2 * pad) * scale;
  return { left, baseline: pad + half - middle, pad, scale, w, h };
}
