// One paint of a chart frame: its depths from the tiles in hand, and the answer that the request asks for.

import type { MemoFrom } from "../../../src/chart/depth/buildMemo.ts";
import { type DepthBuild, depthBuild, finished, stageMs } from "../../../src/chart/depth/depthBuild.ts";
import type { TilePick } from "../../../src/chart/depth/routedMosaics.ts";
import { letArraysGo } from "../../../src/chart/depth/spareArrays.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import { fieldAt, referenceField } from "../../../src/chart/field/depthField.ts";
import { UNKNOWN } from "../../../src/chart/field/fieldCodes.ts";
import { PainterScratch } from "../../../src/chart/field/painterScratch.ts";
import { planCamera, plannedGeometry } from "../../../src/chart/frame/cameraPlan.ts";
import { withFailedCores } from "../../../src/chart/frame/frameCores.ts";
import { marginOf, samplePos } from "../../../src/chart/frame/frameGeometry.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import { readRects } from "../../../src/chart/frame/frameReads.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import { knownRows } from "../../../src/chart/masks/knownMask.ts";
import { failedBlocks, noDataKey } from "../../../src/chart/masks/noDataKey.ts";
import type { BlockMask } from "../../../src/chart/paint/bandPainter.ts";
import type { DataShiftMemo } from "../../../src/chart/shift/dataShift.ts";
import { paintRecord } from "../../../src/chart/style/paintRecord.ts";
import { ABSENT } from "../../chartData/portMessages.ts";
import { runFreeGates } from "../../land/freeWater.ts";
import { timeSlice } from "../../run/pause.ts";
import { slowed } from "../../run/slowed.ts";
import {
  type AnswerHeader,
  answerHeader,
  answerTimes,
  dataAnswer,
  type FrameReply,
  imageAnswer,
  keyAnswer,
  type LacksData,
  paperAnswer,
} from "./frameAnswers.ts";
import type { FrameBuild } from "./frameBuild.ts";
import { isPicture, readsOf } from "./framePlanning.ts";
import { LandReadAhead } from "./landReadAhead.ts";

/** A whole frame on the screen waits for the land no longer; it is painted again when that is there. */
const LAND_PATIENCE_MS = 120;

/**
 * Builds depths and posts one answer per call to `paint`. It holds no tiles of its own: the tiles,
 * the land and the memory all come from `build`, and they can change during an `await`. So `paint`
 * fixes `progressive` and `landPending` once, after its first waits, and hands them on. It may run
 * several times for one request while tiles land.
 */
export class FramePainter {
  /**
   * Starts empty, and `inHand` always holds two spaces, so `isDue` is true until something has
   * been noted.
   */
  private readonly build: FrameBuild;
  /** What the last paint was made with. */
  private painted = "";

  constructor(build: FrameBuild) {
    this.build = build;
  }

  /** Whether there is other land or more of the margin than at the last paint. */
  get isDue(): boolean {
    return this.painted !== this.inHand;
  }

  notePainted(): void {
    this.painted = this.inHand;
  }

  /**
   * Strings are compared, so a difference in one of the three parts is enough. With 3 margin tiles
   * in hand at the last paint and 5 now, the last part differs and `isDue` turns true. Tiles of
   * the view itself are not counted here.
   */
  private get inHand(): string {
    const { land, tiles } = this.build;
    return `${land.done} ${land.failed} ${tiles.marginInHand}`;
  }

