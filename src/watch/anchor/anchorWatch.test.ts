/*
 * Runs the whole anchor watch against scripted positions, commands and crew messages, and checks
 * what it shows, logs, saves and tells the crew. The Device helper keeps a wall clock and a
 * monotonic clock, so a test can set one back while the other runs on. A test moves time by
 * passing milliseconds to a helper, then reads the view or the rows of that step. A siren needs
 * time as well as distance: the tests step 2501 ms past the first position outside the circle
 * before they expect it. A restart goes through the saved record as JSON.
 */
import { beforeEach, describe, expect, it, test } from "vitest";
import { type LatLon, localDestination } from "../../geo.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import { setUnits } from "../../units.ts";
import { readCrewFact } from "../crew/crewFacts.ts";
import type { CoreInput, HostFacts } from "../input.ts";
import type { CoreLogRow } from "../request.ts";
import { AnchorWatch } from "./anchorWatch.ts";
import type { CrewsAnchor } from "./boatAnchor.ts";
import { type AnchorMark, anchorMarkKey, type SharedAnchor } from "./sharedAnchor.ts";

/**
 * Monotonic 0 falls on this wall time, so an event at m is stamped T0 + m until a test moves the
 * wall clock.
 */
const T0 = Date.UTC(2026, 6, 1, 22);
const ANCHOR = { lat: 50, lon: -1 };
/**
 * Metres from the anchor, due north unless a bearing is given. Two such points on the same bearing
 * are as far apart as their distances differ.
 */
const off = (distance: number, bearing = 0): LatLon => localDestination(ANCHOR.lat, ANCHOR.lon, distance, bearing);

/** An anchor watch that is stepped like the core does it. */
class Device {
  watch: AnchorWatch;
  /** What the wall clock was moved by. */
  wall = T0;
  m = 0;
  /**
   * Stays until it is replaced, so later steps offer the watch the same reading again.
   */
  boat: InstrumentSnapshot = {};
  /**
   * Replaced in each step, not gathered. A test that needs the rows of several steps must collect
   * them itself.
   */
  rows: CoreLogRow[] = [];

  constructor(saved?: unknown) {
    this.watch = new AnchorWatch(saved);
  }

  /**
   * The wall time is derived from the monotonic one, so changing `wall` acts like a clock that is
   * set while the device runs.
   */
  get c() {
    return { t: this.wall + this.m, m: this.m };
  }

  /**
   * Without a clock the view can't tell how old a position is. Tests about quiet or held sources
   * pass a time to `watch.view` themselves.
   */
  get drag() {
    return this.watch.view(null);
  }

  /**
   * The order matters: the input is handled first, then the boat's reading is offered, and the
   * rows are read last so that they hold what both gave. A command that chooses the boat's GPS can
   * therefore judge its reading in the same step. The default input lets time pass and nothing
   * else.
   */
  step(m: number, input: CoreInput = { kind: "wake" }) {
    this.m = m;
    const pressed = this.watch.step(this.c, input);
    this.watch.instruments(this.c, this.boat, {});
    this.rows = [...this.watch.logRows()];
    return pressed;
  }

  command(m: number, type: string, fields: object = {}) {
    return this.step(m, { kind: "command", cmd: { type: `anchor.${type}`, ...fields } });
  }

  own(m: number, at: LatLon, figures: object = {}): void {
    this.step(m, { kind: "fix", source: "gps", ...at, fixTime: this.wall + m, acc: 4, ...figures });
  }

  /** A new reading of the boat's GPS; `observedAt` only once GPS time is known. */
  hear(m: number, at: LatLon, observedAt?: number): void {
    // The reading's `time` is this device's wall clock, while `observedAt` is GPS time. The two
    // can disagree, which is what the tests of a wrong clock rely on.
    const gpsTime = observedAt === undefined ? null : { observedAt, uncertaintyMs: 100 };
    this.boat = { position: { source: "GGA", talker: "GP", time: this.wall + m, ...at, ...gpsTime } };
    this.step(m);
  }

  /**
   * Goes past `step`, so neither an input nor the boat's reading is handled here. `fields` comes
   * last and may replace the sender "ann". A message that can't be read becomes an empty list.
   */
  crew(m: number, kind: "crew-fix" | "crew-raise" | "crew-silence", fields: object): void {
    this.m = m;
    const fact = readCrewFact({ kind, from: "ann", ...fields });
    this.watch.crewFacts(this.c, fact ? [fact] : []);
    this.rows = [...this.watch.logRows()];
  }

