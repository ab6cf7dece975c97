// Tells the watch core for whom to publish the boat's place, and hands it her trail.
import type { PublishCommand, PublishSpec, TrailPoint } from "../../../src/watch/social/boatPublisher/publishPlan.ts";

/** How often the trail is handed on: whole each time, so a long one more rarely. */
const TRAIL_MS = { least: 30_000, forEachPoint: 180, most: 900_000 } as const;
/** The core forgets after a minute that the boat is shown to somebody. */
const VIEWED_MS = 25_000;

export interface PublishingHost {
  /** Another one for each start of the core: what it was told before may be gone. */
  coreRun(): string;
  /** The boat's way since the time. */
  trail(vessel: string, since: number): Promise<readonly TrailPoint[]>;
  publish(command: PublishCommand): void;
}

export class BoatPublishing {
  private readonly host: PublishingHost;
  private readonly monotonicMs: () => number;
  private told: { readonly text: string; readonly atMs: number } | null = null;
  private trailAtMs: number | null = null;
  private trailPoints = 0;
  private trailKey = "";

  constructor(host: PublishingHost, monotonicMs = () => performance.now()) {
    this.host = host;
    this.monotonicMs = monotonicMs;
  }

  /** Of a boat that this device left. */
  forgetTrail(): void {
    this.trailAtMs = null;
  }

  tell(spec: PublishSpec | null): void {
    if (!spec && !this.told) return;
    const now = this.monotonicMs();
    const text = JSON.stringify([this.host.coreRun(), spec]);
    if (!spec || spec.start === null) this.trailAtMs = null;
    else if (this.trailAtMs === null || now - this.trailAtMs >= this.trailGapMs)
      void this.handTrail(spec, spec.start, text);
    const isDue = spec?.viewed === true && now - (this.told?.atMs ?? 0) >= VIEWED_MS;
    if (text === this.told?.text && !isDue) return;
    this.host.publish({ type: "boat.publish", spec });
    this.told = { text, atMs: now };
  }

  private get trailGapMs(): number {
    const { least, forEachPoint, most } = TRAIL_MS;
    return Math.min(most, Math.max(least, forEachPoint * this.trailPoints));
  }

  private async handTrail(spec: PublishSpec, start: number, text: string): Promise<void> {
    this.trailAtMs = this.monotonicMs();
    try {
      const track = await this.host.trail(spec.vessel, start);
      const last = track.at(-1);
      this.trailPoints = track.length;
      if (text !== this.told?.text) {
        this.trailAtMs = null;
        return;
      }
      const key = [spec.vessel, start, track.length, last?.[2]].join(":");
      if (!last || key === this.trailKey) return;
      this.trailKey = key;
      this.host.publish({ type: "boat.publish", spec, track });
    } catch (error) {
      this.trailAtMs = null;
      console.warn("boats: trail not derived", error);
    }
  }
}
