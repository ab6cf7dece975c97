/*
 * Runs RouteFollowing through positions on a fake clock, over in-memory plans, follow record and
 * device texts. `made` builds these parts, and `opened` puts a further RouteFollowing on the same
 * ones, like a page opened anew: its own fields begin empty, so it knows only what the record and
 * the texts kept. The tests advance the clock, hand in a fix with `onFix`, then look at the
 * readout, the course or whether the record still names a plan.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { plans as words } from "../../../src/i18n/en/plans.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { linearGraph } from "../../../src/route/planEdits.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { madePlan } from "../../../test/made/madePlan.ts";
import { RouteFollowing } from "./routeFollowing.ts";
import { RoutesController } from "./routesController.ts";

useEnglish([words]);

/**
 * The stops lie on the equator, so a longitude alone tells distances: 0.1 is about 11.1 km, 0.001
 * about 111 m.
 */
const stop = (id: string, lon: number, name = "") => ({ id, name, lat: 0, lon });
const PLAN = madePlan(linearGraph([stop("a", 0), stop("b", 0.1, "Kastos"), stop("c", 0.2)]));

beforeEach(() => vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

function made() {
  // `start` and `stop` of the record below do not tell `followed`, so the calls that the tests
  // count come from `onFix` and the stale timer.
  const [stored, followed] = [new Listeners<void>(), new Listeners<void>()];
  let plan = PLAN;
  const record = {
    planId: null as string | null,
    since: null as number | null,
    start: (id: string) => {
      record.planId = id;
      record.since = Date.now();
    },
    stop: () => {
      record.planId = null;
    },
    onChange: (hear: () => void) => followed.add(hear),
  };
  const kept = new Map<string, string>();
  const texts = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  };
  const plans = {
    plan: (id: string) => (id === plan.id ? plan : undefined),
    onChange: (hear: () => void) => stored.add(hear),
  };
  const boat = { isAnchored: false };
  const opened = () =>
    new RouteFollowing({
      ...{ plans, record, texts, ground: () => ({ ve: 0, vn: 0 }), isAnchored: () => boat.isAnchored },
    });
  const edit = (next: Plan) => {
    // Swapped before the telling, because RouteFollowing looks the plan up again while it hears of
    // the change.
    plan = next;
    stored.tell();
  };
  return { following: opened(), opened, record, edit, boat };
}

// The limit is 5000 ms: 4200 are gone when the fix comes in, so the timer is set for the remaining
// 800 and the second call comes at 799 + 1.
test("a position 4.2 s old goes stale 0.8 s later, and then gives no course", () => {
  const { following } = made();
  following.start("p");
  expect(following.readout()).toBeNull();
  const now = Date.now();
  const heard = vi.fn();
  following.onChange(heard);
  const boat = { lat: 0.001, lon: 0.05 };
  following.onFix({ ...boat, time: now - 4200 }, boat, now);
  expect(following.readout()).toMatchObject({ label: "2 · Kastos", stale: false, shallow: "" });
  expect(following.course()).toMatchObject([boat, { lon: 0.1 }]);
  vi.advanceTimersByTime(799);
  expect(heard).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1);
  expect(heard).toHaveBeenCalledTimes(2);
  expect(following.readout()?.stale).toBe(true);
  expect(following.course()).toBeUndefined();
});

test("between two observations only the boat on the chart moves, and only while a plan is followed", () => {
  const { following, record } = made();
  const now = Date.now();
  const heard = vi.fn();
  const fix = { lat: 0, lon: 0.05, time: now };
  following.onFix(fix, fix, now);
  following.onChange(heard);
  following.onFix(fix, { lat: 0, lon: 0.0501 }, now);
  expect(heard).not.toHaveBeenCalled();
  record.planId = "p";
  const { readout } = following.readout() ?? {};
  following.onFix(fix, { lat: 0, lon: 0.0502 }, now);
  expect(heard).toHaveBeenCalledTimes(1);
  // A fix with the same time is no new observation: the computed readout stays the same object,
  // and the drawn place shows only in the course.
  expect(following.readout()?.readout).toBe(readout);
  expect(following.course()?.[0]).toEqual({ lat: 0, lon: 0.0502 });
});

test("a plan that loses its last waypoint is not followed any more", () => {
  const { following, record, edit } = made();
  following.start("p");
  edit({ ...PLAN, graph: linearGraph([]) });
  expect(record.planId).toBeNull();
});

// Out and home run over the same water, so 0.05 lies on both legs and only the way she came tells
// them apart.
test("on the way home she is led home, also by a page that opens there; back to the bay only by the user's hand", () => {
  const { following, opened, edit } = made();
  edit({ ...PLAN, graph: linearGraph([stop("a", 0), stop("b", 0.1, "Bay"), stop("c", 0)]) });
  following.start("p");
  const ledTo = (page: RouteFollowing, lon: number) => {
    vi.advanceTimersByTime(1000);
    page.onFix({ lat: 0, lon, time: Date.now() }, null, Date.now());
    return page.readout()?.label;
  };
  expect([0.001, 0.05, 0.1, 0.06].map((lon) => ledTo(following, lon))).toEqual(["2 · Bay", "2 · Bay", "3", "3"]);
  const page = opened();
  expect(ledTo(page, 0.05)).toBe("3");
  page.steerFor("b");
  expect(page.readout()?.label).toBe("2 · Bay");
  expect(ledTo(page, 0.051)).toBe("2 · Bay");
  page.steerFor("c");
  page.stop();
  page.start("p");
  // Following anew begins the way afresh: c, steered for just before, no longer counts and the bay
  // comes next.
  expect(ledTo(page, 0.002)).toBe("2 · Bay");
  // Closed from the berth until half way home.
  vi.advanceTimersByTime(3 * 3_600_000);
  const later = opened();
  // At its first position the later page has no way made to judge by, so she is still led to the
  // bay. The second lies 0.0005 further west, about 56 m, and shows her heading home.
  expect([0.05, 0.0495].map((lon) => ledTo(later, lon))).toEqual(["2 · Bay", "3"]);
});