  /** Answers whether nothing was on its way any more. */
  async paint(): Promise<boolean> {
    const { request, plan, tiles, standIns, land, stages, hooks, signal } = this.build;
    const startedAt = performance.now();
    const reading = land.read(plan.onScreen ? LAND_PATIENCE_MS : undefined);
    // With tiles still in flight this paint is only provisional, so it goes ahead with the land
    // that is there and leaves the read running. Otherwise it waits, for a frame on the screen
    // with `LAND_PATIENCE_MS` as the limit given.
    if (tiles.inFlight.size === 0) await reading;
    if (request.want === "paper") await hooks.busy();
    signal.throwIfAborted();
    if (!hooks.live()) return false;

    standIns.beginPaint();
    // Taken only after the waits above, since tiles may have landed or new reads begun in the
    // meantime.
    const progressive = tiles.inFlight.size > 0;
    const landPending = plan.onScreen && !land.done;
    const complete = !progressive && !landPending;
    const hasOpenMargin = tiles.marginInHand < plan.margin.size;
    // Noted before the depths are built, not after. Land or margin tiles that arrive during the
    // awaits below then still make `isDue` true; noted at the end, they would pass for painted.
    this.notePainted();
    stages.land = Math.round(performance.now() - startedAt);

    // Lent for the whole paint and given back in `finally`, so an early return or an abort returns
    // it too. `lastBuild` depends only on `request.want`, so both calls reach the same memo.
    const from = this.lastBuild.lend();
    try {
      let frame = plan.frame;
      let built = await this.buildDepths(frame, complete && !hasOpenMargin ? null : standIns.pick, complete, from);
      if (built && plan.mayNeedDisplay && lacksDepth(frame, built)) {
        frame = await this.planDisplay();
        letGo(built);
        built = slowed(() => finished(depthBuild(this.build.registry, frame, tiles.values, "chart")));
      }
      // Nobody waits for a picture of the surroundings: half of it is not worth showing.
      if (!built) return false;
      const isWorthIt = !progressive || plan.onScreen || standIns.loading.size === 0;
      const paint = { from, progressive, landPending, startedAt };
      const answer = isWorthIt ? await this.answer(frame, built, paint) : null;
      // Comes before the post and spares the buffers in the transfer list. Posting detaches those,
      // so they must not be among the spare arrays for a later build.
      letGo(built, answer?.transfer);
      if (answer) this.build.post(answer.message, answer.transfer);
      // False also when an answer was posted while tiles were in flight, or when a finished build
      // gave no answer.
      return answer !== null && !progressive;
    } finally {
      this.lastBuild.giveBack(from);
    }
  }

  // Depths

  private get lastBuild(): DataShiftMemo {
    const { request, memory } = this.build;
    return request.want === "image" ? memory.pictured : memory.shift;
  }

  /** Lets others have their turn between the stages. Null once nobody wants the frame. */
  private async buildDepths(
    frame: PlannedFrame,
    pick: TilePick | null,
    complete: boolean,
    from: MemoFrom | null,
  ): Promise<DepthBuild | null> {
    const { request, registry, tiles, stages, memory, hooks, signal } = this.build;
    const startedAt = performance.now();
    const ended = memory.log.begin(request, frame);
    const steps = depthBuild(registry, frame, tiles.values, "chart", pick, complete, {
      from,
      keep: isPicture(request) && !request.debug,
    });
    const isWanted = () => hooks.live() && !signal.aborted;
    let built: DepthBuild | null = null;
    if (request.debug) {
      // A debug build runs to its end without a pause, and so cannot be dropped halfway.
      built = slowed(() => finished(steps));
    } else {
      const pause = timeSlice();
      // `isWanted` is asked before each step, because a newer request can only come in while a
      // pause gives up the thread. When it turns false the loop ends with `built` still null, and
      // `paint` answers false.
      while (isWanted()) {
        const { done, value } = slowed(() => steps.next());
        if (done) {
          built = value;
          break;
        }
        if (value.length > 0) {
          // The gates that a step yields are run before the next step is asked for. The callback
          // pauses first and checks afterwards, so that it sees what happened during the pause.
          await runFreeGates(memory.land, value, async () => {
            await pause();
            return isWanted();
          });
        }
        await pause();
      }
    }
    ended(built);
    // `mosaic` comes last, so it wins over an entry of that name in `stageMs`. It is elapsed time
    // and includes the pauses.
    Object.assign(stages, stageMs, { mosaic: Math.round(performance.now() - startedAt) });
    return built;
  }

  /** Where the known depths end, a mask of them needs the plan that a display has. */
  private async planDisplay(): Promise<PlannedFrame> {
    const { request, registry, tiles, memory, signal } = this.build;
    const frame = planCamera(registry, request.cam, request.style);
    // `addAll` resolves only when nothing is in flight any more, so the rebuild in `paint` finds
    // each of these tiles landed or failed.
    await tiles.addAll(readsOf(registry, frame, true));
    await new LandReadAhead(memory.land, registry, frame, undefined, () => undefined).read();
    signal.throwIfAborted();
    return frame;
  }

