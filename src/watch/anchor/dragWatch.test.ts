/*
 * Drives the drag judge through a simulated boat that holds a monotonic moment and a wall clock,
 * and checks the exact millisecond at which alarms, holds and gaps change. A test gives a moment
 * and a distance; the boat turns them into a clock pair and a position, hands them to the judge,
 * and the test reads events, state or the next deadline. Moments have to run forward within one
 * boat, because idle time is filled with wakes from the last moment on. Reading the events empties
 * their list, so a check sees what came since the last reading. A restart passes the judge's
 * record to a new boat.
 */
import { beforeEach, describe, expect, it, test } from "vitest";
import { DEG, EARTH_RADIUS_M } from "../../geo.ts";
import type { DragEvent } from "./dragEvents.ts";
import { type DragFix, DragWatch, type HeardSilence } from "./dragWatch.ts";

const T0 = Date.UTC(2026, 6, 1, 22);
const ANCHOR = { lat: 50, lon: -1 };

/**
 * Gives type, action and reason in that order and drops what an event lacks, so a gap reads "gap
 * resume" and a brief excursion is its type alone. Distances and times are lost here: a test that
 * needs them reads the events themselves.
 */
const said = ({ type, ...event }: DragEvent): string =>
  [type, "action" in event && event.action, "reason" in event && event.reason].filter(Boolean).join(" ");

/** A boat at anchor in a circle of 30 m. Distances are metres north of the anchor. */
class Boat {
  judge: DragWatch;
  /** What the wall clock was moved by. */
  wall = T0;
  /**
   * Null until the first moment is asked for. That first call then wakes nothing, so a restarted
   * boat may begin at 532 501 without stepping there from zero.
   */
  private awakeM: number | null = null;

  constructor(saved?: unknown) {
    this.judge = new DragWatch(saved);
  }

  /** That moment. Until then the core looks every few seconds. */
  at(m: number) {
    // Steps of 5 s keep the judge from taking idle time for a sleep of the device, which would
    // make a sounding siren begin anew. The moment itself is not woken: the operation that
    // receives the clocks runs what is due then.
    for (let then = (this.awakeM ?? m) + 5000; then < m; then += 5000) {
      this.judge.wake({ t: this.wall + then, m: then });
    }
    return this.sleepUntil(m);
  }

  /**
   * Jumps there with no wake between, as a sleeping device does. A later call for the same moment
   * adds none either.
   */
  sleepUntil(m: number) {
    this.awakeM = m;
    return { t: this.wall + m, m };
  }

  drop(m = 0, alarmOn = true): void {
    this.judge.drop(this.at(m), ANCHOR, 30, undefined, alarmOn);
    // Discards the event of the drop, so that a test's first reading holds only what it caused
    // itself.
    this.judge.takeEvents();
  }

  fix(m: number, distance: number, more: Partial<DragFix> = {}): boolean {
    // The radius times DEG is the metres in one degree of latitude. With the longitude unchanged,
    // the boat lies due north at just this distance.
    const lat = ANCHOR.lat + distance / (EARTH_RADIUS_M * DEG);
    // The position is observed at the moment it comes, so its age is 0 unless `more` sets another
    // time. The fields in `more` win because they are spread last.
    return this.judge.update(this.at(m), { lat, lon: ANCHOR.lon, fixTime: this.wall + m, ...more });
  }

  silence(m: number, crew?: HeardSilence) {
    // Without `crew` it is a press on this device. The answer is the hold that stands afterwards,
    // or null if there is none or the press was ignored.
    return this.judge.acknowledge(this.at(m), crew);
  }

  told(): string[] {
    return this.judge.takeEvents().map(said);
  }

  /** Until the siren sounds, `distance` outside from `m` on. */
  drag(m: number, distance: number): void {
    this.fix(m, distance);
    // At 2500 ms nothing is left of the window but it has not been exceeded, and the siren needs
    // it exceeded: hence 2501. The distance must lie outside the circle and beyond the reach of a
    // standing hold, or the check below fails.
    this.judge.wake(this.at(m + 2501));
    expect(this.judge.state.dragging).toBe(true);
    this.judge.takeEvents();
  }

