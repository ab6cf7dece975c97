// The core's own depth window: the charted depths about the boat and along her course, out of the blocks that it holds.
import type { EncFrame } from "../../chart/frame/framePlan.ts";
import { holdsPlace } from "../../compute/depthWindow/stripAhead.ts";
import {
  BOAT_RECENTER_FRAC,
  finerThanLaid,
  fixWindowGrid,
  type LaidGrid,
} from "../../compute/depthWindow/windowGrid.ts";
import type { DepthNeed, DepthWindow, DepthWindowFact } from "../../compute/depthWindowFact.ts";
import { depthBelowDatum, tideLevels, tideStatusOf } from "../../compute/tideDatum.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { manifestVersion } from "../../data/bathymetry/registryVersion.ts";
import { errorMessage } from "../../errorMessage.ts";
import { distanceM, type LatLon, MERC_MAX_LAT } from "../../geo.ts";
import type { TideLevels } from "../../tide/tideModel.ts";
import type { PartContext, StepClock } from "../context.ts";
import type { BlockAsk, BlockUse } from "../coreBlocks/blockUse.ts";
import { CoreBlocks } from "../coreBlocks/coreBlocks.ts";
import { OFFICIAL_PATH, REGISTRY_DOCS, REGISTRY_PATH, unreadRegistry } from "../coreBlocks/heldRegistry.ts";
import type { ReleaseRead } from "../coreBlocks/releaseRead.ts";
import type { KeyValueStore } from "../coreBlocks/useStore.ts";
import type { CoreInput } from "../input.ts";
import { ChartAtFix } from "./chartAtFix.ts";
import { CourseStrip, type StripRead } from "./courseStrip.ts";
import { DepthLayers, frameKey, type SampledLayer } from "./depthLayers.ts";
import { DepthTiles } from "./depthTiles.ts";
import { ReadDeadlines } from "./readDeadlines.ts";

/** Cells a side. */
export const CORE_WIN_DIM = 128;
const PROBLEMS_LOGGED = 6;
const MAX_WHY = 400;

const DEPTH_USE: BlockUse = {
  name: "depth",
  cadences: ["water"],
  sources: "*",
  docs: REGISTRY_DOCS,
  unread: unreadRegistry,
  keepBytes: 6 << 20,
  pins: true,
  pinMinZoom: 8,
  given: true,
  coded: true,
  retry: { firstMs: 5_000, capMs: 30_000 },
};

/**
 * The grid together with the fix that it was laid about; #lay measures from there how far the boat
 * has gone.
 */
interface LaidWindow extends LaidGrid, LatLon {}

/**
 * Each step composes the window's two layers and the strip ahead, and only then asks the blocks
 * for the tiles that this turned out to need. Decoding gets one unit of work in a bulk step,
 * shared by all layers, so a window can take many steps to come together. Meanwhile the last
 * answer stands where it still fits.
 */
export class CoreDepth {
  readonly #blocks: CoreBlocks;
  readonly #chart: ChartAtFix;
  readonly #tiles: DepthTiles;
  readonly #layers: DepthLayers;
  readonly #strip = new CourseStrip();
  readonly #deadlines = new ReadDeadlines();
  #laid: LaidWindow | null = null;
  /** The answer in hand, and what it was made of: while that stays the same, so does the answer. */
  #fact: DepthWindowFact | null = null;
  /**
   * The empty key goes with a null answer, both at the start and when nothing is wanted.
   */
  #factKey = "";
  #answers = 0;
  /** The last window built; `on` tells its chart, tide frame, correction and tide state. */
  #built: { readonly on: string; readonly key: string; readonly win: DepthWindow } | null = null;
  /** Wall times since when: the window cannot be built, it is built with a failed read, the strip's reads fail. */
  #failingSince: number | null = null;
  #incompleteSince: number | null = null;
  #stripFailedSince: number | null = null;
  #wantKey = "";
  #problemsSaid = "";

  constructor(release: ReleaseRead | string, kv?: KeyValueStore) {
    this.#blocks = new CoreBlocks(DEPTH_USE, release, kv);
    this.#chart = new ChartAtFix(this.#blocks);
    this.#tiles = new DepthTiles(this.#blocks);
    // The layers decode through the same tiles object that step() begins and ends, so they all
    // draw on its one unit of work.
    this.#layers = new DepthLayers(this.#blocks, this.#tiles);
  }

  /** Decoding waits for a bulk step. */
  get bulk(): boolean {
    return this.#tiles.owed;
  }

  /** The saved areas' blocks that the page is asked for: the same list until it changes. */
  get asks(): readonly BlockAsk[] {
    return this.#blocks.asked;
  }

