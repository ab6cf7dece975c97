// Nights in which the boat's own gateway is off, and another address speaks on her network: whom the siren wakes, and when.
import { describe, expect, it } from "vitest";
import { type LatLon, localDestination } from "../../src/geo.ts";
import { gpsSentences } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const OWN_SILENT_S = 100;

/** So far east of the anchor, metres. */
const east = (m: number): LatLon => localDestination(ANCHOR.lat, ANCHOR.lon, Math.abs(m), m < 0 ? 270 : 90);
const north = (m: number): LatLon => localDestination(ANCHOR.lat, ANCHOR.lon, m, 0);

interface Fix {
  readonly at: LatLon;
  readonly acc?: number;
  readonly ageMs?: number;
  readonly isStill?: boolean;
}

interface Night {
  readonly radius?: number;
  /** How far east of the anchor she lies, and from when on and how fast she drags. */
  readonly liesM?: number;
  readonly dragsS?: number;
  readonly mps?: number;
  /** Whose GPS speaks from the new address: hers, else a friend's that lies there; from when on. */
  readonly friend?: LatLon;
  readonly friendS?: number;
  /** Another friend's boat lies there, and was heard beside her own GPS. */
  readonly neighbour?: LatLon;
  readonly phone: (s: number, boat: LatLon) => Fix | null;
  readonly presses?: Readonly<Record<number, readonly [type: string, fields?: object]>>;
  readonly restartS?: number;
}

/** Sirens, by how far she lay from her anchor then. */
function sirens(night: Night): number[] {
  const { radius = 35, liesM = 20, dragsS = 1500, mps = 0.5 } = night;
  const { friend, friendS = 130, neighbour, phone, presses = {} } = night;
  const clock = new MadeClock(5000, Date.UTC(2026, 6, 1, 22));
  let device = new MadeDevice(clock);
  device.command("anchor.settings", { hullM: 12 });
  const told: number[] = [];
  let sounded = false;
  for (let s = 0; s < dragsS + 200 / mps; s += 1) {
    const farM = liesM + Math.max(0, s - dragsS) * mps + Math.sin(s);
    const boat = east(farM);
    const say = (at: LatLon, address: number) => {
      const state = { ...at, speedMps: 0.1, courseDeg: 90, headingDeg: 0 };
      const sentence = gpsSentences.rmc(state, clock.now());
      device.receive({ kind: "nmea", sentence, source: `nmea-udp://10.0.0.${address}:4000` });
    };
    const swing = ({ lat, lon }: LatLon) => ({ lat: lat + Math.sin(s) * 1e-6, lon });
    if (s < OWN_SILENT_S) say(boat, 5);
    if (neighbour && s > 60) say(swing(neighbour), 8);
    if (s >= friendS) say(friend ? swing(friend) : boat, 9);
    const fix = phone(s, boat);
    if (fix) {
      const { at, acc = 5, ageMs = 0, isStill } = fix;
      device.receive({ kind: "fix", source: "gps", ...(isStill ? at : swing(at)), acc, fixTime: clock.now() - ageMs });
    }
    if (s === 10) device.command("anchor.drop", { ...ANCHOR, radius, source: { kind: "boat" } });
    const press = presses[s];
    if (press) device.command(...press);
    if (s === night.restartS) {
      device.end();
      clock.pass(1000);
      device = device.restart();
    }
    clock.pass(1000);
    const sounds = device.sirenM !== undefined;
    if (sounds && !sounded) told.push(Math.round(farM));
    sounded = sounds;
  }
  return told;
}

const here = (_: number, boat: LatLon): Fix => ({ at: boat });

describe("her gateway is back with a new address, and she drags: the siren sounds between so many metres from the anchor", () => {
  it.each<[string, number, number, Night]>([
    [
      "the phone went ashore by dinghy, over the anchor, and hears her Wi-Fi there",
      ...([60, 75] as const),
      {
        ...{ radius: 60, liesM: 40, dragsS: 1000 },
        phone: (s, boat) => ({ at: s < 600 ? boat : east(Math.max(-110, 38 - (s - 600))) }),
        presses: { 700: ["aboard.tap", { aboard: false }] },
      },
    ],
    [
      "the phone's GPS stands still from then on",
      ...([35, 200] as const),
      { dragsS: 700, mps: 1.5, phone: (s, boat) => (s < 700 ? { at: boat } : { at: east(20), isStill: true }) },
    ],
    [
      "the phone's GPS ended before; its system hands over the last place it knew again and again",
      ...([35, 60] as const),
      {
        dragsS: 700,
        phone: (s, boat) => (s < 500 ? { at: boat } : s % 30 === 0 ? { at: east(20), ageMs: (s - 500) * 1000 } : null),
      },
    ],
    [
      "another boat, which speaks too, lies where she drags to",
      ...([140, 160] as const),
      { radius: 140, neighbour: east(180), dragsS: 700, phone: (s, boat) => (s < 500 ? { at: boat } : null) },
    ],
  ])("%s", (_, fromM, toM, night) => {
    expect(sirens(night).filter((farM) => farM > fromM && farM < toM)).not.toEqual([]);
  });
});

it("a friend's boat was silenced while the phone's GPS was away: once that is back a drag is told in time", () => {
  const told = sirens({
    ...{ friend: north(130), friendS: 260, dragsS: 900, restartS: 880 },
    phone: (s, boat) => (s < 250 || s > 560 ? here(s, boat) : null),
    presses: { 520: ["anchor.silence"] },
  });
  expect(told.find((farM) => farM > 35)).toBeLessThan(80);
});

it("the alarm was off for a moment in a gap of the phone's GPS, which is back when she has dragged: the siren sounds", () => {
  const told = sirens({
    ...{ friend: north(90), friendS: 200, dragsS: 700 },
    phone: (s, boat) => (s < 300 || s > 900 ? here(s, boat) : null),
    presses: { 600: ["anchor.alarm", { on: false }], 605: ["anchor.alarm", { on: true }] },
  });
  expect(told.filter((farM) => farM > 35)).not.toEqual([]);
});

it("a friend's boat wakes nobody in a gap of the phone's GPS whose last places are coarse", () => {
  const phone = (s: number, boat: LatLon) => (s % 600 < 300 ? { at: boat, acc: s % 600 < 280 ? 5 : 28 } : null);
  expect(sirens({ friend: north(60), dragsS: 1300, mps: 200, phone })).toEqual([]);
});
