/*
 * Moves a simulated boat about among made-up hazards and checks which events the notice controller
 * gives, and in what order. Places are metres east and north of one point, turned into coordinates
 * just before the controller sees them. The boat keeps her place, clock and controller from one
 * leg to the next, so a scenario depends on the order of its legs. Taking the events empties the
 * list, so an expectation covers what came since the last take. The final test checks the course
 * functions without a boat.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { ChartedHazard } from "../../data/features/chartedHazards.ts";
import { offsetMetres } from "../../geo.ts";
import type { HazardMotion } from "../../hazards/hazardJudgement.ts";
import { courseNow, courseSpreadDeg } from "./boatWay.ts";
import { HazardNoticeController } from "./hazardNoticeController.ts";

const QUAY = { lat: 51.25, lon: 3.5 };
const BOAT = { draft: 1.8, alarmUkc: 0.5, groundAlarmSec: 5, tideNowM: null, tideDatum: null, halfBeamM: 1.875 };

type Metres = readonly [east: number, north: number];
const placed = (at: Metres) => offsetMetres(QUAY, ...at);
const rock = (id: string, at: Metres): ChartedHazard => ({
  id,
  ...placed(at),
  kind: "rock",
  cat: "awash",
  src: "official",
});
const shaped = (id: string, type: "LineString" | "Polygon", points: readonly Metres[]): ChartedHazard => {
  const coordinates = points.map((at) => [placed(at).lon, placed(at).lat] as const);
  // A polygon holds a list of rings, so its single ring is wrapped once more than the points of a
  // line.
  const geometry = type === "Polygon" ? { type, coordinates: [coordinates] } : { type, coordinates };
  return { ...rock(id, [0, 0]), geometry };
};

/** A boat that goes about on a chart, with a fix each second. */
class Boat {
  readonly controller = new HazardNoticeController();
  hazards: readonly ChartedHazard[] = [];
  at: [east: number, north: number] = [0, 0];
  now = 100_000;
  /** Every event, as "type reason id". */
  events: string[] = [];

  lie(seconds: number, motion: Partial<HazardMotion> = {}): void {
    // With `underway` given outright, the controller does not derive it from the course. `motion`
    // is spread last so that a test can override it or add `anchored`.
    for (let i = 0; i < seconds; i += 1) this.fix({ speedMps: null, headingDeg: null, underway: false, ...motion });
  }

  go(seconds: number, headingDeg = 0, speedMps = 3): void {
    for (let i = 0; i < seconds; i += 1) {
      const angle = (headingDeg * Math.PI) / 180;
      // Headings run clockwise from north, hence sine for east. She moves before the fix is taken,
      // so the first fix of a leg at 3 m/s is already 3 m along it.
      this.at = [this.at[0] + speedMps * Math.sin(angle), this.at[1] + speedMps * Math.cos(angle)];
      this.fix({ speedMps, headingDeg, underway: true });
    }
  }

  private fix(motion: Partial<HazardMotion>): void {
    this.now += 1000;
    const fix = { accuracy: 5, ...placed(this.at) };
    const judged = { speedMps: null, headingDeg: null, anchored: false, ...motion };
    this.note(this.controller.update(this.hazards, fix, BOAT, judged, this.now));
  }

  note(events: ReturnType<HazardNoticeController["flush"]>): void {
    this.events.push(...events.map(({ type, reason, notice }) => `${type} ${reason} ${notice.hazard.id}`));
  }

  take(): string[] {
    const { events } = this;
    this.events = [];
    return events;
  }
}

let boat: Boat;
beforeEach(() => {
  boat = new Boat();
});

