// Writes the letters of the engraved chart, storage/lettering/glyphs.json, from the outlines of Old Standard TT, and how
// wide the letters of the map's own texts are.
import { copyFileSync, readFileSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import opentype, { type Font, type PathCommand } from "opentype.js";
import { BANK_FACES, type BankFace } from "../src/chart/lettering/glyphBank.ts";

const at = (path: string): string => fileURLToPath(new URL(`../${path}`, import.meta.url));
const FONTS = "node_modules/@fontsource";
const BANK = "storage/lettering";
const WIDTHS = "src/chart/lettering/labelWidths.generated.ts";

const FILES: Readonly<Record<BankFace, string>> = { roman: "400-normal", bold: "700-normal", italic: "400-italic" };

/** All of ASCII that shows, and what degrees and foreign names need. */
const LETTERS = [...Array.from({ length: 94 }, (_, i) => String.fromCharCode(33 + i)), ..."°′″’"];

function readFont(path: string): Font {
  // A small file's Buffer can be a window into memory that Node shares with other reads, so the
  // slice from byteOffset copies out just this font's bytes. The whole buffer would hand the
  // parser foreign bytes before the header.
  const { buffer, byteOffset, byteLength } = readFileSync(at(`${FONTS}/${path}.woff`));
  return opentype.parse(buffer.slice(byteOffset, byteOffset + byteLength));
}

/** The font's y goes up, the bank's down. */
const spot = (x: number, y: number) => `${Math.round(x)},${-Math.round(y)}`;

function pieceOf(command: PathCommand): string {
  if (command.type === "M" || command.type === "L") return spot(command.x, command.y);
  // The control point comes before the end point, so a curve is four numbers and a line or a start
  // two: their count is all that tells a reader of the bank which it is.
  if (command.type === "Q") return `${spot(command.x1, command.y1)},${spot(command.x, command.y)}`;
  // Every outline is turned into text before the bank is written, so a cubic curve ends the run
  // and leaves the old glyphs.json as it was.
  throw new Error(`an outline holds a "${command.type}"`);
}

function outlineOf(commands: readonly PathCommand[]): string {
  const contours: string[][] = [];
  for (const command of commands) {
    // A move opens a contour and then goes on to the next line, which stores its point as the
    // first piece. Z stores nothing, so whoever draws the bank has to close each contour.
    if (command.type === "M") contours.push([]);
    if (command.type !== "Z") contours.at(-1)?.push(pieceOf(command));
  }
  // A line to where the pen stands draws nothing.
  const drawn = (contour: string[]) =>
    contour.filter((piece, i) => i === 0 || !`,${contour[i - 1]}`.endsWith(`,${piece}`));
  // After the curve "5,-5,10,0" a line to "10,0" is dropped. The comma set before both texts keeps
  // "110,0" from counting as "10,0".
  return contours.map((contour) => drawn(contour).join(" ")).join(";");
}

function faceOf(font: Font) {
  const glyphs = LETTERS.map((letter) => [letter, font.charToGlyph(letter)] as const);
  // Order matters, so "AV" and "VA" are asked for separately: 98 letters make 9604 pairs. Only
  // those that move are kept, and a pair that is absent means 0.
  const kern = glyphs.flatMap(([first, left]) =>
    glyphs.map(([second, right]) => [first + second, font.getKerningValue(left, right)] as const),
  );
  return {
    space: font.charToGlyph(" ").advanceWidth ?? 0,
    glyphs: Object.fromEntries(
      glyphs.map(([letter, glyph]) => [letter, [glyph.advanceWidth ?? 0, outlineOf(glyph.path.commands)]]),
    ),
    kern: Object.fromEntries(kern.filter(([, move]) => move !== 0)),
  };
}

const fonts = BANK_FACES.map(
  (face) => [face, readFont(`old-standard-tt/files/old-standard-tt-latin-${FILES[face]}`)] as const,
);
/**
 * One height of capitals, in the font's own units, stands for all faces: that of the first in
 * BANK_FACES. It is positive, as it is read before any y is turned over.
 */
const cap = fonts[0]?.[1].charToGlyph("H").getBoundingBox().y2 ?? 0;
const faces = Object.fromEntries(fonts.map(([face, font]) => [face, faceOf(font)]));
writeFileSync(at(`${BANK}/glyphs.json`), `${JSON.stringify({ cap, faces })}\n`);
copyFileSync(at(`${FONTS}/old-standard-tt/LICENSE`), at(`${BANK}/LICENSE.txt`));

/** Latin, extended Latin and Greek. */
const RANGES = [
  [0x20, 0x17f],
  [0x370, 0x3ff],
] as const;
const labelFonts = ["latin", "latin-ext", "greek"].map((set) =>
  readFont(`noto-sans/files/noto-sans-${set}-400-normal`),
);
/**
 * The first set that has the letter decides. An advance of 1229 in a font of 2048 units per em
 * becomes 600.
 */
const widthOf = (code: number): number => {
  const font = labelFonts.find((each) => each.hasChar(String.fromCharCode(code)));
  return font
    ? Math.round(((font.charToGlyph(String.fromCharCode(code)).advanceWidth ?? 0) / font.unitsPerEm) * 1000)
    : 0;
};
/**
 * A width is found by its place, code minus first, so letters that no font has must keep their 0.
 * Both ends count: 0x20 to 0x17f gives 352 widths.
 */
const rows = RANGES.map(([first, last]) => {
  const widths = Array.from({ length: last - first + 1 }, (_, i) => widthOf(first + i));
  return `  [${first}, [${widths.join(", ")}]],\n`;
});
writeFileSync(
  at(WIDTHS),
  `// Thousandths of the font's size that each letter of Noto Sans takes, by the first one's code; 0 for no letter.\n` +
    `export const LABEL_WIDTHS: readonly (readonly [first: number, widths: readonly number[]])[] = [\n${rows.join("")}];\n`,
);
