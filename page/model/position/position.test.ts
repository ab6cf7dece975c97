/*
 * Checks how the page settles where the boat is: choosing among candidate positions, learning how
 * a source moves, listing the sources with reasons, and passing fixes and settings on. Small
 * makers build a candidate, an own fix, a boat source or a whole set of page positions with
 * defaults, so that a test names only what matters to it. Where an age or a limit counts, the time
 * is handed in, so the results are exact. What leaves for the core or the theme is caught by spies
 * or a plain list.
 */
import { describe, expect, test, vi } from "vitest";
import { localDestination } from "../../../src/geo.ts";
import { CourseFilter } from "../../../src/position/courseFilter.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageSettings } from "../pageSettings.ts";
import { BoatSource } from "./boatSource.ts";
import type { FixCandidate } from "./fixCandidates.ts";
import { FixIntake, type ReceivedFix } from "./fixIntake.ts";
import { PagePositions } from "./pagePositions.ts";
import { PositionSettings } from "./positionSettings.ts";
import { PositionSourceChooser } from "./positionSourceChooser.ts";
import { crewFixes, positionSourceRows } from "./sourceChoices.ts";
import { SourceMotionFilters } from "./sourceMotionFilters.ts";

const AT = { lat: 43, lon: 16 };
const T = 1_900_000_000_000;

/**
 * `more` replaces only fields of the candidate itself: with `accuracyM` 3 the inner `ref` still
 * says 5. The ids "self" and "boat-gps" are kinds of their own, and another id makes a crew
 * device.
 */
const candidate = (id: string, more: Partial<FixCandidate> = {}): FixCandidate => {
  const ref = { id, label: id, ...AT, accuracy: 5, speed: 1, heading: 0, time: T };
  const kind = id === "self" || id === "boat-gps" ? id : "crew";
  return { id, kind, ...AT, accuracyM: 5, ageMs: 0, instrumentLink: false, ref, ...more };
};

describe("the chooser", () => {
  const nowhere = () => null;
  test("keeps its pick for a moment, and after it until another one is clearly better", () => {
    const chooser = new PositionSourceChooser();
    const pick = (now: number, ...from: FixCandidate[]) => chooser.choose(now, from, [], nowhere)?.id;
    expect(pick(0, candidate("ann"))).toBe("ann");
    const boat = candidate("boat-gps", { instrumentLink: true });
    // The pick was made at 0, so at 249 it is only looked up again. At 250 the candidates are
    // weighed, and the boat's GPS needs more than 1.5 times ann's weight to take over.
    expect(pick(249, candidate("ann"), boat)).toBe("ann");
    expect(pick(250, candidate("ann"), boat)).toBe("boat-gps");
    expect(pick(600, candidate("ann"), candidate("bob", { accuracyM: 3 }))).toBe("bob");
    // Hardly better: no reason to jump.
    expect(pick(900, candidate("ann", { accuracyM: 2 }), candidate("bob", { accuracyM: 3 }))).toBe("bob");
  });

  test("never takes a position from the future, or an old one", () => {
    const chooser = new PositionSourceChooser();
    // Tries both ends of the fresh range: an age of -1 is below 0, and 5000 must already be too
    // old. With no fresh candidate the answer is null.
    expect(
      chooser.choose(0, [candidate("ann", { ageMs: -1 }), candidate("bob", { ageMs: 5000 })], [], nowhere),
    ).toBeNull();
  });

  test("takes the one on the water for the one on land", () => {
    const far = localDestination(AT.lat, AT.lon, 400, 90);
    const both = [candidate("ann", { accuracyM: 3 }), candidate("bob", { ...far, accuracyM: 10 })];
    // Ann's accuracy of 3 against 10 speaks for her, so it is the ground that must turn the choice
    // to bob. A new chooser has no earlier pick or place that could weigh in.
    const pick = new PositionSourceChooser().choose(0, both, [], ({ id }) => (id === "ann" ? "land" : "water"));
    expect(pick?.id).toBe("bob");
  });
});

