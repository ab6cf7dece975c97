// The plan that is followed, against the boat's position: what comes next, how to steer, and when she arrives.
import type { LatLon } from "../../../src/geo.ts";
import { isPositiveNumber } from "../../../src/numbers.ts";
import { activePath, legInto } from "../../../src/route/activePath.ts";
import { shallowLine, stopLabel } from "../../../src/route/legWords.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { type GroundVelocity, type RouteReadout, routeProgress } from "../../../src/route/routeProgress.ts";
import { legEnd, legTo, sailedLeg, type WayMade, wayMade } from "../../../src/route/sailedLeg.ts";
import { FRESHNESS_MS } from "../../../src/time/freshness.ts";
import { KNOT_MPS } from "../../../src/units.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import { KeptLeg } from "./keptLeg.ts";
import type { PlanFollow } from "./planFollow.ts";
import type { PlanStore } from "./planStore.ts";
import { RouteEnd } from "./routeEnd.ts";

const SPEED_KEY = "quillomarn:planning-speed";
const DEFAULT_SPEED_MPS = 5 * KNOT_MPS;

/** Where the boat was last observed. */
export interface FollowFix extends LatLon {
  /** When, wall ms: another time is another observation. */
  readonly time: number;
}

export interface FollowReadout {
  /** Of the next waypoint: its number and name. */
  readonly label: string;
  readonly readout: RouteReadout;
  /** The position is too old to steer by. */
  readonly stale: boolean;
  /** The way to the next waypoint is too shallow at low water; else empty. */
  readonly shallow: string;
}

export interface RouteFollowingOptions {
  readonly plans: Pick<PlanStore, "plan" | "onChange">;
  readonly record: Pick<PlanFollow, "planId" | "since" | "start" | "stop" | "onChange">;
  readonly texts: DeviceTexts;
  /** The boat's motion over ground; null while it is not known. */
  readonly ground: () => GroundVelocity | null;
  readonly isAnchored: () => boolean;
}

interface Computed {
  readonly plan: Plan;
  readonly fix: FollowFix;
  readonly speedMps: number;
  readonly result: Omit<FollowReadout, "stale"> | null;
}

export class RouteFollowing {
  private readonly options: RouteFollowingOptions;
  private readonly changes = new Listeners<void>();
  private fix: FollowFix | null = null;
  /** Also before a route is followed: whoever begins half way comes from somewhere. */
  private made: WayMade | null = null;
  /** Where she is drawn, between two observations too. */
  private drawn: LatLon | null = null;
  private staleTimer: ReturnType<typeof setTimeout> | undefined;
  private computed: Computed | null = null;
  private speedMps: number;
  private readonly kept: KeptLeg;
  /** Of the route that is followed since then. */
  private end: { readonly since: number | null; readonly route: RouteEnd } | null = null;
  /** For looking at the screens: a plan that is followed with figures of its own. */
  private fixture: { readonly planId: string; readonly readout: FollowReadout } | null = null;

  constructor(options: RouteFollowingOptions) {
    this.options = options;
    this.kept = new KeptLeg(options.texts);
    const kept = Number(options.texts.getItem(SPEED_KEY));
    this.speedMps = isPositiveNumber(kept) ? kept : DEFAULT_SPEED_MPS;
    options.record.onChange(() => this.changes.tell());
    options.plans.onChange(() => {
      if (this.plan?.graph.stops.length === 0) this.stop();
    });
  }

  /** Another plan is followed, the position is a new one or got too old, or the boat is drawn elsewhere. */
  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  get plan(): Plan | undefined {
    const planId = this.fixture?.planId ?? this.options.record.planId;
    return planId === null ? undefined : this.options.plans.plan(planId);
  }

  start(planId: string): void {
    this.fixture = null;
    this.options.record.start(planId);
  }

  stop(): void {
    if (this.fixture) this.setFixture(null);
    else this.options.record.stop();
  }

