// Nights in which the boat's own gateway is off, and another address speaks on her network: whom the siren wakes, and when.
import { describe, expect, it } from "vitest";
import { type LatLon, localDestination } from "../../src/geo.ts";
import { gpsSentences } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };

/**
 * localDestination takes the distance before the bearing, the other way round than here. A
 * negative distance east turns into the opposite bearing: east(-110) is 110 m west of the anchor.
 */
const bearing = (deg: number, farM: number) => localDestination(ANCHOR.lat, ANCHOR.lon, farM, deg);
/** So far east of the anchor, metres. */
const east = (m: number): LatLon => bearing(m < 0 ? 270 : 90, Math.abs(m));
const north = (m: number): LatLon => bearing(0, m);

interface Fix {
  readonly at: LatLon;
  readonly acc?: number;
  readonly ageMs?: number;
  readonly isStill?: boolean;
  /** How well it hears its satellites. */
  readonly cn0?: number;
}

/**
 * Asked once for each second; null is silence.
 */
type Speaker = (s: number, boat: LatLon) => LatLon | null;

/** All by the second. */
interface Night {
  readonly endS: number;
  readonly radius?: number;
  /** How far east of the anchor she lies. */
  readonly farM?: (s: number) => number;
  /** What her own gateway tells, and who speaks from the new address: she, unless it is a friend. */
  readonly own?: Speaker;
  readonly stranger?: Speaker;
  /** Another friend's boat lies there, and was heard beside her own GPS. */
  readonly neighbour?: LatLon;
  readonly phone: (s: number, boat: LatLon) => Fix | null;
  /** The alarm judges the phone's own GPS, and not the boat's. */
  readonly isOnPhone?: boolean;
  readonly presses?: Readonly<Record<number, readonly [type: string, fields?: object]>>;
  readonly restartS?: number;
}

const lies = () => 20;
/**
 * She lies at fromM until second fromS, then moves off at mps without end. drags(700) has her at
 * 20 m up to second 700, at 35 m, the usual radius, in second 730, and at 60 m in second 780. The
 * bounds of the cases below can be turned into seconds this way.
 */
const drags =
  (fromS: number, mps = 0.5, fromM = 20) =>
  (s: number) =>
    fromM + Math.max(0, s - fromS) * mps;
/**
 * With these two defaults nothing tells her place over the network in seconds 100 to 129: the old
 * address has ended, and the new one is yet to begin.
 */
const untilSilent: Speaker = (s, boat) => (s < 100 ? boat : null);
const afterwards: Speaker = (s, boat) => (s >= 130 ? boat : null);
const friend =
  (at: (s: number) => LatLon, fromS = 130): Speaker =>
  (s) =>
    s >= fromS ? at(s) : null;

