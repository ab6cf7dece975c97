// How the title's words stand in their frame: the place in one line or two, the unit of depths, and the variation.
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { layoutLettering } from "../../../src/chart/lettering/letteringLayout.ts";
import type { LetteringStyle } from "../../../src/chart/lettering/letteringStyle.ts";

/**
 * Turns the title's words into lines with a style and a baseline that fit a given room. The width
 * is settled first: the title shrinks a little in one line, then is cut in two, and is squeezed
 * only as a last resort, while unit and variation are fitted on their own. Then the lines are
 * stacked, made smaller together if they stand too high, and centred in the height. Measuring goes
 * through the same glyph bank for all of them.
 */
export interface TitleWords {
  readonly title: string;
  readonly unit: string;
  /** Empty where nobody knows it. */
  readonly variation: string;
}

export interface TitleLine {
  readonly text: string;
  readonly style: LetteringStyle;
  /** The baseline. */
  readonly y: number;
}

export interface OrnamentSize {
  readonly w: number;
  readonly h: number;
}

const TRACK = { title: 0.22, small: 0.02 } as const;
/** Capital heights by the room's width: below 150 pixels, below 200, and wider. */
const CAPS = { title: [10.5, 15, 18], unit: [6.6, 8, 9], variation: [6.2, 7.4, 8.2] } as const;
const CAP_STEP = 0.25;
/**
 * Shares of the full capital height down to which the title may shrink, in one line and then in
 * two. From 18, one line goes down to 13.5.
 */
const ONE_LINE = 0.75;
const TWO_LINES = 0.55;

export function layoutTitle(
  bank: GlyphBank,
  { title, unit, variation }: TitleWords,
  { w, h }: OrnamentSize,
): TitleLine[] {
  const size = w < 150 ? 0 : w < 200 ? 1 : 2;
  const usable = w - (size === 0 ? 4 : 8);
  const widthOf = (text: string, style: LetteringStyle): number =>
    (layoutLettering(bank, text, style).width * style.cap) / bank.cap;
  const titleStyle = (cap: number): LetteringStyle => ({ face: "roman", bold: true, cap, track: TRACK.title });
  const smallStyle = (cap: number): LetteringStyle => ({ face: "italic", cap, track: TRACK.small });

  const full = CAPS.title[size];
  let lines = title === "" ? [] : [title.toUpperCase()];
  let cap: number = full;
  // A function, because both the lines and the capital height change between its calls. Without a
  // title it gives 0, and no shrinking takes place.
  const widest = () => Math.max(0, ...lines.map((line) => widthOf(line, titleStyle(cap))));
  while (widest() > usable && cap > ONE_LINE * full) cap -= CAP_STEP;
  if (widest() > usable) {
    cap = full;
    lines = evenLines(lines[0] ?? "", (line) => widthOf(line, titleStyle(full)));
    while (widest() > usable && cap > TWO_LINES * full) cap -= CAP_STEP;
  }
  // Width grows with the capital height, so one factor is enough: 200 wide at 9.75 in a usable 172
  // gives about 8.39.
  if (widest() > usable) cap *= usable / widest();

  const fitted = (text: string, most: number): LetteringStyle => {
    const width = widthOf(text, smallStyle(most));
    return smallStyle(width > usable ? (most * usable) / width : most);
  };
  const small = [
    { text: unit, style: fitted(unit, CAPS.unit[size]), leading: 1.85 },
    { text: variation, style: fitted(variation, CAPS.variation[size]), leading: 1.6 },
  ].filter(({ text }) => text !== "");

  // Stacks from 0 downwards. Capitals of 18, 9 and 8.2 give baselines 18, 35.55 and 51.55 and a
  // bottom of 54.17; in a height of 58 all then move down by 1.91.
  const placed = (scale: number) => {
    let y = 0;
    let bottom = 0;
    const out: TitleLine[] = lines.map((text, i) => {
      y += (i === 0 ? 1 : 1.3) * cap * scale;
      bottom = y + 0.05 * cap * scale;
      return { text, style: titleStyle(cap * scale), y };
    });
    for (const { text, style, leading } of small) {
      const own = style.cap * scale;
      y = bottom + leading * own;
      bottom = y + 0.32 * own;
      out.push({ text, style: { ...style, cap: own }, y });
    }
    return { out, bottom };
  };
  let { out, bottom } = placed(1);
  // Every distance grows with the scale, so the second pass ends at h - 2 and needs no third.
  if (bottom > h - 2) ({ out, bottom } = placed((h - 2) / bottom));
  return out.map((line) => ({ ...line, y: line.y + (h - bottom) / 2 }));
}

/** Cut where both halves are most nearly as wide. */
function evenLines(title: string, widthOf: (line: string) => number): string[] {
  const words = title.split(" ");
  let best = [title];
  let least = Number.POSITIVE_INFINITY;
  for (let i = 1; i < words.length; i += 1) {
    const halves = [words.slice(0, i).join(" "), words.slice(i).join(" ")];
    const [first = 0, second = 0] = halves.map(widthOf);
    // On a tie the earlier cut stays. A single word has no cut and comes back as one line.
    if (Math.abs(first - second) >= least) continue;
    least = Math.abs(first - second);
    best = halves;
  }
  return best;
}
