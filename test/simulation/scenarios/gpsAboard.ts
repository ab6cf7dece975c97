// A boat at anchor or under way whose GPS speaks once a second.
import { distanceM } from "../../../src/geo.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { busSentences, gpsSentences } from "../../made/madeBoat.ts";
import type { Invariant, Scenario, World } from "../world.ts";

/** How long after the last fault the boat's position must be there again. */
const BACK_MS = 45_000;
/** How far the shown position may be off: the boat moves on between two sentences, and a sentence rounds. */
const OFF_M = 25;

export const gpsAboard: Scenario = {
  name: "GPS aboard",
  start(world) {
    const { clock, random, boat } = world;
    const talks = random.pick<readonly (keyof typeof gpsSentences)[]>([
      ["rmc"],
      ["rmc", "gga"],
      ["gll", "vtg"],
      ["gga", "rmc", "vtg", "gll"],
    ]);
    const delayMs = random.whole(0, 900);
    const hear = (sentence: string) => world.hear({ kind: "nmea", sentence, source: "tcp" });
    const second = () => {
      const seen = world.reception.seen();
      const heading = busSentences.hdt(boat.at(clock.m));
      const gpsTime = Math.floor(world.gpsTime());
      clock.set(() => {
        if (seen) for (const type of talks) hear(gpsSentences[type](seen, gpsTime));
        hear(heading);
      }, delayMs);
      clock.set(second, 1_000);
    };
    second();
    if (random.chance(0.4)) {
      clock.set(() => boat.sail(clock.m, random.between(0.5, 6), random.between(0, 360)), random.whole(0, 120_000));
    }
    return { invariants: [positionComesBack(world)] };
  },
};

/** After a restart, a silent source or a jump of the clock the boat's position is there again, and it is the true one. */
function positionComesBack({ clock, boat, calmMs }: World): Invariant {
  return {
    name: "the boat's position comes back",
    afterStep: ({ state }) => {
      if (calmMs() < BACK_MS) return;
      const position = state.instruments?.position;
      if (position === undefined) throw new Error(`none after ${calmMs()} ms of calm`);
      const ageMs = clock.now() - position.time;
      if (!isFiniteNumber(ageMs) || Math.abs(ageMs) > 5_000) throw new Error(`it is ${ageMs} ms old`);
      const offM = distanceM(position, boat.at(clock.m));
      if (offM > OFF_M) throw new Error(`it is ${offM.toFixed(0)} m off`);
    },
  };
}
