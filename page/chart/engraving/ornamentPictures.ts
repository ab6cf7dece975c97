// The pictures of rose and title as the map shows them: the drawings, with their figures and words engraved into them.
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { layoutLettering } from "../../../src/chart/lettering/letteringLayout.ts";
import type { LetteringStyle } from "../../../src/chart/lettering/letteringStyle.ts";
import { paintLettering } from "../../../src/chart/lettering/paintLettering.ts";
import { compassRose } from "./compassRose.ts";
import { inkOf, type OrnamentLook, paperOf } from "./engravedSvg.ts";
import { titleFrame } from "./titleFrame.ts";
import { layoutTitle, type OrnamentSize, type TitleWords } from "./titleLayout.ts";

/**
 * Paints the two ornaments off screen and hands them back as pixels: a drawing made as SVG goes
 * onto a fresh canvas first, and lettering from the glyph bank is painted over it. Both pictures
 * share the canvas helpers, which let positions be given in CSS pixels while the canvas itself
 * holds device pixels. The SVG has to be drawn before the origin is moved, since it is placed from
 * the canvas's corner. A missing context or a drawing that can't be decoded rejects the picture's
 * promise.
 */
const DEG = Math.PI / 180;

interface Canvas {
  readonly context: CanvasRenderingContext2D;
  readonly ratio: number;
}

/** A canvas whose units are CSS pixels. */
function canvasOf(width: number, height: number, ratio: number): Canvas {
  const canvas = document.createElement("canvas");
  canvas.width = Math.ceil(width * ratio);
  canvas.height = Math.ceil(height * ratio);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("no canvas");
  context.scale(ratio, ratio);
  return { context, ratio };
}

/**
 * Takes the canvas's own width and height, as getImageData counts device pixels and ignores the
 * context's transform.
 */
const pixelsOf = ({ canvas, context }: { canvas: HTMLCanvasElement; context: CanvasRenderingContext2D }): ImageData =>
  context.getImageData(0, 0, canvas.width, canvas.height);

async function drawSvg({ context, ratio }: Canvas, svg: string, width: number, height: number): Promise<void> {
  const image = new Image();
  // Drawn at the size that it has on the screen, and not enlarged.
  image.width = Math.ceil(width * ratio);
  image.height = Math.ceil(height * ratio);
  const sized = svg.replace("<svg ", `<svg width="${image.width}" height="${image.height}" `);
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(sized)}`;
  await image.decode();
  context.drawImage(image, 0, 0, width, height);
}

export interface RoseWords {
  readonly variationDeg: number | null;
  /** Along the arc under the magnetic rose. */
  readonly arc: string;
}

const FIGURES = { face: "roman", cap: 5.6, track: 0.02 } as const satisfies LetteringStyle;
const ARC = { face: "italic", cap: 5.8, track: 0.05 } as const satisfies LetteringStyle;
const FIGURES_AT = 40;
const ARC_AT = 72;
const ARC_AIR = 1.8;

export async function rosePicture(
  bank: GlyphBank,
  look: OrnamentLook,
  size: number,
  ratio: number,
  { variationDeg, arc }: RoseWords,
): Promise<ImageData> {
  const drawn = canvasOf(size, size, ratio);
  const { context } = drawn;
  await drawSvg(drawn, compassRose(look, variationDeg), size, size);
  context.translate(size / 2, size / 2);
  // From here the rose is 200 units across with its origin in the centre, whatever size is asked
  // for; the radii and capital heights above count in these units.
  context.scale(size / 200, size / 200);
  context.fillStyle = inkOf(look.theme);
  const contextScale = size / 200;
  if (variationDeg !== null && !look.isSmall) {
    for (let bearing = 30; bearing <= 330; bearing += 30) {
      context.save();
      context.rotate((bearing + variationDeg) * DEG);
      // Half a capital is taken off the radius, so that the figure's middle and not its baseline
      // lies at 40: capitals of 5.6 reach from 37.2 to 42.8.
      const place = { x: 0, y: -FIGURES_AT + FIGURES.cap / 2, align: "center", contextScale } as const;
      paintLettering(context, bank, String(bearing), FIGURES, place);
      context.restore();
    }
  }
  if (!look.isSmall) {
    // The gap comes before the letters; the other way round its stroke would cover them.
    clearArc(context, bank, arc, look);
    engraveArc(context, bank, arc, contextScale);
  }
  return pixelsOf({ canvas: context.canvas, context });
}

const arcWidth = (bank: GlyphBank, text: string): number =>
  (layoutLettering(bank, text, ARC).width * ARC.cap) / bank.cap;

/** The south point would run through the year: it stops short of the letters and goes on beyond them. */
function clearArc(context: CanvasRenderingContext2D, bank: GlyphBank, text: string, { theme }: OrnamentLook): void {
  // Without this an empty text would still cut a gap of twice the air, 3.6 units, into the south
  // point.
  if (text === "") return;
  // Length along the arc divided by the radius gives radians: a text 72 wide takes (36 + 1.8) / 72
  // = 0.525 to either side of straight down.
  const half = (arcWidth(bank, text) / 2 + ARC_AIR) / ARC_AT;
  context.strokeStyle = paperOf(theme);
  context.lineWidth = ARC.cap + 2 * ARC_AIR;
  context.beginPath();
  // Baselines lie on radius 72 and capitals rise towards the centre to 66.2. The stroke runs
  // midway at 69.1 and is 9.4 wide, so it covers 64.4 to 73.8, the air included.
  context.arc(0, 0, ARC_AT - ARC.cap / 2, 90 * DEG - half, 90 * DEG + half);
  context.stroke();
}

/** Letter by letter, upright along the lower half of the circle. */
function engraveArc(context: CanvasRenderingContext2D, bank: GlyphBank, text: string, contextScale: number): void {
  const widthOf = (part: string) => arcWidth(bank, part);
  const whole = widthOf(text);
  for (const [i, letter] of [...text].entries()) {
    if (letter === " ") continue;
    // The middle of this letter, measured from the start of the text. The part before it is
    // measured as a whole, so spaces count although they are not painted.
    const before = widthOf([...text].slice(0, i + 1).join("")) - widthOf(letter) / 2;
    // Zero is straight down and negative is to the left. With a whole width of 36, the text's very
    // start gets -18 / 72 = -0.25.
    const angle = (before - whole / 2) / ARC_AT;
    context.save();
    context.translate(ARC_AT * Math.sin(angle), ARC_AT * Math.cos(angle));
    context.rotate(-angle);
    paintLettering(context, bank, letter, ARC, { x: 0, y: 0, align: "center", contextScale });
    context.restore();
  }
}

export async function titlePicture(
  bank: GlyphBank,
  look: OrnamentLook,
  { w, h }: OrnamentSize,
  ratio: number,
  words: TitleWords,
): Promise<ImageData> {
  const drawn = canvasOf(w, h, ratio);
  const { context } = drawn;
  await drawSvg(drawn, titleFrame(look), w, h);
  const [marginX, marginY] = look.isSmall ? [16, 8] : [30, 13];
  context.translate(marginX, marginY);
  context.fillStyle = inkOf(look.theme);
  // The margins come off both sides, so half of this width is again the middle of the picture: 240
  // by 84 leaves 180 by 58.
  const room = { w: w - 2 * marginX, h: h - 2 * marginY };
  for (const { text, style, y } of layoutTitle(bank, words, room)) {
    paintLettering(context, bank, text, style, { x: room.w / 2, y, align: "center" });
  }
  return pixelsOf({ canvas: context.canvas, context });
}