  /**
   * The trip through JSON drops whatever a real record could not hold. The new device starts with
   * an unmoved wall clock and no boat reading; its monotonic time goes on from the next step's
   * number.
   */
  restart(): Device {
    return new Device(JSON.parse(JSON.stringify(this.watch.snapshot())));
  }
}

/** The crew's anchor, as the document gives it. */
const told = (anchor: SharedAnchor | null, more: Partial<CrewsAnchor> = {}): CrewsAnchor => ({
  ...{ anchor, name: anchor && `${anchor.setAt}`, goesOn: false, changedAt: T0, by: "" },
  ...more,
});

let device: Device;
beforeEach(() => {
  device = new Device();
});

describe("the boat's GPS", () => {
  beforeEach(() => {
    device.command(1000, "drop", { ...ANCHOR, radius: 30, source: { kind: "boat" } });
  });

  // The nine wakes from 2100 to 2900 offer the reading of 2000 again, and the own fix 500 m away
  // is no part of this source. The count stays at 1.
  it("is judged once for each reading, and this device's own not at all", () => {
    device.hear(2000, off(10));
    for (let m = 2100; m < 3000; m += 100) device.step(m);
    device.own(3000, off(500));
    expect(device.drag).toMatchObject({ judged: 1, judgedFixAt: T0 + 2000 });
  });

  it("is judged on when its stamps fall back, but an older position is not", () => {
    const judges = (step: () => void) => {
      const before = device.drag.judged;
      step();
      return device.drag.judged > before;
    };
    // The stamps run T0 + 2000, then ten minutes less 3000 ms later in GPS time, then on from
    // there once the wall clock is corrected. Falling back must not stop the judging, or a clock
    // correction would silence the watch.
    expect(judges(() => device.hear(2000, off(10)))).toBe(true);
    // GPS time becomes known: this device's clock is ten minutes fast.
    expect(judges(() => device.hear(3000, off(40), T0 + 3000 - 600_000))).toBe(true);
    device.wall -= 600_000;
    expect(judges(() => device.hear(4000, off(40)))).toBe(true);
    // This reading is 1500 ms older than the last and lies inside the circle. Were it judged, it
    // would end the time outside that began at 3000, and the siren expected at 5501 would not
    // come.
    device.boat = { position: { source: "GLL", talker: "GP", time: device.wall + 2500, ...off(5) } };
    expect(judges(() => device.step(4100))).toBe(false);
    device.step(5501);
    expect(device.drag.dragging).toBe(true);
  });

  // The antenna is 10 m behind the bow and 35 m from the anchor. Without a heading the bow may be
  // anywhere on a 10 m ring, so the least distance counts: 35 - 10 = 25. Heading north puts it 10
  // m farther out: 35 + 10 = 45.
  it("is judged at the bow: by a compass, else by the berth, else as near as the bow can be", () => {
    const antenna = { gpsAntennaFromBow: 10, gpsAntennaStarboard: 0, gpsAntennaHeight: 0 };
    device.command(1100, "settings", { hullM: 12, antenna });
    device.hear(2000, off(35));
    expect(device.drag.distance).toBeCloseTo(25, 1);
    expect(device.drag.judgedFix?.withinM).toBeCloseTo(10, 1);
    expect(device.watch.boatBow).toBeNull();
    const heading = { source: "HDT", talker: "HE", time: T0 + 3000, trueDeg: 0 };
    device.boat = { heading, position: { source: "GGA", talker: "GP", time: T0 + 3000, ...off(35) } };
    device.step(3000);
    expect(device.drag.distance).toBeCloseTo(45, 1);
    expect(device.watch.boatBow).toMatchObject({ t: T0 + 3000 });
  });

  // The reading of 3000 is ignored while this device's GPS is the source. The switch at 3100
  // judges that same reading without waiting for a new one.
  it("that another source was judged before is judged at once when it is chosen", () => {
    device.command(2000, "source", { source: { kind: "self" } });
    device.hear(3000, off(33));
    expect(device.drag.judged).toBe(0);
    device.command(3100, "source", { source: { kind: "boat" } });
    expect(device.drag.judged).toBe(1);
  });
});