  /** A new run of the core, on another monotonic clock. */
  restart(): Boat {
    // The round trip through JSON leaves only what a stored record can carry. The running confirm
    // window is not part of it.
    const next = new Boat(JSON.parse(JSON.stringify(this.judge.snapshot())));
    // The wall clock goes on where it stood, while the new boat's monotonic moments may start
    // anywhere.
    next.wall = this.wall;
    return next;
  }
}

let boat: Boat;
beforeEach(() => {
  boat = new Boat();
  boat.drop();
});

/**
 * One position outside tells this twice: once when the window opens, and once when its deadline is
 * set. Further positions in the same window tell nothing.
 */
const OUTSIDE = ["judge outside", "judge outside"];
const SIREN = "alarm start outside-confirmed";

describe("the confirm window", () => {
  it("sounds the siren 2501 ms after the first position outside, also when no other comes", () => {
    boat.fix(1000, 40);
    expect(boat.judge.due()).toBe(3501);
    boat.fix(3500, 45);
    expect(boat.told()).toEqual(OUTSIDE);
    boat.judge.wake(boat.at(3501));
    expect(boat.told()).toEqual([SIREN]);
    expect(boat.judge.insideRing).toBe(false);
  });

  it("is ended by any position inside", () => {
    boat.fix(1000, 40);
    // A single position inside drops the window, so the one at 2100 opens a new one that ends at
    // 2100 + 2501 = 4601. The wake at 4600 is still too early.
    boat.fix(2000, 29);
    boat.fix(2100, 40);
    boat.judge.wake(boat.at(4600));
    expect(boat.told()).toEqual([...OUTSIDE, "judge inside", ...OUTSIDE]);
    expect(boat.judge.due()).toBe(4601);
  });

  it("is run by a late position as by a wake", () => {
    boat.fix(1000, 40);
    // The deadline of 3501 is run first, on the old distance of 40 m, so the siren starts at 5900.
    // Then the position at 20 m is judged in the same call and ends it, an excursion of 0 ms.
    boat.fix(5900, 20);
    expect(boat.told()).toEqual([
      ...[...OUTSIDE, SIREN],
      ...["brief-excursion", "alarm stop back-inside", "judge inside"],
    ]);
  });

  it.each([
    [2500, true],
    [2501, false],
  ])("calls an alarm that ends %i ms after its start a brief excursion: %s", (after, brief) => {
    boat.drag(1000, 40);
    boat.fix(3501 + after, 20);
    const events = boat.judge.takeEvents();
    expect(events.map(said).includes("brief-excursion")).toBe(brief);
    if (brief) expect(events[0]).toMatchObject({ backInsideMs: after, radius: 30 });
  });

  it("counts by the monotonic clock, whatever the wall clock does", () => {
    boat.fix(1000, 40);
    boat.wall -= 3_600_000;
    boat.fix(2000, 40);
    boat.wall += 7_200_000;
    boat.fix(3502, 40);
    expect(boat.told()).toEqual([...OUTSIDE, SIREN]);
  });

  it("judges the nearest that a bow can be whose bearing is unknown", () => {
    // 38 m less the 9 m of uncertainty is judged as 29 m, inside the circle of 30 m, even after
    // more than the confirm window.
    for (const m of [1000, 4000]) boat.fix(m, 38, { withinM: 9 });
    expect(boat.judge.state.distance).toBeCloseTo(29, 3);
    expect(boat.judge.state.dragging).toBe(false);
  });
});

it.each<[string, Partial<DragFix> & { age?: number }, string[]]>([
  ["15 s old", { age: 15_000 }, ["judge inside"]],
  ["older", { age: 15_001 }, ["fix-rejected stale"]],
  ["30 s ahead", { age: -30_000 }, ["judge inside"]],
  ["further ahead", { age: -30_001 }, ["fix-rejected future"]],
  ["off the globe", { lat: 91 }, ["fix-rejected invalid"]],
  ["without a time", { fixTime: Number.NaN }, ["judge inside"]],
])("a position %s", (_, { age = 0, ...fix }, told) => {
  // Both age limits are still accepted themselves; one millisecond more is refused. A time that is
  // not a number counts as the moment of arrival, and so has age 0.
  const judged = boat.fix(60_000, 5, { fixTime: T0 + 60_000 - age, ...fix });
  expect(boat.told()).toEqual(told);
  expect(judged).toBe(told[0] === "judge inside");
});