  /** The plan with the areas whose tiles failed or are on their way. */
  private dataRecord(frame: PlannedFrame): PlannedFrame {
    const { registry, plan, tiles, standIns } = this.build;
    const { values } = tiles;
    const rects = (hit: (url: string) => boolean) =>
      readRects(registry, frame, "depth", hit, (url) => values.get(url) === ABSENT);
    // Contour tiles that failed are stored as `ABSENT` and are not in `failures`, so they mark no
    // area as failed.
    const failed = tiles.failures.size > 0 ? rects((url) => values.get(url) === "failed") : new Int32Array();
    const showsLoading = standIns.missing.size > 0 && (plan.onScreen || plan.margin.size > 0);
    return {
      ...withFailedCores(frame, failed),
      ...(showsLoading && { loading: rects((url) => standIns.missing.has(url)) }),
    };
  }

  // Answers

  private async answer(planned: PlannedFrame, built: DepthBuild, paint: Paint): Promise<FrameReply | null> {
    const { request, plan } = this.build;
    const { want, cam, style } = request;
    const data = this.dataRecord(planned);
    const header = answerHeader(this.build, paint.progressive, paint.landPending);
    // Other answers start from a geometry without margin; `lacksOf` adds it for "data" where it
    // can be judged.
    const ext = want === "image" || want === "paper" ? plan.ext : 0;
    const frame = { data, geo: plannedGeometry(cam, style, data, ext), paint: paintRecord(cam, style) };

    if (want === "paper")
      return paperAnswer(
        header,
        cam,
        slowed(() => knownMask(frame, built)),
      );
    if (want === "image" || (want === "surround" && !request.asData)) {
      return this.drawPicture(frame, built, header, paint);
    }
    const lacks = slowed(() => this.lacksOf(frame, built, !paint.progressive));
    const timed = { ...header, ...answerTimes(this.build, paint.startedAt) };
    if (want === "key") return keyAnswer(timed, lacks);
    // Only "data" moves the memo on here. For "image" that happens in `drawPicture`, once the
    // picture is known to be wanted.
    const shift = want === "data" ? this.lastBuild.next(data, built, paint.from) : null;
    return dataAnswer(timed, lacks, data, built, shift);
  }

  private async drawPicture(
    frame: ChartFrame,
    built: DepthBuild,
    header: AnswerHeader,
    { from, progressive, startedAt }: Paint,
  ): Promise<FrameReply | null> {
    const { request, tiles, standIns, hooks, memory } = this.build;
    const kind = request.want === "surround" ? "surround" : "image";
    const withField = kind === "image" && request.withField === true;
    const isWhole =
      !progressive && !header.unread && !header.missing && !header.olderTiles && standIns.missing.size === 0;
    // While the build is live, a progressive picture is dropped as soon as the last tile lands,
    // because a fuller paint can follow. Once it is no longer live, only what has begun is
    // finished, and only while `finish` allows it.
    const isWanted = (begun: boolean) =>
      hooks.finish() && (hooks.live() ? !progressive || tiles.inFlight.size > 0 : begun);
    const drawn = await memory.kept.draw(kind, frame, isWhole && !withField && !request.debug, (part) =>
      hooks.render(part, built.mosaics, withField, isWanted, !request.debug),
    );
    // `draw` may have kept the new picture already. Leaving before `noteSent` is sound: the page's
    // number then differs from the kept one, and the next move sends all pixels instead of a
    // delta.
    if (!drawn || !hooks.finish()) return null;
    const { painted, geo, seq } = drawn;
    const moved = { ...frame, geo };
    // A moved picture has no `painted`, as only its strips were painted, so its mask is worked out
    // for the whole frame. It uses `moved`, whose geometry is the one the picture really has.
    const lacks = painted
      ? { unknownMask: painted.mask, unknownOnScreen: painted.hasUnknown, maskExt: geo.ext }
      : slowed(() => maskOf(moved, built, noDataKey(moved, depthsOf(frame, built), undefined, built.allKnown)));
    // `seq` is undefined for a picture that was not kept. That clears the entry, so the next one
    // goes out whole.
    if (!request.debug) memory.kept.noteSent(kind, seq);
    if (kind === "image" && !request.debug) memory.pictured.remember(frame.data, built, from);
    return imageAnswer(kind, { ...header, ...answerTimes(this.build, startedAt) }, lacks, moved, drawn, built);
  }