test.each([
  ["a route", [stop("a", 0), stop("b", 0.1, "Kastos"), stop("c", 0.2)]],
  ["one out and home", [stop("a", 0), stop("b", 0.1, "Kastos"), stop("c", 0)]],
])(
  "%s that is turned round under way leads back to where she came from, also by a page that opens there",
  (_, stops) => {
    const { following, opened, edit } = made();
    const route = madePlan(linearGraph(stops));
    edit(route);
    const put = (plan: Plan) => {
      edit(plan);
      return plan;
    };
    // `reverse` needs only `put` of the store and the constructor only `onChange`, so a bare
    // object does, and the marks can be null.
    const routes = new RoutesController({ onChange: () => {}, put } as never, following, null as never);
    following.start("p");
    const ledTo = (page: RouteFollowing, lons: readonly number[]) =>
      lons.map((lon) => {
        vi.advanceTimersByTime(1000);
        page.onFix({ lat: 0, lon, time: Date.now() }, null, Date.now());
        return page.readout()?.label;
      });
    expect(ledTo(following, [0.001, 0.05])).toEqual(["2 · Kastos", "2 · Kastos"]);
    routes.reverse(route);
    // No fix came since the turn: the reversed plan is another object, and that alone makes
    // `readout` compute again. Her old start is now the third stop.
    expect(following.readout()?.label).toBe("3");
    expect(ledTo(following, [0.05, 0.045])).toEqual(["3", "3"]);
    expect(ledTo(opened(), [0.04, 0.039, 0.002])).toEqual(["3", "3", "3"]);
  },
);

test("who lay for ten minutes at the entrance of the bay was there, also when the page opened anew meanwhile", () => {
  const { following, opened, edit } = made();
  edit(OUT_AND_HOME);
  following.start("p");
  const ledTo = (page: RouteFollowing, lons: readonly number[]) => {
    for (const lon of lons) {
      vi.advanceTimersByTime(10_000);
      page.onFix({ lat: 0, lon, time: Date.now() }, null, Date.now());
    }
    return page.readout()?.label;
  };
  const fiveMinutes = Array.from({ length: 30 }, () => 0.094);
  expect(ledTo(following, [0.001, ...fiveMinutes])).toBe("2");
  const page = opened();
  // Neither page sees ten minutes at 0.094: the first has 290 s, the second 300 s. Together the 61
  // positions make 60 steps of 10 s, exactly 600 s, so what the first page saw has to outlive it.
  expect(ledTo(page, [...fiveMinutes, 0.094])).toBe("2");
  expect(ledTo(page, [0.09, 0.085])).toBe("3");
});

/** Where she is and whether she lies at anchor, minute after minute. */
type Minute = readonly [lon: number, isAnchored?: boolean];
const lying = (lon: number, minutes: number): readonly Minute[] => Array.from({ length: minutes }, () => [lon]);

const OUT_AND_HOME: Plan = { ...PLAN, graph: linearGraph([stop("a", 0), stop("b", 0.1), stop("c", 0)]) };
const OUT: readonly Minute[] = [[0.001], [0.05], [0.1]];

// RouteEnd wants 600 s of rest within 500 m of the last stop, and 11 minutes of `lying` span 10
// steps of 60 s, just enough. On her way there, 0.196 is about 445 m off and thus near, but the
// step on to 0.198 is about 222 m, more than a rest allows, so the time counts anew. Dropping the
// anchor near the end needs no such wait.
test.each<[string, readonly Minute[], boolean, Plan?]>([
  ["a night at a berth that it leads back to", [[0, true], ...lying(0, 60), [0], ...OUT], false, OUT_AND_HOME],
  ["back at that berth for a passport", [[0], [0.02], ...lying(0, 60)], false, OUT_AND_HOME],
  ["a night in the bay between", [...OUT, [0.1, true], ...lying(0.1, 60)], false, OUT_AND_HOME],
  ["back from there at the berth", [...OUT, ...lying(0.1, 60), [0.05], ...lying(0, 11)], true, OUT_AND_HOME],
  ["ten minutes at its last waypoint", [[0.1], [0.15], ...lying(0.198, 11)], true],
  ["still on her way there", [[0.1], [0.15], [0.19], [0.196], [0.198]], false],
  ["a night at the one before", [[0.05], ...lying(0.099, 60)], false],
  ["a night at its start", lying(0, 60), false],
  ["anchored in its last bay", [[0.1], [0.15], [0.197], [0.197, true]], true],
  ["anchored on the way", [[0.1], [0.15, true], [0.15, true]], false],
])("whether a route is over: %s", (_, minutes, isOver, plan = PLAN) => {
  const { following, record, boat, edit } = made();
  edit(plan);
  following.start("p");
  for (const [lon, isAnchored = false] of minutes) {
    vi.advanceTimersByTime(60_000);
    boat.isAnchored = isAnchored;
    following.onFix({ lat: 0, lon, time: Date.now() }, null, Date.now());
  }
  expect(record.planId === null).toBe(isOver);
});
