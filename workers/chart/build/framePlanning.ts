// What a chart request needs: its plan, the tiles that it reads, and how urgent each of them is.
import type { ChartFrameRequest } from "../../../src/chart/chartMessages.ts";
import { planCamera, planKnown } from "../../../src/chart/frame/cameraPlan.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import { type ChartRead, chartReads } from "../../../src/chart/frame/frameReads.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { ReadClass } from "../../../src/data/blocks/blockChannel.ts";
import type { ChartDataClient, TileAsk } from "../../chartData/chartDataClient.ts";
import type { ReadPurpose } from "../../chartData/portMessages.ts";

export interface FrameRead extends Pick<ChartRead, "absentOk" | "fallback" | "src"> {
  /** The official charts' own contour lines: a frame without them is whole. */
  readonly contour?: true;
}

/** Tiles by address. */
export type FrameReads = ReadonlyMap<string, FrameRead>;

export interface RequestPlan {
  readonly frame: PlannedFrame;
  /** The margin that is planned for. */
  readonly ext: number;
  readonly reads: FrameReads;
  /** Not needed for the view itself. */
  readonly band: ReadonlySet<string>;
  /** Those of them that only the margin needs: they are looked up and never read. */
  readonly margin: ReadonlySet<string>;
  /** A picture or data set that the user waits for. */
  readonly onScreen: boolean;
  /** It is answered once, when all is read. */
  readonly onlyAhead: boolean;
  /** The known mask may need another plan, once the depths of this one are there. */
  readonly mayNeedDisplay: boolean;
  readonly purpose?: ReadPurpose;
  readonly cls?: ReadClass;
}

export const isPicture = ({ want }: Pick<ChartFrameRequest, "want">): boolean => want === "image" || want === "data";
export const isOnScreen = (request: Pick<ChartFrameRequest, "want" | "readAhead" | "debug">): boolean =>
  isPicture(request) && !request.readAhead && !request.debug;

export function planFrameRequest(registry: BathyRegistry, request: ChartFrameRequest): RequestPlan {
  const { want, cam, style, debug, readAhead } = request;
  const isPlain = want === "paper" && style.cover !== "land" && !registry.public;
  const { frame, ext } = isPlain ? { frame: planKnown(registry, cam, style), ext: 0 } : planDisplay(registry, request);
  const onScreen = isOnScreen(request);
  const reads = readsOf(registry, frame, !isPlain && want !== "key");
  const margin = ext > 0 && !debug && isPicture(request) ? marginReads(registry, cam, style, reads) : new Set<string>();
  const band = new Set(margin);
  if (onScreen) for (const [url, read] of reads) if (read.contour) band.add(url);
  return {
    frame,
    ext,
    reads,
    band,
    margin,
    onScreen,
    onlyAhead: (want === "data" && readAhead === true) || request.marginOnly === true,
    mayNeedDisplay: isPlain && frame.tileMosaic.some((k) => k !== frame.base) && !isInCore(frame),
    ...urgencyOf(request),
  };
}

function planDisplay(registry: BathyRegistry, request: ChartFrameRequest): Pick<RequestPlan, "frame" | "ext"> {
  const { want, cam, style, maxMosaic = Number.POSITIVE_INFINITY } = request;
  let ext = want === "key" || want === "surround" ? 0 : request.ext;
  for (;;) {
    const frame = planCamera(registry, cam, style, ext);
    const fits = frame.mosaics.every(({ w, h }) => Math.max(w, h) <= maxMosaic);
    if (want !== "data" || fits || ext === 0) return { frame, ext };
    ext = Math.floor(ext / 2);
  }
}

export function readsOf(registry: BathyRegistry, frame: PlannedFrame, contours: boolean): Map<string, FrameRead> {
  const reads = new Map<string, FrameRead>();
  for (const [url, { absentOk, fallback, src }] of chartReads(registry, frame))
    reads.set(url, { absentOk, fallback, src });
  if (contours && frame.contourBand) {
    for (const [url, { src }] of chartReads(registry, frame, "contour")) {
      reads.set(url, { absentOk: true, fallback: null, src, contour: true });
    }
  }
  return reads;
}

/** The reads, and their fallbacks, that the view alone would do without. */
function marginReads(registry: BathyRegistry, cam: ChartCamera, style: ChartStyle, reads: FrameReads): Set<string> {
  const view = readsOf(registry, planCamera(registry, cam, style), true);
  const own = new Set([...view].flatMap(([url, { fallback }]) => (fallback ? [url, fallback.url] : [url])));
  const margin = new Set<string>();
  for (const [url, { fallback }] of reads) {
    if (!own.has(url)) margin.add(url);
    if (fallback && !own.has(fallback.url)) margin.add(fallback.url);
  }
  return margin;
}

function isInCore({ cores, range: [x0, x1, y0, y1] }: PlannedFrame): boolean {
  for (let r = 0; r + 3 < cores.length; r += 4) {
    const [left = 0, right = 0, top = 0, bottom = 0] = cores.subarray(r, r + 4);
    if (left <= x0 && x1 < right && top < y0 && y1 <= bottom) return true;
  }
  return false;
}

function urgencyOf({ want, debug, readAhead }: ChartFrameRequest): Pick<RequestPlan, "purpose" | "cls"> {
  if (debug) return {};
  if (want === "surround") return { purpose: "ahead", cls: "surround" };
  if (readAhead) return { purpose: "ahead", cls: want === "data" ? "ahead" : "own" };
  return want === "key" ? { cls: "own" } : { purpose: "view", cls: "own" };
}

/** All that `readAll` is asked for. Fallbacks are only looked up, and so is what the view does not need. */
export function tileAsks({ reads, band }: Pick<RequestPlan, "reads" | "band">): TileAsk[] {
  const asks = new Map<string, TileAsk>();
  for (const [url, { absentOk }] of reads) asks.set(url, { url, absentOk, read: !band.has(url) });
  for (const { fallback } of reads.values()) {
    if (!fallback || asks.has(fallback.url)) continue;
    asks.set(fallback.url, { url: fallback.url, absentOk: fallback.absentOk, read: false });
  }
  return [...asks.values()];
}

/** The page tells where it will look before it can ask for a frame. */
export async function earlyChartRead(client: ChartDataClient, cam: ChartCamera): Promise<void> {
  const registry = await client.manifest();
  const style: ChartStyle = { night: false, cover: "chart", shiftM: 0, shallowM: 0, draftM: 0 };
  const reads = readsOf(registry, planCamera(registry, cam, style), false);
  const asks = [...reads].map(([url, { absentOk }]) => ({ url, absentOk, read: true }));
  const started = await client.readAll(asks, undefined, "view", "own");
  await Promise.allSettled(started.reads.values());
}
