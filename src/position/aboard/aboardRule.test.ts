/*
 * Plays scenes second by second to AboardRule and checks when its verdict turns between aboard and
 * ashore, and where it takes the boat to lie. An Outing holds one rule and a clock that runs on
 * from scene to scene, so the order of calls matters: what earlier scenes and taps left behind
 * decides how a later one ends. Several limits are tried one step before they are reached and
 * again with the step that reaches them. The last tests cover the saved state and when it asks to
 * be written.
 */
import { describe, expect, it } from "vitest";
import { offsetMetres } from "../../geo.ts";
import { AboardRule } from "./aboardRule.ts";
import type { AboardStep, PositionSourceFix } from "./aboardStep.ts";
import type { Ground } from "./groundAround.ts";

const BERTH = { lat: 10, lon: -60 };
/**
 * Places are told as metres along one line, so the distance between two sources is the difference
 * of their numbers.
 */
const eastOf = (metres: number) => offsetMetres(BERTH, metres, 0);

/**
 * What a test says of one second; `for` fills in the rest. The three fields left out are given in
 * a shorter form or come from the clock.
 */
interface Scene extends Partial<Omit<AboardStep, "t" | "own" | "others">> {
  /** Metres east of the berth, or none: this device's fixes of 5 m accuracy. */
  readonly own?: number | null;
  /**
   * What a source carries besides its place is spread last, so it goes over the defaults.
   */
  readonly others?: readonly (Omit<PositionSourceFix, "lat" | "lon" | "time"> & { readonly east: number })[];
}

/** An hour of a device's life, a step a second. */
class Outing {
  readonly rule: AboardRule;
  t = 1e12;

  constructor(saved?: unknown) {
    this.rule = new AboardRule(saved);
  }

  /**
   * The clock moves before each step, so 180 steps span only 179 s from first to last. A limit of
   * three minutes is therefore met by the 181st. A scene given as a function gets seconds that
   * start from 0 at each call.
   */
  for(seconds: number, scene: Scene | ((second: number) => Scene)): this {
    for (let s = 0; s < seconds; s++) {
      this.t += 1000;
      const { own = null, others = [], ...rest } = typeof scene === "function" ? scene(s) : scene;
      this.rule.step({
        t: this.t,
        own: own === null ? null : { ...eastOf(own), acc: 5, time: this.t },
        others: others.map(({ east, ...other }) => ({ ...eastOf(east), acc: 5, time: this.t, ...other })),
        loa: 12,
        instruments: false,
        anchor: null,
        ground: () => null,
        coarse: () => false,
        steppedOff: [],
        ...rest,
      });
    }
    return this;
  }

  /**
   * Does not move the clock: the tap has the time of the step before it.
   */
  tap(aboard: boolean, own: number | null = null): this {
    this.rule.tapped(this.t, aboard, own === null ? null : { ...eastOf(own), acc: 5, time: this.t });
    return this;
  }

  /**
   * Side and reason in one text. Plain "aboard" means that no reason stands.
   */
  get verdict() {
    const { ashore, why } = this.rule.view;
    return ashore ? `ashore: ${why}` : why === null ? "aboard" : `aboard: ${why}`;
  }
}

const land = (): Ground => "land";
const water = (): Ground => "water";
const boatGps = { id: "boat-gps", east: 0 };

