// The device locates itself beside the boat's GPS: a phone by real GPS time, a browser by its computer's own clock.
import { distanceM } from "../../../src/geo.ts";
import { ACCURACY_M, NOTICED_MS, OwnPhone } from "../ownPhone.ts";
import type { Invariant, Scenario, World } from "../world.ts";
import { unheard } from "./anchorWatch.ts";

/** Surely outside by this device's own GPS, a fast boat's way between two positions included. */
const FAR_M = 2 * ACCURACY_M + 10;
/** When the boat's GPS counts as one that tells nothing. */
const LOST_MS = { good: Number.POSITIVE_INFINITY, none: 50_000, leapt: 50_000, stuck: 310_000 };
/** One position may err: she stays outside for some seconds. Then comes the confirm time. */
const TOLD_MS = 16_000;
/** This device was aboard when the boat's GPS last told where she is. */
const INSIDE_MS = 40_000;
/** Another boat's siren ends once this device's own GPS has told that she lies in her circle. */
const IN_PEACE_MS = 60_000;
/** By then what speaks in place of the boat's own GPS counts, where this device's own one is silent. */
const ENDED_MS = 60_000;
/** And where it was first heard outside the circle. */
const FOLLOWED_MS = 200_000;

export const ownGps: Scenario = {
  name: "own GPS",
  start(world) {
    const { clock, random, gpsTime, hear } = world;
    const by = random.pick(["none", "phone", "browser"]);
    const everyMs = by === "phone" ? 1000 : random.whole(2000, 20_000);
    const phone = new OwnPhone(world);
    // Some are switched off in the middle of the night.
    const endM = random.chance(0.3) ? random.whole(200_000, 600_000) : Number.POSITIVE_INFINITY;
    const locate = () => {
      if (clock.m > endM) return;
      const told = phone.tells();
      const { ageMs = 0 } = told ?? {};
      const fixTime = clock.now() - ageMs;
      const stamp = by === "phone" ? { gpsTime: gpsTime() - ageMs, clockUncertaintyMs: 100 } : { gpsTime: fixTime };
      if (told) hear({ kind: "fix", source: "gps", ...told, fixTime, ...stamp });
      clock.set(locate, everyMs);
    };
    if (by !== "none") clock.set(locate, random.whole(0, 60_000));
    return { invariants: [toldByOwnGps(world, phone, everyMs), toldByNewAddress(world, phone)] };
  },
};

/** The boat's GPS is silent, stands still or has leapt away, and whatever speaks in its place counts for less. */
function toldByOwnGps({ clock, boat, reception }: World, phone: OwnPhone, everyMs: number): Invariant {
  /** The anchor was dropped while a friend's boat spoke in place of her own GPS: whoever did that took it for hers. */
  let isFriends = false;
  let outsideM = 0;
  let sounded = false;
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
      phone.drag = drag;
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
      if (step.input.cmd?.type === "anchor.drop") isFriends = reception.newAddress === "a friend's";
      const isHeard = reception.ownKind === "good" && clock.m - phone.heardM <= everyMs && !isFriends;
      // Whoever set a watch while the GPS told a place miles away heard of it at once: nothing before shows that it leapt.
      const isBelieved = reception.kind === "leapt" && watchedM > reception.sinceM;
      const isLost = lostMs > LOST_MS[reception.kind] && clock.m - startedM > LOST_MS.none && isHeard && !isBelieved;
      const wasInside = insideM > reception.sinceM - INSIDE_MS;
      const sounds = drag?.dragging === true;
      // One that repeats its place may stand still.
      const isStill = distanceM(boat.at(clock.m), boat.at(clock.m - IN_PEACE_MS)) < 1;
      if (!isWatching || !isLost || !wasInside || isStill || beyondM > 0) outsideM = clock.m;
      if (sounds && !sounded && clock.m - outsideM > IN_PEACE_MS)
        throw new Error("she lies in her circle, and it sounds");
      sounded = sounds;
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

/**
 * The boat's own gateway is back with another address, and this device has no GPS that tells better. One that erred while
 * she dragged may hide her until she is a radius further.
 */
function toldByNewAddress({ clock, boat, reception }: World, phone: OwnPhone): Invariant {
  let silentM = 0;
  /** Whoever spoke then was taken for hers. */
  let isSetBlind = false;
  let farSinceM: number | null = null;
  let startedM = Number.NEGATIVE_INFINITY;
  let steppedM = 0;
  return {
    name: "a drag that the boat's GPS tells from a new address is told",
    afterStep: (step) => {
      const { drag } = step.state;
      const here = boat.at(clock.m);
      const { misledAt } = phone;
      if (step.input.cmd?.type === "anchor.drop") isSetBlind = reception.kind === "none";
      if (reception.newAddress !== "hers" || isSetBlind) silentM = clock.m;
      steppedM = clock.m;
      const isAlone = clock.m - phone.countedM > ENDED_MS && clock.m - startedM > NOTICED_MS + ENDED_MS;
      const isHeard = clock.m - silentM > FOLLOWED_MS && isAlone;
      const isWatching = drag?.circle && !drag.alarmOff && drag.source.kind === "boat" && !drag.silenced;
      const isFar = isWatching && distanceM(drag.circle, here) > drag.radius + FAR_M;
      const wasOutside = isFar && misledAt !== null && distanceM(drag.circle, misledAt) > drag.radius;
      const isHidden = wasOutside && distanceM(misledAt, here) < drag.radius + FAR_M;
      farSinceM = isHeard && isFar && !isHidden ? (farSinceM ?? clock.m) : null;
      const silent = farSinceM !== null && clock.m - farSinceM > TOLD_MS ? unheard(step) : null;
      if (silent !== null) throw new Error(`she is outside, and there is ${silent}`);
    },
    restarted: () => {
      startedM = clock.m;
      // Only whom the core followed already does it go on with.
      if (steppedM - silentM < FOLLOWED_MS) silentM = clock.m;
    },
  };
}
