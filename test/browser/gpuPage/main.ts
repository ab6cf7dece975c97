// A page that paints made-up chart frames on the graphics processor, whole and step by step.
import { ChartDataSet } from "../../../page/chart/gpu/chartDataSet.ts";
import { ChartPasses } from "../../../page/chart/gpu/chartPasses.ts";
import { GpuChartRenderer } from "../../../page/chart/gpu/gpuChartRenderer.ts";
import { type IntTexture, intTexture, readTexels } from "../../../page/chart/gpu/intTexture.ts";
import {
  comparePictures,
  runSelfTest,
  type SelfTestResult,
  selfTest,
} from "../../../page/chart/gpu/selfTest/selfTest.ts";
import { holeCases, type SelfTestCase, SIZES, selfTestCases } from "../../../page/chart/gpu/selfTest/selfTestCases.ts";
import type { DataAnswer } from "../../../src/chart/chartMessages.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import { referenceField } from "../../../src/chart/field/depthField.ts";
import { plannedGeometry } from "../../../src/chart/frame/cameraPlan.ts";
import { marginOf } from "../../../src/chart/frame/frameGeometry.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import { paintStrip } from "../../../src/chart/paint/paintStrip.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { paintRecord } from "../../../src/chart/style/paintRecord.ts";
import "../chartPage/main.ts";

/** What a program has in place of its own words. */
export type SourceChange = readonly [from: string, to: string];

const canvas = () => {
  const gl = new OffscreenCanvas(8, 8).getContext("webgl2");
  if (!gl) throw new Error("no WebGL2");
  return gl;
};

/**
 * Replaces `shaderSource` on this one context before the renderer is created, so its programs are
 * built from the changed text while other contexts keep the original words.
 */
function rendererWith(change: SourceChange | undefined): GpuChartRenderer {
  const gl = canvas();
  let isChanged = change === undefined;
  // Bound to its context, because the native method cannot be called without it.
  const shaderSource = gl.shaderSource.bind(gl);
  gl.shaderSource = (shader, source) => {
    // Starts out true when no change is asked for; otherwise one source containing the text is
    // enough to set it.
    isChanged ||= change !== undefined && source.includes(change[0]);
    // With a string to look for, `replace` changes the first occurrence in each source and leaves
    // later ones as they are.
    shaderSource(shader, change ? source.replace(...change) : source);
  };
  const renderer = GpuChartRenderer.create(gl);
  // Without this check a text that no shader contains would leave the programs unchanged, and the
  // comparison would test nothing.
  if (!renderer || !isChanged) throw new Error(`no program says ${change}`);
  return renderer;
}

/** The first texel that a step made otherwise than the workers' painters do. */
function firstDifference(step: string, gpu: Int32Array, cpu: ArrayLike<number>, width: number): string | null {
  for (let at = 0; at < cpu.length; at += 1) {
    // A texel is read back as four numbers and the first of them is compared. With a width of 5,
    // `at` 7 reads `gpu[28]` and is reported as (2, 1).
    const drawn = gpu[4 * at];
    if (drawn !== cpu[at]) return `${step} (${at % width}, ${Math.floor(at / width)}): gpu ${drawn} cpu ${cpu[at]}`;
  }
  return null;
}

/**
 * Runs made-up frames through the chart's passes and compares what each stage leaves with the
 * reference computed on the processor. One context, one set of passes and one data set serve all
 * frames, so `check` loads its frame's data before it draws. The fields build on one another and
 * must keep their order.
 */
class Steps {
  private readonly gl = canvas();
  private readonly passes = new ChartPasses(this.gl, false);
  private readonly set = new ChartDataSet(this.passes);

  private read(texture: IntTexture | null, width: number, height: number): Int32Array {
    if (!texture) throw new Error("nothing drawn");
    this.passes.attach(texture);
    return readTexels(this.gl, { width, height }, new Int32Array(4 * width * height));
  }

  private readBytes(texture: IntTexture, { width, height }: { width: number; height: number }): Uint8ClampedArray {
    this.passes.attach(texture);
    return readTexels(this.gl, { width, height }, new Uint8ClampedArray(4 * width * height));
  }

