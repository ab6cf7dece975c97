// Keeps a window of depths about every boat that the page follows, and decides when each is built anew.
import { backoffMs } from "../../src/backoff.ts";
import {
  type BoatWindow,
  type BoatWindowState,
  type FixFingerprint,
  inputsKey,
  isNear,
  isWithin,
  type WindowFailure,
  windowKey,
} from "../../src/compute/anchoring/boatWindow.ts";
import { BOAT_RECENTER_FRAC, finerThanLaid } from "../../src/compute/depthWindow/windowGrid.ts";
import type { StageClock } from "../../src/compute/workSteps.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import { plainWords } from "../../src/data/failureWords.ts";
import { cellIndexAt, type LatLon } from "../../src/geo.ts";
import { t } from "../../src/i18n/index.ts";
import type { BoatHazards } from "../hazards/boatHazards.ts";
import { buildBoatWindow, isIncomplete } from "./boatWindowBuild.ts";
import type { GridReads } from "./gridReads.ts";

/**
 * The wait grows with each failure in a row, 5, 10, 20 seconds, up to the cap of 30.
 */
const RETRY_MS = 5000;
const RETRY_CAP_MS = 30_000;
/** Half a window's side, until the charts tell how fine it is. */
const ASSUMED_HALF_M = 1024;

interface KeptFix extends LatLon {
  readonly fp: FixFingerprint;
}

/**
 * A build that is running. Its identity tells whether a result that arrives is still the one
 * awaited.
 */
interface Build {
  readonly fix: KeptFix;
  readonly inputs: string;
  readonly stop: AbortController;
  /**
   * Starts at the assumed width and is corrected by `laid`.
   */
  halfM: number;
}

/** All that is kept for one boat. Times to try again are of the clock that no one sets. */
interface Boat {
  fix: KeptFix;
  /** Somebody asked since the last build. */
  wanted: boolean;
  /**
   * Stays in use while another is built, and after a failed build.
   */
  win: BoatWindow | null;
  build: Build | null;
  failed: WindowFailure | null;
  /**
   * Set at the end of each build. It counts only for a failure near the boat or for a window with
   * gaps that may still be filled.
   */
  retryAt: number;
  timer: ReturnType<typeof setTimeout> | undefined;
}

interface BoatWindowsOptions {
  readonly reads: GridReads;
  readonly hazards: BoatHazards;
  readonly clock?: StageClock;
  /** The charts that hold now. */
  readonly registry: () => BathyRegistry | null;
  /** Where the boat is: blocks near it come first. */
  readonly focus: (boat: string, place: LatLon) => void;
  /** A window was built, failed, or was let go. */
  readonly changed: (boat: string) => void;
}

/**
 * Fixes, requests, timers and new releases all lead to `tendBoatWindow`, which compares the boat's
 * state with its last fix and starts at most one build. `build` writes its outcome into the same
 * state and reports it.
 */
export class BoatWindows {
  private readonly options: BoatWindowsOptions;
  private readonly boats = new Map<string, Boat>();

  constructor(options: BoatWindowsOptions) {
    this.options = options;
  }

  get size(): number {
    return [...this.boats.values()].filter(({ win }) => win).length;
  }

  keepBoatFix(id: string, lon: number, lat: number, fp: FixFingerprint): void {
    const fix = { lon, lat, fp };
    const boat = this.boats.get(id);
    // Changes the object in place: a running build holds on to it and would take another one for a
    // boat that was let go.
    if (boat) Object.assign(boat, { fix, wanted: true });
    else this.boats.set(id, { ...NOTHING, fix, wanted: true });
    this.options.focus(id, fix);
    this.tendBoatWindow(id);
  }

  /** Goes on keeping a boat's window. */
  want(id: string): void {
    const boat = this.boats.get(id);
    if (boat) boat.wanted = true;
    this.tendBoatWindow(id);
  }

  fixOf(id: string): KeptFix | undefined {
    return this.boats.get(id)?.fix;
  }

  /** Where the boat's window lies, or will. */
  placeOf(id: string): (LatLon & { readonly halfM: number }) | undefined {
    const boat = this.boats.get(id);
    if (!boat) return undefined;
    const { build, win, fix } = boat;
    // A running build goes before the finished window, as its place is where the next one will
    // lie.
    if (build) return { lon: build.fix.lon, lat: build.fix.lat, halfM: build.halfM };
    if (win) return { lon: win.cLon, lat: win.cLat, halfM: win.halfM };
    return { lon: fix.lon, lat: fix.lat, halfM: ASSUMED_HALF_M };
  }

  boatWindowState(id: string): BoatWindowState {
    const boat = this.boats.get(id);
    return { win: boat?.win ?? null, building: !!boat?.build, failed: boat?.failed ?? null };
  }

  releaseBoatWindow(id: string): void {
    const boat = this.boats.get(id);
    if (!boat) return;
    // Aborting saves work; removing the boat is what makes `build` discard a result that still
    // arrives.
    boat.build?.stop.abort();
    clearTimeout(boat.timer);
    this.boats.delete(id);
    this.options.hazards.release(id);
    this.options.reads.keepTiles(id, null);
  }