  /** The user says which waypoint comes next, an earlier one too. */
  steerFor(stopId: string): void {
    const { plan, fix } = this;
    const active = plan && activePath(plan);
    const end = active?.points.findIndex(({ id }) => id === stopId);
    const leg = active && end !== undefined && legTo(active, end);
    if (!leg || !fix) return;
    this.made = wayMade(null, fix);
    this.kept.keep(this.options.record, { ...leg, seen: fix });
    this.computed = null;
    this.changes.tell();
  }

  setFixture(fixture: RouteFollowing["fixture"]): void {
    this.fixture = fixture;
    this.changes.tell();
  }

  get planningSpeedMps(): number {
    return this.speedMps;
  }

  setPlanningSpeed(mps: number): void {
    if (!isPositiveNumber(mps) || mps === this.speedMps) return;
    this.speedMps = mps;
    this.options.texts.setItem(SPEED_KEY, String(mps));
    this.changes.tell();
  }

  /** Null: nobody knows where she is. */
  onFix(fix: FollowFix | null, drawn: LatLon | null, now: number): void {
    const isNew = fix !== null && fix.time !== this.fix?.time;
    const hasMoved = drawn?.lat !== this.drawn?.lat || drawn?.lon !== this.drawn?.lon;
    if (drawn) this.drawn = drawn;
    if (isNew) {
      this.fix = fix;
      this.made = wayMade(this.made, fix);
      clearTimeout(this.staleTimer);
      const leftMs = fix.time + FRESHNESS_MS.position - now;
      if (leftMs > 0) this.staleTimer = setTimeout(() => this.changes.tell(), leftMs);
    }
    if (isNew && this.hasEnded(fix, now)) this.stop();
    else if (isNew || (hasMoved && this.plan)) this.changes.tell();
  }

  private hasEnded(fix: FollowFix, now: number): boolean {
    const { plan, fixture, options } = this;
    const found = this.readout(now);
    if (!plan || !found || found.stale || fixture) return false;
    const { since } = options.record;
    if (this.end?.since !== since) this.end = { since, route: new RouteEnd() };
    const { lastStop, index, point } = found.readout;
    const leg = lastStop ? { from: activePath(plan).points[index - 1], to: point } : null;
    return this.end.route.isReached(fix, leg, options.isAnchored());
  }

  /** Nothing while no plan is followed, or before a position. */
  readout(now = Date.now()): FollowReadout | null {
    const { plan, fix, speedMps, fixture } = this;
    if (plan && fixture) return fixture.readout;
    if (!plan || !fix) return null;
    const before = this.computed;
    if (before?.plan !== plan || before.fix !== fix || before.speedMps !== speedMps) {
      this.computed = { plan, fix, speedMps, result: this.compute(plan, fix, now) };
    }
    const result = this.computed?.result;
    return result ? { ...result, stale: now - fix.time >= FRESHNESS_MS.position } : null;
  }

  /** From the boat to the point that she steers for, while her position counts. */
  course(now = Date.now()): readonly [boat: LatLon, aim: LatLon] | undefined {
    const { fix, drawn } = this;
    const found = this.readout(now);
    return fix && found && !found.stale ? [drawn ?? fix, found.readout.aim] : undefined;
  }

  private compute(plan: Plan, fix: FollowFix, now: number): Omit<FollowReadout, "stale"> | null {
    const { record } = this.options;
    const ground = this.options.ground();
    const active = activePath(plan);
    const leg = sailedLeg(active, fix, this.made?.from ?? fix, this.kept.of(record));
    if (leg) this.kept.keep(record, leg);
    const underway = { position: fix, now, ground, planningSpeedMps: this.speedMps };
    const readout = routeProgress(plan, leg ? legEnd(active, leg) : 0, underway);
    if (!readout) return null;
    return { readout, label: stopLabel(active, readout.point), shallow: shallowLine(legInto(active, readout.index)) };
  }
}