/** The device after that night, and its sirens, by how far she lay from her anchor then. */
function lived(night: Night): { readonly device: MadeDevice; readonly sirens: readonly number[] } {
  // Each second has a fixed order: her gateway, the neighbour, the new address and the phone
  // speak, then come the drop, a press and a restart, and last the clock moves on and the siren is
  // looked at. So a press acts on the positions of its own second, and one in the second of a
  // restart still reaches the old device.
  const { endS, radius = 35, farM = lies, own = untilSilent, stranger = afterwards } = night;
  const { neighbour = null, phone, presses = {}, isOnPhone } = night;
  const source = { kind: isOnPhone ? "self" : "boat" };
  const clock = new MadeClock(5000, Date.UTC(2026, 6, 1, 22));
  let device = new MadeDevice(clock);
  device.command("anchor.settings", { hullM: 12 });
  const told: number[] = [];
  let sounded = false;
  for (let s = 0; s < endS; s += 1) {
    const boat = east(farM(s));
    // A millionth of a degree of latitude is about 11 cm: too little to matter for a radius, but
    // enough that the place is not repeated to the last digit. A fix with isStill goes without it.
    const swing = ({ lat, lon }: LatLon) => ({ lat: lat + Math.sin(s) * 1e-6, lon });
    const say = (at: LatLon | null, address: number) => {
      if (!at) return;
      const state = { ...swing(at), speedMps: 0.1, courseDeg: 90, headingDeg: 0 };
      const sentence = gpsSentences.rmc(state, clock.now());
      // The last number of the address is what tells the speakers apart: 5 is her own gateway, 8
      // the neighbour, 9 the new address.
      device.receive({ kind: "nmea", sentence, source: `nmea-udp://10.0.0.${address}:4000` });
    };
    say(own(s, boat), 5);
    if (s > 60) say(neighbour, 8);
    say(stranger(s, boat), 9);
    const fix = phone(s, boat);
    if (fix) {
      const { at, acc = 5, ageMs = 0, isStill, cn0 } = fix;
      // An age moves fixTime back, so that a fix can arrive now and yet say that it was measured
      // long ago.
      const measured = { ...(isStill ? at : swing(at)), acc, cn0, fixTime: clock.now() - ageMs };
      device.receive({ kind: "fix", source: "gps", ...measured });
    }
    // Comes after the positions of second 10, so that the device has heard where she is before the
    // anchor falls.
    if (s === 10) device.command("anchor.drop", { ...ANCHOR, radius, source });
    const press = presses[s];
    if (press) device.command(...press);
    // A second passes between the end of the old device and the start of the new one. It is not
    // counted in s, so from here on the clock is one second ahead. The device that is returned is
    // the new one.
    if (s === night.restartS) {
      device.end();
      clock.pass(1000);
      device = device.restart();
    }
    clock.pass(1000);
    const sounds = device.sirenM !== undefined;
    // Only the change from quiet to sounding is noted, so a siren that goes on counts once. As
    // sounded outlives a restart, a siren that sounds both before and right after one is not noted
    // again.
    if (sounds && !sounded) told.push(Math.round(farM(s)));
    sounded = sounds;
  }
  return { device, sirens: told };
}

/**
 * From second 200 she lies at 60 m, outside the usual 35, and a Silence follows at 260. From 1500
 * she drags at 0.4 m/s and passes the expected 65 to 110 m between about seconds 1513 and 1625.
 * The lower bound keeps a siren at 60 m from counting.
 */
const FAR_TWICE: Night = {
  ...{ endS: 1700, farM: (s) => (s < 200 ? 20 : drags(1500, 0.4, 60)(s)), presses: { 260: ["anchor.silence"] } },
  own: (s, boat) => (s < 400 ? boat : null),
  stranger: (s, boat) => (s < 440 ? null : boat),
  // From second 300 on the phone speaks only in 700 to 719 and 1400 to 1419, each time 40 m from
  // where the new address has her, though it claims to be good to 10 m.
  phone: (s, boat) => (s < 300 ? { at: boat } : s % 700 < 20 ? { at: east(20), acc: 10 } : null),
};

const FROM_AFAR: Night = {
  ...{ endS: 1000, farM: drags(800), neighbour: north(90), presses: { 320: ["anchor.silence"] } },
  // Her gateway ends before the neighbour begins at second 61, so until 499 the friend at 90 m is
  // the only GPS heard, and the Silence at 320 falls in that time. She drags from 800, past 35 m
  // at 830 and 50 m at 860.
  own: (s, boat) => (s < 50 ? boat : null),
  stranger: (s, boat) => (s < 500 ? null : boat),
  phone: () => null,
};

