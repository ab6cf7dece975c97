// Draws engraved letters into a canvas: each is filled, and its edge drawn over as the ink of a plate spreads.
import type { DrawingContext } from "./drawingContext.ts";
import type { GlyphBank, GlyphContour } from "./glyphBank.ts";
import { type LetteringLayout, layoutLettering, letteringBounds } from "./letteringLayout.ts";
import type { LetteringStyle } from "./letteringStyle.ts";

/** How far the ink spreads on the screen, in CSS pixels: thin strokes never fall apart. */
const INK_PX = 0.3;
/**
 * A strip in the colour of the ground, as fractions of the capital height. It closes the gaps of letters that stand a
 * little apart: no line of the chart runs through a word.
 */
const HALO = { least: 0.34, gap: 0.3 } as const;

function traceContour(context: DrawingContext, contour: GlyphContour): void {
  for (const [i, [x1 = 0, y1 = 0, x2, y2]] of contour.entries()) {
    if (i === 0) context.moveTo(x1, y1);
    else if (x2 === undefined || y2 === undefined) context.lineTo(x1, y1);
    else context.quadraticCurveTo(x1, y1, x2, y2);
  }
  context.closePath();
}

/** In capital heights. Letters and words that stand nearer than that share one strip: no line runs between them. */
const SHARED_STRIP = 1.4;
/** So much higher and lower than capitals is a strip. */
const STRIP_AIR = 0.18;

/** The strips that letters stand in. */
function paintStrips(
  context: DrawingContext,
  bank: GlyphBank,
  { glyphs, slant }: LetteringLayout,
  { x: startX, y: startY, unitPx }: GlyphPlace,
): void {
  const strips: { from: number; to: number }[] = [];
  for (const { glyph, x, scale } of glyphs) {
    const [from, to] = [x + scale * glyph.ink.left, x + scale * glyph.ink.right];
    const last = strips.at(-1);
    if (last && from - last.to < SHARED_STRIP * bank.cap) last.to = Math.max(last.to, to);
    else strips.push({ from, to });
  }
  const air = STRIP_AIR * bank.cap;
  const [top, bottom] = [startY - (bank.cap + air) * unitPx, startY + air * unitPx];
  const lean = slant * bank.cap;
  for (const { from, to } of strips) {
    context.beginPath();
    context.moveTo(startX + from * unitPx, bottom);
    context.lineTo(startX + (from + lean) * unitPx, top);
    context.lineTo(startX + (to + lean) * unitPx, top);
    context.lineTo(startX + to * unitPx, bottom);
    context.closePath();
    context.fill();
  }
}

interface GlyphPlace {
  readonly x: number;
  readonly y: number;
  readonly unitPx: number;
}

/** Draws each letter with its pen at `x`, `y`; `unitPx` pixels of the context are one unit of the bank. */
function paintGlyphs(
  context: DrawingContext,
  { glyphs, slant }: LetteringLayout,
  { x: startX, y: startY, unitPx }: GlyphPlace,
  linePx: number,
): void {
  for (const { glyph, x, dy, scale } of glyphs) {
    const size = unitPx * scale;
    context.save();
    context.transform(size, 0, -slant * size, size, startX + (x - slant * dy) * unitPx, startY + dy * unitPx);
    context.beginPath();
    for (const contour of glyph.contours) traceContour(context, contour);
    context.fill();
    context.lineWidth = linePx / size;
    context.stroke();
    context.restore();
  }
}

export interface LetteringPlace {
  readonly x: number;
  /** The baseline. */
  readonly y: number;
  readonly align?: "left" | "center" | "right";
  /** Device pixels for one of the context: strokes keep their width on the screen. */
  readonly contextScale?: number;
  /** How wide the edge of each letter is drawn over; as ink spreads unless given. */
  readonly edgePx?: number;
}

/** In the context's fill colour. Answers the text's width. */
export function paintLettering(
  context: DrawingContext,
  bank: GlyphBank,
  text: string,
  style: LetteringStyle,
  { x, y, align = "left", contextScale = 1, edgePx = INK_PX }: LetteringPlace,
): number {
  const layout = layoutLettering(bank, text, style);
  const unitPx = style.cap / bank.cap;
  const width = layout.width * unitPx;
  context.save();
  context.strokeStyle = context.fillStyle;
  context.lineJoin = "round";
  const start = x - (align === "left" ? 0 : align === "center" ? width / 2 : width);
  paintGlyphs(context, layout, { x: start, y, unitPx }, edgePx / contextScale);
  context.restore();
  return width;
}

export interface LetteringPicture {
  readonly text: string;
  readonly style: LetteringStyle;
  readonly ink: string;
  /** With a strip in this colour around its letters. */
  readonly halo?: string;
}

/** A canvas of that many device pixels. */
export type MakeCanvas<Context extends DrawingContext> = (width: number, height: number) => Context;

/** A new canvas with the text in it, and its size in CSS pixels. */
export function drawLettering<Context extends DrawingContext>(
  bank: GlyphBank,
  { text, style, ink, halo }: LetteringPicture,
  pixelRatio: number,
  makeCanvas: MakeCanvas<Context>,
): { readonly context: Context; readonly w: number; readonly h: number } {
  const layout = layoutLettering(bank, text, style);
  const { left, baseline, pad, scale, w, h } = letteringBounds(bank, layout, style.cap, halo !== undefined);
  const width = Math.max(1, Math.ceil(w * pixelRatio));
  const height = Math.max(1, Math.ceil(h * pixelRatio));
  const context = makeCanvas(width, height);
  const unitPx = scale * pixelRatio;
  const at = { x: (pad - left) * unitPx, y: baseline * unitPx, unitPx };
  context.lineJoin = "round";
  const paint = (colour: string, linePx: number) => {
    context.fillStyle = colour;
    context.strokeStyle = colour;
    paintGlyphs(context, layout, at, linePx);
  };
  if (halo !== undefined) {
    paint(halo, (HALO.least + Math.min(HALO.gap, style.track)) * style.cap * pixelRatio);
    paintStrips(context, bank, layout, at);
  }
  paint(ink, INK_PX * pixelRatio);
  return { context, w: width / pixelRatio, h: height / pixelRatio };
}
