// The outlines from which the engraved look draws its letters. All lengths are in units of the bank, y downwards.
import { isRecord } from "../../json.ts";

/** One closed line: where it starts, then its pieces. Two numbers are a straight piece, four a quadratic curve. */
export type GlyphContour = readonly (readonly number[])[];

export interface GlyphBox {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

export interface LetterGlyph {
  /** How far the pen moves on. */
  readonly advance: number;
  readonly contours: readonly GlyphContour[];
  /** Where there is ink. */
  readonly ink: GlyphBox;
}

export const BANK_FACES = ["roman", "bold", "italic"] as const;
export type BankFace = (typeof BANK_FACES)[number];

export interface GlyphFace {
  /** The width of a word space. */
  readonly space: number;
  readonly glyphs: ReadonlyMap<string, LetterGlyph>;
  /** What is added between two letters, by the pair. */
  readonly kern: ReadonlyMap<string, number>;
}

export interface GlyphBank {
  /** The height of a capital letter. */
  readonly cap: number;
  readonly faces: Readonly<Record<BankFace, GlyphFace>>;
}

/** Of a glyph's letters or a pair's adjustment as the bank's file has them. */
function numberIn(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) throw new Error("glyph bank: not a number");
  return value;
}

const recordIn = (value: unknown) => {
  if (!isRecord(value)) throw new Error("glyph bank: not a record");
  return value;
};

/** Contours are parted by ";", their pieces by a space, numbers by ",". */
const contoursOf = (outline: string): GlyphContour[] =>
  outline
    .split(";")
    .filter(Boolean)
    .map((contour) => contour.split(" ").map((piece) => piece.split(",").map((part) => numberIn(Number(part)))));

function inkOf(contours: readonly GlyphContour[]): GlyphBox {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  // A curve's middle point may lie a little outside of it: the box is never too small.
  for (const piece of contours.flat()) {
    for (let i = 0; i < piece.length; i += 2) {
      const [x, y] = [piece[i] as number, piece[i + 1] as number];
      [left, right] = [Math.min(left, x), Math.max(right, x)];
      [top, bottom] = [Math.min(top, y), Math.max(bottom, y)];
    }
  }
  return left <= right ? { left, top, right, bottom } : { left: 0, top: 0, right: 0, bottom: 0 };
}

function glyphOf(value: unknown): LetterGlyph {
  const [advance, outline] = Array.isArray(value) ? value : [];
  if (typeof outline !== "string") throw new Error("glyph bank: a letter without an outline");
  const contours = contoursOf(outline);
  return { advance: numberIn(advance), contours, ink: inkOf(contours) };
}

function faceOf(value: unknown): GlyphFace {
  const { space, glyphs, kern } = recordIn(value);
  return {
    space: numberIn(space),
    glyphs: new Map(Object.entries(recordIn(glyphs)).map(([letter, glyph]) => [letter, glyphOf(glyph)])),
    kern: new Map(Object.entries(recordIn(kern)).map(([pair, move]) => [pair, numberIn(move)])),
  };
}

/** Reads the bank's file. Throws when it is damaged. */
export function parseGlyphBank(file: unknown): GlyphBank {
  const { cap, faces } = recordIn(file);
  const { roman, bold, italic } = recordIn(faces);
  return { cap: numberIn(cap), faces: { roman: faceOf(roman), bold: faceOf(bold), italic: faceOf(italic) } };
}
