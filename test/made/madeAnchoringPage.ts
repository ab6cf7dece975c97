// The anchoring with the real core behind it, without a screen: a boat that the test moves, and whatever the flow told.
import { vi } from "vitest";
import type { CoreStanding } from "../../page/core/coreHandle.ts";
import { PageAnchorWatch } from "../../page/model/anchor/pageAnchorWatch.ts";
import type { FixAnswer } from "../../page/model/position/anchoringFix.ts";
import { AnchoringFlow } from "../../page/screens/anchoring/anchoringFlow.ts";
import type { AnchoringParts, AnchoringRecorder } from "../../page/screens/anchoring/anchoringState.ts";
import { type LatLon, localDestination } from "../../src/geo.ts";
import { type Worded, worded } from "../../src/i18n/index.ts";
import { DEFAULT_PARAMS } from "../../src/settings/boatParams.ts";
import type { AnchorSource } from "../../src/watch/anchor/anchorSource.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import { Listeners } from "../../storage/listeners.ts";
import { MadeClock } from "./madeClock.ts";
import { MadeDevice } from "./madeDevice.ts";

export const SPOT = { lat: 43, lon: 16 };
export const BOAT: AnchorSource = { kind: "boat" };

/** The page's task panel, without its elements. */
class MadeTasks {
  current: string | null = null;
  base: (() => void) | null = null;
  private words: Worded = "";
  readonly closing = new Listeners<void>();
  private readonly closers = new Map<string, () => void>();
  readonly panel = {
    show: (title: Worded) => {
      this.words = title;
    },
  };
  get title(): string {
    return worded(this.words);
  }
  onClose(name: string, hear: () => void): void {
    this.closers.set(name, hear);
  }
  open(name: string, title: Worded): void {
    const left = this.current;
    // The new name is set before the hearer of the task that gave way runs, so that one already
    // finds its successor in `current`. Opening the task that is open changes its title and closes
    // nothing.
    this.current = name;
    this.words = title;
    if (left !== null && left !== name) this.closers.get(left)?.();
  }
  close(): void {
    const left = this.current;
    this.current = null;
    if (left !== null) this.closers.get(left)?.();
    // The hearer called just before may have opened another task; then `base` must not run, as the
    // panel is in use again.
    if (this.current === null) this.base?.();
  }
}

/** The real core, a boat that the test moves, and whatever the flow told of itself. */
export class MadeAnchoringPage {
  readonly clock = new MadeClock();
  readonly device = new MadeDevice(this.clock);
  readonly tasks = new MadeTasks();
  readonly said: string[] = [];
  readonly sounds: string[] = [];
  /**
   * The latest value by name, from `console.show` and from the functions made with `note`; earlier
   * values are overwritten.
   */
  readonly shown: Record<string, unknown> = {};
  /** The step that the Anchor button offers to go on with. */
  get folded(): string | null {
    const step = this.shown.folded as Worded | null;
    return step === null ? null : worded(step);
  }
  place: LatLon = SPOT;
  fromBow = { drop: 5, set: 5 };
  /** How many seconds ago this device's GPS was last heard. */
  ownAgeMs = 0;
  ownAccuracyM = 3;
  boatGps: FixAnswer = { ok: false, error: "No position from Boat GPS" };
  standing: CoreStanding = { state: "running" };
  /** Where everything lies on the chart, and how often the chart was moved. */
  pixel = { x: 400, y: 300 };
  /**
   * Each call of the camera's `fit` adds one and answers true, since the count is above 0 by then.
   */
  fits = 0;
  /** The page's layout: how long it takes to come to rest, and who hears that it did. */
  settling = async () => {};
  readonly fitted: (() => void)[] = [];
  isSheetOpen = false;
  readonly follow = {
    ...{ mode: "free", isTaken: false },
    ...{ setMode: () => {}, resume: () => {}, giveBack: () => {} },
    placed: () => {
      this.follow.isTaken = false;
    },
  };
  params = { ...DEFAULT_PARAMS, loa: 10, gpsAntennaFromBow: 3 as number | null };
  private readonly hearers: ((state: WatchState) => void)[] = [];
  readonly watch: PageAnchorWatch;
  readonly flow: AnchoringFlow;