describe("the siren", () => {
  it("stands down after two minutes, held from the least distance of the last moment", () => {
    boat.drag(1000, 40);
    for (const [m, distance] of [
      [122_000, 44],
      [123_000, 47],
    ] as const) {
      boat.fix(m, distance);
    }
    // Sounding began at 3501, so the stand-down is due at 3501 + 120 000 + 1. The hold then takes
    // the lesser of 44 and 47 m, as both positions are less than 2.5 s old. The 121 s without a
    // position before 122 000 give the gap that is told first.
    expect(boat.judge.due()).toBe(123_502);
    boat.judge.wake(boat.at(123_502));
    expect(boat.told()).toEqual(["gap resume", "alarm stand-down sounded-2-min"]);
    expect(boat.judge.state).toMatchObject({ dragging: false, silenced: { stoodDown: true } });
    expect(boat.judge.state.silenced?.distance).toBeCloseTo(44, 3);
    // A Silence afterwards tells the crew of the hold, which stays a stand-down.
    expect(boat.silence(125_000)?.distance).toBeCloseTo(44, 3);
    expect(boat.judge.state.silenced?.stoodDown).toBe(true);
  });

  it("that nobody could hear has not sounded: its two minutes begin when it can be heard", () => {
    boat.judge.setAudible(boat.at(0), false);
    boat.drag(1000, 40);
    // While it cannot be heard, the siren begins anew at each stand-down deadline instead of
    // ending. Made audible at 601 000, it is due to stand down at 721 001.
    boat.judge.wake(boat.at(600_000));
    boat.judge.setAudible(boat.at(601_000), true);
    boat.judge.wake(boat.at(720_000));
    expect(boat.judge.state.dragging).toBe(true);
    boat.judge.wake(boat.at(721_002));
    expect(boat.told()).toEqual(["alarm stand-down sounded-2-min"]);
  });

  it.each([[15], [118], [125], [600]])("sounds anew on a device that slept %i s under it", (napS) => {
    boat.drag(1000, 40);
    // After 125 s of sleep the old deadline of 123 502 has passed, and after 118 s it would come
    // 1.5 s later. The judge notices the sleep before it runs deadlines, so the full two minutes
    // count from the waking.
    const wokenM = boat.sleepUntil(4000 + napS * 1000).m;
    boat.fix(wokenM, 40);
    boat.judge.wake(boat.at(wokenM + 120_000));
    expect(boat.judge.state.dragging).toBe(true);
    boat.judge.wake(boat.at(wokenM + 120_001));
    expect(boat.told()).toContain("alarm stand-down sounded-2-min");
  });

  it("sounds again once the boat has gone further by half the radius", () => {
    boat.drag(1000, 40);
    boat.silence(4000);
    boat.told();
    // The hold at 40 m reaches half the radius further, to 55 m: 54.9 is held and 55.1 opens a
    // window.
    for (const m of [7000, 10_000]) boat.fix(m, 54.9);
    expect(boat.told()).toEqual([]);
    boat.fix(11_000, 55.1);
    boat.judge.wake(boat.at(13_501));
    expect(boat.told()).toEqual([...OUTSIDE, "alarm start drifted-further"]);
    expect(boat.judge.state.silenced).toBeNull();
  });

  it("sounds for a boat that was held far out, came back without reaching her circle, and drags again", () => {
    boat.drag(1000, 300);
    boat.silence(4000);
    // Held at 300 m, the boat is clearly nearer below 300 - 4 × 15 = 240 m, but has to stay there
    // for 2.5 s. The return to 300 breaks the first try; the last four positions span 3 s. At 76 m
    // she only sounds if the hold has come down below 61 m, since it reaches 15 m further.
    const distances = [300, 50, 300, 50, 52, 51, 60];
    for (const [i, distance] of distances.entries()) boat.fix(10_000 + i * 1000, distance);
    expect(boat.told().filter((event) => event.startsWith("alarm start"))).toEqual([]);
    boat.fix(20_000, 76);
    boat.judge.wake(boat.at(22_501));
    expect(boat.told()).toEqual([...OUTSIDE, "alarm start drifted-further"]);
  });

  it("sounds for a boat that rested nearer for some minutes after it stood down, and drags again", () => {
    boat.drag(1000, 85);
    boat.judge.wake(boat.at(125_000));
    boat.told();
    const rest = (from: number, to: number) => {
      for (let second = from; second <= to; second += 1) boat.fix(second * 1000, 40 + (second % 7));
    };
    // Nearer by less than two radii: she may only swing.
    rest(130, 420);
    boat.drag(421_000, 101);
    boat.silence(425_000);
    // Here 310 s are enough to bring the hold from 101 m down to where she rests, at most 46 m.
    // The 62 m below lie beyond 46 + 15 = 61.
    rest(430, 740);
    boat.told();
    boat.fix(741_000, 62);
    boat.judge.wake(boat.at(743_501));
    expect(boat.told()).toEqual([...OUTSIDE, "alarm start drifted-further"]);
  });

  it("that was silenced at the circle's edge stays so while the GPS takes her in and out", () => {
    boat.drag(1000, 31);
    boat.silence(4000);
    boat.told();
    // She swings between 20 and 32 m in about 63 s and is outside for some 17 s of it, so she is
    // never inside for the whole minute that would end the hold. The first position comes 1 s
    // after the press and lowers the hold to 28.9 m, which reaches to 43.9 m.
    for (let second = 5; second < 3600; second += 1) boat.fix(second * 1000, 26 + 6 * Math.sin(second / 10));
    expect(boat.told()).not.toContain(SIREN);
    // Where she lies is still told.
    const rings = [25, 32].map((distance) => boat.fix(3_600_000, distance) && boat.judge.insideRing);
    expect(rings).toEqual([true, false]);
    // One that drags on is told.
    boat.fix(3_601_000, 47);
    boat.judge.wake(boat.at(3_603_501));
    expect(boat.told()).toContain("alarm start drifted-further");
  });

  it.each<[string, Partial<DragFix>, number, boolean]>([
    ["well inside for a minute", {}, 60, true],
    ["there for less", {}, 59, false],
    ["there by a GPS that may be off by more", { accuracy: 12 }, 60, false],
  ])("%s she is free for the next drag: %o", (_, fix, seconds, isFree) => {
    boat.drag(1000, 40);
    boat.silence(4000);
    // The first position comes 1 s after the press, so the hold settles at 20 m and reaches to 35
    // m. That is why 31 m afterwards sounds only for a boat whose hold has ended.
    for (let second = 0; second <= seconds; second += 1) boat.fix(5000 + second * 1000, 20, fix);
    expect(boat.judge.state.silenced === null).toBe(isFree);
    boat.fix(70_000, 31);
    boat.judge.wake(boat.at(72_501));
    expect(boat.judge.state.dragging).toBe(isFree);
  });

  it.each([20, 40])("by a GPS good to %d m she is free only once she has rested near the anchor", (accuracy) => {
    boat.drag(1000, 40);
    boat.silence(4000);
    const rest = (from: number, to: number) => {
      for (let second = from; second <= to; second += 1) boat.fix(second * 1000, 14, { accuracy });
    };
    boat.told();
    // The hold settles at 14 m, and 195 s of rest are too few to end it. The 33 m that follow lie
    // beyond 14 + 15 = 29, so only the wider margin of a coarse GPS keeps them quiet.
    rest(5, 200);
    // Below deck it takes a boat that lies still out of her circle.
    for (const second of [201, 203, 205]) boat.fix(second * 1000, 33, { accuracy });
    expect(boat.told().filter((event) => event.startsWith("alarm start"))).toEqual([]);
    // 304 s at 14 m, nearer than the 15 m asked for, are enough. A hold from there would reach no
    // further than the circle, 14 + 15 ≤ 30, so it is dropped rather than moved.
    rest(206, 510);
    expect(boat.judge.state.silenced).toBeNull();
  });
});

