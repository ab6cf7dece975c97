// The boat's own gateway is off, and an address that was never heard before speaks on its network: hers, back with another
// one, or a friend's boat.
import { localDestination } from "../../src/geo.ts";
import { MadeBoat } from "../made/madeBoat.ts";
import { startReceiver } from "./madeReceiver.ts";
import type { StutteringLink } from "./stutteringLink.ts";
import type { Air } from "./world.ts";

const LATEST_MS = 60_000;

export function startNewAddress(air: Air, link: StutteringLink): void {
  const { clock, random, boat, reception } = air;
  const isHers = random.chance(0.5);
  const { lat, lon } = boat.at(clock.m);
  const place = localDestination(lat, lon, random.between(5, 200), random.between(0, 360));
  const speaker = isHers ? boat : new MadeBoat(place, random.pick([10, 30]));
  const afterMs = random.whole(0, LATEST_MS);
  let silentSinceM: number | null = null;
  const seen = () => {
    silentSinceM = reception.seen() === null ? (silentSinceM ?? clock.m) : null;
    const speaks = silentSinceM !== null && clock.m - silentSinceM >= afterMs;
    reception.newAddress = speaks ? (isHers ? "hers" : "a friend's") : null;
    return speaks ? speaker.at(clock.m) : null;
  };
  startReceiver(air, link, { talker: "GP", source: "nmea-udp://10.0.0.8:4000", seen });
}
