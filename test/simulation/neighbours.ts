// Other boats at anchor whose gateways speak on the same network. They go on when the boat's own instruments are off.
import { localDestination } from "../../src/geo.ts";
import { MadeBoat } from "../made/madeBoat.ts";
import { startReceiver } from "./madeReceiver.ts";
import type { StutteringLink } from "./stutteringLink.ts";
import type { Air } from "./world.ts";

/** The boat's own gateway has spoken before: whoever is heard first is taken for it. */
const FIRST_MS = 5000;
/** By then each has been heard beside the own one. */
const LAST_MS = 60_000;

export function startNeighbours(air: Air, link: StutteringLink): void {
  const { clock, random, boat } = air;
  const { lat, lon } = boat.at(clock.m);
  for (let i = random.whole(1, 3); i > 0; i -= 1) {
    const place = localDestination(lat, lon, random.between(20, 300), random.between(0, 360));
    const neighbour = new MadeBoat(place, random.pick([0, 10, 30]));
    const [talker, source] = [random.pick(["GP", "GN"]), `nmea-udp://10.0.0.${20 + i}:4000`];
    startReceiver(air, link, {
      ...{ talker, source },
      seen: () => neighbour.at(clock.m),
      startMs: random.whole(FIRST_MS, LAST_MS),
    });
  }
}