  /** Over the margin too, where all of it is there. */
  private lacksOf(frame: ChartFrame, built: DepthBuild, isFinal: boolean): LacksData {
    const { request, plan, standIns } = this.build;
    const isLoading = standIns.loading.size > 0;
    const hasMargin = request.want === "data" && !isLoading && isFinal && plan.ext > 0;
    const masked = hasMargin
      ? { ...frame, geo: plannedGeometry(request.cam, request.style, frame.data, plan.ext) }
      : frame;
    // While tiles are loading, a missing depth proves nothing yet, so only failed areas count.
    const mask = isLoading
      ? failedBlocks(masked)
      : noDataKey(masked, depthsOf(frame, built), undefined, built.allKnown);
    return maskOf(masked, built, mask);
  }
}

interface Paint {
  readonly from: MemoFrom | null;
  readonly progressive: boolean;
  readonly landPending: boolean;
  readonly startedAt: number;
}

/** Frees what a build made, but for what is handed over. */
function letGo({ mosaics, sourceMosaics }: DepthBuild, handedOver: readonly Transferable[] = []): void {
  // Compared by buffer, since a transfer list names buffers and not the arrays over them.
  letArraysGo(
    [...mosaics, ...(sourceMosaics ?? [])].filter(({ buffer }) => !handedOver.includes(buffer as ArrayBuffer)),
  );
}

/** The mosaics without those for the contour lines. */
const depthsOf = ({ data }: Pick<ChartFrame, "data">, { mosaics }: DepthBuild): readonly Mosaic[] =>
  mosaics.slice(0, data.mosaics.length);

/** Whether a mosaic that serves some part of the frame has a texel without a depth. */
function lacksDepth({ tileMosaic, base }: PlannedFrame, { mosaics }: DepthBuild): boolean {
  // The base mosaic is left out, and an index without a mosaic counts as lacking nothing.
  return [...new Set(tileMosaic)].some((k) => k !== base && mosaics[k]?.includes(UNKNOWN) === true);
}

/** Under imagery of the land only water is known. */
function knownMask(frame: ChartFrame, built: DepthBuild): Uint8Array<ArrayBuffer> {
  const { geo, paint } = frame;
  const texels = depthsOf(frame, built);
  if (paint.cover !== 1) return knownRows(frame, texels, built.allKnown);
  const field = referenceField(frame, texels);
  const margin = marginOf(geo);
  const across = geo.width + 2 * margin;
  const known = new Uint8Array(geo.width * geo.height);
  for (let y = 0; y < geo.height; y += 1) {
    // The field has a margin on each side, the mask has none. With width 4 and margin 1, `across`
    // is 6, and pixel (3, 1) is read at 2 * 6 + 1 + 3 = 16 and written at 7.
    const row = (y + margin) * across + margin;
    for (let x = 0; x < geo.width; x += 1) if ((field[row + x] as number) > 0) known[y * geo.width + x] = 1;
  }
  return known;
}

/** Also tells whether the view itself lacks data, or only the margin about it. */
function maskOf(frame: ChartFrame, built: DepthBuild, mask: BlockMask): LacksData {
  const { geo } = frame;
  const { ext } = geo;
  const found = (unknownOnScreen: boolean) => ({ unknownMask: mask, unknownOnScreen, maskExt: ext });
  if (!mask.bits.includes(1)) return found(false);
  // Without a margin, any marked block lies in the view.
  if (ext === 0) return found(true);
  const scratch = new PainterScratch(frame, depthsOf(frame, built));
  const { block, cols, rows, bits } = mask;
  for (let row = 0; row < rows; row += 1) {
    for (let col = 0; col < cols; col += 1) {
      if (bits[row * cols + col] !== 1) continue;
      // A block may straddle the edge of the view, so its mark alone does not tell. Its pixels are
      // clipped to the view and sampled one by one: with `ext` 10 and blocks of 16, column 0 is
      // checked from x = 10 to 15. The first unknown sample ends the search.
      for (let y = Math.max(ext, row * block); y < Math.min(geo.height - ext, (row + 1) * block); y += 1) {
        for (let x = Math.max(ext, col * block); x < Math.min(geo.width - ext, (col + 1) * block); x += 1) {
          if (fieldAt(scratch, ...samplePos(geo, x, y)) === UNKNOWN) return found(true);
        }
      }
    }
  }
  return found(false);
}