describe("goes ashore", () => {
  it("after three unbroken minutes on land", () => {
    const outing = new Outing().for(180, { own: 300, ground: land });
    expect(outing.verdict).toBe("aboard");
    expect(outing.rule.crewCell).toBeNull();
    expect(outing.for(1, { own: 300, ground: land }).verdict).toBe("ashore: land");
    // The spot is null because no source and no anchor has told where the boat lies.
    expect(outing.rule.crewCell).toEqual({ ashore: true, spot: null });

    // The two stretches add up to 300 s, but the five seconds without a fix between them start the
    // count anew.
    const broken = new Outing().for(150, { own: 300, ground: land }).for(5, {}).for(150, { own: 300, ground: land });
    expect(broken.verdict).toBe("aboard");
  });

  it("also after the clock was set back by an hour", () => {
    const outing = new Outing().for(100, { own: 300, ground: land });
    // The steps now carry times before the start of the count. Had the rule kept that start, the
    // verdict would come an hour late.
    outing.t -= 3_600_000;
    expect(outing.for(181, { own: 300, ground: land }).verdict).toBe("ashore: land");
    outing.for(1, {});
    // The same for the silence that has to come before the instruments count.
    outing.t -= 3_600_000;
    expect(outing.for(181, {}).for(1, { instruments: true }).verdict).toBe("aboard: instruments");
  });

  it("not on a coarse outline of land, unless another source lies well apart and not on land", () => {
    // Land begins 200 m east of the berth, so the device at 300 is on land and a source at 0 is
    // not.
    const ground = (_lat: number, lon: number): Ground => (lon > eastOf(200).lon ? "land" : "coast");
    const coarse = { own: 300, ground, coarse: () => true };
    // This puts the boat's known place at 300, where the device will be, so distance from her
    // cannot be what sends it ashore.
    const besideHer = () => new Outing().for(40, { others: [{ ...boatGps, east: 300 }] });
    expect(besideHer().for(400, coarse).verdict).toBe("aboard");
    expect(besideHer().for(181, { ...coarse, others: [{ id: "a1", east: 0 }] }).verdict).toBe("ashore: land");
  });

  it("after 30 s clearly away from the boat, even if the user said that it is aboard", () => {
    const outing = new Outing().for(5, { own: 0, others: [boatGps] }).tap(true);
    expect(outing.verdict).toBe("aboard: tap");
    // Thirty steps span 29 s, so the tap still holds. One more makes it 30.
    outing.for(30, { own: 100, others: [boatGps] });
    expect(outing.verdict).toBe("aboard: tap");
    outing.for(1, { own: 100, others: [boatGps] });
    expect(outing.verdict).toBe("ashore: crew");
    // Back at her side it is aboard again with the next fix.
    expect(outing.for(1, { own: 5, others: [boatGps] }).verdict).toBe("aboard: boat");
  });

  it("after three minutes outside the circle in which the boat lies, unless the user said that it is aboard", () => {
    // Too near to the boat to be clearly away, yet outside: she lies at the circle's edge.
    const anchor = { ...eastOf(-30), radiusM: 30, judges: "boat-gps" };
    // The circle's centre is at -30, so the device is 55 m from it with a radius of 30, but only
    // 25 m from the boat.
    const scene = { own: 25, others: [boatGps], anchor };
    expect(new Outing().for(180, scene).verdict).toBe("aboard");
    expect(new Outing().for(181, scene).verdict).toBe("ashore: circle");
    // The tap outweighs the circle, though not a clear distance from the boat as in the test
    // before.
    expect(new Outing().tap(true).for(400, scene).verdict).toBe("aboard: tap");
  });

  it("never while it hears the boat's instruments", () => {
    // Land and the distance to the boat would each be enough without the instruments.
    const scene = { own: 300, ground: land, others: [boatGps], instruments: true };
    expect(new Outing().for(400, scene).verdict).toBe("aboard: instruments");
  });

  it("after three minutes away from a resting boat that nothing tells of any more", () => {
    const outing = new Outing().for(40, { own: 0, others: [boatGps] });
    expect(outing.rule.view.boat).toMatchObject({ stopped: true, live: true });
    // No source tells of the boat now and coast is not land, so what is left is the 200 m to her
    // last spot.
    outing.for(181, { own: 200, ground: () => "coast" });
    expect(outing.verdict).toBe("ashore: away");
  });
});

it("stays aboard at a berth charted as land, where the user said that it is aboard", () => {
  const scene = { own: 300, ground: land };
  // After the tap at 300, ten minutes on this land change nothing. At 400, which is 100 m further,
  // land counts again.
  const outing = new Outing().for(5, scene).tap(true).for(600, scene);
  expect([outing.verdict, outing.rule.view.eligible]).toEqual(["aboard: tap", ["self"]]);
  expect(outing.for(181, { own: 400, ground: land }).verdict).toBe("ashore: land");
});

describe("comes aboard", () => {
  it("after a tap ashore only when it left the boat first", () => {
    const outing = new Outing().for(5, { own: 0 }).tap(false, 0);
    // The fix given with the tap is at the boat too, so being near her is nothing new and must not
    // undo the tap.
    expect(outing.for(60, { own: 0 }).verdict).toBe("ashore: tap");
    // 31 steps at 100 m span 30 s and count as having left; then a single fix at her side is
    // enough.
    expect(outing.for(31, { own: 100 }).for(1, { own: 0 }).verdict).toBe("aboard: boat");
  });

  it.each([
    [100, "ashore: tap"],
    [200, "aboard: instruments"],
  ])("by the instruments heard after %i s of silence: %s", (silentS, verdict) => {
    // The silence before the tap does not count.
    const outing = new Outing().for(150, {}).tap(false).for(silentS, {});
    // With the 150 s before the tap, the first row would have 250 s of silence and come aboard
    // like the second.
    expect(outing.for(1, { instruments: true }).verdict).toBe(verdict);
  });

  // Moves east at 2 m/s from 2 km off. Callers that go on with it add the seconds already sailed,
  // or the device would jump back to the start.
  const sailing = (s: number): Scene => ({ own: 2000 + 2 * s, ground: water });

  it("after two minutes under way over water, or half a minute where no other boat is known", () => {
    const walk = { own: 300, ground: land };
    const walked = new Outing().for(40, { others: [boatGps] }).for(181, walk);
    expect(walked.for(119, sailing).verdict).toBe("ashore: land");
    // Tells only that the verdict falls within these 30 s, not with which step.
    expect(walked.for(30, (s) => sailing(119 + s)).verdict).toBe("aboard: water");
    // No other source was ever heard here, so the shorter limit holds.
    const alone = new Outing().for(181, walk);
    expect(alone.for(29, sailing).verdict).toBe("ashore: land");
    expect(alone.for(3, (s) => sailing(29 + s)).verdict).toBe("aboard: water");
  });

  it("that way half an hour after a tap ashore, or once it lay still elsewhere", () => {
    const outing = new Outing().for(5, { own: 0 }).tap(false, 0);
    // 1790 s are just short of half an hour.
    expect(outing.for(1790, sailing).verdict).toBe("ashore: tap");
    // Through JSON into a new rule, so the wait since the tap has to outlast a restart. The clock
    // belongs to the outing and is carried over by hand.
    const next = new Outing(JSON.parse(JSON.stringify(outing.rule.snapshot())));
    next.t = outing.t;
    expect(next.for(180, (s) => sailing(1790 + s)).verdict).toBe("aboard: water");
    // Ninety seconds at rest 2 km away stand in for the half hour.
    const rested = new Outing().for(5, { own: 0 }).tap(false, 0).for(90, { own: 2000 });
    expect(rested.for(180, sailing).verdict).toBe("aboard: water");
  });
});