describe("a boat under way", () => {
  it("is told of a rock ahead once, and of it again only after she has left it for ten seconds", () => {
    boat.hazards = [rock("rock", [0, 300])];
    boat.go(65);
    expect(boat.take()).toEqual(["latch projected rock", "notice projected rock"]);
    // This brings her from 195 m to 375 m, well past the rock. The unlatch deletes its latch; were
    // it still there, the way back would tell nothing.
    boat.go(60);
    expect(boat.take()).toEqual(["unlatch left rock"]);
    boat.go(45, 180);
    expect(boat.take()).toEqual(["latch projected rock", "notice projected rock"]);
  });

  it("hears nothing of a rock abeam", () => {
    boat.hazards = [rock("rock", [90, 300])];
    boat.go(200);
    expect(boat.take()).toEqual([]);
  });

  it("is told of two at once, one after the other", () => {
    boat.hazards = [rock("one", [0, 150]), rock("two", [5, 150])];
    // Way counts from the first fix under way, at 3 m, and needs 30 m, so she makes way at the
    // eleventh fix, at 33 m. The first notice falls on that fix, which leaves the full cool-down
    // to wait.
    boat.go(11);
    expect(boat.take()).toEqual(["latch projected one", "latch projected two", "notice projected one"]);
    expect(boat.controller.dueIn(boat.now)).toBe(4000);
    boat.note(boat.controller.flush(boat.now + 3999));
    expect(boat.take()).toEqual([]);
    boat.note(boat.controller.flush(boat.now + 4000));
    expect(boat.take()).toEqual(["notice projected two"]);
    expect(boat.controller.dueIn(boat.now)).toBeNull();
  });

  it("is not told of what she has left behind meanwhile", () => {
    boat.hazards = [rock("one", [0, 150]), rock("two", [5, 150])];
    boat.go(11);
    boat.take();
    // The second notice would be due four seconds after the first. The turn takes its rock out of
    // the way before then, so the notice is dropped and the latch marked as told, which lets it
    // run out like the other.
    boat.go(20, 90);
    expect(boat.take()).toEqual(["unlatch left one", "unlatch left two"]);
  });

  it("is told again of a line beside her when she turns to cross it", () => {
    boat.hazards = [
      shaped("pipe", "LineString", [
        [45, -500],
        [45, 2000],
      ]),
    ];
    boat.go(40);
    expect(boat.take()).toEqual(["latch projected pipe", "notice projected pipe"]);
    // The pipe was latched as lying beside the course. Once the course crosses it, the same latch
    // is queued again and marked as crossing, so the next leg stays silent.
    boat.go(4, 60);
    expect(boat.take()).toEqual(["latch projected pipe", "notice projected pipe"]);
    boat.go(3, 60);
    expect(boat.take()).toEqual([]);
  });

  it("keeps a latch while she stops beside it", () => {
    boat.hazards = [rock("rock", [0, 100])];
    boat.go(20);
    boat.take();
    boat.go(5, 90);
    // Five seconds to the side are too few to let the rock go, and without way the count of clear
    // time is reset at each fix.
    boat.lie(60);
    expect(boat.take()).toEqual([]);
  });

  it("can be told at once after the clock went back", () => {
    boat.hazards = [rock("one", [0, 150]), rock("two", [5, 150])];
    boat.go(11);
    boat.take();
    // The next notice was due at 115,000 and the coming fix is at 52,000. That is more than one
    // cool-down ahead, so the controller pulls the due time back to now.
    boat.now -= 60_000;
    boat.go(1);
    expect(boat.take()).toEqual(["notice projected two"]);
  });
});

describe("a boat that does not make way", () => {
  it("is told once of a rock that she drifts by", () => {
    boat.hazards = [rock("rock", [10, 0])];
    boat.lie(60);
    expect(boat.take()).toEqual(["latch inside rock", "notice inside rock"]);
  });

  it("is left in peace within an area, and when she leaves it", () => {
    boat.hazards = [
      shaped("farm", "Polygon", [
        [-100, -100],
        [100, -100],
        [100, 100],
        [-100, 100],
      ]),
    ];
    // Stillness counts from the first fix, so the twentieth is only 19 s in and the area is not
    // latched yet. The next one reaches 20 s.
    boat.lie(20);
    expect(boat.take()).toEqual([]);
    boat.lie(5);
    expect(boat.take()).toEqual(["latch still farm"]);
    // She ends 60 m north, still within the area. The silent latch is what keeps it from being
    // told once she makes way.
    boat.go(20);
    expect(boat.take()).toEqual([]);
  });

  it("hears nothing at anchor, and of a rock by her when the watch ends", () => {
    boat.hazards = [rock("rock", [10, 0])];
    boat.lie(60, { anchored: true });
    expect(boat.take()).toEqual(["latch anchored rock"]);
    // The end of the anchor watch clears the latches, so the rock is met anew and told this time.
    boat.lie(1);
    expect(boat.take()).toEqual(["latch inside rock", "notice inside rock"]);
  });

  it("is told of a line by her as she leaves her anchorage, but not of the area she lies in", () => {
    boat.hazards = [
      shaped("line", "LineString", [
        [-50, 12],
        [50, 12],
      ]),
      shaped("area", "Polygon", [
        [-99, -99],
        [99, -99],
        [99, 99],
        [-99, 99],
      ]),
    ];
    boat.lie(30, { anchored: true });
    boat.take();
    // Just after the anchor watch a line close by is told before she makes way, but an area around
    // her waits.
    boat.go(2);
    expect(boat.take()).toEqual(["latch inside line", "notice inside line"]);
    // The eleventh fix of the two legs together is 30 m from the first, so she makes way and the
    // area is told.
    boat.go(10);
    expect(boat.take()).toEqual(["latch inside area", "notice inside area"]);
  });
});

it("follows a steady course through a single turn", () => {
  const courses = (...degs: number[]) => degs.map((deg, t) => ({ t, deg }));
  const steady = courses(90, 92, 91, 93);
  // The changes are 2, 1 and 2 degrees with a median of 2, and 2 * 2 / (0.6745 * 1.4142) gives
  // 4.193.
  expect(courseSpreadDeg(steady)).toBeCloseTo(4.193, 3);
  expect(courseNow(steady, 93)).toBeCloseTo(91.5);
  const turned = courses(90, 92, 91, 93, 120);
  expect(courseSpreadDeg(turned)).toBeCloseTo(4.193, 3);
  // The turn adds one change of 27 degrees, and the median stays 2. The mean is now about 97, and
  // 120 is further from it than twice the spread, 8.4, so the present course wins.
  expect(courseNow(turned, 120)).toBe(120);
  expect([courseNow(steady, null), courseSpreadDeg(courses(90, 100))]).toEqual([undefined, 0]);
});
