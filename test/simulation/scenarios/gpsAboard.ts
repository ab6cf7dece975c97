// A boat at anchor or under way whose GPS speaks once a second.
import { distanceM } from "../../../src/geo.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { busSentences } from "../../made/madeBoat.ts";
import { startReceivers } from "../receivers.ts";
import { STILL } from "../stillReceiver.ts";
import { StutteringLink } from "../stutteringLink.ts";
import type { Invariant, Scenario, World } from "../world.ts";

/** How long after the last fault the boat's position must be there again. */
const BACK_MS = 45_000;
/** A link that stalls may outlast a position whose time is uncertain, for a moment. */
const GAP_MS = 1500;
/** How far the shown position may be off: the boat moves on between two sentences, and a sentence rounds. */
const OFF_M = 25;

export const gpsAboard: Scenario = {
  name: "GPS aboard",
  start(world) {
    const { clock, random, boat } = world;
    const link = new StutteringLink(world);
    const source = startReceivers(world, link);

    const second = () => {
      link.hear(busSentences.hdt(boat.at(clock.m)), source);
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
  let seenM = 0;
  return {
    name: "the boat's position comes back",
    afterStep: ({ state }) => {
      const position = state.instruments?.position;
      if (position || calmMs() < BACK_MS) seenM = clock.m;
      if (calmMs() < BACK_MS) return;
      if (position === undefined) {
        if (clock.m - seenM > GAP_MS) throw new Error(`none after ${calmMs()} ms of calm`);
        return;
      }
      const ageMs = clock.now() - position.time;
      if (!isFiniteNumber(ageMs) || Math.abs(ageMs) > 5_000) throw new Error(`it is ${ageMs} ms old`);
      // At anchor, in water that no chart tells of, this device may be ashore: she is drawn where her own receiver has her,
      // also one that stands still. It is the device that watches the anchor.
      const watched = state.drag?.anchor ? state.drag.judgedFix : null;
      const watchedM = watched ? clock.m - (clock.now() - watched.time) : 0;
      if (position.talker === STILL && watched && distanceM(watched, boat.at(watchedM)) <= OFF_M) return;
      const offM = distanceM(position, boat.at(clock.m));
      if (offM > OFF_M) throw new Error(`it is ${offM.toFixed(0)} m off`);
    },
  };
}
