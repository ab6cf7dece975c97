/*
 * Feeds what the simulated receiver says into the decoder, the mapper and a made device, second by
 * second on made times. The first test compares two tellings of the same vessels, AIS sentences
 * and Signal K deltas, over one minute. The second sails the boat towards an oncoming ship until
 * the device names the danger.
 */
import { expect, test } from "vitest";
import { localDestination } from "../../src/geo.ts";
import { AisNmeaDecoder } from "../../src/nmea/ais/aisNmeaDecoder.ts";
import { SignalKMapper } from "../../src/nmea/signalk/mapper.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { MadeDevice } from "../../test/made/madeDevice.ts";
import { gpsSentences } from "./sentences.ts";
import { VesselsAbout } from "./vesselsAbout.ts";

const BOAT = { lat: 46.83, lon: -29.99 };
const NOW = 1_750_000_000_000;

test("her receiver hears each vessel near her by position and name, and the ship that is sent at her", () => {
  const about = new VesselsAbout();
  about.sendShip(BOAT, 12, NOW);
  const decoder = new AisNmeaDecoder();
  const mapper = new SignalKMapper();
  const named = new Set<unknown>();
  const heard = new Map<number, Set<string>>();
  // A vessel gives its name once in 60 seconds, so a shorter run could miss one.
  for (let second = 0; second < 60; second++) {
    for (const delta of about.deltas(BOAT, NOW + second * 1000)) {
      for (const { mmsi, name, lat } of mapper.accept(delta, NOW + second * 1000).ais) if (name && lat) named.add(mmsi);
    }
    for (const sentence of about.sentences(BOAT, NOW + second * 1000)) {
      const message = decoder.accept(sentence, NOW + second * 1000);
      if (!message) continue;
      const told = heard.get(message.mmsi) ?? new Set();
      heard.set(message.mmsi, told.add(message.position ? "position" : "name"));
    }
  }
  // The ship sent at her is one of these, so at least three others must be heard; with none, the
  // loop below would check nothing.
  expect(heard.size).toBeGreaterThan(3);
  expect([...named].sort()).toEqual([...heard.keys()].sort());
  for (const told of heard.values()) expect([...told].sort()).toEqual(["name", "position"]);
});

test("the watch sounds for the ship that is sent at her, and names it", () => {
  const clock = new MadeClock();
  const device = new MadeDevice(clock);
  device.command("ais.picture", { on: true, focus: null, internet: null });
  const about = new VesselsAbout();
  about.sendShip(BOAT, 14, clock.now());
  let boat = BOAT;
  const speedMps = 2.5;
  // The ship makes 14 knots, about 7.2 m/s, and the boat 2.5 m/s towards it, so 2500 m close in
  // about 258 seconds: the alarm must come before they meet.
  for (let second = 0; second < 240 && !device.state?.collision?.named; second++) {
    boat = localDestination(boat.lat, boat.lon, speedMps, 250);
    const now = { ...boat, speedMps, courseDeg: 250, headingDeg: 250 };
    for (const sentence of [gpsSentences.rmc(now, clock.now()), ...about.sentences(boat, clock.now())]) {
      device.receive({ kind: "nmea", sentence });
    }
    clock.pass(1000);
  }
  const named = device.state?.collision?.named;
  expect(named?.target.name).toBe("BOLD AURORA");
  expect(named?.a.cpaM).toBeLessThan(100);
});
