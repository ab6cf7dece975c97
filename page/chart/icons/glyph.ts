// Signs drawn from paths, in a frame of 16 by 16 around their middle.

export interface Glyph {
  /** Holes are left where its outlines lie in each other. */
  readonly fill?: string;
  readonly stroke?: string;
  readonly turnDeg?: number;
}

const LINE = 1.8;

export const circlePath = (x: number, y: number, r: number): string =>
  `M${x + r} ${y}A${r} ${r} 0 1 1 ${x - r} ${y}A${r} ${r} 0 1 1 ${x + r} ${y}Z`;

/** Around the canvas's origin. `size`: of the frame. */
export function drawGlyph(
  canvas: OffscreenCanvasRenderingContext2D,
  { fill, stroke, turnDeg = 0 }: Glyph,
  ink: string,
  size: number,
): void {
  canvas.save();
  canvas.scale(size / 16, size / 16);
  canvas.rotate((turnDeg * Math.PI) / 180);
  canvas.fillStyle = ink;
  canvas.strokeStyle = ink;
  canvas.lineWidth = LINE;
  canvas.lineJoin = "round";
  canvas.lineCap = "round";
  if (fill) canvas.fill(new Path2D(fill), "evenodd");
  if (stroke) canvas.stroke(new Path2D(stroke));
  canvas.restore();
}