describe("a GPS that holds its position", () => {
  it("of this device is counted and not judged, until it moves", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    // The place never changes but the signal figure does, so the GPS is alive and yet holds its
    // position. The 61st fix comes 60 s after the first and starts the hold, dated back to the
    // first.
    for (let s = 1; s <= 61; s += 1) device.own(s * 1000, off(10), { cn0: s });
    expect(device.rows).toMatchObject([{ kind: "own-gps-held", action: "start", since: T0 + 1000, armed: true }]);
    device.own(62_000, off(10), { cn0: 7 });
    const { judged, ownGpsHold, judgedFixAt } = device.drag;
    // The count goes on to 62 although the last two fixes are not judged, and the judged time
    // stays at the 60th. A steady count shows that the source is heard; the judged time shows how
    // old its position is.
    expect([judged, judgedFixAt, ownGpsHold]).toEqual([62, T0 + 60_000, { since: T0 + 1000, live: true }]);
    expect(device.watch.dragFacts(T0 + 62_000, "").line).toMatch(/stuck \(1 min\)/);
    // The hold outlasts a restart.
    const next = device.restart();
    // The same place again still falls under the saved hold: it is counted, but this run has
    // judged nothing, so its judged time is 0. One metre of movement ends the hold.
    next.own(63_000, off(10));
    expect(next.drag.judged).toBe(1);
    expect(next.drag.judgedFixAt).toBe(0);
    next.own(64_000, off(11));
    expect(next.rows).toMatchObject([{ action: "end" }, { type: "judge" }, { type: "gap" }]);
  });

  // Messages are 200 ms old on arrival, so the hold dates from T0 - 200. It is noticed before any
  // drop, hence `armed: false`, and applies at once when this phone becomes the source.
  it("of a crew device is known before there is a ring, and forgotten when it falls silent", () => {
    const fix = (m: number, at: LatLon) => device.crew(m, "crew-fix", { source: "device", ...at, acc: 5, ageMs: 200 });
    for (let s = 0; s <= 60; s += 10) fix(s * 1000, off(20));
    expect(device.rows).toMatchObject([{ kind: "crew-gps-held", action: "start", from: "ann", armed: false }]);
    device.command(61_000, "drop", { ...ANCHOR, radius: 30, source: { kind: "device", id: "ann" } });
    fix(62_000, off(20));
    expect(device.drag).toMatchObject({ judged: 1, judgedFix: null });
    expect(device.watch.view(device.c).sourceGpsHold).toEqual({ since: T0 - 200, live: true });
    // The last message was observed at 61_800 and counts as quiet 45 s later, at 106_800. The
    // watch must ask to be woken then, since no message will come to wake it.
    expect(device.watch.due(device.c)).toBe(62_000 - 200 + 45_000);
    device.step(106_800);
    expect(device.watch.view(device.c).sourceGpsHold).toBeNull();
    fix(107_000, off(25));
    expect(device.drag.judgedFix).not.toBeNull();
  });
});

it("an alarm that follows one crew phone judges no other's positions", () => {
  device.command(0, "drop", { ...ANCHOR, radius: 30, source: { kind: "device", id: "ann" } });
  const says = (s: number, from: string, at: LatLon) => {
    device.crew(s * 1000, "crew-fix", { from, source: "device", ...at, ageMs: 0, acc: 5 });
  };
  // Nine positions from each phone arrive interleaved. Ben's, 300 m out, would start the siren if
  // they were judged. Later the roles change: Ann is past 60 m and Ben inside, and he must not end
  // her time outside.
  for (let s = 1; s < 10; s += 1) {
    says(s, "ann", off(5 + s / 10));
    says(s + 0.4, "ben", off(300 + s));
  }
  expect(device.drag).toMatchObject({ judged: 9, dragging: false });
  // Nor does one in the circle hide that she drags.
  for (let s = 10; s < 16; s += 1) {
    says(s, "ann", off(50 + s));
    says(s + 0.4, "ben", off(5 + s / 10));
  }
  expect(device.drag).toMatchObject({ judged: 15, dragging: true });
});

// `backS` is the second at which the followed phone is heard again after falling silent at 30;
// left out, it never returns. At 30 there is no silence at all. With `isStill` it sends one exact
// place from 110 to 180, longer than the 60 s that make a hold, so it no longer vouches for being
// inside.
it.each<[string, { readonly isAboard: boolean; readonly backS?: number; readonly isStill?: boolean }, boolean]>([
  ["sounds where that one left the crew", { isAboard: true }, true],
  ["is silent where this device is ashore", { isAboard: false }, false],
  ["is silent while that one is heard inside", { isAboard: true, backS: 30 }, false],
  ["falls silent once that one is back inside", { isAboard: true, backS: 110 }, false],
  ["sounds on when that one is back and stands still", { isAboard: true, backS: 110, isStill: true }, true],
])(
  "an alarm that follows a crew phone, and this device's own GPS outside: it %s",
  (_, { isAboard, backS = Number.POSITIVE_INFINITY, isStill = false }, sounds) => {
    device.command(0, "drop", { ...ANCHOR, radius: 30, source: { kind: "device", id: "ann" } });
    for (let s = 1; s <= 180; s += 1) {
      // A wobble of up to a metre keeps the positions changing. Without it both GPSes would count
      // as holding their position and would not be judged.
      const errM = Math.sin(s);
      const at = off(isStill && s >= backS ? 10 : 10 + errM);
      if (s < 30 || s >= backS) device.crew(s * 1000, "crew-fix", { source: "device", ...at, ageMs: 0, acc: 5 });
      device.watch.boatAt(device.c, null, isAboard);
      // From second 30 this device reads about 90 m in a 30 m circle, which is the evidence that
      // may sound the siren in place of the silent phone.
      device.own(s * 1000, off((s < 30 ? 10 : 90) + errM));
    }
    expect(device.drag.dragging).toBe(sounds);
  },
);

