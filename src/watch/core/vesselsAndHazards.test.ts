/*
 * Sails a made boat among made ships and past a charted rock, and checks when the device turns
 * red, gives notice or stays silent. Everything runs on one made clock: `sail` feeds the sentences
 * of a second to the device, lets that second pass, and then calls the test's observer. Ships and
 * boat compute their places from the same clock, so a meeting can be arranged in advance. Clock,
 * device, boat and GPS manner are shared variables that `beforeEach` renews, and a test may
 * replace them midway.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { sampleData } from "../../../standin/data/sampleData.ts";
import { aisSentences, type BoatState, gpsSentences, MadeBoat } from "../../../test/made/madeBoat.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { fileAnswer, type ServedFiles } from "../../../test/made/madeDataHost.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";
import { distanceM, type LatLon, localDestination } from "../../geo.ts";
import { encodeAisMessage } from "../../nmea/ais/aisEncode.ts";
import type { AisDimensions } from "../../nmea/aisRecord.ts";
import { KNOT_MPS } from "../../units.ts";
import type { CollisionView } from "../collision/coreCollision.ts";
import type { NmeaLine } from "../host/shell/nmeaBatch.ts";

const HOME = { lat: 54.32, lon: 10.17 };
const DIM: AisDimensions = [100, 20, 8, 8];

let clock: MadeClock;
let device: MadeDevice;
let boat: MadeBoat;

beforeEach(() => {
  clock = new MadeClock(5000);
  device = new MadeDevice(clock);
  boat = new MadeBoat(HOME, 0);
  gps = { everyS: 1, says: "rmc" };
});

/**
 * Counts over the device's whole life, so tests spot a new notice by comparing the length with
 * what they have already noted.
 */
const notices = (tone: string) =>
  device.requests.filter((request) => request.kind === "notice" && request.tone === tone);
/**
 * The cast hides that there may be no state yet: read it only after the device has run.
 */
const view = () => device.state?.collision as CollisionView;

/** A ship that reports every ten seconds, and now and then says what she is. */
class Ship {
  readonly mmsi: number;
  readonly track: MadeBoat;

  constructor(mmsi: number, from: LatLon, speedMps: number, courseDeg: number) {
    this.mmsi = mmsi;
    this.track = new MadeBoat(from, 0);
    this.track.sail(clock.m, speedMps, courseDeg);
  }

  /** Where she says that she is. */
  told(): BoatState {
    // Kept apart from `track` so that a test can replace what she claims; `report` asks only this.
    return this.track.at(clock.m);
  }

  report(second: number): NmeaLine[] {
    // The last digit of the number picks her second: 211000001 speaks at 1, 11, 21. This spreads a
    // crowd over ten seconds instead of sending it all at once.
    if (second % 10 !== this.mmsi % 10) return [];
    const { lat, lon, speedMps, courseDeg } = this.told();
    const position = { cls: "A" as const, lat, lon, sog: speedMps / KNOT_MPS, cog: courseDeg, hdg: courseDeg };
    // `second` restarts with every call of `sail`, so name, type and size go out with her first
    // report in each call.
    const says = second < 10 ? { static: { name: `SHIP ${this.mmsi}`, type: 70, dim: DIM } } : {};
    const utcSecond = Math.floor(clock.now() / 1000) % 60;
    const message = { messageType: 1, mmsi: this.mmsi, own: false, utcSecond, position, ...says };
    return encodeAisMessage(message)
      .flatMap(({ payload, fill }) => aisSentences(payload, fill, 1))
      .map((sentence) => ({ sentence, source: "instrument", time: clock.now() }));
  }
}

/** How often the own GPS speaks, and what it says. */
let gps: { readonly everyS: number; readonly says: keyof typeof gpsSentences };

/** Seconds pass; the own GPS and every ship speak. `each` looks on. */
function sail(seconds: number, ships: readonly Ship[], each: (second: number) => void = () => {}): void {
  for (let second = 0; second < seconds; second += 1) {
    // With a GPS that speaks every 8 s this gives seconds 3, 11, 19; with 10 s, 5 and 15.
    if ((second + 5) % gps.everyS === 0) {
      device.receive({ kind: "nmea", sentence: gpsSentences[gps.says](boat.at(clock.m), clock.now()) });
    }
    // A receiver that has heard many of them tells it in one breath.
    const lines = ships.flatMap((ship) => ship.report(second));
    if (lines.length > 0) device.receive({ kind: "nmea-batch", lines });
    // The clock moves after the sentences and before `each`, so the observer sees the state one
    // full second after they were sent.
    clock.pass(1000);
    each(second);
  }
}

