// Small drawings made of lines and areas, in a square of 24 units: painted as pictures for the map, in the inks of the
// look that is shown.
import type { ColourCode } from "../../../src/chart/marks/buoyBeaconId.ts";

export const ICON_SIDE = 24;

/** Outlines, what sets them off from the ground, charted anchors, the colours of marks, and those of lights. */
export type Ink = "ink" | "casing" | "anchor" | ColourCode | "light-y" | "light-r" | "light-g" | "light-m" | "virtual";

export interface DrawnPath {
  readonly path: string;
  readonly fill?: Ink;
  readonly stroke?: Ink;
  readonly width?: number;
  readonly opacity?: number;
  readonly dash?: readonly number[];
  /** Square ends instead of round ones. */
  readonly butt?: true;
}

/** Parts that are cut to an outline, or moved together. */
export interface DrawnGroup {
  readonly parts: Drawing;
  readonly clip?: string;
  /** About the middle of the square. */
  readonly scale?: number;
  readonly turn?: { readonly deg: number; readonly x: number; readonly y: number };
}

export type Drawing = readonly (DrawnPath | DrawnGroup)[];

const n = (value: number): string => String(Math.round(value * 100) / 100);

export const line = (...points: readonly (readonly [x: number, y: number])[]): string =>
  points.map(([x, y], i) => `${i === 0 ? "M" : "L"}${n(x)} ${n(y)}`).join("");
export const shape = (...points: readonly (readonly [x: number, y: number])[]): string => `${line(...points)}Z`;
export const box = (x: number, y: number, width: number, height: number): string =>
  shape([x, y], [x + width, y], [x + width, y + height], [x, y + height]);
export const circle = (x: number, y: number, r: number): string =>
  `M${n(x - r)} ${n(y)}a${n(r)} ${n(r)} 0 1 0 ${n(2 * r)} 0a${n(r)} ${n(r)} 0 1 0 ${n(-2 * r)} 0Z`;

/** How a look colours what is drawn. */
export interface InkSet {
  readonly colours: Readonly<Record<Ink, string>>;
  /** Of filled colours: an engraver washes them on thinly. */
  readonly wash?: { readonly strong: number; readonly weak: number };
}

const STRONG: ReadonlySet<Ink> = new Set(["R", "G", "B"]);
const PLAIN: ReadonlySet<Ink> = new Set([
  "ink",
  "casing",
  "anchor",
  "virtual",
  "Ma",
  "light-y",
  "light-r",
  "light-g",
  "light-m",
]);

export function paintDrawing(canvas: OffscreenCanvasRenderingContext2D, drawing: Drawing, inks: InkSet): void {
  for (const part of drawing) {
    canvas.save();
    if ("parts" in part) paintGroup(canvas, part, inks);
    else paintPath(canvas, part, inks);
    canvas.restore();
  }
}

function paintGroup(canvas: OffscreenCanvasRenderingContext2D, group: DrawnGroup, inks: InkSet): void {
  const { clip, scale, turn, parts } = group;
  if (turn) {
    canvas.translate(turn.x, turn.y);
    canvas.rotate((turn.deg * Math.PI) / 180);
  }
  if (scale !== undefined) {
    const margin = (ICON_SIDE * (1 - scale)) / 2;
    canvas.translate(margin, margin);
    canvas.scale(scale, scale);
  }
  if (clip !== undefined) canvas.clip(new Path2D(clip));
  paintDrawing(canvas, parts, inks);
}

function paintPath(canvas: OffscreenCanvasRenderingContext2D, drawn: DrawnPath, inks: InkSet): void {
  const { path, fill, stroke, width = 1, opacity = 1, dash, butt } = drawn;
  const outline = new Path2D(path);
  const { colours, wash } = inks;
  if (fill) {
    const washed = wash && !PLAIN.has(fill) ? (STRONG.has(fill) ? wash.strong : wash.weak) : 1;
    canvas.globalAlpha = opacity * washed;
    canvas.fillStyle = colours[fill];
    canvas.fill(outline);
  }
  if (!stroke) return;
  canvas.globalAlpha = opacity;
  canvas.strokeStyle = colours[wash && !PLAIN.has(stroke) ? "ink" : stroke];
  canvas.lineWidth = width;
  canvas.lineJoin = "round";
  canvas.lineCap = butt ? "butt" : "round";
  if (dash) canvas.setLineDash([...dash]);
  canvas.stroke(outline);
}
