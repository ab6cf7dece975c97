// The device locates itself beside the boat's GPS: a phone by real GPS time, a browser by its computer's own clock.
import { distanceM } from "../../../src/geo.ts";
import type { Invariant, Scenario, World } from "../world.ts";
import { unheard } from "./anchorWatch.ts";

const ACCURACY_M = 10;
/** Surely outside by this device's own GPS, a fast boat's way between two positions included. */
const FAR_M = 2 * ACCURACY_M + 10;
/** When the boat's GPS counts as one that tells nothing. */
const LOST_MS = { good: Number.POSITIVE_INFINITY, none: 50_000, leapt: 50_000, stuck: 310_000 };
/** One position may err: she stays outside for some seconds. Then comes the confirm time. */
const TOLD_MS = 16_000;
/** This device was aboard when the boat's GPS last told where she is. */
const INSIDE_MS = 40_000;

export const ownGps: Scenario = {
  name: "own GPS",
  start(world) {
    const { clock, random, reception, gpsTime, hear } = world;
    const by = random.pick(["none", "phone", "browser"]);
    const everyMs = by === "phone" ? 1000 : random.whole(2000, 20_000);
    const locate = () => {
      const seen = reception.ownSeen();
      const fixTime = clock.now();
      const stamp = by === "phone" ? { gpsTime: gpsTime(), clockUncertaintyMs: 100 } : { gpsTime: fixTime };
      if (seen) hear({ kind: "fix", source: "gps", lat: seen.lat, lon: seen.lon, acc: ACCURACY_M, fixTime, ...stamp });
      clock.set(locate, everyMs);
    };
    if (by === "none") return {};
    clock.set(locate, random.whole(0, 60_000));
    return { invariants: [toldByOwnGps(world, everyMs)] };
  },
};

/** The boat's GPS is silent, stands still or has leapt away. */
function toldByOwnGps({ clock, boat, reception }: World, everyMs: number): Invariant {
  let watched = "";
  let watchedM = 0;
  let insideM = Number.NEGATIVE_INFINITY;
  let farSinceM: number | null = null;
  /** When the core last started, when it last stepped, and for how long none ran. */
  let startedM = 0;
  let steppedM = 0;
  let downMs = 0;
  return {
    name: "a drag that this device's own GPS alone sees is told",
    afterStep: (step) => {
      const { drag } = step.state;
      steppedM = clock.m;
      const isWatching = drag?.circle && !drag.alarmOff && drag.source.kind === "boat";
      const watch = isWatching ? JSON.stringify(drag.circle) : "";
      if (watch !== watched) {
        watched = watch;
        watchedM = clock.m;
        insideM = Number.NEGATIVE_INFINITY;
      }
      const lostMs = clock.m - Math.max(watchedM, reception.sinceM) - downMs;
      const beyondM = drag?.circle ? distanceM(drag.circle, boat.at(clock.m)) - drag.radius : 0;
      if (isWatching && beyondM < 0 && step.input.kind === "fix") insideM = clock.m;
      const isLost =
        lostMs > LOST_MS[reception.kind] && clock.m - startedM > LOST_MS.none && reception.ownKind === "good";
      const wasInside = insideM > reception.sinceM - INSIDE_MS;
      const isOwed = isWatching && isLost && wasInside && beyondM > FAR_M && !drag.silenced;
      farSinceM = isOwed ? (farSinceM ?? clock.m) : null;
      if (farSinceM === null || clock.m - farSinceM < TOLD_MS + 2 * everyMs) return;
      const silent = unheard(step);
      if (silent !== null) throw new Error(`she is ${beyondM.toFixed(0)} m outside, and there is ${silent}`);
    },
    restarted: () => {
      startedM = clock.m;
      downMs += startedM - steppedM;
      farSinceM = null;
    },
  };
}
