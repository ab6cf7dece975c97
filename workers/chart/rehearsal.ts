// The worker's first depth build costs several times what the next ones do: its code is not compiled yet, and all of its
// memory is new. So one is made of made-up tiles while nobody waits for it. The same goes for those who paint pictures.
import { depthBuild } from "../../src/chart/depth/depthBuild.ts";
import type { PickedTile, TilePick } from "../../src/chart/depth/routedMosaics.ts";
import { letArraysGo } from "../../src/chart/depth/spareArrays.ts";
import type { ChartFrame } from "../../src/chart/field/chartFrame.ts";
import { planCamera, plannedGeometry } from "../../src/chart/frame/cameraPlan.ts";
import type { Mosaic } from "../../src/chart/frame/plannedFrame.ts";
import type { BandPainter } from "../../src/chart/paint/bandPainter.ts";
import { DataShiftMemo } from "../../src/chart/shift/dataShift.ts";
import type { ChartCamera, ChartStyle } from "../../src/chart/style/chartStyle.ts";
import { paintRecord } from "../../src/chart/style/paintRecord.ts";
import type { Steps } from "../../src/compute/workSteps.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { routeTileMaybe } from "../../src/data/bathymetry/tileRouting.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { shapeShore } from "../land/coastClasses.ts";
import { distancesToLand } from "../land/freeWaterField.ts";
import { yieldTurn } from "../run/pause.ts";

/** The view that memory is made ready for, and the one that is built: its stages must not keep a request waiting. */
const LARGE = { width: 1920, height: 1080 };
const SMALL = { width: 480, height: 320 };
/** Of the pictures: every painter has a share. */
const PAINTED = { width: 960, height: 640 };
const PAINTS = 4;
/** Arrays that a build and its copy for the next one need for each mosaic, by their bytes a texel. */
const ARRAYS = [4, 4, 4, 4, 2, 2, 1, 1, 1, 1];
const SHORES = 256;
/** Code is compiled after some use, and that of shores is used more in a real build. */
const BUILDS = 2;
const SHORE_ROUNDS = 4;
const REST_MS = 500;
/** Each pause lasts until what it gives is settled. */
type RehearsalSteps = Generator<unknown, void>;
type Size = Pick<ChartCamera, "width" | "height">;

const STYLE: ChartStyle = {
  night: false,
  cover: "chart",
  shiftM: 0,
  shallowM: 5,
  draftM: 2,
  contours: { intervalM: 5 },
};

/** Over the last area of the release: official charts come last. */
function cameraOver({ regions, baseMaxzoom }: BathyRegistry, { width, height }: Size): ChartCamera {
  const { bounds: [west, south, east, north] = [0, 0, 0, 0], maxzoom = baseMaxzoom } = regions.at(-1) ?? {};
  const size = { width, height, cssWidth: width, cssHeight: height, dpr: 1 };
  return { lon: (west + east) / 2, lat: (south + north) / 2, zoom: maxzoom - 1, bearing: 0, ...size };
}

/** Banks from 40 m of water to 10 m of land. Read as a chart's coverage, the tile covers the ground. */
function madeUpTile(): Uint8Array {
  const words = new Uint32Array(TILE * TILE);
  for (let at = 0; at < words.length; at += 1) {
    const code = 99_850 + 250 * Math.sin((at % TILE) / 20) * Math.cos(at / TILE / 30);
    const [red, green, blue] = [code >> 16, (code >> 8) & 255, code & 255];
    words[at] = (255 << 24) | (blue << 16) | (green << 8) | red;
  }
  return new Uint8Array(words.buffer);
}

/** What the land map would be drawn from; without it no build comes by its shores. Pauses after each work on them. */
function* drawShores(): Steps<void> {
  const box = { zs: 14, x0: 0, y0: 2 ** 20, w: SHORES, h: SHORES };
  for (let round = 0; round < SHORE_ROUNDS; round += 1) {
    const classes = Uint8Array.from({ length: SHORES ** 2 }, (_, at) => 1 + ((at >> 5) & (at >> 13) & 1));
    shapeShore(box, classes, new Uint8Array(SHORES ** 2).fill(40), 40);
    yield;
    distancesToLand(classes, SHORES, SHORES, 1, round % 2 === 0);
    yield;
  }
}

