// The few calls of a canvas that engraved letters are drawn with. Both kinds of 2D context of a browser fit.

export interface DrawingContext {
  fillStyle: string | object;
  strokeStyle: string | object;
  lineWidth: number;
  lineJoin: "round" | "bevel" | "miter";
  save(): void;
  restore(): void;
  /** Horizontal scaling, vertical skewing, horizontal skewing, vertical scaling, then the move. */
  transform(a: number, b: number, c: number, d: number, e: number, f: number): void;
  beginPath(): void;
  closePath(): void;
  moveTo(x: number, y: number): void;
  lineTo(x: number, y: number): void;
  quadraticCurveTo(controlX: number, controlY: number, x: number, y: number): void;
  fill(): void;
  stroke(): void;
}
