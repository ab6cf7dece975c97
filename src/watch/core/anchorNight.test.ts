/*
 * Plays nights at anchor through a made device on a made clock and checks when the siren sounds.
 * The first group repeats the same tests for four position sources: each entry of SOURCES turns
 * one place into the messages of that source, and speak() hands them to the current device. Before
 * each test the anchor is dropped with a 35 m ring and the boat lies a minute at 20 m, so a test
 * begins with a settled watch. Time moves only when a test passes it on the clock. The last test
 * stands apart and uses the device's own GPS.
 */
import { pgnToYdgwRawFormat } from "@canboat/canboatjs";
import { beforeEach, describe, expect, it } from "vitest";
import { gpsSentences } from "../../../test/made/madeBoat.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import { DEG, type LatLon, localDestination } from "../../geo.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const SECOND = 1000;
/**
 * Months count from zero here, so this is 1 July 2026, 22:00 UTC.
 */
const GPS_START = Date.UTC(2026, 6, 1, 22);

const still = (at: LatLon) => ({ ...at, speedMps: 0.1, courseDeg: 90, headingDeg: 0 });

/** How each source tells the boat's position; the boat's instruments know GPS time. */
const SOURCES: Readonly<Record<string, (device: MadeDevice, at: LatLon, gpsTime: number, now: number) => void>> = {
  "NMEA 0183": (device, at, gpsTime) => {
    const boat = still(at);
    for (const sentence of [gpsSentences.gga(boat, gpsTime), gpsSentences.vtg(boat)])
      device.receive({ kind: "nmea", sentence });
  },
  "NMEA 2000": (device, { lat, lon }) => {
    const position = { pgn: 129025, prio: 2, src: 3, dst: 255, fields: { Latitude: lat, Longitude: lon } };
    // The encoder may give one frame or a list of them; flat() makes both a plain list.
    for (const frame of [pgnToYdgwRawFormat(position as never)].flat()) {
      // The fixed time of day is just the form of a raw gateway line, with R for a received frame.
      // The position message itself carries latitude and longitude without a time.
      device.receive({ kind: "nmea", sentence: `12:00:00.000 R ${frame}` });
    }
  },
  "Signal K": (device, { lat, lon }, gpsTime) => {
    const values = [{ path: "navigation.position", value: { latitude: lat, longitude: lon } }];
    const updates = [{ $source: "gps.1", timestamp: new Date(gpsTime).toISOString(), values }];
    const data = JSON.stringify({ context: "vessels.self", updates });
    device.receive({ kind: "socket", id: "boat-signalk", event: "message", data });
  },
  "the device's own GPS": (device, at, _, now) => {
    device.receive({ kind: "fix", source: "gps", ...at, fixTime: now, acc: 4 });
  },
};

describe.each(Object.keys(SOURCES))("a night at anchor, watched by %s", (name) => {
  let clock: MadeClock;
  let device: MadeDevice;
  // Reads the device variable at the time of the call, so after a restart the positions reach the
  // new core. GPS time runs from clock.m, not from clock.now().
  const speak = (at: LatLon) => SOURCES[name]?.(device, at, GPS_START + clock.m, clock.now());
  /** Seconds pass, the boat that far from her anchor; swinging a little, or her GPS would seem stuck. */
  const lie = (seconds: number, distanceM: number) => {
    for (let i = 0; i < seconds; i += 1) {
      // The bearing wavers by up to 3 degrees around east while the distance stays exact. At 50 m
      // that moves her about 2.6 m sideways and leaves the verdict on the ring untouched.
      speak(localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, 90 + Math.sin(clock.m) * 3));
      // Time passes after the position is told, so on return the last position is one second old.
      clock.pass(SECOND);
    }
  };

  beforeEach(() => {
    clock = new MadeClock(5000, GPS_START + 5000);
    device = new MadeDevice(clock);
    // This source speaks over a socket, which must be linked and open before its messages mean
    // anything. The id is the one its messages carry.
    if (name === "Signal K") {
      device.command("instruments.link", { link: { url: "ws://10.0.0.5:3000/signalk/v1/stream", selfContext: null } });
      device.receive({ kind: "socket", id: "boat-signalk", event: "open" });
    }
    const source = { kind: name === "the device's own GPS" ? "self" : "boat" };
    device.command("anchor.drop", { ...ANCHOR, radius: 35, source });
    lie(60, 20);
  });

  // The jumps go both ways, up to an hour, because the delay until the siren must not depend on
  // the time of day the device believes in.
  it.each([0, 5000, -20_000, 3_600_000, -3_600_000])(
    "wakes the crew within 2.6 s, the clock just set by %d ms",
    (byMs) => {
      clock.wallAheadMs += byMs;
      const outsideM = clock.m;
      // A single position, 15 m outside the 35 m ring, and none after it: the siren has to come
      // from the passing of time alone.
      speak(localDestination(ANCHOR.lat, ANCHOR.lon, 50, 90));
      // Steps of 10 ms measure the delay finely. The bound of 5 s ends the loop when no siren
      // comes, and the next line then fails on the undefined time.
      while (device.sirenM === undefined && clock.m < outsideM + 5000) clock.pass(10);
      expect(device.sirenM).toBeLessThanOrEqual(outsideM + 2600);
      expect(device.state?.drag).toMatchObject({ insideRing: false });
      expect(device.out).toMatchObject({ alarm: { kind: "drag" }, sound: { tone: "siren" } });
    },
  );

  it("lets them sleep when a position inside comes in between", () => {
    // Each round tells 50 m twice and then 30 m, which is inside. From the first position outside
    // to the one inside is 2 s, less than the 2.6 s in which the siren must sound.
    for (let i = 0; i < 10; i += 1) {
      lie(2, 50);
      lie(1, 30);
    }
    expect(device.log.filter(({ type }) => type === "alarm")).toEqual([]);
  });

  it("goes on after the core was killed: same anchor, same drag, rung once", () => {
    lie(5, 50);
    expect(device.sirenM).toBeDefined();
    const anchor = device.state?.drag?.anchor;
    // From here device.log belongs to the restarted core, so the empty alarm list below means that
    // the drag which already rang does not ring a second time.
    device = device.restart();
    lie(5, 50);
    expect(device.state?.drag).toMatchObject({ anchor, dragging: true });
    expect(device.log.filter(({ type }) => type === "alarm")).toEqual([]);
    device.command("anchor.silence", {});
    // One metre farther out than the place where the alarm was silenced must not count as a new
    // drag.
    lie(5, 51);
    expect(device.state?.drag).toMatchObject({ dragging: false });
  });
});

it("a boat that drags while nobody hears her is told once she is heard again", () => {
  const clock = new MadeClock(5000);
  const device = new MadeDevice(clock);
  const fix = (metres: number) => {
    // Metres to the north as degrees of latitude: 200 m is about 0.0018 degrees.
    const at = { lat: ANCHOR.lat + metres / (6_371_000 * DEG), lon: ANCHOR.lon };
    device.receive({ kind: "fix", source: "gps", ...at, fixTime: clock.now(), acc: 4 });
  };
  device.command("anchor.drop", { ...ANCHOR, radius: 35 });
  fix(10);
  // Fifty seconds without a fix: the last one judged, at 10 m, lies well inside the ring but has
  // gone quiet.
  clock.pass(50 * SECOND);
  expect(device.state?.drag).toMatchObject({ judgedFixQuiet: true });
  fix(200);
  clock.pass(2600);
  expect(device.sirenM).toBeDefined();
});
