// The present track's line on the chart: drawn once by the trail worker, then carried on.
import type { Position } from "geojson";
import { BREAK_MS, besideLon } from "../../../src/track/thinTrail.ts";
import { stretchesOf } from "../../../src/track/tripSummary.ts";
import type { TrailClient, TrailContext, TrailDrawing } from "../../../storage/tracks/trailClient.ts";
import type { LiveTrackView } from "../position/trackFollow.ts";
import type { ReadPoint, TrackLine } from "./trackReads.ts";

export interface LiveTrackParts {
  readonly trail: () => Pick<TrailClient, "ask">;
  /** Resolves when what was recorded so far is stored. */
  readonly settled: () => Promise<unknown>;
  readonly vesselId: () => string | null;
  /** What is long known, and what came since. */
  readonly draw: (track: readonly (readonly Position[])[], tail: readonly (readonly Position[])[]) => void;
  /** Another of the crew ended the track; null: a new one is on. */
  readonly ended: (by: string | null, at: number | undefined) => void;
}

const EXTEND_MS = 15_000;
/** A longer tail is drawn into the track. */
const TAIL_POINTS_MAX = 400;
/** While it is cut the worker has more to read, and goes on where it was. */
const DRAWINGS_MAX = 50;

/**
 * What is drawn has three layers: `track` is the worker's full drawing, `tail` what it told in
 * later answers, and `fresh` the fixes from `takeFix` that it has not confirmed. `redraw` replaces
 * the track and empties the tail, `extend` adds to the tail, and both then drop the fresh
 * positions that the worker's points have reached.
 */
export class LiveTrack implements LiveTrackView {
  id: string | null = null;
  private readonly parts: LiveTrackParts;
  /**
   * Compared by identity in `put`, which works because `track` is replaced by a new array and not
   * changed in place.
   */
  private drawnOf: TrackLine | null = null;
  private start = 0;
  private track: TrackLine = [];
  /** The same as long as the track is: it is long, and is drawn once. */
  private drawn: readonly (readonly Position[])[] = [];
  private tail: readonly ReadPoint[][] = [];
  /** Positions that the worker has not told of yet. */
  private fresh: readonly ReadPoint[] = [];
  /**
   * Which context the last drawing came from, so that `extend` goes on with the same kind of line.
   */
  private line = "own";
  private timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Raised by `redraw` and `stop`. Work that waited compares its own number with this one and
   * throws its answer away when they differ.
   */
  private run = 0;

  constructor(parts: LiveTrackParts) {
    this.parts = parts;
  }

  /**
   * The same track with another start keeps its points until the worker answers. Another track
   * empties all three layers first, or its fixes would be joined to the old line.
   */
  show(id: string, start: number): void {
    if (id === this.id && start === this.start) return;
    if (id !== this.id) [this.track, this.tail, this.fresh] = [[], [], []];
    this.id = id;
    this.start = start;
    void this.redraw();
  }

  /**
   * Raising `run` makes a waiting `redraw` or `extend` leave its answer unused and set no new
   * timer, so nothing is drawn again after the chart is emptied here.
   */
  stop(): void {
    this.run += 1;
    clearTimeout(this.timer);
    this.id = null;
    [this.track, this.tail, this.fresh] = [[], [], []];
    this.put();
  }

  endedBy(by: string | null, at?: number): void {
    this.parts.ended(by, at);
  }

  /** The boat is here now. */
  takeFix({ t, lat, lon }: ReadPoint): void {
    if (this.id === null || t < this.start) return;
    const last = this.fresh.at(-1) ?? this.lastPoint;
    // Times must rise strictly from layer to layer: with a last point at 5000 ms, a fix at 5000 or
    // 4000 is dropped.
    if (last && t <= last.t) return;
    this.fresh = [...this.fresh, { t, lat, lon: last ? besideLon(lon, last.lon) : lon }];
    this.put();
  }

  /**
   * Fresh positions are left out on purpose: this is the last point the worker told of, from which
   * `extend` asks on and by which `dropKnown` cuts.
   */
  private get lastPoint(): ReadPoint | undefined {
    return this.tail.at(-1)?.at(-1) ?? this.track.at(-1)?.at(-1);
  }