describe("she drags: the siren sounds between so many metres from the anchor", () => {
  it.each<[string, number, number, Night]>([
    [
      "the phone went ashore by dinghy, over the anchor, and hears her Wi-Fi there",
      ...([60, 75] as const),
      {
        ...{ endS: 1400, radius: 60, farM: drags(1000, 0.5, 40) },
        // The phone moves off at 1 m/s from second 600: it is over the anchor at 638, 62 m west of
        // it at the tap at 700, and stays at 110 m west from 748. She leaves the circle of 60 m at
        // 1040.
        phone: (s, boat) => ({ at: s < 600 ? boat : east(Math.max(-110, 38 - (s - 600))) }),
        presses: { 700: ["aboard.tap", { aboard: false }] },
      },
    ],
    [
      "the phone's GPS stands still from then on",
      ...([35, 200] as const),
      {
        ...{ endS: 840, farM: drags(700, 1.5) },
        phone: (s, boat) => (s < 700 ? { at: boat } : { at: east(20), isStill: true }),
      },
    ],
    [
      "the phone's GPS ended before; its system hands over the last place it knew again and again",
      ...([35, 60] as const),
      {
        ...{ endS: 1100, farM: drags(700) },
        // The age grows as fast as the clock, so fixTime stays at second 500 however often the fix
        // is handed over: at second 510 it is 10 s old, at 810 it is 310 s old.
        phone: (s, boat) => (s < 500 ? { at: boat } : s % 30 === 0 ? { at: east(20), ageMs: (s - 500) * 1000 } : null),
      },
    ],
    [
      "another boat, which speaks too, lies where she drags to",
      ...([140, 160] as const),
      {
        ...{ endS: 1100, radius: 140, farM: drags(700), neighbour: east(180) },
        phone: (s, boat) => (s < 500 ? { at: boat } : null),
      },
    ],
    [
      "a gust took her just outside while the phone, on its way below deck, still had her inside",
      ...([60, 110] as const),
      {
        ...{ endS: 1400, radius: 60, farM: (s) => (s > 985 && s < 1000 ? 61 : drags(1200, 0.3, 52)(s)) },
        // The gust has her at 61 m in seconds 986 to 999, and in the first four of them the phone
        // still tells 30 m. Then she is back at 52 m, until she drags from 1200 and passes 60 m at
        // about 1227.
        phone: (s, boat) => (s < 960 ? { at: boat } : s < 990 ? { at: east(30), acc: 6 } : null),
      },
    ],
    [
      "her gateway has the address that a friend's boat had before",
      ...([35, 50] as const),
      {
        ...{ endS: 1300, farM: drags(1100) },
        // One address for two boats: the friend at 60 m up to second 900, and she herself from
        // 1000. The phone ends in between, so nothing at all is heard from 920 to 999.
        stranger: (s, boat) => (s < 130 || (s > 900 && s < 1000) ? null : s < 1000 ? east(60) : boat),
        phone: (s, boat) => (s < 920 ? { at: boat } : null),
      },
    ],
    [
      "a friend's boat was silenced while the phone's GPS was away, which is back",
      ...([35, 80] as const),
      {
        ...{ endS: 1300, farM: drags(900), stranger: friend(() => north(130), 260), restartS: 880 },
        phone: (s, boat) => (s < 250 || s > 560 ? { at: boat } : null),
        presses: { 520: ["anchor.silence"] },
      },
    ],
    [
      "a friend's boat far out was silenced, and she drags in that gap of the phone's GPS",
      ...([90, 115] as const),
      {
        ...{
          endS: 850,
          farM: drags(500, 0.4),
          stranger: friend(() => north(160)),
          presses: { 400: ["anchor.silence"] },
        },
        // At 0.4 m/s from second 500 she is 100 m out when the phone is back at 701. The bounds of
        // 90 and 115 m stand for seconds 675 to 737, around that return.
        phone: (s, boat) => (s < 90 || s > 700 ? { at: boat } : null),
      },
    ],
    [
      "the alarm was off for a moment in a gap of the phone's GPS, which is back when she has dragged",
      ...([35, 200] as const),
      {
        ...{ endS: 1100, farM: drags(700), stranger: friend(() => north(90), 200) },
        phone: (s, boat) => (s < 300 || s > 900 ? { at: boat } : null),
        presses: { 600: ["anchor.alarm", { on: false }], 605: ["anchor.alarm", { on: true }] },
      },
    ],
    [
      "a friend's boat speaks before her gateway is back with a new address; the phone's GPS ends later",
      ...([35, 60] as const),
      {
        ...{ endS: 1100, farM: drags(900), neighbour: north(90) },
        own: (s, boat) => (s < 50 ? boat : null),
        phone: (s, boat) => (s < 700 ? { at: boat } : null),
      },
    ],
    [
      "her gateway has a new address, and the phone below deck is good to 14 m",
      ...([35, 50] as const),
      { endS: 1000, farM: drags(700, 0.2), phone: (_, boat) => ({ at: boat, acc: 14 }) },
    ],
    [
      "a friend's boat outside the circle was taken for her and silenced before her gateway was back with a new address",
      ...([35, 50] as const),
      FROM_AFAR,
    ],
    ["the same, with a restart after the Silence", 35, 50, { ...FROM_AFAR, restartS: 400 }],
    [
      "the phone was in the dinghy beside her for a quarter of an hour; soon after it is back its GPS ends, and it restarts",
      ...([60, 75] as const),
      {
        ...{ endS: 1500, radius: 60, farM: drags(1350), restartS: 1300 },
        // With the phone 40 m north and her 20 m east of the anchor, the two are about 45 m apart,
        // yet both within the 60 m. After the restart at 1300 the phone tells nothing more, and
        // she drags from 1350.
        phone: (s, boat) => (s > 1250 ? null : { at: s > 200 && s < 1100 ? north(40) : boat }),
      },
    ],
    ["her new address was far from the phone's coarse place twice, twelve minutes apart", 65, 110, FAR_TWICE],
    ["the same, with a restart between", 65, 110, { ...FAR_TWICE, restartS: 1000 }],
  ])("%s", (_, fromM, toM, night) => {
    // One siren strictly between the bounds is enough, and those elsewhere are left aside. It has
    // to begin there: one that still sounds from before is not in the list for these metres.
    expect(lived(night).sirens.filter((farM) => farM > fromM && farM < toM)).not.toEqual([]);
  });
});