  constructor(recorder?: AnchoringRecorder) {
    // Getters in the object literals below have a `this` of their own, so they reach the page
    // through this name.
    const page = this;
    this.watch = new PageAnchorWatch({
      command: ({ type, ...fields }) => {
        // The device takes the command before `tell` reads its state; the other way round the
        // hearers would get the state from before the command.
        this.device.command(type, fields);
        this.tell();
      },
      onWatchState: (hear) => {
        this.hearers.push(hear);
        return () => {};
      },
      // Read anew at each access, so a test can change `standing` after the page is made.
      get standing() {
        return page.standing;
      },
    });
    const note =
      (name: string) =>
      (...values: unknown[]) => {
        // A single argument is kept as it is, several as an array: `set(a)` leaves `a`, `set(a,
        // b)` leaves `[a, b]`.
        this.shown[name] = values.length > 1 ? values : values[0];
      };
    // Both chips of the flow are this one object, so `measures` and `readOnly` hold what was last
    // set on either.
    const chip = { root: {}, set: note("measures"), setReadOnly: note("readOnly") };
    // Worked out at each call. The age is in milliseconds: with `ownAgeMs` at 5000 the fix is five
    // seconds old by `Date.now()`.
    const own = () => ({ ...this.place, time: Date.now() - this.ownAgeMs, accuracy: this.ownAccuracyM });
    this.flow = new AnchoringFlow({
      recorder,
      watch: this.watch,
      tasks: this.tasks,
      console: {
        taskRoot: {},
        show: (changes: object) => void Object.assign(this.shown, changes),
      },
      overlay: { setAnchorMoveViz: note("circle"), setMoveTrack: note("moveTrack") },
      camera: { centre: SPOT, zoom: 15, metresPerPx: () => 1, fit: () => ++this.fits > 0, project: () => this.pixel },
      layout: {
        settle: () => this.settling(),
        openChartPadding: (extra = 0) => ({ top: extra, right: extra, bottom: extra, left: extra }),
        onFitted: (hear: () => void) => this.fitted.push(hear),
        taskOpen: false,
        mapWork: { active: false, start: () => {}, end: () => {} },
        get sheetOpen() {
          return page.isSheetOpen;
        },
      },
      follow: this.follow,
      audio: { confirm: () => this.sounds.push("confirm"), reject: () => this.sounds.push("reject") },
      chainOut: { refresh: () => {} },
      sourceChip: chip,
      measureChip: chip,
      host: {
        params: () => this.params,
        fromBow: () => this.fromBow,
        lastFix: own,
        say: (words: string) => this.said.push(words),
        modeChanged: () => {},
        taskChanged: () => {},
        endHostTask: () => {},
        dropDepth: () => ({ depthM: 4, from: "chart" }),
        observe: () => {},
        boatGps: () => this.boatGps,
        remote: {
          position: () => (this.boatGps.ok ? this.boatGps.fix : null),
          freshMs: () => 5000,
          name: ({ kind }: AnchorSource) => (kind === "boat" ? "Boat GPS" : "this device"),
          fromBowM: () => null,
          options: () => [
            { source: BOAT, label: "Boat GPS" },
            { source: { kind: "self" }, label: "This device" },
          ],
        },
      },
    } as unknown as AnchoringParts);
  }

  /**
   * Before the device has a state, no hearer is called.
   */
  private tell(): void {
    for (const hear of this.hearers) if (this.device.state) hear(this.device.state);
  }

  /** Seconds pass with the boat so far south of the spot. */
  lie(seconds: number, southM: number): void {
    // Set once before the loop: she is put there at a stroke and lies still for all the seconds.
    this.place = localDestination(SPOT.lat, SPOT.lon, southM, 180);
    for (let i = 0; i < seconds; i += 1) {
      // Vitest's fake timers must be on, or this throws. They and `clock` go on by the same
      // second, the timers before the fix is received and `clock` after it, so the fix bears the
      // time at which this second of `clock` began. The flow is told last, when the hearers have
      // had the new state.
      vi.advanceTimersByTime(1000);
      this.device.receive({ kind: "fix", source: "gps", ...this.place, fixTime: this.clock.now(), acc: 3 });
      this.clock.pass(1000);
      this.tell();
      this.flow.positionsChanged();
    }
  }

  /** Seconds pass in which she backs down from the spot. */
  backDown(metres: number): void {
    // One metre a second, counted from the spot and not from where she lies: `backDown(3)` puts
    // her 1, 2 and 3 m south, and a second call begins at 1 m again.
    for (let southM = 1; southM <= metres; southM += 1) this.lie(1, southM);
  }

  press(): void {
    this.flow.cycle();
  }
}
