// Builds one chart frame, from the request to its last answer: plans it, reads its tiles, paints it while they come, and
// completes it for as long as it is wanted.
import type { ChartFrameRequest } from "../../../src/chart/chartMessages.ts";
import type { ChartDataClient } from "../../chartData/chartDataClient.ts";
import { paintHere } from "../../pool/frameBands.ts";
import type { BuildHooks, ChartMemory, FrameBuild, Post } from "./frameBuild.ts";
import { FramePainter } from "./framePainter.ts";
import { planFrameRequest } from "./framePlanning.ts";
import { FrameTiles } from "./frameTiles.ts";
import { LandReadAhead } from "./landReadAhead.ts";
import { ProgressivePaints } from "./progressivePaints.ts";
import { retryReads } from "./readRetries.ts";
import { StandInTiles } from "./standInTiles.ts";
import { Wake } from "./wake.ts";

export type FrameOptions = Partial<BuildHooks>;

/** A final paint waits for the margin's tiles no longer. */
const MARGIN_PATIENCE_MS = 120;

const nothing = () => undefined;

/** Throws the reason of the signal when it was called off. */
export async function buildChartFrame(
  request: ChartFrameRequest,
  signal: AbortSignal,
  client: ChartDataClient,
  post: Post,
  memory: ChartMemory,
  options: FrameOptions = {},
): Promise<void> {
  const hooks: BuildHooks = {
    live: () => true,
    finish: () => !signal.aborted,
    issued: nothing,
    reading: nothing,
    busy: nothing,
    netBusy: nothing,
    onOnline: () => nothing,
    noFrameYet: nothing,
    readsLanded: nothing,
    drawn: nothing,
    render: paintHere,
    ...options,
  };
  if (request.want === "relief") throw new Error("hachures are made by the relief host");
  const startedAt = performance.now();
  const inbox = request.sentAt === undefined ? 0 : Math.max(0, Date.now() - request.sentAt);
  const registry = await client.manifest(signal);
  signal.throwIfAborted();
  if (!hooks.live()) return;
  if (request.resync && (request.want === "image" || request.want === "surround")) memory.kept.resync(request.want);

  const plan = planFrameRequest(registry, request);
  const wake = new Wake();
  const tiles = new FrameTiles(plan, { client, signal, wake, reading: (busy) => hooks.reading(busy) });
  const standIns = new StandInTiles(registry, plan, tiles, client, signal);
  const land = new LandReadAhead(memory.land, registry, plan.frame, plan.onScreen ? "own" : undefined, wake.ring);
  const stages = { inbox };
  const shared = { request, registry, plan, client, signal, post, memory, hooks, wake };
  const build: FrameBuild = { ...shared, tiles, standIns, land, startedAt, stages };
  memory.builds.add(build);
  signal.addEventListener("abort", wake.ring);
  try {
    await runBuild(build);
  } finally {
    signal.removeEventListener("abort", wake.ring);
    memory.builds.delete(build);
    tiles.close();
  }
}

async function runBuild(build: FrameBuild): Promise<void> {
  const { request, plan, tiles, land, hooks, signal, stages, startedAt } = build;
  if (request.want === "paper") await hooks.netBusy();
  signal.throwIfAborted();
  await tiles.start();
  stages.readAll = Math.round(performance.now() - startedAt);
  const margin = tiles.lookUpMargin();
  hooks.issued();
  // The first paint needs the land: it is read behind the tiles, not after them.
  if (plan.onScreen && tiles.inFlight.size > 0) void land.read();

  const painter = new FramePainter(build);
  const isComplete = await new ProgressivePaints(build, painter).run();
  signal.throwIfAborted();
  const hasFailed = tiles.failures.size + tiles.failedContours.size > 0;
  if (!request.debug && !request.readAhead && !hasFailed) hooks.readsLanded();
  if (!hooks.live()) return;
  if (plan.margin.size > 0) await Promise.race([margin, new Promise((end) => setTimeout(end, MARGIN_PATIENCE_MS))]);
  // A margin that needs no tiles of its own is there at once.
  const hasMargin = tiles.marginInHand > 0 || (plan.ext > 0 && plan.margin.size === 0);
  const hasNews = !plan.onlyAhead || tiles.failures.size > 0 || hasMargin;
  if (!isComplete && hasNews) await painter.paint();
  hooks.drawn();
  if (!request.debug) await retryReads(build, painter);
}