describe("she lies still: the siren sounds so many times", () => {
  it.each<[string, number, Night]>([
    [
      "a friend's boat speaks in a gap of the phone's GPS whose last places are coarse",
      0,
      {
        ...{ endS: 1300, stranger: friend(() => north(60)) },
        phone: (s, boat) => (s % 600 < 300 ? { at: boat, acc: s % 600 < 280 ? 5 : 28 } : null),
      },
    ],
    [
      "a friend's boat speaks from outside, and the phone below deck is good to no more than the circle",
      1,
      {
        ...{ endS: 1500, stranger: friend(() => north(60), 300), presses: { 310: ["anchor.silence"] } },
        // The phone wanders between 5 m west and 45 m east, and so at times beyond the 35 m, while
        // it is good to only 40 m. It must not add a siren to the one expected.
        phone: (s, at) => (s < 90 ? { at } : { at: east(20 + 25 * Math.sin(s / 10)), acc: 40 }),
      },
    ],
    [
      "the phone alone, below deck, has her outside again and again",
      1,
      {
        ...{ endS: 3600, isOnPhone: true, own: () => null, stranger: () => null, presses: { 120: ["anchor.silence"] } },
        // It swings between 30 m west and 70 m east in about 188 seconds. It first passes 35 m at
        // about second 110, just before the Silence at 120; some eighteen more crossings follow
        // until the end, and none may start the siren again.
        phone: (s) => ({ at: east(s < 100 ? 20 : 20 + 50 * Math.sin((s - 100) / 30)), acc: 50 }),
      },
    ],
    [
      "her antenna just outside is silenced, the phone lies nearer, and her Wi-Fi drops for 3 minutes",
      1,
      {
        ...{ endS: 1000, farM: () => 37, presses: { 260: ["anchor.silence"] } },
        // At second 200 her antenna goes from 30 to 37 m, 2 m outside, and a Silence follows at
        // 260. From 600 to 780 only the phone is left, at 28 m and so inside. Her return at 37 m
        // must not count as leaving the circle anew.
        own: (s) => (s < 600 || s > 780 ? east(s < 200 ? 30 : 37) : null),
        ...{ stranger: () => null, phone: () => ({ at: east(28) }) },
      },
    ],
    [
      "the same with a gateway that comes back with a new address, and gaps of the phone's GPS",
      1,
      {
        ...{ endS: 2600, farM: (s) => (s < 200 ? 30 : 38), presses: { 260: ["anchor.silence"] } },
        own: (s, boat) => (s < 400 ? boat : null),
        stranger: (s, boat) => (s < 440 ? null : boat),
        phone: (s) => (s % 1200 < 600 ? { at: east(29) } : null),
      },
    ],
    [
      "in a calm the phone's GPS repeats its place, and a friend's boat drifts about her own anchor",
      0,
      {
        endS: 3000,
        stranger: friend((s) => {
          const { lat, lon } = north(90);
          // The friend keeps 40 m from its own anchor, first to the east of it, and from second
          // 1500 turns by a tenth of a degree each second, about 150 degrees by the end.
          return localDestination(lat, lon, 40, 90 + Math.max(0, s - 1500) * 0.1);
        }),
        phone: (s, at) => ({ at, isStill: s > 1300 }),
      },
    ],
    [
      "a friend's boat that lay in her circle for a quarter of an hour leaves in a gap of the phone's GPS",
      0,
      {
        endS: 1500,
        stranger: friend((s) => bearing(200, 30 + Math.max(0, s - 1000))),
        phone: (s, at) => (s < 900 ? { at } : null),
      },
    ],
    [
      "a friend's boat is silent for a minute and leaves, in a gap of the phone's GPS",
      0,
      {
        endS: 1500,
        stranger: (s) => (s < 130 || (s > 920 && s < 980) ? null : north(70 + Math.max(0, s - 1000))),
        phone: (s, at) => (s < 900 ? { at } : null),
      },
    ],
    [
      "a friend's boat has swung far since the evening; after a restart the phone's GPS takes 2 minutes",
      0,
      {
        ...{
          endS: 2600,
          restartS: 2400,
          stranger: friend((s) => bearing(Math.min(120, Math.max(0, (s - 400) * 0.06)), 80)),
        },
        // The fix of second 2400 still goes to the old device, since the restart comes after it;
        // the new one gets its first at 2520. By 2400 the friend has turned the full 120 degrees,
        // at 0.06 a second since 400.
        phone: (s, at) => (s > 2400 && s < 2520 ? null : { at }),
      },
    ],
  ])("%s", (_, times, night) => {
    expect(lived(night).sirens).toHaveLength(times);
  });
});