/** Pauses between the stages. */
function* buildMadeUp(
  registry: BathyRegistry,
  style: ChartStyle,
  size: Size,
): Steps<{ readonly frame: ChartFrame; readonly mosaics: readonly Mosaic[] }> {
  const bytes = madeUpTile();
  const pick: TilePick = ({ src: { z, x, y } }): PickedTile => {
    // Every other row of tiles from a coarser one.
    const up = y % 2;
    return { bytes, url: "rehearsal", src: { z: z - up, x: x >> up, y: y >> up }, interval: 0.1 };
  };
  const cam = cameraOver(registry, size);
  const data = planCamera(registry, cam, style);
  const build = depthBuild(registry, data, new Map(), "chart", pick, true, { from: null, keep: false });
  for (;;) {
    const { done, value } = build.next();
    if (done) {
      new DataShiftMemo(0).next(data, value, null);
      const frame = { data, geo: plannedGeometry(cam, style, data), paint: paintRecord(cam, style) };
      return { frame, mosaics: value.mosaics };
    }
    yield;
  }
}

/** Pauses after every array. */
function* touchMemory(registry: BathyRegistry): Steps<void> {
  for (const { w, h } of planCamera(registry, cameraOver(registry, LARGE), STYLE).mosaics) {
    for (const bytes of ARRAYS) {
      letArraysGo([new Uint8Array(w * h * bytes).fill(1)]);
      yield;
    }
  }
}

export class Rehearsal {
  private readonly isFree: () => boolean;
  private readonly render: BandPainter;
  private registry: BathyRegistry | undefined;
  private steps: RehearsalSteps | undefined;
  private hasPainted = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** `isFree`: nobody waits for the worker. */
  constructor(isFree: () => boolean, render: BandPainter) {
    this.isFree = isFree;
    this.render = render;
  }

  async begin(client: ChartDataClient): Promise<void> {
    const registry = await client.manifest();
    // Tiles of the whole world, where the device has them, wake those who read and decode.
    const world = [0, 1, 2].flatMap((z) => routeTileMaybe(registry, "depth", z, 0, 0)?.url ?? []);
    void client.held(world).catch(() => undefined);
    this.registry = registry;
    this.steps = allSteps(registry);
    await this.run();
  }

  /**
   * After a frame that broke it off: a moment later, for the next one mostly follows at once. `painted`: the style of a
   * picture, whose painters go on with more than it showed them.
   */
  goOnLater(painted?: ChartStyle): void {
    clearTimeout(this.timer);
    if (painted && this.registry && !this.hasPainted) {
      this.hasPainted = true;
      this.steps = inTurn(this.steps, this.paintMadeUp(this.registry, painted));
    }
    if (this.steps) this.timer = setTimeout(() => void this.run().catch(() => undefined), REST_MS);
  }

  end(): void {
    this.steps = undefined;
  }

  private *paintMadeUp(registry: BathyRegistry, style: ChartStyle): RehearsalSteps {
    const { frame, mosaics } = yield* buildMadeUp(registry, style, PAINTED);
    for (let paint = 0; paint < PAINTS; paint += 1) yield this.render(frame, mosaics, false, this.isFree, false);
  }

  private async run(): Promise<void> {
    while (this.isFree() && this.steps) {
      const { done, value } = this.steps.next();
      if (done) this.steps = undefined;
      else await value;
      // Frames that were asked for meanwhile begin in the same turn, and go first.
      await yieldTurn().then(() => undefined);
    }
  }
}

function* inTurn(first: RehearsalSteps | undefined, second: RehearsalSteps): RehearsalSteps {
  if (first) yield* first;
  yield* second;
}

function* allSteps(registry: BathyRegistry): Steps<void> {
  for (let build = 0; build < BUILDS; build += 1) yield* buildMadeUp(registry, STYLE, SMALL);
  yield* drawShores();
  yield* touchMemory(registry);
}