  private async redraw(): Promise<void> {
    this.run += 1;
    const { run } = this;
    clearTimeout(this.timer);
    try {
      await this.parts.settled();
      const vessel = this.parts.vesselId();
      // Until something is known of the vessel, this device's own recording is.
      for (const ctx of vessel === null ? [{}] : [{ vessel }, {}]) {
        const drawing = await this.drawing(ctx, run);
        if (run !== this.run) return;
        // An empty drawing for the vessel leads on to the second context, so an empty track ends
        // up as "own".
        this.line = "vessel" in ctx ? "crew" : "own";
        this.track = stretchesOf(drawing.xyt, drawing.breaks);
        if (this.track.length > 0) break;
      }
      // The tail goes before `dropKnown`, because `lastPoint` looks at the tail first and would
      // otherwise measure by the old one.
      this.tail = [];
      this.dropKnown();
      this.put();
    } catch (error) {
      console.warn("track: not drawn", error);
    }
    // Reached after a failure too, so a later `extend` can try again once there are fresh
    // positions.
    if (run === this.run) this.later();
  }

  private async drawing(ctx: TrailContext, run: number): Promise<TrailDrawing> {
    for (let i = 1; ; i += 1) {
      const now = Date.now();
      const drawing = await this.parts.trail().ask("draw", { ctx, from: this.start, to: now, o: { now } });
      // A drawing that is still cut after 50 requests is taken as it is. One from an outdated run
      // is returned early, as `redraw` drops it.
      if (!drawing.isCut || i === DRAWINGS_MAX || run !== this.run) return drawing;
    }
  }

  private later(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.extend(), EXTEND_MS);
  }

  private async extend(): Promise<void> {
    // `run` is read here and not raised, so a `redraw` or `stop` that begins meanwhile wins over
    // this step.
    const { run, lastPoint, fresh } = this;
    if (fresh.length === 0) return this.later();
    const points = this.tail.reduce((sum, stretch) => sum + stretch.length, 0);
    // With nothing to go on from, or with 401 points in the tail, the whole track is asked for
    // again, which moves the tail into it.
    if (!lastPoint || points > TAIL_POINTS_MAX) return this.redraw();
    try {
      await this.parts.settled();
      const vessel = this.parts.vesselId();
      const ctx = this.line === "crew" && vessel !== null ? { vessel } : {};
      const now = Date.now();
      const asked = { ctx, after: lastPoint.t, to: now, now, line: this.line };
      const { xyt, breaks } = await this.parts.trail().ask("extend", asked);
      if (run !== this.run) return;
      this.append(stretchesOf(xyt, breaks));
      this.dropKnown();
      this.put();
    } catch (error) {
      console.warn("track: not carried on", error);
    }
    if (run === this.run) this.later();
  }

  private append(line: TrackLine): void {
    // Stretches are copied before points are pushed, so that the arrays of the present tail stay
    // unchanged.
    const tail = this.tail.map((stretch) => [...stretch]);
    for (const stretch of line) {
      const last = tail.at(-1)?.at(-1) ?? this.lastPoint;
      const points = stretch.map((point) => (last ? { ...point, lon: besideLon(point.lon, last.lon) } : point));
      const goesOn = last && (points[0]?.t ?? 0) - last.t <= BREAK_MS;
      // A stretch that begins within `BREAK_MS` of the last point continues the tail's last
      // stretch. If the tail is still empty, a new one opens with the track's last point repeated,
      // so that the two lines meet. After a longer gap it stands apart.
      if (goesOn && tail.length > 0) tail.at(-1)?.push(...points);
      else tail.push(goesOn ? [last, ...points] : points);
    }
    this.tail = tail;
  }

  private dropKnown(): void {
    // With no known point the limit is minus infinity, and all fresh positions stay.
    const known = this.lastPoint?.t ?? Number.NEGATIVE_INFINITY;
    this.fresh = this.fresh.filter(({ t }) => t > known);
  }

  private put(): void {
    const { lastPoint, fresh } = this;
    const [first] = fresh;
    // The tip starts at the worker's last point if the first fresh one is near enough in time;
    // otherwise a gap shows. Without fresh positions the tip is an empty stretch.
    const joins = lastPoint && first && first.t - lastPoint.t <= BREAK_MS;
    if (this.track !== this.drawnOf) [this.drawnOf, this.drawn] = [this.track, this.track.map(positionsOf)];
    const tip = joins ? [lastPoint, ...fresh] : fresh;
    this.parts.draw(this.drawn, [...this.tail, tip].map(positionsOf));
  }
}

/**
 * Longitude comes first, as GeoJSON wants it.
 */
const positionsOf = (stretch: readonly ReadPoint[]): readonly Position[] => stretch.map(({ lon, lat }) => [lon, lat]);
