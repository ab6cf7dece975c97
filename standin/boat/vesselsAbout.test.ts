import { expect, test } from "vitest";
import { AisNmeaDecoder } from "../../src/nmea/ais/aisNmeaDecoder.ts";
import { SignalKMapper } from "../../src/nmea/signalk/mapper.ts";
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
  expect(heard.size).toBeGreaterThan(3);
  expect([...named].sort()).toEqual([...heard.keys()].sort());
  for (const told of heard.values()) expect([...told].sort()).toEqual(["name", "position"]);
});