describe("Silence", () => {
  it("holds from the least distance of the moments around the press", () => {
    boat.drag(1000, 40);
    boat.fix(8000, 44);
    boat.fix(10_000, 47);
    const held = () => boat.judge.state.silenced?.distance;
    // The 40 m of the drag are 9 s old and no longer count. For less than 2.5 s after the press a
    // lesser distance still lowers the hold: 42 m at 11 000 does, 41 m at 13 000 does not.
    expect(boat.silence(10_000)?.distance).toBeCloseTo(44, 3);
    boat.fix(11_000, 42);
    expect(held()).toBeCloseTo(42, 3);
    boat.fix(13_000, 41);
    expect(held()).toBeCloseTo(42, 3);
    boat.told();
    expect(boat.silence(14_000)).toBeNull();
    expect(boat.told()).toEqual([]);
  });

  it("with nothing to hold leaves a running window alone", () => {
    boat.fix(1000, 40);
    expect(boat.silence(1500)).toBeNull();
    boat.judge.wake(boat.at(3501));
    expect(boat.told()).toEqual([...OUTSIDE, "alarm stop silenced", SIREN]);
  });

  it.each<[string, Partial<HeardSilence>, number | null]>([
    ["is capped by this boat's own distance and length", { distance: 80 }, 52],
    ["takes the crew's distance", { distance: 45 }, 45],
    ["never goes below this boat's own", { distance: 3 }, 40],
    ["without a distance holds what sounds here", { distance: "far" }, 40],
    ["pressed for an earlier alarm is ignored", { distance: 80, at: T0 + 1999 }, null],
    ["heard late counts while the siren sounds", { distance: 45, late: true }, 45],
  ])("of the crew %s", (_, crew, held) => {
    boat.drag(1000, 40);
    // The crew's distance counts up to 40 + 12 = 52 m and never below the 40 m judged here. The
    // drag began at 1000, so with the margin of 1000 ms a press at 1999, 3001 ms ago, is over the
    // limit of 4000 - 1000.
    boat.silence(5000, { distance: 0, hull: 12, at: T0 + 4900, ...crew });
    if (held === null) expect(boat.judge.state.silenced).toBeNull();
    else expect(boat.judge.state.silenced?.distance).toBeCloseTo(held, 3);
  });

  it.each([
    ["right after", 5000, 5100],
    ["while nobody ran, before", 40_000, 10_000],
  ])("of the crew counts %s a restart through which the siren sounds", (_, startM, pressedM) => {
    boat.drag(1000, 40);
    const next = boat.restart();
    // The drag's start is set back to before the siren began, by the length of the window. So a
    // press at 10 000 is later than the drag although the siren sounds anew from 40 000.
    next.fix(startM, 40);
    const crew = { distance: 40, hull: 12, at: T0 + pressedM };
    expect(next.silence(startM + 200, crew)).toEqual({ distance: expect.closeTo(40, 3) });
    expect(next.judge.state.dragging).toBe(false);
  });

  const crew = { distance: 31, hull: 12, at: T0 + 4000 };
  it.each<[string, number, number, HeardSilence | undefined, boolean]>([
    ["of the crew, a second later", 6000, 29, crew, true],
    ["of the crew, when she is outside again", 6000, 31, crew, true],
    ["of the crew, over a minute later", 65_000, 29, crew, false],
    ["of the crew, pressed before it", 6000, 29, { ...crew, at: T0 - 1000 }, false],
    ["pressed here in the same moment", 7000, 29, undefined, true],
    ["pressed here later, for another alarm", 8000, 29, undefined, false],
  ])("counts for a siren that a position inside ended: %s", (_, m, distance, heard, isHeld) => {
    // The siren starts at 3501 and the position at 5000 ends it. A press here still counts for
    // less than 2.5 s after that, one of the crew for less than 60 s: at 65 000 exactly that
    // minute is over.
    boat.drag(1000, 31);
    boat.fix(5000, 29);
    boat.fix(m - 200, distance);
    boat.silence(m, heard);
    expect(boat.judge.insideRing).toBe(distance < 30);
    boat.fix(m + 1000, 32);
    boat.judge.wake(boat.at(m + 3501));
    expect(boat.judge.state.dragging).toBe(!isHeld);
  });

  it("of the crew for a siren that has ended does not end the next one", () => {
    boat.drag(1000, 31);
    boat.fix(5000, 29);
    boat.drag(6000, 40);
    // The running drag began at 6000 and the press was at 4000. While a siren sounds, a press is
    // measured against that one, not against the one that ended.
    expect(boat.silence(9000, crew)).toBeNull();
    expect(boat.judge.state.dragging).toBe(true);
  });

  it("of the crew holds a drag that is not yet confirmed here, unless it comes late", () => {
    boat.fix(1000, 40);
    const crew = { distance: 45, hull: 12, at: T0 + 2500 };
    expect(boat.silence(2600, { ...crew, late: true })).toBeNull();
    expect(boat.silence(2600, crew)).toEqual({ distance: 45 });
  });
});