// The middle dot parts the pieces of the line. The second pattern allows none up to the end, and
// so proves that nothing was added.
it.each<[string, number, (s: number) => number, RegExp]>([
  ["outside: it is told again, and where this device is", 2, drags(300), /^No position.* · This device is outside/],
  ["inside: that is all", 1, lies, /^No position[^·]*$/],
])("her GPS ends in a gap of the phone's, which is back when she lies %s", (_, chimes, farM, line) => {
  // Her own GPS ends at second 100, so from then to 600 there is no position at all. When the
  // phone is back at 601, she lies at about 170 m in the first row and still at 20 m in the
  // second.
  const phone: Night["phone"] = (s, boat) => (s < 40 || s > 600 ? { at: boat } : null);
  const { device, sirens } = lived({ endS: 900, farM, stranger: () => null, phone });
  expect([device.alarms, sirens]).toEqual([Array(chimes).fill("anchor-stall: ANCHOR WATCH: NO POSITION"), []]);
  expect([device.out.watchLine, device.out.alarm?.body]).toEqual(Array(2).fill(expect.stringMatching(line)));
});

it("a friend's boat in her circle swings near her every half hour: each thing chimes once", () => {
  // The friend lies 19 to 55 m north of her and swings once in about 1822 seconds, 290 times 2π.
  // As she is 20 m east of the anchor, it gets no farther from that than 58.5 m and stays within
  // the 60.
  const stranger = friend((s) => localDestination(east(20).lat, east(20).lon, 37 + 18 * Math.sin(s / 290), 0));
  const { device, sirens } = lived({ endS: 7200, radius: 60, stranger, phone: (_, at) => ({ at }) });
  const once = ["ANOTHER GPS", "NO POSITION"].map((what) => `anchor-stall: ANCHOR WATCH: ${what}`);
  expect([device.alarms, sirens]).toEqual([once, []]);
});

/** It wanders by half of what it is good to. */
const coarse = (s: number): Fix => ({ at: east(20 + 25 * Math.sin(s / 10)), acc: 50 });
const NO_POSITION = "anchor-stall: ANCHOR WATCH: NO POSITION";
const ANOTHER_GPS = "anchor-stall: ANCHOR WATCH: ANOTHER GPS";
const STOPPED = "anchor-stall: ANCHOR WATCH STOPPED";