describe("the boat's spot", () => {
  const moored = () => new Outing().for(40, { others: [boatGps] });

  it("is not moved by a phone on the quay beside her, only kept up to date", () => {
    const outing = moored();
    outing.for(30, { others: [{ id: "a1", east: 15 }], ground: () => "coast" });
    // The place is still exactly the berth and not 15 m east, while the time is that of the last
    // step.
    expect(outing.rule.view.boat).toEqual({ ...BERTH, at: outing.t, acc: 5, stopped: true, live: true });
    expect(outing.rule.boatFrom).toBe("a1");
  });

  it("sails with the boat", () => {
    const outing = moored().for(60, (s) => ({ others: [{ id: "boat-gps", east: 3 * s }] }));
    // The last second given to the scene is 59, and 3 times 59 is 177.
    expect(outing.rule.view.boat).toMatchObject({ ...eastOf(177), stopped: false });
  });

  it("is the anchor's place when nothing else is known", () => {
    const outing = new Outing().for(1, { anchor: { ...BERTH, radiusM: 30, judges: "self" } });
    // No source stands behind this spot, so it is not live.
    expect(outing.rule.view.boat).toEqual({ ...BERTH, at: outing.t, acc: 0, stopped: true, live: false });
  });

  it("is where a crew device left her, when that is newer", () => {
    const outing = moored();
    const left = (at: number) => ({ steppedOff: [{ id: "a1", spot: { ...eastOf(500), at, stopped: true } }] });
    // This time lies before the first step, so the boat's own fixes are newer and her spot stays.
    expect(outing.for(1, left(1e12)).rule.view.boat).toMatchObject(BERTH);
    // The argument is worked out before the clock moves, so this time is 1 ms after the last step
    // and newer than the boat's last fix.
    expect(outing.for(1, left(outing.t + 1)).rule.view.boat).toMatchObject(eastOf(500));
  });
});

it("goes on after a restart where it stood", () => {
  const before = new Outing().for(5, { own: 0, others: [boatGps] }).for(31, { own: 100, others: [boatGps] });
  const saved = JSON.parse(JSON.stringify(before.rule.snapshot()));
  const after = new Outing(saved);
  expect(after.rule.snapshot()).toEqual(before.rule.snapshot());
  // Reading a saved state back is no change that needs writing.
  expect(after.rule.takeDirty()).toBe(false);
  after.t = before.t;
  expect(after.for(1, { own: 5, others: [boatGps] }).verdict).toBe("aboard: boat");
  // A new verdict asks for "durable", while a moved spot in the test below asks only for "lazy".
  expect(after.rule.takeDirty()).toBe("durable");

  // Each field has a wrong type or value. "toString" is a name that plain objects inherit, so a
  // careless lookup would take it for a known reason.
  const broken = { ashore: 1, why: "toString", tap: {}, spot: { lat: "1" }, rest: [], stepped: 3, linkGone: null };
  expect(new AboardRule(broken).snapshot()).toEqual(new AboardRule().snapshot());
});

it("is written again only when the spot moved by more than 10 m", () => {
  const outing = new Outing().for(40, { others: [boatGps] });
  // Asking also clears the mark, or the next call could not give false.
  expect(outing.rule.takeDirty()).toBe("lazy");
  expect(outing.for(5, { others: [{ ...boatGps, east: 8 }] }).rule.takeDirty()).toBe(false);
  // Measured from the written spot at 0. From the 8 m of the step before, it would be a move of
  // only 3 m.
  expect(outing.for(5, { others: [{ ...boatGps, east: 11 }] }).rule.takeDirty()).toBe("lazy");
});