describe("commands", () => {
  const place = ({ watch }: Device) => watch.circle && [watch.circle.lat, watch.circle.lon, watch.circle.radiusM];

  // The first circle still follows its anchor, so the second drop moves it and sets its radius.
  // After a move and a radius set by hand, the third drop changes neither. Resetting brings back
  // the centre alone: the radius stays 44.
  it("a second drop takes a circle along that follows, and leaves one that was placed", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.command(1, "drop", { lat: 51, lon: -1, radius: 40 });
    expect(place(device)).toEqual([51, -1, 40]);
    expect(device.drag.marks).toHaveLength(2);
    device.command(2, "move", { lat: 51.1, lon: -1 });
    device.command(3, "radius", { radius: 44 });
    device.command(4, "drop", { ...ANCHOR, radius: 30 });
    expect(place(device)).toEqual([51.1, -1, 44]);
    device.command(5, "reset-circle");
    expect(place(device)).toEqual([50, -1, 44]);
  });

  it("without a page so many anchorings wait for the track's log, a few in each view, and what is left out is told", () => {
    const leftOut: CoreLogRow[] = [];
    // 103 anchorings against 100 kept: nights 0, 1 and 2 are left out. The rows are gathered after
    // the drop, where the oldest mark gives way to the new one.
    for (let night = 0; night < 103; night += 1) {
      device.command(2000 * night, "drop", { ...ANCHOR, radius: 30 });
      leftOut.push(...device.rows);
      device.command(2000 * night + 1000, "raise");
    }
    const nights = (marks: readonly AnchorMark[] = []) => marks.map(({ anchor }) => (anchor.setAt - T0) / 2000);
    const rows = leftOut.filter(({ kind }) => kind === "anchor-mark-left-out");
    expect(rows).toMatchObject([0, 1, 2].map((night) => ({ ...ANCHOR, raisedAt: T0 + 2000 * night + 1000 })));
    device = device.restart();
    const { marksLeftOut } = device.drag;
    // The span runs over the times at which the left-out anchors were set: night 0 at T0 and night
    // 2 at T0 + 4000. It survives a restart until the page says that it has seen it.
    expect(marksLeftOut).toEqual({ count: 3, from: T0, to: T0 + 4000 });
    device.command(299_000, "left-out-seen");
    expect(device.restart().drag.marksLeftOut).toBeUndefined();
    const seen: number[] = [];
    // A page takes the marks in turns: it reads a few, confirms them by key, and the next view
    // brings later ones. At 8 a view, 100 marks take 13 turns, and they must come oldest first
    // without gaps, nights 3 to 102.
    for (let { marks } = device.drag; marks; { marks } = device.drag) {
      expect(marks.length).toBeLessThan(10);
      seen.push(...nights(marks));
      device.command(300_000, "marks-seen", { keys: marks.map(anchorMarkKey) });
    }
    expect(seen).toEqual(Array.from({ length: 100 }, (_, i) => i + 3));
  });

  // The circle is placed 12 m from the anchor before the Raise, so the restored event must carry
  // both places. The anchor gets the time of the restore as its new `setAt`, while its chain and
  // the separate circle come back as they were.
  it("a raised anchor is restored with its circle, from the event that the page was shown", () => {
    const chain = { m: 40, given: true, depthM: 5, rollerM: 1 };
    device.command(1000, "drop", { ...ANCHOR, radius: 30, chain });
    device.command(2000, "move", off(12));
    device.watch.outputView(device.c);
    expect(device.command(3000, "raise")).toEqual([{ type: "crew.raise" }]);
    const event = device.watch.outputView(device.c).events?.at(-1)?.event;
    expect(event).toMatchObject({
      action: "raise",
      snapshot: { sharedAnchor: { chain }, anchor: { time: T0 + 1000 } },
    });
    expect(device.drag).toMatchObject({ anchor: null, circle: null, raised: true });
    device.command(9000, "restore", { snapshot: event?.snapshot });
    expect(device.watch.sharedAnchor).toMatchObject({ ...ANCHOR, setAt: T0 + 9000, chain });
    expect(device.drag.circle).toEqual({ ...off(12), followsAnchor: false });
    expect(device.drag.raised).toBeUndefined();
  });

  it("keep the anchor's fields in one order, so that the crew's copy is no change", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    // The chain's fields are given out of order on purpose. The crew's copy keeps the order it was
    // written in, so a different order here could make equal anchors look changed.
    device.command(1, "chain", { chain: { rollerM: 1, depthM: null, given: true, m: 40 }, radius: 35 });
    const { sharedAnchor } = device.watch;
    expect(Object.keys(sharedAnchor ?? {})).toEqual(["lat", "lon", "radiusM", "setAt", "chain", "hullPoint"]);
    device.watch.sharedWritten();
    device.watch.takePersist();
    // The first copy may still change the record, since the crew's name for the anchor arrives
    // with it. The second brings nothing new and must not ask for a save.
    device.watch.receiveAnchor(device.c, told(JSON.parse(JSON.stringify(sharedAnchor))));
    device.watch.takePersist();
    device.watch.receiveAnchor(device.c, told(JSON.parse(JSON.stringify(sharedAnchor))));
    expect(device.watch.takePersist()).toBe(false);
  });

  it("a Silence tells the crew of its hold, and of the weather it silenced", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    // With no siren and no weather there is nothing to silence, so the crew is told nothing.
    // Weather alone gives a message whose `drag` is null, and a drag siren gives the distance at
    // which it was silenced.
    expect(device.command(1, "silence")).toEqual([]);
    expect(device.command(1, "silence", { weather: ["squall"] })).toMatchObject([{ silence: { drag: null } }]);
    device.own(1000, off(40));
    device.step(3501);
    const [pressed] = device.command(4000, "silence");
    expect(pressed).toMatchObject({
      type: "crew.silence",
      silence: { drag: { d: expect.closeTo(40, 1) }, weather: [] },
    });
    expect(device.watch.dragFacts(null, "").line).toBe("Drag alarm silenced · 40 m from anchor");
  });

  it.each([
    ["while the siren was heard", 4900, false, true],
    ["while it was heard, by a core that died since", 4900, true, true],
    ["long after it", 8000, true, false],
  ])("a Silence that waited for its step counts from when it was pressed: %s", (_, pressedM, dies, isHeld) => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.own(1000, off(31));
    device.step(3501);
    device.own(5000, off(29));
    if (dies) device = device.restart();
    // The press is handled at 9000 but counts from this time. At 4900 the boat was still outside
    // and the siren sounding; at 8000 she had been back at 29 m for three seconds. Just the first
    // must keep the position at 32 m from starting it again.
    const host = { receiptMonotonicMs: pressedM } as HostFacts;
    device.step(9000, { kind: "command", cmd: { type: "anchor.silence" }, host });
    device.own(10_000, off(32));
    device.step(12_501);
    expect(device.drag.dragging).toBe(!isHeld);
  });

  it("settings are kept when they changed", () => {
    device.command(0, "settings", { hullM: 14, units: { length: "ft" }, volume: 0.05 });
    // A level of 0.05 is raised to 0.2, and the unit that was not given takes its default. The
    // negative length in the next command leaves 14 standing, so nothing has changed and nothing
    // is saved.
    expect(device.watch.snapshot()).toMatchObject({ hullM: 14, units: { length: "ft", speed: "kn" }, volume: 0.2 });
    expect(device.watch.takePersist()).toBe("durable");
    device.command(1, "settings", { hullM: -1, units: { length: "ft" } });
    expect(device.watch.takePersist()).toBe(false);
    // Units are set for the whole module, not for one device. Left in feet, they would change the
    // texts that later tests compare.
    setUnits({ length: "m" });
  });

  // Some of these are well formed but have no anchor to act on, such as "move" or "raise".
  // "constructor" is a name that plain objects inherit, so looking up a command by its name must
  // not find it.
  it.each([
    ["drop", { lat: 91, lon: 0 }],
    ["restore", { snapshot: { anchor: ANCHOR } }],
    ["move", ANCHOR],
    ["re-set", ANCHOR],
    ["adopt", { watch: { anchor: {} } }],
    ["chain", { chain: null, radius: 3 }],
    ["raise", {}],
    ["alarm", { on: true }],
    ["source", { source: { kind: "device", id: "" } }],
    ["marks-seen", { keys: "all" }],
    ["constructor", {}],
  ])("a malformed or idle %s does nothing", (type, fields) => {
    expect(device.command(0, type, fields)).toEqual([]);
    expect([device.rows, device.watch.takePersist(), device.watch.sharedAnchor]).toEqual([[], false, null]);
  });
});