  get held(): { readonly rgba: number; readonly squares: number; readonly layers: number; readonly plans: number } {
    return { ...this.#tiles.held, ...this.#layers.held };
  }

  due({ m }: Pick<StepClock, "m">): number | null {
    return this.#deadlines.due(m, this.#stripFailedSince !== null);
  }

  /** "hold": there is no fix in this step, and what was read stays. Null: nothing is wanted. */
  step(context: PartContext, input: CoreInput, need: DepthNeed | "hold" | null): DepthWindowFact | null {
    const blocks = this.#blocks;
    // Has to come before #tiles.begin(): `bulk` still tells here what the last step left undone,
    // and begin() resets it.
    this.#deadlines.step(context, input, blocks.bulkStep, this.bulk || blocks.takingOwn);
    blocks.step(context, input);
    if (need === "hold") {
      // Nothing is decoded in such a step, so no bulk step may be asked for. As begin() and end()
      // are left out too, no tile or layer is let go.
      this.#tiles.owed = false;
      blocks.send(context);
      return this.#fact;
    }
    this.#tiles.begin();
    this.#layers.begin();
    const docs: string[] = [];
    if (need) {
      const { lon, lat } = need.fix;
      blocks.focus = { lon, lat };
      docs.push(REGISTRY_PATH, OFFICIAL_PATH);
      this.#tryCompose(context, need, docs);
      this.#logProblems(context);
    } else {
      this.#drop();
      this.#answer("", null);
    }
    // Trims the tiles only after composing has marked those in use. The wanted list is likewise
    // complete only now, since reading the layers fills it.
    this.#tiles.end();
    this.#want(context, docs);
    blocks.send(context);
    return this.#fact;
  }

  #want(context: PartContext, docs: readonly string[]): void {
    const { wanted } = this.#layers;
    // The names keep the order of asking: depths first, then uncertainties, then the strip. A
    // changed order therefore counts as a new list.
    const key = [this.#blocks.wantKey(context.m), ...docs, ...wanted.keys()].join(" ");
    if (key === this.#wantKey) return;
    this.#wantKey = key;
    this.#blocks.want(context, [...wanted.values()], docs);
  }

  #logProblems(context: PartContext): void {
    const why = [...this.#tiles.problems].slice(0, PROBLEMS_LOGGED).join("; ").slice(0, MAX_WHY);
    // The same problems are logged once, not in every step. A step without problems empties
    // #problemsSaid, so a problem that comes back is logged again.
    if (why !== "" && why !== this.#problemsSaid) context.log("depth-read-failed", { why });
    this.#problemsSaid = why;
  }

  // The answer

  #answer(key: string, fact: DepthWindowFact | null): void {
    // With an unchanged key the new fact is thrown away, even if it differs. Whatever a reader
    // must get to see therefore has to change the key.
    if (key === this.#factKey) return;
    this.#factKey = key;
    this.#fact = fact;
  }

  #tryCompose(context: PartContext, need: DepthNeed, docs: string[]): void {
    try {
      this.#compose(context, need, docs);
    } catch (error) {
      // Put among the tiles' problems so that #logProblems, which runs next, tells of it too.
      this.#tiles.problems.add(errorMessage(error));
      // Keeps the time of the first failure. Failing at t = 1000 and again at t = 2000 gives the
      // key "failed 1000" both times, and so the same answer.
      this.#failingSince ??= context.t;
      const failedSince = this.#failingSince;
      this.#answer(`failed ${failedSince}`, { id: "core:failed", data: null, failedSince });
    }
  }

  #compose(context: PartContext, need: DepthNeed, docs: string[]): void {
    const { fix, tide } = need;
    const registry = this.#chart.at(fix, docs);
    if (registry === "not yet") {
      // Waiting for the chart is no failure by itself: the time runs only while the blocks report
      // failing, and starts over once they stop.
      this.#failingSince = this.#blocks.failing ? (this.#failingSince ?? context.t) : null;
      this.#load(context, this.#failingSince);
      return;
    }
    // The chart's tiles end there.
    if (!(Math.abs(fix.lat) < MERC_MAX_LAT)) {
      // The test above is negated so that a latitude that is not a number ends here as well.
      this.#drop();
      this.#answer("no-chart", { id: "core:no-chart", data: null, noChart: true });
      return;
    }
    // Leaves before any layer is read, so only documents are asked for in this step. It also
    // leaves before #layers.end(), so the composed layers are still there when the tide is known
    // again.
    if (tide.state === "unknown") {
      this.#forgetFailures();
      this.#answer("no-tide", { id: "core:no-tide", data: null });
      return;
    }
    const levels = tideLevels(tide);
    const encFrame: EncFrame = { z0: levels.z0, datum: levels.datum };
    const laid = this.#lay(registry, fix);
    // The order decides who gets the step's unit of work: the depths, then their uncertainty, then
    // the strip. All are read even if the first is not ready, so that the tiles of all are asked
    // for at once.
    const depth = this.#layers.read(registry, laid.grid, "depth", encFrame);
    const sigma = this.#layers.read(registry, laid.grid, "uncertainty");
    const strip = this.#strip.read(registry, need, laid, this.#layers, encFrame);
    // Only after all three reads, or it would drop layers that this step still needs.
    this.#layers.end();
    const aheadFailure = this.#stripFailure(context, strip);

    const builtOn = [manifestVersion(registry), frameKey(encFrame), need.offset, tide.state].join(" ");
    if (!depth || !sigma) {
      const lateSince = this.#deadlines.windowMissing(context);
      // The old window may stand in while a new one loads, such as after the grid was laid anew,
      // but only if it was built on the same chart, tide frame, correction and tide state and
      // still holds the boat. Once the new one is late, the answer turns to loading all the same.
      const serves = this.#fact?.data && this.#built?.on === builtOn && holdsPlace(this.#built.win.grid, fix);
      if (!serves || lateSince !== null) this.#load(context, null);
      return;
    }
    this.#deadlines.windowRead();
    this.#failingSince = null;
    // Only failed depths make a window incomplete; failed uncertainties do not count here. It must
    // be set before #window, which puts it in the key and in the window.
    this.#incompleteSince = depth.failed ? (this.#incompleteSince ?? context.t) : null;
    const win = this.#window(context, builtOn, laid, depth, sigma, levels, need.offset);
    // Read after #window, which sets #built. A change in the strip alone gives a new answer around
    // the same window object.
    const key = [this.#built?.key, aheadFailure, strip.state, strip.key].join(" ");
    if (key === this.#factKey) return;
    this.#answers += 1;
    const data = { win, segs: strip.segs, seen: null, aheadFailure, tideStatus: tideStatusOf(tide) };
    this.#answer(key, { id: `core:${this.#answers}`, data, builtAt: context.t });
  }

  /**
   * Keeps the grid as long as it can, because layers are kept by grid: a new one means planning
   * and composing all of them again. It is laid anew when the boat has gone too far from its
   * middle fix, has left it, or could have a finer one.
   */
  #lay(registry: BathyRegistry, { lon, lat }: LatLon): LaidWindow {
    const laid = this.#laid;
    const stands =
      laid &&
      distanceM(laid, { lon, lat }) <= BOAT_RECENTER_FRAC * laid.halfM &&
      holdsPlace(laid.grid, { lon, lat }) &&
      !finerThanLaid(registry, lon, lat, laid, CORE_WIN_DIM);
    if (stands) return laid;
    this.#laid = { lon, lat, ...fixWindowGrid(registry, lon, lat, CORE_WIN_DIM) };
    return this.#laid;
  }

  /** The same object while it is made of the same: only the strip ahead changes often. */
  #window(
    { t }: StepClock,
    on: string,
    { grid }: LaidWindow,
    depth: SampledLayer,
    sigma: SampledLayer,
    tide: TideLevels,
    offset: number,
  ): DepthWindow {
    const incompleteSince = this.#incompleteSince;
    // A layer's number is never given twice, so equal numbers mean equal values and the cells need
    // not be compared.
    const key = [on, depth.number, sigma.number, incompleteSince].join(" ");
    if (this.#built?.key === key) return this.#built.win;
    const depthCD = new Float32Array(depth.values.length);
    const known = new Uint8Array(depth.values.length);
    for (let at = 0; at < depthCD.length; at += 1) {
      const elevation = depth.values[at] as number;
      depthCD[at] = depthBelowDatum(elevation, tide, offset);
      // The other cells stay 0, which tells a place without a charted depth from one whose depth
      // was worked out.
      if (!Number.isNaN(elevation)) known[at] = 1;
    }
    const { sampler, failedAreas } = depth;
    const lowConf = { sigma: sigma.values };
    const win = { grid, sampler, depthCD, known, offset, tide, lowConf, failedAreas, builtAt: t, incompleteSince };
    this.#built = { on, key, win };
    return win;
  }

  /** Since when the strip ahead has failed or been late, or null. */
  #stripFailure(context: PartContext, { state }: StripRead): number | null {
    if (state === "none" || state === "read") {
      this.#deadlines.stripRead();
      this.#stripFailedSince = null;
      return null;
    }
    const lateSince = this.#deadlines.stripMissing(context);
    // A pending strip does not clear this, only one that is read or no longer needed. Failed at t
    // = 1000 and pending again at t = 2000, it still answers 1000.
    if (state === "failed") this.#stripFailedSince ??= context.t;
    return this.#stripFailedSince ?? lateSince;
  }

  /**
   * A known failure time goes before lateness. The time is in the key, so the answer changes when
   * loading becomes late; while there is none, the field is left out.
   */
  #load(context: PartContext, since: number | null): void {
    const lateSince = this.#deadlines.windowMissing(context);
    const failedSince = since ?? lateSince;
    const id = "core:loading";
    this.#answer(`loading ${failedSince}`, { id, data: null, ...(failedSince !== null && { failedSince }) });
  }

  // Letting go

  #forgetFailures(): void {
    this.#deadlines.clear();
    this.#failingSince = null;
    this.#incompleteSince = null;
    this.#stripFailedSince = null;
  }

  /**
   * Leaves the answer as it is, so both callers set a new one right after.
   */
  #drop(): void {
    this.#laid = null;
    this.#built = null;
    this.#strip.drop();
    this.#forgetFailures();
    this.release();
  }

  /** Lets go of everything decoded and composed. */
  release(): void {
    // The laid grid, the last window and the answer stay. Layers composed again get new numbers,
    // so they lead to a new window.
    this.#tiles.release();
    this.#layers.release();
  }
}
