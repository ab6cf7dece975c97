// Draws a stretch of time: how loud it was, how fast the boat went, and what happened when.

import type { SpeedAt } from "../../../../src/anchoring/speedProfile.ts";
import { clamp } from "../../../../src/numbers.ts";
import type { SoundSpan } from "../../../model/dropAudio/audioTimeline.ts";

export interface StripMark {
  readonly t: number;
  readonly tone: "amber" | "accent";
  readonly label: string;
}

/**
 * `to` must lie after `from`: positions are divided by the difference.
 */
export interface StripPicture {
  /** Wall ms of its two ends. */
  readonly from: number;
  readonly to: number;
  readonly spans: readonly SoundSpan[];
  readonly speeds: readonly SpeedAt[];
  readonly marks: readonly StripMark[];
  readonly cursor: number;
  /** The stretch that the other strip shows; null on that one, which has room for words. */
  readonly band: { readonly from: number; readonly to: number } | null;
  readonly speedWords: string;
  readonly clockWords: (t: number) => string;
}

/**
 * Names of style properties, read from the canvas at each painting, so that a change of theme
 * needs just a repaint.
 */
const COLOURS = {
  ink: "--qm-ink",
  muted: "--qm-ink-soft",
  faint: "--qm-line-strong",
  amber: "--qm-warn-ink",
  accent: "--qm-accent",
  fill: "--qm-pressed",
  panel: "--qm-panel",
} as const;

const TOP_PX = 2;
const FOOT_PX = { detail: 15, overview: 2 } as const;
const LEAST_PX = 2;
const TICK_MS = 5000;
const CLOCK_MS = 10_000;
const LABEL_ROOM_PX = 40;
/** Metres a second: a slow boat's line is not blown up, a fast one's not flattened by a single wrong position. */
const SCALE = { least: 1, most: 4 } as const;

interface Pen {
  readonly context: CanvasRenderingContext2D;
  readonly width: number;
  readonly height: number;
  /** Of the sound: the middle line, and how far it reaches from there. */
  readonly middle: number;
  readonly half: number;
  readonly colour: (name: keyof typeof COLOURS) => string;
  readonly x: (t: number) => number;
  readonly picture: StripPicture;
}

/**
 * Paints everything anew, from back to front: band, sound, speeds, clock, marks, and the cursor
 * over them all. A canvas without a size is left alone.
 */
export function drawStrip(canvas: HTMLCanvasElement, picture: StripPicture): void {
  const { clientWidth: width, clientHeight: height } = canvas;
  const context = canvas.getContext("2d");
  if (!context || width < LEAST_PX || height < LEAST_PX) return;
  const ratio = devicePixelRatio || 1;
  const [across, down] = [Math.round(width * ratio), Math.round(height * ratio)];
  // Setting the size resets a canvas even when the number is the same, hence the test. At a ratio
  // of 2, 300 px of layout become 600 of the bitmap.
  if (canvas.width !== across) canvas.width = across;
  if (canvas.height !== down) canvas.height = down;
  // Sets the scale instead of multiplying it, so that it does not grow with each painting; from
  // here on all is in layout pixels.
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.clearRect(0, 0, width, height);
  const style = getComputedStyle(canvas);
  const { from, to, band, marks, cursor } = picture;
  // A detail strip 60 px high gives (60 − 2 − 15) / 2 = 21.5, so the sound's middle is at 23.5.
  const half = Math.max(1, (height - TOP_PX - (band ? FOOT_PX.overview : FOOT_PX.detail)) / 2);
  const pen: Pen = {
    ...{ context, width, height, half, picture, middle: TOP_PX + half },
    colour: (name) => style.getPropertyValue(COLOURS[name]).trim(),
    x: (t) => ((t - from) / (to - from)) * width,
  };
  if (band) {
    context.fillStyle = pen.colour("fill");
    context.fillRect(pen.x(band.from), 0, pen.x(band.to) - pen.x(band.from), height);
  }
  for (const span of picture.spans) drawSound(pen, span);
  drawSpeeds(pen);
  if (!band) drawClock(pen);
  for (const mark of marks) drawMark(pen, mark);
  context.fillStyle = pen.colour("ink");
  context.fillRect(pen.x(cursor) - 1, 0, 2, height);
}