describe("below deck, a loss of position is told once, until the position was back for minutes or it lasts anew", () => {
  const comesAndGoes = friend(() => north(25), 300);
  const replacedAgain: Omit<Night, "endS"> = {
    own: (s, boat) => (s < 100 || (s > 900 && s < 1020) ? boat : null),
    // From second 901 to 1019 only her own GPS speaks over the network, then nobody for a minute,
    // until the friend is back at 1080.
    stranger: (s, boat) => (s > 900 && s < 1080 ? null : comesAndGoes(s, boat)),
    phone: coarse,
  };
  it.each<[string, readonly string[], Omit<Night, "endS">]>([
    [
      "a friend's boat comes and goes",
      [NO_POSITION, ANOTHER_GPS],
      { stranger: (s, boat) => (s % 1200 < 600 ? comesAndGoes(s, boat) : null), phone: coarse },
    ],
    [
      "her own GPS speaks for a minute now and then, and a friend's boat otherwise",
      [NO_POSITION, ANOTHER_GPS],
      { own: (s, boat) => (s < 100 || s % 600 < 60 ? boat : null), stranger: comesAndGoes, phone: coarse },
    ],
    [
      "her own GPS is back for five minutes",
      [NO_POSITION, NO_POSITION],
      { own: (s, boat) => (s < 100 || (s > 900 && s < 1200) ? boat : null), stranger: () => null, phone: coarse },
    ],
    [
      "her own GPS is back for two minutes, and lost for good",
      [NO_POSITION, NO_POSITION],
      { own: (s, boat) => (s < 100 || (s > 900 && s < 1020) ? boat : null), stranger: () => null, phone: coarse },
    ],
    [
      "the same, with a restart after them",
      [NO_POSITION],
      {
        ...{ own: (s, boat) => (s < 100 || (s > 900 && s < 1020) ? boat : null), stranger: () => null, phone: coarse },
        restartS: 1070,
      },
    ],
    [
      "her own GPS is back for two minutes, and a friend's boat speaks in its place again",
      [NO_POSITION, ANOTHER_GPS, ANOTHER_GPS],
      replacedAgain,
    ],
    ["the same, with a restart after them", [ANOTHER_GPS], { ...replacedAgain, restartS: 1700 }],
    ["the same, with a restart before", [ANOTHER_GPS], { ...replacedAgain, restartS: 800 }],
    [
      "a friend's boat speaks all the while, with a restart",
      [],
      { stranger: comesAndGoes, phone: coarse, restartS: 1070 },
    ],
    [
      "her own GPS is lost for good, with a restart long after",
      [],
      { stranger: () => null, phone: coarse, restartS: 1500 },
    ],
    [
      "the same with the phone alone",
      [],
      {
        isOnPhone: true,
        own: () => null,
        stranger: () => null,
        phone: (s, at) => (s < 100 ? { at } : null),
        restartS: 1500,
      },
    ],
    [
      "a friend's boat speaks for half an hour, and leaves",
      [NO_POSITION, ANOTHER_GPS, NO_POSITION],
      { stranger: (s, boat) => (s < 2100 ? comesAndGoes(s, boat) : null), phone: coarse },
    ],
    [
      "the phone alone hears its GPS once in three minutes",
      [STOPPED],
      { isOnPhone: true, own: () => null, stranger: () => null, phone: (s, at) => (s % 180 === 0 ? { at } : null) },
    ],
    [
      "the same for half an hour, and then no more",
      [STOPPED, STOPPED],
      {
        ...{ isOnPhone: true, own: () => null, stranger: () => null },
        // The last fix comes at second 1620, as 1800 itself is left out.
        phone: (s, at) => (s % 180 === 0 && s < 1800 ? { at } : null),
      },
    ],
  ])("%s", (_, chimes, night) => {
    // Written after the spread, so these hold for all cases: 4000 seconds, and a Silence at 500.
    // Where there is a restart, the chimes compared are those of the device after it.
    const { device, sirens } = lived({ ...night, endS: 4000, presses: { 500: ["anchor.silence"] } });
    expect([device.alarms, sirens]).toEqual([chimes, []]);
  });
});

