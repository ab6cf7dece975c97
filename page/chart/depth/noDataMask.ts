// Which parts of the chart have no data, told for any camera near the one that the worker looked through.
import type { BlockMask } from "../../../src/chart/paint/bandPainter.ts";
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import {
  type CameraImage,
  coversScreen,
  type ImageRow,
  type ImageRows,
  imageRows,
  inverse,
  onRow,
  sameCamera,
  samePan,
} from "./imagePlacement.ts";

export class NoDataMask implements CameraImage {
  readonly cam: ChartCamera;
  readonly ext: number;
  private readonly mask: BlockMask;
  /** Whether the view itself lacks data, by each pixel. */
  private readonly onCanvas: boolean;
  /** For each row how many blocks without data lie before each column, and in all. */
  private sums: Uint16Array | undefined;

  constructor(mask: BlockMask, cam: ChartCamera, ext: number, onCanvas: boolean) {
    this.mask = mask;
    this.cam = cam;
    this.ext = ext;
    this.onCanvas = onCanvas;
  }

  /** Whether the mask can tell for a camera. */
  covers(screen: ChartCamera): boolean {
    if (sameCamera(this.cam, screen)) return true;
    if (this.ext === 0) return false;
    const { block, cols, rows } = this.mask;
    if (!coversScreen(imageRows(this, screen), cols * block, rows * block, screen)) return false;
    return samePan(this.cam, screen) || this.blockOn(screen, 1) === this.blockOn(screen, -1);
  }

  /** Whether the screen may show a place without data. */
  onScreen(screen: ChartCamera): boolean {
    return sameCamera(this.cam, screen) ? this.onCanvas : this.blockOn(screen, 1);
  }

  /** Whether a block without data lies on the screen, its edges taken generously (1) or strictly (-1). */
  private blockOn(screen: ChartCamera, side: 1 | -1): boolean {
    const { block, cols, rows } = this.mask;
    this.sums ??= sumsOf(this.mask);
    const back = inverse(imageRows(this, screen));
    if (!back) return false;
    const [[a, b], [c, d]] = back;
    const tolerance = side * (block * Math.SQRT1_2 * Math.sqrt(Math.abs(a * d - b * c)) + 1);
    for (let row = 0; row < rows; row += 1) {
      const at = row * (cols + 1);
      if (this.sums[at + cols] === 0) continue;
      const [first, last] = columnsOnScreen(back, row, this.mask, screen, tolerance);
      if (first <= last && (this.sums[at + last + 1] as number) > (this.sums[at + first] as number)) return true;
    }
    return false;
  }
}

function sumsOf({ cols, rows, bits }: BlockMask): Uint16Array {
  const sums = new Uint16Array(rows * (cols + 1));
  for (let row = 0; row < rows; row += 1) {
    const at = row * (cols + 1);
    for (let col = 0; col < cols; col += 1) {
      sums[at + col + 1] = (sums[at + col] as number) + (bits[row * cols + col] as number);
    }
  }
  return sums;
}

/** The first and last block of a row whose middle lies on the screen grown by the tolerance. */
function columnsOnScreen(
  back: ImageRows,
  row: number,
  { block, cols }: BlockMask,
  { width, height }: ChartCamera,
  tolerance: number,
): [first: number, last: number] {
  let first = 0;
  let last = cols - 1;
  const y = (row + 0.5) * block;
  const narrow = (along: ImageRow, size: number) => {
    const start = onRow(along, 0.5 * block, y);
    const step = along[0] * block;
    const [low, high] = [-tolerance - start, size + tolerance - start];
    if (step === 0) {
      if (low >= 0 || high <= 0) last = -1;
      return;
    }
    const [from, to] = step > 0 ? [low / step, high / step] : [high / step, low / step];
    first = Math.max(first, Math.floor(from) + 1);
    last = Math.min(last, Math.ceil(to) - 1);
  };
  narrow(back[0], width);
  narrow(back[1], height);
  return [first, last];
}
