// The answers to chart requests. Large buffers are handed over, never copied.
import type {
  ChartFrameAnswer,
  ChartFrameRequest,
  DataAnswer,
  ImageAnswer,
  KeyAnswer,
  PaperAnswer,
  SurroundDataAnswer,
  SurroundImageAnswer,
} from "../../../src/chart/chartMessages.ts";
import type { DepthBuild } from "../../../src/chart/depth/depthBuild.ts";
import { Q } from "../../../src/chart/depthCodes.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { BlockMask } from "../../../src/chart/paint/bandPainter.ts";
import type { DataShift } from "../../../src/chart/shift/shiftRecord.ts";
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { countReason, type ReasonCounts } from "../../../src/data/failureWords.ts";
import { latOfMercY, lonOfMercX } from "../../../src/geo.ts";
import type { FrameBuild } from "./frameBuild.ts";
import type { FramePicture } from "./keptFrames.ts";

/**
 * What all answers share. The functions below add `want` and the fields about blocks without data.
 */
export type AnswerHeader = Pick<
  KeyAnswer,
  Exclude<keyof KeyAnswer, "want" | "unknownMask" | "unknownOnScreen" | "maskExt">
>;

/** Which blocks show no chart data, over the view and so many pixels about it. */
export interface LacksData {
  readonly unknownMask: BlockMask;
  readonly unknownOnScreen: boolean;
  readonly maskExt: number;
}

/** `progressive`: some tiles are still on their way. `landPending`: the land is. */
export function answerHeader(build: FrameBuild, progressive: boolean, landPending: boolean): AnswerHeader {
  // Call it once for each answer that is really posted: unless the request is a debug one, it
  // empties the build log, and the records would be lost with an unused header.
  const { request, plan, tiles, standIns, land, memory } = build;
  const failureReasons: ReasonCounts = {};
  for (const reason of tiles.failures.values()) countReason(failureReasons, reason);
  // Missing tiles are taken out of the reasons and of `failed`. One timeout and two missing tiles
  // give `failed` 1, `missing` 2 and the reasons { timeout: 1 }.
  const { missing = 0, ...others } = failureReasons;
  const { id, cam, style, readAhead, debug } = request;
  // `pending` is at least 1 while anything is awaited, so an answer that lacks only land does not
  // pass for the final one, even with no tile in flight. `pendingOwn` counts tiles alone and is 0
  // then.
  return {
    type: "chart-frame",
    id,
    cam,
    style,
    ...(readAhead && { readAhead }),
    ...(debug && { debug }),
    ext: plan.ext,
    version: plan.frame.version,
    pending: progressive || landPending ? Math.max(1, tiles.inFlight.size) : 0,
    pendingOwn: progressive ? tiles.ownInFlight : 0,
    loadingOnScreen: standIns.loading.size > 0 || (progressive && tiles.ownInFlight > 0),
    failed: tiles.failures.size - missing,
    ...(missing > 0 && { missing }),
    failureReasons: others,
    unread: tiles.hasFailures || landPending || land.failed > 0,
    tiles: tiles.values.size,
    ...(!debug && { builds: memory.log.take() }),
    olderTiles: tiles.hasOlder || land.isStale,
  };
}

export function answerTimes({ startedAt, tiles, stages }: FrameBuild, paintedFrom: number) {
  // Floored at 0, for a last landing that lies before the start of this build. `posted` uses the
  // wall clock, because the origin of performance.now() differs between threads.
  return {
    readMs: Math.round(Math.max(0, tiles.landedAt - startedAt)),
    coldReads: tiles.coldReads,
    drawMs: Math.round(performance.now() - paintedFrom),
    stages: { ...stages, posted: Date.now() },
  };
}

/**
 * The buffers in `transfer` are detached from this thread when the message is posted, so what is
 * needed afterwards must not be listed there.
 */
export interface FrameReply {
  readonly message: ChartFrameAnswer;
  readonly transfer: Transferable[];
}

/**
 * Shared by all paper answers, so its bits must stay out of the transfer list: once detached, they
 * would make the next post throw.
 */
const NOTHING_LACKS: LacksData = {
  unknownMask: { block: 8, cols: 0, rows: 0, bits: new Uint8Array() },
  unknownOnScreen: false,
  maskExt: 0,
};