  /**
   * Differences are gathered in the order of the stages: mosaics, field, line field, land,
   * colours. The first one is returned, so the report names the earliest stage that went wrong and
   * not a later one that merely inherited the error.
   */
  check({ name, frame, mosaics }: SelfTestCase): string | null {
    const { gl, passes, set } = this;
    const { data, geo } = frame;
    passes.begin();
    set.set(data, mosaics, null);
    set.levelAt(frame.paint.shift);
    const found: (string | null)[] = mosaics.map((texels, k) => {
      // There may be more textures than descriptions, so the index wraps: with two descriptions,
      // the third texture (k = 2) takes the size of the first. Without a description the size is 0
      // by 0.
      const { w = 0, h = 0 } = data.mosaics[k % data.mosaics.length] ?? {};
      const raw = passes.rawFor(w, h);
      passes.copyRaw(set.coast(k, false), raw, 0, 0);
      return firstDifference(`mosaic ${k}`, this.read(raw, w, h), texels, w);
    });

    const picture = {
      tex: intTexture(gl, null, geo.width, geo.height, "RGBA8UI"),
      land: frame.paint.eng ? intTexture(gl, null, geo.width, geo.height, "R8UI") : null,
    };
    passes.paint(frame, set, { ...set.areasFor(frame), uAreasRow: 0 }, picture, 0, 0);
    // The field reaches beyond the picture by the margin on both sides: a width of 100 with a
    // margin of 4 gives 108 texels across.
    const [across, down] = [geo.width + 2 * marginOf(geo), geo.height + 2 * marginOf(geo)];
    // The passes' own targets are read after `paint`, since they hold what that call left in them.
    const field = this.read(passes.targets.get("field"), across, down);
    found.push(firstDifference("field", field, referenceField(frame, mosaics), across));
    if (set.hasLines) {
      const lines = this.read(passes.targets.get("lineField"), across, down);
      found.push(firstDifference("line field", lines, referenceField(frame, mosaics, null, true), across));
    }
    const painted = paintStrip(frame, mosaics, 0, geo.height);
    if (picture.land) {
      const land = Int32Array.from(this.readBytes(picture.land, geo));
      found.push(firstDifference("land", land, painted.land ?? [], geo.width));
    }
    const pixels = Int32Array.from(this.readBytes(picture.tex, geo));
    for (const channel of [0, 1, 2, 3]) {
      const own = painted.rgba.filter((_, at) => at % 4 === channel);
      // Starting the view at the channel makes the first of every four numbers that channel: for
      // channel 2, texel 3 is read at 14 in the whole array.
      found.push(firstDifference(`channel ${channel}`, pixels.subarray(channel), own, geo.width));
    }
    const error = gl.getError();
    // A GL error is reported only when all compared values agree; a difference found above takes
    // precedence.
    const first = found.find((difference) => difference !== null) ?? (error === 0 ? null : `GL error ${error}`);
    return first && `${name}: ${first}`;
  }
}

/** Frames whose cleared areas are official charts instead, which the base layer does not fill. */
function* officialCases(): Generator<SelfTestCase> {
  for (const { name, frame, mosaics } of selfTestCases(SIZES.slice(0, 1))) {
    const { clears } = frame.data;
    // Without cleared areas the frame would be the same as the one already checked under its plain
    // name.
    if (clears.length === 0) continue;
    yield {
      name: `${name} official`,
      frame: { ...frame, data: { ...frame.data, official: clears, clears: [] } },
      mosaics,
    };
  }
}

/** One frame of real depths, to be painted again and again. */
class RealFrame {
  readonly renderer = rendererWith(undefined);
  readonly frame: ChartFrame;
  readonly mosaics: readonly Mosaic[];

  constructor({ data, mosaics }: DataAnswer, cam: ChartCamera, style: ChartStyle) {
    this.frame = { geo: plannedGeometry(cam, style, data), data, paint: paintRecord(cam, style) };
    this.mosaics = mosaics;
  }

  static async of(workers: number, cam: ChartCamera, style: ChartStyle): Promise<RealFrame> {
    const pair = window.charts.workers(workers);
    await pair.draw("data", cam, style, 0);
    // The last answer may be of another kind or absent; past this check it is known to carry the
    // depths.
    if (pair.last?.want !== "data") throw new Error("no depths");
    return new RealFrame(pair.last, cam, style);
  }

  /** Reading it back waits for the graphics processor. */
  paint(isNew: boolean): Uint8ClampedArray<ArrayBuffer> {
    // Uploading is left out for a repeated painting. Nothing else in the class hands over the
    // data, so the first call needs `isNew` to be true.
    if (isNew) this.renderer.setData(this.frame.data, this.mosaics);
    this.renderer.render(this.frame);
    return this.renderer.read();
  }

  paintByRule(): Uint8ClampedArray<ArrayBuffer> {
    // One strip from row 0 to the full height: the whole picture, painted on the calling thread.
    return paintStrip(this.frame, this.mosaics, 0, this.frame.geo.height).rgba;
  }
}

const gpu = {
  real: undefined as RealFrame | undefined,
  /** What differs, one line for each frame; the first step that differs. */
  steps(): string[] {
    const steps = new Steps();
    // A frame without a difference gives null, which becomes an empty list and drops out, so an
    // empty result means that all frames agree.
    return [...selfTestCases(), ...holeCases(), ...officialCases()].flatMap((made) => steps.check(made) ?? []);
  },
  selfTest(firstSeed = 1): SelfTestResult {
    const renderer = rendererWith(undefined);
    const result = runSelfTest(renderer, selfTestCases(undefined, firstSeed));
    renderer.dispose();
    return result;
  },
  async open(workers: number, cam: ChartCamera, style: ChartStyle): Promise<void> {
    // The renderer of the frame opened before is released first, so that kept contexts do not pile
    // up over repeated calls.
    this.real?.renderer.dispose();
    this.real = await RealFrame.of(workers, cam, style);
  },
  /** How many pixels of a frame of real depths differ. */
  async realFrame(workers: number, cam: ChartCamera, style: ChartStyle): Promise<number> {
    const real = await RealFrame.of(workers, cam, style);
    const { count } = comparePictures(real.paintByRule(), real.paint(true), cam.width);
    real.renderer.dispose();
    return count;
  },
  /** What is found first when a program has other words. */
  changedTest(change: SourceChange): string | null {
    // Stops at the first frame that differs; null means that the changed words made no visible
    // difference.
    for (const { first } of selfTest(rendererWith(change))) if (first !== null) return first;
    return null;
  },
};

declare global {
  interface Window {
    gpu: typeof gpu;
  }
}
window.gpu = gpu;
