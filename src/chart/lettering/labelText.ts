// How much room the map's own texts take. Workers have no fonts: they go by a table of the letters' widths.
import { clamp } from "../../numbers.ts";
import { LABEL_WIDTHS } from "./labelWidths.generated.ts";

/** Of a letter that the font lacks: the device draws it from another one. */
const UNKNOWN_WIDTH = 650;
const LINE_HEIGHT = 1.2;
const AIR_PX = 6;
/** In font sizes. */
const WIDEST_LINE = 14;

function letterWidth(letter: string): number {
  const code = letter.codePointAt(0) ?? 0;
  for (const [first, widths] of LABEL_WIDTHS) {
    const width = widths[code - first];
    if (width) return width;
  }
  return UNKNOWN_WIDTH;
}

function textWidth(text: string, size: number): number {
  let width = 0;
  for (const letter of text) width += letterWidth(letter);
  return (width * size) / 1000;
}

export interface WrappedLabel {
  readonly text: string;
  /** Of the font. */
  readonly size: number;
  readonly w: number;
  readonly h: number;
}

export function wrapLabel(text: string, size: number): WrappedLabel {
  const lines = text.split("\n").flatMap((line) => {
    const filled: string[] = [];
    for (const word of line.split(" ")) {
      const last = filled.at(-1);
      const longer = last === undefined ? word : `${last} ${word}`;
      if (last === undefined || textWidth(longer, size) > WIDEST_LINE * size) filled.push(word);
      else filled[filled.length - 1] = longer;
    }
    return filled;
  });
  const w = Math.max(0, ...lines.map((line) => textWidth(line, size))) + AIR_PX;
  return { text: lines.join("\n"), size, w, h: Math.max(1, lines.length) * size * LINE_HEIGHT + AIR_PX };
}

/** Labels of marks grow a little once there is room for them. */
export const wrapMarkLabel = (text: string, zoom: number): WrappedLabel =>
  wrapLabel(text, 10 + 0.5 * clamp(zoom - 14, 0, 3));