const own = (more: Partial<ReceivedFix> = {}): ReceivedFix => ({
  ...AT,
  accuracy: 5,
  speed: null,
  heading: null,
  time: T,
  origin: "web",
  receivedAt: T,
  ...more,
});

function made(state: () => object, fix: ReceivedFix | null) {
  return new BoatSource({
    state: () => state() as WatchState,
    own: () => fix,
    ownGpsNone: () => false,
    ownGpsBlocked: () => false,
    ownFilter: new CourseFilter(),
    drag: () => ({ anchor: null }) as DragView,
    hasVessel: () => true,
    loa: () => 10,
    ownFromBowM: () => 7,
  });
}

const gps = (time: number) => ({ instruments: { position: { ...AT, time, talker: "GP" } } });

test.each([
  ["this device where nobody else tells", {}, own(), "self", 7],
  ["nobody while the boat's GPS has not shown how she moves", gps(T), own(), undefined, undefined],
  ["this device once the boat's GPS is silent", gps(T - 9000), own(), "self", 7],
  ["nobody where this device only repeats the boat", {}, own({ origin: "boat" }), undefined, undefined],
  [
    "nobody where this device is ashore",
    { aboard: { ashore: true, eligible: [], grounds: {} } },
    own(),
    undefined,
    undefined,
  ],
])("the boat is where %s", (_, state, fix, id, bowOffsetM) => {
  const source = made(() => state, fix);
  expect(source.choose(T)?.id).toBe(id);
  // The 1 passed in must not come back: with this device picked, the offset is the 7 that
  // `ownFromBowM` gives.
  const place = source.boatFromForHud({ boat: null, bowOffsetM: 1 }, null, T);
  expect(place?.bowOffsetM).toBe(bowOffsetM);
});

test("a page that was out of sight knows the boat at once, as far as it heard her all the time", () => {
  let state: object = {};
  const source = made(() => state, null);
  // Feeds 21 readings, one a second, through `learnMotion` alone. `choose` is first called after
  // the loop, so the pick rests on what was learnt without it.
  for (let time = T; time <= T + 20_000; time += 1000) {
    const motion = { time, sogMps: 0.1, cogTrueDeg: 90, talker: "GP" };
    state = { instruments: { position: { ...AT, time, talker: "GP" }, motion } };
    source.learnMotion(time);
  }
  expect(source.choose(T + 20_000)?.id).toBe("boat-gps");
});

test("a position never gets younger than the crew said, and those ashore are told why they can't be chosen", () => {
  const member = (id: string, ashore: boolean) => ({
    ...{ id, name: id, label: "", kind: "Android phone", aboard: { ashore, spot: null } },
    fix: { ...AT, hdg: null, spd: null, acc: 4, fixAt: T - 3000, ageMs: 3000 },
  });
  // The crew's list is stamped 5 s after the `now` of this test, as if the clock had been set
  // back. The difference of -5000 counts as 0, so both ages stay at 3000 instead of falling to
  // -2000.
  const crew = { at: T + 5000, members: [member("Ann", false), member("Bob", true)] };
  const own = { own: () => null, ownGpsNone: () => true, ownGpsBlocked: () => true };
  const sources = { state: () => ({ crew }) as unknown as WatchState, ...own };
  expect(crewFixes(sources, T).map(({ ageMs }) => ageMs)).toEqual([3000, 3000]);
  // Bob is preferred but ashore, so he comes last, with a reason. The boat and this device have no
  // position and were not asked for, so they get no row at all.
  const rows = positionSourceRows(sources, { kind: "device", id: "Bob" }, null, false, T);
  expect(rows).toMatchObject([
    { source: { id: "Ann" }, detail: "3 s ago · ± 4 m" },
    { source: { id: "Bob" }, off: "Bob’s phone is ashore" },
  ]);
  const [self] = positionSourceRows(sources, { kind: "self" }, null, false, T).slice(-1);
  expect(self?.off).toMatch(/^Location blocked/);
});