describe("a ship steered onto the boat", () => {
  /** They meet after that many seconds. */
  const meeting = (afterS: number, knots = 10): Ship => {
    // The boat must already be on her course, since this asks where she will be. The ship starts
    // due east of that point and steers west: 10 knots for 600 s puts her about 3.1 km off.
    const { lat, lon } = boat.at(clock.m + afterS * 1000);
    return new Ship(211_000_001, localDestination(lat, lon, knots * KNOT_MPS * afterS, 90), knots * KNOT_MPS, 270);
  };

  it("is red minutes before they meet; one notice sounds, and one row is logged", () => {
    device.command("ais.picture", { on: true });
    boat.sail(clock.m, 6 * KNOT_MPS, 0);
    let redS = Number.NaN;
    sail(900, [meeting(600)], (second) => {
      if (Number.isNaN(redS) && view().reds.length > 0) redS = second;
    });
    // Red must come before second 360. If it never comes, `redS` stays NaN and the comparison
    // fails too.
    expect(600 - redS).toBeGreaterThan(240);
    expect(notices("vessel")).toMatchObject([{ words: "Collision.", refuseMuted: true }]);
    const rows = device.log.filter(({ kind }) => kind === "ais-collision");
    expect(rows).toMatchObject([{ mmsi: 211_000_001, name: "SHIP 211000001", akind: "commercial", cls: "A" }]);
    expect(rows[0]?.tcpaS).toBeGreaterThan(90);
    // The run ends 300 s after the meeting, when the ship is long past.
    expect(view().reds).toEqual([]);
  });

  it.each([
    ["with 600 others about", 1, 600, null],
    ["while the GPS speaks every 8 s", 8, 0, null],
    ["while the GPS speaks every 10 s", 10, 0, null],
    ["also when the anchor is still set", 1, 0, "boat"],
    ["also when the anchor is still set, and its watched source silent", 1, 0, "self"],
  ])("is told of once and in time, %s", { timeout: 180_000 }, (_, everyS, count, watched) => {
    gps = { everyS, says: "rmc" };
    const others = strait(count);
    device.command("ais.picture", { on: true });
    if (watched) device.command("anchor.drop", { ...HOME, radius: 35, source: { kind: watched } });
    // She first lies still at the place of the anchor, if one is set, and then leaves at 6 knots
    // without lifting it. That is the difference from the case at anchor below, where no notice
    // may come.
    sail(20, []);
    boat.sail(clock.m, 6 * KNOT_MPS, 0);
    const toldS: number[] = [];
    sail(360, [meeting(300), ...others], (second) => {
      // Notes the seconds left until the meeting, one entry per look; a second notice in the same
      // second would be caught by the next look.
      if (notices("vessel").length > toldS.length) toldS.push(300 - second);
    });
    expect(toldS).toHaveLength(1);
    expect(toldS[0]).toBeGreaterThan(170);
  });

  // The boat never sails here, so the ship steers for the place where she lies.
  it("is red at anchor too, and nobody is woken", () => {
    device.command("ais.picture", { on: true });
    device.command("anchor.drop", { ...HOME, radius: 35, source: { kind: "boat" } });
    let red = false;
    sail(400, [meeting(400)], () => {
      red ||= view().reds.length > 0;
    });
    expect([red, notices("vessel")]).toEqual([true, []]);
  });
});

/** Others that pass far off. */
function strait(count: number): Ship[] {
  return Array.from({ length: count }, (_, i) => {
    // One degree and 10 m further for each ship: number 599 starts 20,990 m away. At 3 m/s none
    // comes near during a test of a few minutes, so they are only load.
    const from = localDestination(HOME.lat, HOME.lon, 15_000 + 10 * i, i);
    return new Ship(212_000_000 + i, from, 3, 90);
  });
}

it("says what is missing when no vessel can be judged", () => {
  device.command("ais.picture", { on: true });
  boat.sail(clock.m, 6 * KNOT_MPS, 0);
  sail(10, strait(3));
  expect(view().missing).toBeUndefined();
  // GGA sentences carry a position but neither speed nor course, unlike RMC.
  gps = { everyS: 1, says: "gga" };
  sail(30, strait(3));
  expect(view().missing).toBe("speed");
});

it("the own transponder, heard by a second receiver, is soon taken for what it is", { timeout: 60_000 }, () => {
  const random = new SeededRandom(3);
  const echo = new Ship(211_000_001, HOME, 0, 0);
  echo.told = () => {
    // The echo lags by 1.5 s and is up to 12 m off in a random direction, but keeps the boat's
    // speed and course.
    const own = boat.at(clock.m - 1500);
    return { ...own, ...localDestination(own.lat, own.lon, random.between(0, 12), random.between(0, 360)) };
  };
  device.command("ais.picture", { on: true });
  // Twelve legs of ten minutes, each with a new speed and course. The counts are running totals,
  // so an equal first and last entry means that no notice came after the first leg.
  const told = Array.from({ length: 12 }, () => {
    boat.sail(clock.m, random.between(4, 7) * KNOT_MPS, random.between(0, 360));
    sail(600, [echo]);
    return notices("vessel").length;
  });
  expect(told[0]).toBeLessThan(4);
  expect(told[11]).toBe(told[0]);
});