describe("what makes the phone's own GPS doubtful is told once, and anew when it comes back and lasts", () => {
  const COARSE = "anchor-stall: ANCHOR WATCH: POSITION IMPRECISE";
  // Imprecise from second 301 to 899, and again after againS: 1200 leaves five good minutes
  // between the two, 4700 more than an hour.
  const coarseAgainAt =
    (againS: number): Night["phone"] =>
    (s, at) => ({ at, acc: (s > 300 && s < 900) || s > againS ? 150 : 6 });
  // Differs from second to second, so that a place that is pinned can be told from a receiver that
  // is stuck, for which the case above holds this at 31 too.
  const hears = (s: number) => 30 + Math.sin(s);
  it.each<[string, readonly string[], Partial<Night>]>([
    ["five minutes later", [COARSE, COARSE], { phone: coarseAgainAt(1200) }],
    ["more than an hour later", [COARSE, COARSE], { phone: coarseAgainAt(4700) }],
    [
      "the same, with a restart between",
      [COARSE],
      { phone: coarseAgainAt(4700), presses: { 1990: ["anchor.silence"] }, restartS: 2000 },
    ],
    [
      "for two minutes every 75",
      [COARSE],
      { endS: 15_000, phone: (s, at) => ({ at, acc: s % 4500 > 4380 ? 150 : 6 }) },
    ],
    [
      "it stands still, and so does all that its receiver tells",
      ["anchor-stall: ANCHOR WATCH: GPS STANDS STILL"],
      { phone: (s, at) => ({ at, isStill: s > 1000, cn0: s > 1000 ? 31 : hears(s) }) },
    ],
    ["it pins its place in a calm", [], { phone: (s, at) => ({ at, isStill: s > 1000, cn0: hears(s) }) }],
  ])("%s", (_, chimes, night) => {
    // What the case names comes last and wins. The one with 15,000 seconds thus has room for three
    // coarse spells of 119 seconds, beginning at 4381, 8881 and 13,381.
    const alone: Omit<Night, "phone"> = { endS: 5700, isOnPhone: true, own: () => null, stranger: () => null };
    expect(lived({ phone: () => null, ...alone, ...night }).device.alarms).toEqual(chimes);
  });
});

it.each<[string, number, NonNullable<Night["presses"]>, string | undefined]>([
  ["while nobody speaks", 2000, {}, NO_POSITION],
  ["while a friend's boat does", 1500, {}, ANOTHER_GPS],
  ["but not once it was answered", 2000, { 500: ["anchor.silence"] }, undefined],
])("a loss that comes back without a chime is there to read %s", (_, endS, presses, shown) => {
  // The friend speaks from second 301 to 599 and from 1200 to 1799, so a night of 2000 seconds
  // ends in silence, and one of 1500 while it speaks.
  const stranger: Speaker = (s) => (s > 300 && s % 1200 < 600 ? north(25) : null);
  const { out, alarms } = lived({ endS, presses, stranger, phone: coarse }).device;
  // The alarm is to be shown with no sound, which is why the list of chimes below is the same for
  // all three rows.
  expect([out.alarm && `${out.alarm.kind}: ${out.alarm.title}`, out.sound]).toEqual([shown ?? null, null]);
  expect(alarms).toEqual([NO_POSITION, ANOTHER_GPS]);
});

it("a grounding watch that has stopped for want of a chart hides no word about the anchor's GPS", () => {
  const presses = { 5: ["anchor.settings", { groundAlarmMode: "chart", draft: 2, alarmUkc: 1 }] } as const;
  const { alarms, out } = lived({ endS: 900, stranger: friend(() => north(25), 300), phone: coarse, presses }).device;
  // Other alarms may be in the list too, so only this one is looked for.
  expect(alarms).toContain(ANOTHER_GPS);
  expect(out.watchLine).toMatch(/another boat/);
});

it("dropped anew where she lies, no word is left of a device that was outside the last circle", () => {
  const drop = ["anchor.drop", { ...east(200), radius: 35, source: { kind: "boat" } }] as const;
  const phone: Night["phone"] = (s, boat) => (s < 40 || (s > 600 && s < 700) ? { at: boat } : null);
  const night: Night = { endS: 690, farM: drags(300), stranger: () => null, phone };
  expect(lived(night).device.out.watchLine).toMatch(/outside/);
  // The new anchor lies 200 m east of the first. The phone's last fix, at second 699, was at 219.5
  // m and so about 20 m from it, within the new 35 m. The night above stops at 690, when that
  // phone is still far outside the old circle.
  const { watchLine } = lived({ ...night, endS: 900, presses: { 719: ["anchor.raise"], 720: drop } }).device.out;
  expect(watchLine).toMatch(/^No position[^·]*$/);
});
