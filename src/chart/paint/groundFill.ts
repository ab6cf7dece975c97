// What lies under the lines: a fill for each class of depth, hatching where there is no data, and a faint ruling.
import { hatchPhase, rulePhase } from "../field/cameraGeometry.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import { CLEAR_MIN, FREE_MIN, FREE_OCEAN_V, FREE_OFF, LOADING, SENTINEL, UNKNOWN } from "../field/fieldCodes.ts";
import { clearedRowsMask } from "../masks/areaMask.ts";
import type { PaintRecord } from "../style/paintRecord.ts";
import type { Rgb, Rgba } from "../style/palettes.ts";
import { type Packed, packed, strokeOver } from "./strokes.ts";

/** Of a depth field's value that is no code: land, very shallow, shallow, deep, unsurveyed, open ocean, cleared. */
type DepthClass = 0 | 1 | 2 | 3 | 4 | 5 | 6;

/** `line`: the place's value in the field of the contours. Shallow water reaches as far as its contour. */
export function depthClass(value: number, line: number, vs: number, shallow: number): DepthClass {
  if (value <= 0) return 0;
  if (value >= FREE_MIN) return value >= CLEAR_MIN ? 6 : value - FREE_OFF >= FREE_OCEAN_V ? 5 : 4;
  return value < vs ? 1 : value < shallow || line < shallow ? 2 : 3;
}

const NOTHING: Rgba = [0, 0, 0, 0];

/** The colours of either look in the order of the classes. */
export function groundFills(paint: PaintRecord): readonly (Rgba | Rgb)[] {
  const { eng, cover } = paint;
  if (eng) {
    const { land, washVery, washShallow, paper, free, freeOcean } = eng;
    return [cover === 1 ? NOTHING : land, washVery, washShallow, paper, free, freeOcean, NOTHING];
  }
  const water = [paint.very, paint.shallowC, paint.deep, paint.free, paint.freeOcean];
  return [cover === 0 ? paint.land : NOTHING, ...(cover === 2 ? water.map(() => NOTHING) : water), NOTHING];
}

export class GroundFill {
  readonly #frame: ChartFrame;
  readonly #fills: Int32Array;
  readonly #hatchBase: Packed;
  readonly #hatchStripe: Packed;
  readonly #hatchPhase: number;
  readonly #loading: Packed;
  readonly #rule: Packed;
  readonly #rulePhase: number;
  readonly #firstRow: number;
  /** From `#firstRow` on. */
  readonly #cleared: Uint8Array | null;

  /** For the frame's rows `row0` to `row1` - 1. */
  constructor(frame: ChartFrame, row0: number, row1: number) {
    const { paint, geo } = frame;
    this.#frame = frame;
    this.#fills = Int32Array.from(groundFills(paint), packed);
    this.#hatchBase = packed(paint.hatchBase);
    this.#hatchStripe = packed(paint.hatchStripe);
    this.#hatchPhase = hatchPhase(geo, paint.hatchP);
    this.#loading = packed(paint.loading);
    this.#rule = packed(paint.rule);
    this.#rulePhase = rulePhase(geo, paint.ruleP);
    this.#firstRow = row0;
    this.#cleared = paint.rule[3] > 0 ? clearedRowsMask(frame, row0, row1) : null;
  }

  /** Paints row `y` of the frame, whose depths begin at `from` in both fields, into `out` from `to` on. */
  row(field: Int32Array, lineField: Int32Array, from: number, out: Int32Array, to: number, y: number): void {
    const fills = this.#fills;
    const { vs, shallow } = this.#frame.paint;
    const { width } = this.#frame.geo;
    // Neighbours mostly share their depth.
    let last = 0;
    let lastLine = 0;
    let fill = fills[0] as number;
    for (let x = 0; x < width; x += 1) {
      const value = field[from + x] as number;
      if (value < SENTINEL) {
        out[to + x] = this.#noDepth(value, x, y);
        continue;
      }
      const line = lineField[from + x] as number;
      if (value !== last || line !== lastLine) {
        last = value;
        lastLine = line;
        fill = fills[depthClass(value, line, vs, shallow)] as number;
      }
      out[to + x] = fill;
    }
    if (this.#rule >>> 24 > 0) this.#ruleRow(field, from, out, to, y);
  }

  #noDepth(value: number, x: number, y: number): Packed {
    if (value === UNKNOWN) {
      const { hatchP, hatchS } = this.#frame.paint;
      return (hatchP * 65536 + this.#hatchPhase + x - y) % hatchP < hatchS ? this.#hatchStripe : this.#hatchBase;
    }
    return value === LOADING ? this.#loading : 0;
  }

  /** Official charts cover their surveyed water themselves: no ruling where they clear the frame. */
  #ruleRow(field: Int32Array, from: number, out: Int32Array, to: number, y: number): void {
    const { geo, paint } = this.#frame;
    const { ruleP, ruleS } = paint;
    const cleared = this.#cleared;
    const row = (y - this.#firstRow) * geo.width;
    for (let start = -((y + this.#rulePhase) % ruleP); start < geo.width; start += ruleP) {
      for (let x = Math.max(0, start); x < Math.min(geo.width, start + ruleS); x += 1) {
        const value = field[from + x] as number;
        const ground = out[to + x] as number;
        if (value <= 0 || value >= CLEAR_MIN || ground >>> 24 !== 255) continue;
        if (cleared && value < FREE_MIN && cleared[row + x] !== 0) continue;
        out[to + x] = strokeOver(this.#rule, 256, ground);
      }
    }
  }
}
