// A plate: the hachures that begin in one tile of 256 pixels at the plate zoom.

export const PLATE_ZOOM = 13;
export const PLATE_PX = 256;

/** Lines of any number of points. */
export interface Plate {
  readonly tx: number;
  readonly ty: number;
  /** How many lines. */
  readonly n: number;
  /** Where each line's points begin, and after the last one where they end. */
  readonly off: Int32Array<ArrayBuffer>;
  /** x and y of each point, in pixels from the plate's corner. */
  readonly pts: Float32Array<ArrayBuffer>;
  /** Of each line, in plate pixels. */
  readonly width: Float32Array<ArrayBuffer>;
  /** Of each line. */
  readonly ink: Float32Array<ArrayBuffer>;
}

export const plateKey = (tx: number, ty: number): string => `${tx}/${ty}`;

export function emptyPlate(tx: number, ty: number): Plate {
  const none = new Float32Array();
  return { tx, ty, n: 0, off: new Int32Array(1), pts: none, width: none, ink: none };
}

/** What it costs to keep. */
export const plateBytes = ({ off, pts, width, ink }: Plate): number =>
  off.byteLength + pts.byteLength + width.byteLength + ink.byteLength;