describe("the anchor's operations", () => {
  it("a wider circle ends the alarm of a boat that lies in it", () => {
    boat.drag(1000, 40);
    // 45.4 is kept as 45. The radius is told before the old distance of 40 m is judged against it,
    // which gives the order of the events below.
    boat.judge.setRadius(boat.at(9000), 45.4);
    expect(boat.judge.state.radius).toBe(45);
    expect(boat.told()).toEqual(["anchor radius radius-set", "alarm stop back-inside", "judge inside"]);
    expect(boat.judge.setRadius(boat.at(9000), 341)).toBe(false);
    expect(boat.told()).toEqual(["radius-rejected invalid"]);
  });

  it("a smaller circle is judged at once, but after a move only by the next position", () => {
    boat.fix(1000, 25);
    boat.judge.setRadius(boat.at(1500), 20);
    expect(boat.judge.due()).toBe(4001);
    // Seen from the new centre, the boat at 25 m lies 35 m off. The move forgets the judged
    // distances, so the next radius cannot open a window although 35 is more than 25.
    boat.judge.moveTo(boat.at(2000), { lat: ANCHOR.lat + 60 / (EARTH_RADIUS_M * DEG), lon: ANCHOR.lon });
    boat.judge.setRadius(boat.at(2000), 25);
    expect(boat.judge.due()).toBeNull();
    boat.fix(3000, 25);
    expect(boat.judge.due()).toBe(5501);
  });

  it("the switch ends the siren, but the boat has still left her ring", () => {
    boat.drag(1000, 40);
    expect(boat.judge.setAlarm(boat.at(4000), false)).toBe(true);
    expect(boat.told()).toEqual(["alarm stop alarm-off", "anchor alarm alarm-off"]);
    boat.judge.setAlarm(boat.at(5000), true);
    // Switching the alarm off and on clears the siren and the hold, but not that she has left.
    // Only a position inside does that.
    expect(boat.judge.insideRing).toBe(false);
    boat.fix(6000, 10);
    expect(boat.judge.insideRing).toBe(true);
  });

  it("with the alarm off only the ring is judged, by the same window", () => {
    boat.drop(0, false);
    boat.fix(1000, 40);
    expect(boat.judge.insideRing).toBe(true);
    boat.judge.wake(boat.at(3501));
    expect(boat.judge.insideRing).toBe(false);
    expect(boat.told()).toEqual([]);
  });

  it("a moved circle, a new anchor and another source start afresh", () => {
    boat.drag(1000, 40);
    // The circle is moved onto the boat herself, hence the distance of 0. The anchor keeps the
    // time at which it was dropped.
    boat.judge.moveTo(boat.at(4000), { lat: ANCHOR.lat + 40 / (EARTH_RADIUS_M * DEG), lon: ANCHOR.lon });
    expect(boat.judge.state).toMatchObject({ dragging: false, anchor: { time: T0 } });
    expect(boat.judge.state.distance).toBeCloseTo(0, 3);
    boat.drag(5000, 0);
    boat.judge.setSource(boat.at(8000), { kind: "boat" });
    expect(boat.told()).toEqual(["alarm stop source-changed", "anchor source source-set"]);
    boat.judge.raise(boat.at(9000), "crew-raise", "Ann");
    expect(boat.judge.takeEvents()).toMatchObject([{ reason: "crew-raise", by: "Ann", snapshot: { radius: 30 } }]);
    expect(boat.fix(10_000, 500)).toBe(false);
  });

  it("keeps 600 points of the track, none closer than 1.5 m", () => {
    for (const distance of [1.49, 1.51]) boat.fix(1000, distance);
    expect(boat.judge.state.track).toHaveLength(2);
    for (let i = 0; i < 600; i += 1) boat.fix(2000 + i, 10 + (i % 2) * 5);
    expect(boat.judge.state.track).toHaveLength(600);
    expect(boat.judge.state.track[0]).not.toEqual([ANCHOR.lon, ANCHOR.lat]);
    // The anchor is the first point of the track but is not counted as added: 1 at 1.51 m and 600
    // from the loop, which alternates by 5 m.
    expect(boat.judge.trackPushes).toBe(601);
  });
});