describe("the crew", () => {
  const theirs: SharedAnchor = { ...off(100), radiusM: 25, setAt: T0 + 5000 };

  // The crew's anchor has another `setAt` and does not say that it goes on, so it counts as a new
  // anchoring. The old watch is logged with its own anchor before the new one is, and the owner of
  // this device must turn the alarm on anew.
  it("a Set arms the circle with the alarm off, and ends the watch that ran here", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.step(5000);
    device.watch.receiveAnchor(device.c, told(theirs, { by: "Ann" }));
    expect(device.drag).toMatchObject({ alarmOff: true, radius: 25, anchor: { time: T0 + 5000 } });
    expect(device.watch.logRows()).toMatchObject([
      { action: "raise", reason: "crew-raise", by: "Ann", snapshot: { sharedAnchor: { setAt: T0 } } },
      { action: "drop", snapshot: { sharedAnchor: theirs } },
    ]);
  });

  it("an alarm that is on goes on with another anchor, also after a restart, unless that one replaced its own", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    // The crew confirms this anchor first, which gives it a name. `goesOn` then lets the alarm
    // pass over to the other anchor: at the old place she is 100 m from it, outside its 25 m
    // circle.
    device.watch.receiveAnchor(device.c, told(device.watch.sharedAnchor));
    device = device.restart();
    device.watch.receiveAnchor(device.c, told(theirs, { goesOn: true }));
    expect(device.watch).toMatchObject({
      alarmOn: true,
      sharedAnchor: theirs,
      heldAnchor: { name: `${theirs.setAt}` },
    });
    device.own(6000, ANCHOR);
    device.step(8501);
    expect(device.drag.dragging).toBe(true);
    device.watch.receiveAnchor(device.c, told({ ...theirs, setAt: T0 + 9000 }));
    expect(device.watch.alarmOn).toBe(false);
  });

  // A Raise lists the names of the anchors it ends. Before the crew has confirmed this one it has
  // no name there, so no list can mean it; afterwards the list must contain `${T0}`.
  it("a Raise of other anchors silences nothing here", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.own(1000, off(40));
    device.step(3501);
    const raise = { kind: "crew-raise", from: "ann", name: "Ann", at: device.c.t } as const;
    const sounds = (...ends: string[]) => {
      device.watch.crewFacts(device.c, [{ ...raise, ends }]);
      return device.drag.dragging;
    };
    // The crew has not had this one yet.
    expect(sounds("5")).toBe(true);
    device.watch.receiveAnchor(device.c, told(device.watch.sharedAnchor));
    expect([sounds("5"), sounds("5", `${T0}`)]).toEqual([true, false]);
  });

  it("a Raise counts from when it was pressed", () => {
    device.watch.crewIs(device.c, "crew");
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.watch.noteWatch(T0, "me");
    device.step(60_000);
    // The Raise was pressed at 50 s and heard at 60 s. The mark, the list of Raises and the end of
    // the watch span take the earlier time, so that the records of the crew's devices agree.
    device.watch.receiveAnchor(device.c, told(null, { changedAt: T0 + 50_000 }));
    expect(device.drag.marks).toMatchObject([{ raisedAt: T0 + 50_000 }]);
    expect(device.watch.heardRaises).toEqual([T0 + 50_000]);
    expect(device.watch.watchSpans).toEqual([{ from: T0, to: T0 + 50_000, src: "device:me" }]);
    expect(device.watch.logRows()).toMatchObject([{ by: "another crew device" }]);
  });

  // The Raise is stamped 5 s before this span began. Ending the span there would turn it round, so
  // it ends when the Raise was heard.
  it("a Raise by a clock that runs behind leaves the record of the watch that it ends", () => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.watch.noteWatch(T0 + 10_000, "me");
    device.step(60_000);
    device.watch.receiveAnchor(device.c, told(null, { changedAt: T0 + 5000 }));
    expect(device.watch.watchSpans).toEqual([{ from: T0 + 10_000, to: T0 + 60_000, src: "device:me" }]);
  });

  it("a crew that was left takes its anchor, its sources and what it was not told", () => {
    device.watch.crewIs(device.c, "crew");
    device.command(0, "drop", { ...ANCHOR, radius: 30, source: { kind: "device", id: "ann" } });
    expect(device.watch.anchorChanged).toBe(true);
    device.watch.crewIs(device.c, "next");
    expect(device.watch).toMatchObject({ sharedAnchor: null, anchorChanged: false, source: { kind: "self" } });
    // Leaving a crew is not a Raise. The mark of the anchoring stays, without a time at which it
    // was raised.
    expect(device.drag.marks?.[0]).not.toHaveProperty("raisedAt");
  });

  // Leaving a crew takes its anchor away, but a different crew right after a restart does not, or
  // a lost membership would end a night's watch. The phone it followed is gone, so the alarm falls
  // back to this device's GPS.
  it.each([null, "next"])("a crew that is missing after a restart ends nothing; it is %s then", (crewId) => {
    device.watch.crewIs(device.c, "crew");
    device.command(0, "drop", { ...ANCHOR, radius: 30, source: { kind: "device", id: "ann" } });
    device = device.restart();
    device.watch.crewIs(device.c, crewId);
    expect(device.watch).toMatchObject({ sharedAnchor: ANCHOR, alarmOn: true, source: { kind: "self" } });
    device.own(1000, off(40));
    device.step(3501);
    expect(device.drag.dragging).toBe(true);
    device.watch.crewIs(device.c, "third");
    // The anchor now belongs to whichever crew was given after the restart. Where that was none,
    // the third crew takes it over; where it was "next", leaving that crew removes it.
    expect(device.watch.sharedAnchor).toEqual(crewId === null ? expect.objectContaining(ANCHOR) : null);
  });

  it("a Raise or a Silence there silences here, unless it was pressed for an earlier anchor", () => {
    device.step(0);
    device.command(10_000, "drop", { ...ANCHOR, radius: 30 });
    device.own(11_000, off(40));
    device.step(13_501);
    const silence = { silence: { drag: { d: 40 }, weather: [] } };
    // Both messages were pressed at 9 s, before this anchor was set at 10 s, and must not silence
    // it. The one of 14.5 s is later and does.
    device.crew(14_000, "crew-silence", { ...silence, at: T0 + 9000 });
    device.crew(14_000, "crew-raise", { at: T0 + 9000 });
    expect(device.drag.dragging).toBe(true);
    device.crew(15_000, "crew-silence", { ...silence, at: T0 + 14_500 });
    expect(device.drag.dragging).toBe(false);
  });

  // The silencing device had already moved the anchor by 3 m, so its 37 m is this device's 40.
  // Whichever arrives first, the hold must be the same: 54 m is 51 from the moved anchor and stays
  // silent, while 60 m is 57 from it and sounds.
  it.each([
    ["after the Silence", false, 54, false],
    ["before it", true, 54, false],
    ["after it, and she drags on", false, 60, true],
  ])("a move of the anchor that comes late begins no new siren: %s", (_, isFirst, thenM, sounds) => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.watch.receiveAnchor(device.c, told(device.watch.sharedAnchor));
    device.own(10_000, off(40));
    device.step(12_501);
    const move = () => {
      const { sharedAnchor } = device.watch;
      // `setAt` stays as it was, which makes this a move of the same anchor and not a new
      // anchoring that would turn the alarm off.
      device.watch.receiveAnchor(device.c, told(sharedAnchor && { ...sharedAnchor, ...off(3) }));
    };
    device.step(20_000);
    if (isFirst) move();
    device.crew(20_000, "crew-silence", { silence: { drag: { d: 37 }, weather: [] }, at: T0 + 14_000 });
    if (!isFirst) move();
    device.own(21_000, off(thenM));
    device.step(23_501);
    expect(device.drag.dragging).toBe(sounds);
  });

  it.each([
    ["crew-silence", { silence: { drag: { d: 40 }, weather: [] } }],
    ["crew-raise", {}],
  ] as const)("a %s is heard by a device whose clock was set back since the anchor was set", (kind, fields) => {
    device.command(0, "drop", { ...ANCHOR, radius: 30 });
    device.own(11_000, off(40));
    device.step(13_501);
    device.wall -= 600_000;
    // The time is worked out before `crew` moves the clock on, so it is ten minutes before T0 +
    // 13_301, earlier than the anchor's `setAt`. Compared by wall time alone, the message would
    // seem meant for an earlier anchor.
    device.crew(15_000, kind, { ...fields, at: device.c.t - 200 });
    expect(device.drag.dragging).toBe(false);
  });
});

