// Proves that the graphics processor's pictures equal those of the workers, pixel for pixel, on the device at hand.
import type { PlannedFrame } from "../../../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../../../src/chart/frame/plannedFrame.ts";
import { paintStrip } from "../../../../src/chart/paint/paintStrip.ts";
import { DataShiftMemo } from "../../../../src/chart/shift/dataShift.ts";
import type { GpuChartRenderer } from "../gpuChartRenderer.ts";
import { holeCases, movedCase, type SelfTestCase, selfTestCases } from "./selfTestCases.ts";

type TestedRenderer = Pick<GpuChartRenderer, "setData" | "clearData" | "render" | "renderShifted" | "read">;

export interface SelfTestResult {
  /** Comparisons made. */
  readonly cases: number;
  /** Pixels that differ, of all of them. */
  readonly differing: number;
  /** What the first comparison that failed found. */
  readonly first: string | null;
}

type Pixel = readonly number[];

interface PictureDifference {
  readonly count: number;
  /** The first ones: the place, and the pixel in both pictures. */
  readonly listed: readonly { readonly x: number; readonly y: number; readonly a: Pixel; readonly b: Pixel }[];
}

/** A painted picture may lie in a larger buffer. */
const wordsOf = ({ buffer, byteOffset, length }: Uint8ClampedArray): Uint32Array =>
  new Uint32Array(buffer, byteOffset, length / 4);

/** Pictures of different sizes differ everywhere. */
export function comparePictures(
  a: Uint8ClampedArray<ArrayBuffer>,
  b: Uint8ClampedArray<ArrayBuffer>,
  width: number,
  mostListed = 20,
): PictureDifference {
  if (a.length !== b.length) return { count: Math.max(a.length, b.length) / 4, listed: [] };
  const [pixelsA, pixelsB] = [wordsOf(a), wordsOf(b)];
  const listed: PictureDifference["listed"][number][] = [];
  let count = 0;
  for (let at = 0; at < pixelsA.length; at += 1) {
    if (pixelsA[at] === pixelsB[at]) continue;
    count += 1;
    if (listed.length >= mostListed) continue;
    const pixel = (bytes: Uint8ClampedArray) => [...bytes.subarray(4 * at, 4 * at + 4)];
    listed.push({ x: at % width, y: Math.floor(at / width), a: pixel(a), b: pixel(b) });
  }
  return { count, listed };
}

/** Every third case is also moved, and its mosaics are made to grow and change. */
const MOVED_EVERY = 3;
const MOVES = [
  [3, -2],
  [-5, 4],
  [0, 3],
  [7, 0],
  [-2, -6],
  [1, 1],
  [-4, 5],
  [6, -3],
] as const;

/** Gives the result so far after each comparison, so that a page can go on with its frames in between. */
export function* selfTest(
  renderer: TestedRenderer,
  cases: Iterable<SelfTestCase> = selfTestCases(),
  holes: Iterable<SelfTestCase> = holeCases(),
): Generator<SelfTestResult, SelfTestResult> {
  let result: SelfTestResult = { cases: 0, differing: 0, first: null };
  const compare = ({ name, frame, mosaics }: SelfTestCase): SelfTestResult => {
    const { width, height } = frame.geo;
    const painted = paintStrip(frame, mosaics, 0, height).rgba;
    const { count, listed } = comparePictures(painted, renderer.read(), width);
    const [at] = listed;
    const place = at ? `, first at (${at.x}, ${at.y}) cpu ${at.a.join(" ")} gpu ${at.b.join(" ")}` : "";
    const found = count > 0 ? `${name}: ${count} px differ${place}` : null;
    result = { cases: result.cases + 1, differing: result.differing + count, first: result.first ?? found };
    return result;
  };

  let k = 0;
  for (const made of cases) {
    renderer.setData(made.frame.data, made.mosaics);
    renderer.render(made.frame);
    yield compare(made);
    if (k % MOVED_EVERY === 0) {
      const turn = k / MOVED_EVERY;
      const [dx, dy] = MOVES[turn % MOVES.length] ?? MOVES[0];
      const moved = movedCase(made, dx, dy, turn % 2 === 1 ? 4 : 0);
      renderer.renderShifted(moved.frame, moved.dx, moved.dy);
      yield compare(moved);

      const memo = new DataShiftMemo(0);
      for (const changed of [made, grown(made), touched(grown(made))]) {
        const { frame, mosaics } = changed;
        renderer.setData(frame.data, mosaics, "view", memo.next(frame.data, { mosaics }, null));
        if (changed === made) continue;
        renderer.render(frame);
        yield compare(changed);
      }
    }
    k += 1;
  }
  for (const made of holes) {
    renderer.setData(made.frame.data, made.mosaics);
    renderer.render(made.frame);
    yield compare(made);
  }
  renderer.clearData();
  return result;
}

export function runSelfTest(...what: Parameters<typeof selfTest>): SelfTestResult {
  const steps = selfTest(...what);
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

/** Mosaics that reach further on every side, as after a small pan. */
function grown({ name, frame, mosaics }: SelfTestCase): SelfTestCase {
  const data: PlannedFrame = {
    ...frame.data,
    mosaics: frame.data.mosaics.map(({ zs, x0, y0, w, h }) => ({ zs, x0: x0 - 2, y0: y0 - 1, w: w + 3, h: h + 2 })),
  };
  const larger = mosaics.map((texels, k): Mosaic => {
    const { w = 0, h = 0 } = data.mosaics[k % data.mosaics.length] ?? {};
    const next = Int32Array.from({ length: w * h }, (_, at) => -((at * 7) % 900));
    const old = w - 3;
    for (let row = 0; row < h - 2; row += 1) next.set(texels.subarray(row * old, (row + 1) * old), (row + 1) * w + 2);
    return next;
  });
  return { name: `${name} grown`, frame: { ...frame, data }, mosaics: larger };
}

/** The same mosaics, a few texels of which are other ones. */
function touched({ name, frame, mosaics }: SelfTestCase): SelfTestCase {
  return {
    name: `${name} changed`,
    frame,
    mosaics: mosaics.map((texels) =>
      texels.map((texel, at) => (at % 997 === 0 && Math.abs(texel) < 100_000 ? texel + 25 : texel)),
    ),
  };
}
