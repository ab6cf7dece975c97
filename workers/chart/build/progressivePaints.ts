// Paints a frame while its tiles are still on their way: as soon as it can show something, and not all the time.
import type { FrameBuild } from "./frameBuild.ts";
import type { FramePainter } from "./framePainter.ts";

export class ProgressivePaints {
  private readonly build: FrameBuild;
  private readonly painter: FramePainter;
  private hasBegun = false;
  private last: { inFlight: number; ownLanded: number; tookMs: number; endedAt: number };
  /** Reads that come from the device: they are waited for. */
  private near: ReadonlySet<string> | undefined;

  constructor(build: FrameBuild, painter: FramePainter) {
    this.build = build;
    this.painter = painter;
    // Other tiles may stand in before the first one has landed.
    this.last = { inFlight: build.tiles.inFlight.size, ownLanded: -1, tookMs: 0, endedAt: Number.NEGATIVE_INFINITY };
  }

  /** Resolves when nothing is being read. Answers whether the last paint had all there is. */
  async run(): Promise<boolean> {
    const { request, plan, tiles, standIns, hooks, signal, wake, stages } = this.build;
    const isSilent = request.debug === true || plan.onlyAhead;
    let isComplete = false;
    while (tiles.inFlight.size > 0 && hooks.live()) {
      const isFirst = plan.onScreen && !this.hasBegun && tiles.ownInFlight === 0;
      const waitMs = isSilent ? undefined : isFirst ? 0 : await this.waitMs();
      signal.throwIfAborted();
      if (waitMs !== 0) {
        if (tiles.inFlight.size > 0) await wake.next(waitMs);
        signal.throwIfAborted();
        continue;
      }

      const lookedAt = performance.now();
      await standIns.fetch();
      stages.standIns = Math.round(performance.now() - lookedAt);
      signal.throwIfAborted();
      this.near = undefined;
      if (!hooks.live() || (!isFirst && (await this.hasNear()))) continue;
      this.hasBegun ||= isFirst;
      const startedAt = performance.now();
      const { ownLanded } = tiles;
      const inFlight = tiles.inFlight.size;
      if (plan.onScreen && tiles.failures.size === 0 && standIns.size === 0 && ownLanded === 0) {
        hooks.noFrameYet();
      } else if (inFlight > 0) {
        isComplete = await this.painter.paint();
        this.hasBegun = true;
      }
      const endedAt = performance.now();
      this.last = { inFlight, ownLanded, tookMs: endedAt - startedAt, endedAt };
      this.near = undefined;
    }
    return isComplete;
  }

  /** How long to wait with the next paint; nothing: until something lands. */
  private async waitMs(): Promise<number | undefined> {
    const { plan, tiles } = this.build;
    const { inFlight, ownLanded, tookMs, endedAt } = this.last;
    const hasProgress =
      plan.onScreen && tiles.ownInFlight > 0 ? tiles.ownLanded > ownLanded : 2 * tiles.inFlight.size <= inFlight;
    if (!hasProgress) return undefined;
    // Painting takes at most half of the time.
    const restMs = endedAt + tookMs - performance.now();
    if (restMs > 0) return restMs;
    return (await this.hasNear()) ? undefined : 0;
  }

  private async hasNear(): Promise<boolean> {
    const { client, tiles, signal } = this.build;
    if (!this.near) {
      const urls = [...tiles.inFlight];
      const waits = await client.waits(urls, signal);
      this.near = new Set(urls.filter((_, i) => waits[i] === false));
    }
    for (const url of this.near) if (tiles.inFlight.has(url)) return true;
    return false;
  }
}