describe("the view", () => {
  const drop = () => device.command(0, "drop", { ...ANCHOR, radius: 100 });
  // Takes the output as a page does, which marks the track as sent; `watch.view` would not serve.
  // Time moves on without a step, so nothing is judged in between.
  const tracks = (m: number) => {
    device.m = m;
    const { track, trackTail } = device.watch.outputView(device.c);
    return [track?.length, trackTail?.length];
  };
  /** To and fro. */
  let swings = 0;
  // The places alternate between 15 m and 10 m, and the counter runs on between calls so that two
  // fixes in a row never match. Each then adds a point to the track.
  const go = (from: number, count: number) => {
    for (let i = 1; i <= count; i += 1) {
      swings += 1;
      device.own(from + i * 10, off(10 + (swings % 2) * 5));
    }
  };

  it("carries the track whole now and then, and its new points in between", () => {
    drop();
    expect(tracks(0)).toEqual([1, undefined]);
    expect(tracks(10)).toEqual([undefined, undefined]);
    go(100, 5);
    // A tail holds the points since the whole track was sent, not since the last view. Hence 5
    // points here and 6 in the next, until 30 s have passed and the whole track goes out with 7.
    expect(tracks(10_000)).toEqual([undefined, 5]);
    go(10_000, 1);
    expect(tracks(29_999)).toEqual([undefined, 6]);
    expect(tracks(30_000)).toEqual([7, undefined]);
    // 61 new points are more than the 60 that a tail may hold, so the whole track goes out again
    // after one second.
    go(30_000, 61);
    expect(tracks(31_000)).toEqual([68, undefined]);
    device.command(31_100, "track");
    expect([tracks(31_200), tracks(31_300)]).toEqual([
      [68, undefined],
      [undefined, undefined],
    ]);
  });

  it("carries each event once in a run, until the page has seen it", () => {
    drop();
    const seqs = (of: Device) => of.watch.outputView(of.c).events?.map(({ seq }) => seq);
    expect([seqs(device), seqs(device)]).toEqual([[1], undefined]);
    // A restart shows event 1 again because the page has not confirmed it. Confirming removes it
    // from the record and leaves the event told since.
    const next = device.restart();
    expect(seqs(next)).toEqual([1]);
    next.command(1, "events-seen", { seen: [{ start: 0, seq: 1 }] });
    expect(next.watch.snapshot().drag.events?.map(({ seq }) => seq)).toEqual([2]);
  });

  // The page takes nothing after the first view, so the three events wait through a Raise, a drop
  // elsewhere and a restart. If the anchor were filled in at sending, the older two would show the
  // new place.
  it("keeps with each event the anchor that was held when it was told", () => {
    drop();
    device.watch.outputView(device.c);
    device.command(1, "raise");
    device.command(2, "drop", { lat: 40, lon: 5, radius: 20 });
    const events = device.restart().watch.outputView(null).events ?? [];
    expect(events.map(({ event }) => event.snapshot)).toMatchObject([
      { sharedAnchor: ANCHOR },
      { sharedAnchor: ANCHOR },
      { sharedAnchor: { lat: 40 } },
    ]);
  });

  // The fix of 1000 turns old at exactly 45 s: 46_000 counts, one millisecond less does not. The
  // watch asks to be woken at that moment, as nothing else would bring the view up to date.
  it("says when the judged position turned old", () => {
    drop();
    device.own(1000, off(5));
    const quietAt = (m: number) => device.watch.view({ t: T0 + m, m }).judgedFixQuiet;
    expect([quietAt(45_999), quietAt(46_000)]).toEqual([undefined, true]);
    expect(device.watch.due(device.c)).toBe(46_000);
  });
});

test("a restart record whose parts are malformed costs only those", () => {
  const saved = {
    ...{ drag: 7, hullM: -3, volume: "loud", marks: {}, shared: { lat: 50 }, boat: 4, ownHold: { lat: 1 }, watch: [1] },
    ...{ crewHolds: [null, { id: "ann" }], raises: [{ at: T0, boat: null }, { at: "x" }], radiusCustomized: true },
  };
  // Bad values must not cost the good ones beside them: the Raise with a proper time and
  // `radiusCustomized` survive, while the length falls back to 0, the volume to 1, and the anchor
  // and the crew to null.
  const { watch } = new Device(saved);
  const { raises, radiusCustomized, hullM, volume, shared, boat } = watch.snapshot();
  expect({ raises, radiusCustomized, hullM, volume, shared, boat }).toEqual({
    ...{ raises: [{ at: T0, boat: null }], radiusCustomized: true, hullM: 0, volume: 1, shared: null, boat: null },
  });
});