export function paperAnswer(
  header: AnswerHeader,
  { width, height }: ChartCamera,
  known: Uint8Array<ArrayBuffer>,
): FrameReply {
  const message: PaperAnswer = { ...header, ...NOTHING_LACKS, want: "paper", paper: { known, w: width, h: height } };
  return { message, transfer: buffersOf([known]) };
}

export function keyAnswer(header: AnswerHeader, lacks: LacksData): FrameReply {
  return { message: { ...header, ...lacks, want: "key" }, transfer: buffersOf([lacks.unknownMask.bits]) };
}

/** `shift`: none for the surroundings. */
export function dataAnswer(
  header: AnswerHeader,
  lacks: LacksData,
  data: PlannedFrame,
  { mosaics, sourceMosaics }: DepthBuild,
  shift: DataShift | null,
): FrameReply {
  // Without a shift the answer is for the surroundings and carries no source mosaics.
  const sources = shift ? (sourceMosaics ?? []) : [];
  // Summed while the buffers are still here: a view on a transferred buffer has a byteLength of 0.
  // Source mosaics are not counted.
  const mosaicBytes = mosaics.reduce((sum, { byteLength }) => sum + byteLength, 0);
  const payload = { ...header, ...lacks, data, mosaics, sourceMosaics: sources, mosaicBytes };
  const message: DataAnswer | SurroundDataAnswer = shift
    ? { ...payload, want: "data", shift }
    : { ...payload, want: "surround" };
  return { message, transfer: buffersOf([lacks.unknownMask.bits, ...mosaics, ...sources]) };
}

export function imageAnswer(
  want: ChartFrameRequest["want"],
  header: AnswerHeader,
  lacks: LacksData,
  frame: ChartFrame,
  { picture, seq, cpuMs, painted }: FramePicture,
  { mosaics, sourceMosaics }: DepthBuild,
): FrameReply {
  const shared = {
    ...header,
    ...lacks,
    ...picture,
    frame,
    cpuMs: Math.round(cpuMs),
    ...(seq !== undefined && { seq }),
  };
  // A delta hands over just the pixels of its strips, otherwise the whole picture goes.
  const pixels = picture.delta
    ? picture.delta.strips.flatMap(({ rgba, land }) => [rgba, land])
    : [picture.rgba, picture.land];
  if (want === "surround") {
    // The surroundings go without mosaics. A picture painted for this request sits where the
    // camera asked; one that was moved gets the camera of the place it really shows.
    const message: SurroundImageAnswer = { ...shared, want, cam: painted ? header.cam : recentred(header.cam, frame) };
    return { message, transfer: buffersOf([lacks.unknownMask.bits, ...pixels]) };
  }
  const sources = sourceMosaics ?? [];
  // Present only when the picture was painted anew and its painter gave a field; buffersOf skips
  // it otherwise.
  const field = painted?.field;
  const message: ImageAnswer = { ...shared, want: "image", mosaics, sourceMosaics: sources, ...(field && { field }) };
  return { message, transfer: buffersOf([lacks.unknownMask.bits, ...pixels, field, ...mosaics, ...sources]) };
}

/** A moved picture lies on the old one's pixels, not quite where it was asked for. */
function recentred(cam: ChartCamera, { geo, data: { vx, vy, z } }: ChartFrame): ChartCamera {
  // Width of the world in pixels, 256 at zoom 0: at zoom 13 it is 8192 * 256 = 2,097,152.
  const world = 2 ** z * 256;
  // Dividing by Q turns the centre into pixels, and adding the view's origin places it in the
  // world. At zoom 1 a sum of 256 out of 512 gives 0.5, the middle of the world.
  return { ...cam, lon: lonOfMercX((geo.cx / Q + vx) / world), lat: latOfMercY((geo.cy / Q + vy) / world) };
}

function buffersOf(arrays: readonly (ArrayBufferView | undefined)[]): ArrayBuffer[] {
  // A set, because several views may lie on one buffer and a transfer list that names a buffer
  // twice throws. The check in the loop drops absent arrays and shared memory, which cannot be
  // transferred.
  const buffers = new Set<ArrayBuffer>();
  for (const array of arrays) if (array?.buffer instanceof ArrayBuffer) buffers.add(array.buffer);
  return [...buffers];
}
