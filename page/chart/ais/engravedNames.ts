// The names of vessels as an engraved chart writes them.
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import type { LetteringStyle } from "../../../src/chart/lettering/letteringStyle.ts";
import { letteringText } from "../../../src/chart/lettering/letteringText.ts";
import { drawLettering } from "../../../src/chart/lettering/paintLettering.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { inkOf, paperOf } from "../engraving/engravedSvg.ts";
import { contextOf, type LabelPicture, type Letters } from "./aisNames.ts";

const STYLE: LetteringStyle = { face: "italic", cap: 6.5, track: 0.04 };

/** Null for a name with signs that no engraver cut. */
export function engravedName(bank: GlyphBank, name: string, theme: Theme, ratio: number): Letters | null {
  // The text is normalised first, so the check, the key and the drawing all use the same letters.
  const text = letteringText(name);
  const { glyphs } = bank.faces.italic;
  // A space needs no glyph of its own. The spread goes by code point, so a sign made of two UTF-16
  // units is looked up whole.
  if (text === "" || [...text].some((letter) => letter !== " " && !glyphs.has(letter))) return null;
  // The key carries theme, ratio and text, the things by which two pictures can differ here.
  // Nothing is drawn until `draw` is called.
  return { key: `engraved|${theme}|${ratio}|${text}`, draw: () => engraved(bank, text, theme, ratio) };
}

function engraved(bank: GlyphBank, text: string, theme: Theme, ratio: number): LabelPicture {
  const picture = { text, style: STYLE, ink: inkOf(theme), halo: paperOf(theme) };
  const { context, w, h } = drawLettering(bank, picture, ratio, (width, height) => {
    const made = contextOf(width, height);
    if (!made) throw new Error("no canvas to draw letters in");
    return made;
  });
  const { width, height } = context.canvas;
  // The pixels are read at the canvas's own size, and `width` and `height` must match that array
  // of four bytes per pixel.
  return { width, height, data: context.getImageData(0, 0, width, height).data, ratio, box: [w, h], pad: 0 };
}