describe("a restart", () => {
  const states: [string, (boat: Boat) => void, object][] = [
    ["inside", (b) => b.fix(5000, 10), { insideRing: true, state: { dragging: false, silenced: null } }],
    ["confirming", (b) => b.fix(5000, 40), { insideRing: true, state: { dragging: false } }],
    ["sounding", (b) => b.drag(5000, 40), { insideRing: false, state: { dragging: true } }],
    [
      "held",
      (b) => {
        b.drag(5000, 40);
        b.silence(9000);
      },
      { insideRing: false, state: { dragging: false, silenced: { at: T0 + 9000 } } },
    ],
    ["with the alarm off", (b) => b.judge.setAlarm(b.at(5000), false), { state: { alarmOn: false } }],
    ["unarmed", (b) => b.judge.raise(b.at(5000)), { armed: false, gapOpen: false, state: { anchor: null } }],
  ];
  it.each(states)("goes on %s", (_, bring, expected) => {
    bring(boat);
    const next = boat.restart();
    // The monotonic clock stands at 3 ms, far below the moments in the record, while the wall
    // clock has gone on.
    next.judge.wake({ t: T0 + 20_000, m: 3 });
    expect(next.judge).toMatchObject(expected);
  });

  test("tells a boat that still drags, after a new window", () => {
    boat.fix(5000, 40);
    const next = boat.restart();
    next.wall += 60_000;
    next.fix(10, 40);
    // The 40 m from before the restart start no siren: the window opens anew with the position at
    // 10.
    next.judge.wake(next.at(2511));
    expect(next.told()).toEqual(["gap resume", ...OUTSIDE, "gap close", SIREN]);
  });

  test("lets a siren sound for its two minutes on a clock that began again", () => {
    boat.drag(500_000, 40);
    const next = boat.restart();
    next.judge.wake({ t: T0 + 510_000, m: 1000 });
    // The start of the siren at 502 501 lies ahead of the new clock, so it is brought down to
    // 1000: 1000 + 120 001.
    expect(next.judge.due()).toBe(121_001);
  });

  test.each([
    ["goes on", 5000, 622_502],
    ["begins anew", 300_000, 952_502],
  ])("a siren %s after %i ms without a core", (_, withoutMs, due) => {
    boat.drag(500_000, 40);
    boat.judge.wake(boat.at(532_501));
    const next = boat.restart();
    // 5 s without a core are no sleep, so the siren keeps its start: 502 501 + 120 001. After 300
    // s it counts from the wake at 832 501.
    next.judge.wake(next.at(532_501 + withoutMs));
    expect(next.judge.due()).toBe(due);
  });

  test("reports the time in which nobody watched", () => {
    boat.fix(6000, 10);
    const next = boat.restart();
    next.judge.wake({ t: T0 + 90_000, m: 5 });
    // The gap begins at 6000 because that position, 6 s after the drop was kept, had the judge
    // kept again.
    expect(next.judge.takeEvents()).toEqual([{ type: "gap", action: "resume", from: T0 + 6000, to: T0 + 90_000 }]);
    expect(next.judge.gapOpen).toBe(true);
    next.judge.pause({ t: T0 + 91_000, m: 1005 });
    expect(next.told()).toEqual(["gap pause"]);
    next.wall = T0 + 92_000;
    next.judge.resume(next.at(2005));
    next.fix(2005, 10);
    expect(next.told()).toEqual(["gap resume", "judge inside", "gap close"]);
  });

  test("without an alarm nothing was watched that could have been paused", () => {
    boat.judge.setAlarm(boat.at(1000), false);
    boat.fix(600_000, 10);
    boat.judge.pause(boat.at(700_000));
    boat.judge.resume(boat.at(1_200_000));
    boat.judge.setAlarm(boat.at(1_800_000), true);
    boat.fix(1_801_000, 10);
    expect(boat.told()).not.toContain("gap resume");
  });

  test("no time outside before a pause counts after it", () => {
    boat.fix(1000, 40);
    boat.judge.pause(boat.at(2000));
    // The end of the pause drops the window opened at 1000. The next one opens at 3400 and ends at
    // 5901.
    boat.judge.resume(boat.at(3000));
    boat.fix(3400, 40);
    boat.judge.wake(boat.at(5900));
    expect(boat.judge.state.dragging).toBe(false);
    boat.judge.wake(boat.at(5901));
    expect(boat.judge.state.dragging).toBe(true);
  });

  test("a gap closes although the wall clock was set back", () => {
    boat.judge.pause(boat.at(1000));
    boat.judge.resume(boat.at(2000));
    boat.wall -= 3_600_000;
    // The gap's start is pulled back along with the wall clock; otherwise this position would
    // count as observed before the gap.
    boat.fix(3000, 10);
    expect(boat.judge.gapOpen).toBe(false);
  });

  test("skips what is malformed, field by field", () => {
    const saved = {
      ...{ anchor: ANCHOR, radius: 900, source: { kind: "device", id: "?" }, track: [[1], [2, 91], [-1, 50]] },
      ...{ distance: "far", dragging: true, soundingSinceM: null, silenced: { distance: -1, at: 1 }, eventSeq: 7.5 },
      events: [...Array.from({ length: 20 }, (_, i) => row(i)), { ...row(20), event: { type: 1 } }],
    };
    const { judge } = new Boat(saved);
    judge.wake({ t: T0, m: 50 });
    expect(judge.state).toMatchObject({ anchor: { time: T0 }, radius: 35, track: [[-1, 50]], dragging: true });
    // With no usable start the siren counts from the first wake at 50: 50 + 120 001. The malformed
    // row 20 is dropped before the last eight are kept.
    expect(judge.due()).toBe(120_051);
    expect(judge.recentEvents.map(({ seq }) => seq)).toEqual([12, 13, 14, 15, 16, 17, 18, 19]);
  });
});