test("a user of positions that throws does not keep the others from them", () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const intake = new FixIntake();
  const heard: string[] = [];
  const broken = () => {
    throw new Error("broken");
  };
  // The broken step stands first: the second hears the fix only if the error is caught for each
  // step by itself.
  intake.steps.push({ name: "one", run: broken }, { name: "two", run: ({ origin }) => heard.push(origin) });
  intake.take(own(), "web");
  expect(heard).toEqual(["web"]);
  expect(error).toHaveBeenCalledWith("own fix, one:", expect.any(Error));
});

function madePositions() {
  const [input, setFix] = [vi.fn(), vi.fn()];
  const unheard = {
    onWatchState: () => undefined,
    onStanding: () => undefined,
    onChange: () => undefined,
    command: () => undefined,
  };
  const core = { ...unheard, input, watchState: undefined } as unknown as CoreHandle;
  const settings = { ...unheard, params: { loa: 12 } } as unknown as PageSettings;
  const positions = new PagePositions({ core, settings, theme: { setFix }, track: { record: vi.fn() } });
  return { positions, input, setFix };
}

test("night falls where this device is, and where the boat is on one without a GPS", () => {
  const { positions, setFix } = madePositions();
  positions.boat.take(gps(T) as unknown as WatchState, T);
  positions.intake.take(own({ lat: 44 }), "web");
  // Once this device has told its own place, a later boat position must not move the theme back,
  // hence two calls and not three.
  positions.boat.take(gps(T + 1000) as unknown as WatchState, T + 1000);
  expect(setFix.mock.calls).toEqual([
    [AT.lat, AT.lon],
    [44, AT.lon],
  ]);
});

test("the core hears the speed of a boat at rest, which has no heading", () => {
  const { positions, input } = madePositions();
  // Zero is a speed and has to arrive as 0, while null becomes undefined; a check for falsy values
  // would blur the two.
  positions.intake.take(own({ speed: 0 }), "web");
  positions.intake.take(own({ speed: 2, heading: 90 }), "web");
  positions.intake.take(own(), "web");
  const heard = input.mock.calls.map(([{ sog, cog }]) => [sog, cog]);
  expect(heard).toEqual([
    [0, undefined],
    [2, 90],
    [undefined, undefined],
  ]);
});

test("position settings are sent when they change, again to another crew, and to each core that starts", () => {
  const sent: object[] = [];
  let starts = () => {};
  const settings = new PositionSettings({
    command: (command) => sent.push(command),
    onStanding: (hear) => {
      starts = () => hear({ state: "running" });
      return starts;
    },
  });
  const facts = { loa: null, ownGpsNone: true, crewId: null };
  settings.send(facts);
  settings.send(facts);
  settings.send({ ...facts, crewId: "c" });
  starts();
  settings.send({ ...facts, crewId: "c" });
  // Of the four sends, the second is dropped as a repeat. The crew's id is no part of the command,
  // yet a new one sends it again, and so does a core that starts, which leaves three equal
  // commands.
  expect(sent).toEqual(Array(3).fill({ type: "position.settings", trackSource: "boat", loa: 12 }));
});

test("the boat's speed goes on when the clock is set back", () => {
  const motions = new SourceMotionFilters();
  const speedAfter = (fromMs: number, speed: number) => {
    for (let i = 0; i < 30; i += 1) {
      const time = fromMs + i * 1000;
      const place = localDestination(AT.lat, AT.lon, speed * i, 0);
      motions.step({ ...candidate("boat-gps:1").ref, ...place, time, speed }, time, new CourseFilter());
    }
    const { ve, vn } = motions.filter.velocity;
    return Math.hypot(ve, vn);
  };
  expect(speedAfter(T, 1)).toBeCloseTo(1, 1);
  // This run starts an hour before T, far behind the last time fed, T + 29 s. Without the reset in
  // the filters none of its fixes would count as newer, and the speed would stay at 1.
  expect(speedAfter(T - 3_600_000, 3)).toBeCloseTo(3, 1);
});