  /** Starts or calls off builds and reads, as the boat's last fix asks for. */
  tendBoatWindow(id: string): void {
    const boat = this.boats.get(id);
    if (!boat) return;
    const { fix } = boat;
    // A small move does not restart a build: with a half width of 1024 m, one begun 500 m away
    // goes on.
    if (boat.build && !isForFix(boat.build, fix)) {
      boat.build.stop.abort();
      // Cleared at once, so that the next build can start below without waiting for the aborted
      // one to end.
      boat.build = null;
    }
    // A failure elsewhere neither delays a build here nor adds to its count.
    const failed = boat.failed && isNear(boat.failed, fix) ? boat.failed : null;
    // Final failures wait for another release.
    const hasToRetry = failed !== null || (boat.win !== null && isIncomplete(boat.win) && !boat.win.holesOnly);
    const retryAt = hasToRetry ? boat.retryAt : Number.POSITIVE_INFINITY;
    const isDue = performance.now() >= retryAt;
    // With a failure near by, only the time to retry starts a build. Otherwise a boat without a
    // window would start one with every fix.
    if (!boat.build && (isDue || (!failed && this.needsRebuild(id, boat)))) void this.build(id, boat, failed);

    // Hazards are read for the window's box only while the boat is inside it.
    const box = boat.win && holds(boat.win, fix) ? boat.win.grid.bbox : null;
    if (box) void this.options.hazards.readBoatHazards(id, box);
    // Nobody has asked since the last build: no timer is set, so a boat that is no longer followed
    // stops costing reads.
    if (!boat.wanted || boat.timer !== undefined || boat.build) return;
    const dueAt = Math.min(retryAt, box ? this.options.hazards.dueAt(id) : Number.POSITIVE_INFINITY);
    if (dueAt === Number.POSITIVE_INFINITY) return;
    boat.timer = setTimeout(
      () => {
        boat.timer = undefined;
        this.tendBoatWindow(id);
      },
      Math.max(0, dueAt - performance.now()),
    );
  }

  /** The followed release has a tile that an older one had to serve. */
  replaced(url: string): void {
    for (const [id, boat] of this.boats) {
      if (!boat.win?.olderTiles.includes(url)) continue;
      // A changed key makes `needsRebuild` ask for a build, while the old depths go on answering.
      // The copy leaves a window that was already handed out as it was.
      boat.win = { ...boat.win, key: "" };
      this.tendBoatWindow(id);
    }
  }

  /** Another release is followed: the hazards about the own boat, and depths that were missing, are read again at once. */
  released(own: string): void {
    for (const [id, boat] of this.boats) {
      const { win } = boat;
      if (win && id === own && this.options.hazards.has(id))
        void this.options.hazards.readBoatHazards(id, win.grid.bbox, true);
      if (win && isIncomplete(win)) boat.win = { ...win, key: "" };
      // A different object means that the line above marked the window for another build.
      if (id === own || boat.win !== win) this.tendBoatWindow(id);
    }
  }

  private needsRebuild(id: string, { win, fix }: Boat): boolean {
    if (!win || !holds(win, fix)) return true;
    // With a fraction of 0.4 and a half width of 1500 m, the window is built anew once the boat is
    // more than 600 m from its centre. It still covers her, so it answers meanwhile.
    if (!isWithin(fix, { lon: win.cLon, lat: win.cLat }, BOAT_RECENTER_FRAC * win.halfM)) return true;
    const hazards = this.options.hazards.covering(id, win.grid.bbox)?.version ?? 0;
    // Made with the window's own centre, so that the key differs for other inputs or hazards but
    // not for a mere move.
    if (windowKey(win.cLon, win.cLat, fix.fp, hazards) !== win.key) return true;
    const registry = this.options.registry();
    // Without a registry there is no release to compare with, and the window stays.
    if (!registry) return false;
    return (
      manifestVersion(registry) !== win.version ||
      finerThanLaid(registry, fix.lon, fix.lat, { lat: win.cLat, halfM: win.halfM })
    );
  }

  private async build(id: string, boat: Boat, failed: WindowFailure | null): Promise<void> {
    const { fix } = boat;
    const build: Build = { fix, inputs: inputsKey(fix.fp), stop: new AbortController(), halfM: ASSUMED_HALF_M };
    boat.build = build;
    const { signal } = build.stop;
    // Both are needed: another build may have taken over, or the boat may have been let go and
    // kept again under the same id.
    const isCurrent = () => boat.build === build && this.boats.get(id) === boat;
    const laid = (halfM: number) => {
      build.halfM = halfM;
    };
    let fails = 0;
    try {
      const { reads, hazards, clock } = this.options;
      const built = await buildBoatWindow(reads, hazards, { boat: id, ...fix, signal, clock, laid });
      if (!isCurrent()) return;
      // Counts incomplete builds in a row, and a complete one sets it back to 0. The second in a
      // row gives 2 and so a wait of 10 seconds.
      fails = isIncomplete(built) ? (boat.win?.incomplete ?? 0) + 1 : 0;
      boat.win = { ...built, incomplete: fails };
      boat.failed = null;
    } catch (error) {
      // An aborted build ends here too, and its error must not be shown as a failure of the boat.
      if (!isCurrent()) return;
      // `failed` is null for a failure that was elsewhere, so the count begins at 1 again.
      fails = (failed?.fails ?? 0) + 1;
      const message = plainWords(error, t("compute.depthDidNotLoad"), (line) => console.warn(line));
      boat.failed = { at: Date.now(), message, cLon: fix.lon, cLat: fix.lat, fails };
    }
    boat.retryAt = performance.now() + backoffMs(fails, RETRY_MS, RETRY_CAP_MS);
    boat.build = null;
    // Somebody has to ask again before a timer for a retry is set.
    boat.wanted = false;
    this.options.changed(id);
  }
}

const NOTHING = { win: null, build: null, failed: null, retryAt: Number.POSITIVE_INFINITY, timer: undefined } as const;

const holds = ({ grid }: BoatWindow, { lon, lat }: LatLon): boolean => cellIndexAt(grid, lon, lat) >= 0;

/**
 * Measured from where the build began, not from the last window. Until the charts are read, the
 * assumed half width holds.
 */
const isForFix = ({ fix, inputs, halfM }: Build, now: KeptFix): boolean =>
  inputs === inputsKey(now.fp) && isWithin(now, fix, halfM);