/**
 * Defined below a test that uses it, which works because test bodies run after the module has
 * loaded. A describe body above could not call it.
 */
const row = (seq: number) => ({ start: 5, seq, at: T0, event: { type: "anchor" } });

test("the page's own watch is taken over once", () => {
  const { judge } = new Boat();
  const watch = {
    anchor: { ...ANCHOR, time: T0 - 9000 },
    radius: 25,
    dragging: true,
    soundingSince: T0 - 4000,
    seenAt: T0,
  };
  const c = { t: T0, m: 70_000 };
  expect(judge.adopt(c, { ...watch, anchor: { lat: 50 } })).toBe(false);
  expect(judge.adopt(c, watch)).toBe(true);
  expect(judge.state).toMatchObject({ radius: 25, dragging: true, alarmOn: true, anchor: { time: T0 - 9000 } });
  // The siren began 4 s before by the wall clock, which is 66 000 on the monotonic one.
  expect(judge.due()).toBe(66_000 + 120_001);
  expect(judge.adopt(c, watch)).toBe(false);
});

test("the page's rows go once it has seen them", () => {
  const { judge } = new Boat({ events: [row(1), row(2), { ...row(1), start: 9 }] });
  for (const seen of [null, [], [{ start: 5 }], [{ start: 4, seq: 9 }]]) expect(judge.ackEvents(seen)).toBe(false);
  // A row is known by start and seq together: seq 1 occurs under two starts, and only the row of
  // start 5 goes.
  expect(judge.ackEvents([{ start: 5.5, seq: 1.2 }])).toBe(true);
  expect(judge.recentEvents.map(({ start, seq }) => [start, seq])).toEqual([
    [5, 2],
    [9, 1],
  ]);
  expect(judge.takeDirty()).toBe(true);
});

test("positions alone have the judge kept every 5 s", () => {
  boat.judge.takeDirty();
  // The drop kept the judge at 0, so 5000 is the first moment 5 s later. From there 9999 is 1 ms
  // short.
  const kept = [1000, 4999, 5000, 9999, 10_000].map((m) => {
    boat.fix(m, 10);
    return boat.judge.takeDirty();
  });
  expect(kept).toEqual([false, false, true, false, true]);
});