it("no ship of a crowded strait is red that passes well clear", { timeout: 60_000 }, () => {
  const random = new SeededRandom(7);
  boat.sail(clock.m, 5 * KNOT_MPS, 20);
  const ships = Array.from({ length: 500 }, (_, i) => {
    const from = localDestination(HOME.lat, HOME.lon, random.between(500, 12_000), random.between(0, 360));
    return new Ship(211_000_000 + i, from, random.between(2, 9), random.pick([30, 210]) + random.between(-8, 8));
  });
  const nearest = new Map(ships.map(({ mmsi }) => [mmsi, Number.POSITIVE_INFINITY]));
  // Looks 50 minutes ahead along the straight tracks without moving the clock. Closing at 11.6 m/s
  // at most, a sample every 5 s misses the true nearest distance by no more than about 29 m.
  for (let m = clock.m; m < clock.m + 3_000_000; m += 5000) {
    const own = boat.at(m);
    for (const { mmsi, track } of ships) {
      nearest.set(mmsi, Math.min(nearest.get(mmsi) ?? 0, distanceM(own, track.at(m))));
    }
  }
  device.command("ais.picture", { on: true });
  const reds = new Set<number>();
  sail(30, ships, () => {
    for (const { mmsi } of view().reds) reds.add(mmsi);
  });
  expect(view().judging.length).toBe(500);
  // Without a red ship the check below would pass on an empty list.
  expect(reds.size).toBeGreaterThan(0);
  // The longest room of these ships reaches some seven lengths ahead.
  const wrong = [...reds].filter((mmsi) => (nearest.get(mmsi) ?? 0) > 1100);
  expect(wrong).toEqual([]);
});

describe("a boat at six knots", () => {
  const files: ServedFiles = sampleData();
  const rock = OBJECTS.tarRock;

  /** From a kilometre south of a place, past it; she may rest on the way. */
  const pass = (towards: LatLon, restS = 0) => {
    const from = localDestination(towards.lat, towards.lon, 1000, 180);
    boat = new MadeBoat(from, 0);
    device.command("anchor.settings", { hullM: 12, draft: 1.8, alarmUkc: 0.5, groundAlarmSec: 5, hazardNotices: true });
    let answered = 0;
    const toldAtM: number[] = [];
    const serve = () => {
      // The length is read anew each round, because an answer may lead the device to ask for more.
      // Requests of other kinds are stepped over but still counted.
      while (answered < device.requests.length) {
        const { kind, id, url } = device.requests[answered++] ?? {};
        if (kind !== "http" || !`${url}`.startsWith(`${API_ROOT}/`)) continue;
        device.receive({ kind: "fetched", id, ...fileAnswer(files.get(`${url}`.slice(API_ROOT.length + 1))) });
      }
    };
    // Half a minute at rest lets the device fetch its data before she moves.
    sail(30, [], serve);
    boat.sail(clock.m, 6 * KNOT_MPS, 0);
    const look = () => {
      serve();
      // Measured to the rock even when she is steered past another place.
      if (notices("hazard").length > toldAtM.length) toldAtM.push(distanceM(rock, boat.at(clock.m)));
    };
    if (restS > 0) {
      // 305 s at 6 knots is about 941 m, so she stops some 59 m short of the rock, after the first
      // notice is due.
      sail(305, [], look);
      boat.stop(clock.m);
      sail(restS, [], look);
      boat.sail(clock.m, 2 * KNOT_MPS, 0);
    }
    sail(600, [], look);
    return toldAtM;
  };

  it("is told of a charted rock ahead once, in time to turn away", () => {
    const told = pass(rock);
    expect(told).toHaveLength(1);
    // At 6 knots, 110 to 150 m leaves about 36 to 49 s.
    expect(told[0]).toBeGreaterThan(110);
    expect(told[0]).toBeLessThan(150);
    expect(notices("hazard")).toMatchObject([{ id: "standin-enc:tar-rock", words: "Hazard." }]);
    expect(device.state?.hazard).toEqual({ shown: null, told: null, unchecked: false });
  });

  it.each([
    ["again when she leaves a buoy beside it", 1200, [125, 30]],
    ["not again after a short stop", 300, [125]],
  ])("is told of it %s", (_, restS, toldAtM) => {
    // A precision of -1 accepts less than 5 m either way: 125 stands for 120 to 130.
    expect(pass(rock, restS)).toEqual(toldAtM.map((metres) => expect.closeTo(metres, -1)));
  });

  it("hears nothing of it when it lies abeam", () => {
    // Her track runs 150 m east of the rock, which she leaves to port.
    expect(pass(localDestination(rock.lat, rock.lon, 150, 90))).toEqual([]);
    expect(device.state?.hazard).toMatchObject({ unchecked: false });
  });
});