function drawSound({ context, width, middle, half, colour, x, picture }: Pen, { t0, t1, peaks }: SoundSpan): void {
  const first = Math.max(0, Math.floor(x(t0)));
  const end = Math.min(width, Math.ceil(x(t1)));
  if (end <= first) return;
  // A span without peaks gets a thin line along the middle instead of a shape.
  if (!peaks) {
    context.fillStyle = colour("fill");
    context.fillRect(first, middle - 1, end - first, 2);
    return;
  }
  context.fillStyle = colour("muted");
  const binsPerMs = peaks.length / (t1 - t0);
  const msPerPx = (picture.to - picture.from) / width;
  for (let column = first; column < end; column += 1) {
    // Which peaks fall under this column: with 100 ms a pixel and 20 peaks a second, column 10 of
    // a span that begins at the left edge takes peaks 20 and 21. At least one is taken, so with
    // fewer peaks than pixels they repeat instead of leaving gaps.
    const begin = (picture.from + column * msPerPx - t0) * binsPerMs;
    const from = clamp(Math.floor(begin), 0, peaks.length - 1);
    const to = clamp(Math.ceil(begin + msPerPx * binsPerMs), from + 1, peaks.length);
    let peak = 0;
    for (let bin = from; bin < to; bin += 1) peak = Math.max(peak, peaks[bin] as number);
    // The root lifts quiet sounds: a peak of 0.25 reaches half as far as one of 1. Silence keeps 1
    // px each way.
    const reach = Math.max(1, Math.sqrt(peak) * half);
    context.fillRect(column, middle - reach, 1, 2 * reach);
  }
}

function drawSpeeds(pen: Pen): void {
  const { context, middle, half, colour, x, picture } = pen;
  const { speeds, from, to, band, speedWords } = picture;
  if (speeds.length === 0) return;
  const greatest = speeds.reduce((most, { speed }) => Math.max(most, speed), 0);
  // A greatest speed of 0.4 is drawn on a scale of 1, 2.5 on its own, and 9 on 4, where faster
  // points lie flat at the top. It is taken over all the speeds, not those in sight, so both
  // strips share it.
  const scale = clamp(greatest, SCALE.least, SCALE.most);
  const foot = middle + half - 1;
  context.beginPath();
  let isDrawing = false;
  for (const { t, speed } of speeds) {
    if (t < from || t > to) {
      isDrawing = false;
      continue;
    }
    // With `foot` at 44 and `half` at 21.5, half the scale lies at 44 − 0.5 × 41 = 23.5, the
    // middle.
    const y = foot - Math.min(1, speed / scale) * (2 * half - 2);
    if (isDrawing) context.lineTo(x(t), y);
    else context.moveTo(x(t), y);
    isDrawing = true;
  }
  context.strokeStyle = colour("accent");
  context.lineWidth = band ? 1.5 : 2;
  context.lineJoin = "round";
  context.stroke();
  if (!band) label(pen, speedWords, 4, foot - 3, "accent", "left");
}

function drawClock({ context, width, height, colour, x, picture }: Pen): void {
  const { from, to, clockWords } = picture;
  context.fillStyle = colour("faint");
  context.font = "10px system-ui, sans-serif";
  context.textAlign = "center";
  // Starts at a multiple of 5 s, so the ticks stay on round times while the strip moves: from 12
  // 300 the first is 15 000, without words, then 20 000 with them.
  for (let t = Math.ceil(from / TICK_MS) * TICK_MS; t <= to; t += TICK_MS) {
    context.fillRect(x(t) - 0.5, height - 4, 1, 4);
    if (t % CLOCK_MS !== 0) continue;
    const words = clockWords(t);
    const room = context.measureText(words).width / 2;
    if (x(t) - room >= 0 && x(t) + room <= width) context.fillText(words, x(t), height - 5);
  }
}

function drawMark(pen: Pen, { t, tone, label: words }: StripMark): void {
  const { context, width, height, colour, x, picture } = pen;
  if (t < picture.from || t > picture.to) return;
  context.fillStyle = colour(tone);
  context.fillRect(x(t) - 1, 0, 2, height);
  if (picture.band) return;
  // Two marks close to each other have their words outside.
  const isCrowded = picture.marks.some((other) => other.t > t && x(other.t) - x(t) < LABEL_ROOM_PX);
  // Words go left of the mark when a later one follows within 40 px, or when the right edge is
  // nearer than that.
  const isOnLeft = isCrowded || x(t) > width - LABEL_ROOM_PX;
  label(pen, words, x(t) + (isOnLeft ? -4 : 4), 11, tone, isOnLeft ? "right" : "left");
}

function label(
  { context, colour }: Pen,
  words: string,
  x: number,
  y: number,
  tone: StripMark["tone"],
  align: CanvasTextAlign,
): void {
  context.font = "bold 10px system-ui, sans-serif";
  context.textAlign = align;
  context.lineWidth = 3;
  context.lineJoin = "round";
  context.strokeStyle = colour("panel");
  // The outline in the panel's colour goes first, so that it sets the words off from the sound and
  // lines behind without covering the letters.
  context.strokeText(words, x, y);
  context.fillStyle = colour(tone);
  context.fillText(words, x, y);
}
