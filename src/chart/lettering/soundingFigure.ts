// The figure of a sounding: its decimal small and low behind it, a height that dries underlined.
import type { DrawingContext } from "./drawingContext.ts";
import type { GlyphBank } from "./glyphBank.ts";
import { layoutLettering } from "./letteringLayout.ts";
import type { LetteringStyle } from "./letteringStyle.ts";
import { type LetteringPlace, type MakeCanvas, paintLettering } from "./paintLettering.ts";

const WHOLE: LetteringStyle = { face: "roman", cap: 7, track: 0.03 };
const DECIMAL: LetteringStyle = { face: "roman", cap: 5, track: 0 };
const LOWERED_PX = 2;
const GAP_PX = 0.6;
const PAD_PX = 1.5;
const UNDERLINE_PX = 0.7;
/** Of paper around each figure: no depth line runs through it. */
const CLEAR_PX = 2.6;

export interface FigureColours {
  readonly ink: string;
  readonly paper: string;
}

/** `depth` as its picture's name gives it: "12", "3.4", or "-0.6" for what dries. */
export function drawSounding<Context extends DrawingContext>(
  bank: GlyphBank,
  depth: string,
  { ink, paper }: FigureColours,
  pixelRatio: number,
  makeCanvas: MakeCanvas<Context>,
): Context {
  const [whole = "", decimal = ""] = depth.replace("-", "").split(".");
  const widthOf = (text: string, style: LetteringStyle) =>
    (layoutLettering(bank, text, style).width * style.cap) / bank.cap;
  const wholePx = widthOf(whole, WHOLE);
  const decimalPx = decimal === "" ? 0 : GAP_PX + widthOf(decimal, DECIMAL);
  // The whole figure stands at the sounding's place, its middle at the middle.
  const w = wholePx + decimalPx + 2 * PAD_PX;
  const h = 2 * (WHOLE.cap / 2 + LOWERED_PX + PAD_PX);
  const context = makeCanvas(Math.ceil(w * pixelRatio), Math.ceil(h * pixelRatio));
  context.save();
  context.transform(pixelRatio, 0, 0, pixelRatio, 0, 0);
  const baseline = h / 2 + WHOLE.cap / 2;
  const paint = (colour: string, edge: Pick<LetteringPlace, "edgePx"> = {}) => {
    context.fillStyle = colour;
    paintLettering(context, bank, whole, WHOLE, { x: PAD_PX, y: baseline, ...edge });
    const behind = { x: PAD_PX + wholePx + GAP_PX, y: baseline + LOWERED_PX };
    paintLettering(context, bank, decimal, DECIMAL, { ...behind, ...edge });
  };
  paint(paper, { edgePx: CLEAR_PX });
  paint(ink);
  if (depth.startsWith("-")) {
    context.strokeStyle = ink;
    context.lineWidth = UNDERLINE_PX;
    context.beginPath();
    context.moveTo(PAD_PX, baseline + 1.6);
    context.lineTo(PAD_PX + wholePx, baseline + 1.6);
    context.stroke();
  }
  context.restore();
  return context;
}
