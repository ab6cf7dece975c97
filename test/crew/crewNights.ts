// Short nights of a crew of three, each of which shows that some rules are needed.
import type { CrewPlan, Happening } from "./crewPlan.ts";

/**
 * Builds fixed plans, each a short chain of events in which one particular rule of the crew
 * decides the outcome. A helper puts the common beginning before the events of each night: an
 * anchor, then the alarms of all three devices. The world plays a plan in the order of its list
 * without sorting it, so times must not go backwards. The same nights serve twice: whole, where
 * nothing may break, and with a rule taken out, where a certain failure must show.
 */
const [A, B, C] = [0, 1, 2];
const S = 1000;

/** Three devices at one anchor, whose alarms are on from the first minute. What happens then is told in its order. */
function night(...happenings: readonly Happening[]): CrewPlan {
  // At 40 s, ten seconds after the anchor is dropped at 30 s, so that there is something to watch.
  // What a night adds has to come later than this.
  const watching = [A, B, C].map((by): Happening => ({ atM: 40 * S, by, does: "watch", on: true }));
  // Counted from the last entry, not from the latest time, which is one more reason to keep the
  // order. A last drag at 165 s gives an end at 205 s; with no happenings it would be 40 s.
  const endM = (happenings.at(-1)?.atM ?? 0) + 40 * S;
  // Radius 30 belongs to this first anchor. Later drops take 31 or 32, because the world tells by
  // the radius which anchor somebody has ended, and a radius used twice would hide a watch that
  // ended by itself.
  return {
    ...{ devices: 3, isBad: false, endM, healedMs: 20 * S },
    happenings: [{ atM: 30 * S, by: A, does: "drop", radiusM: 30 }, ...watching, ...happenings],
  };
}

/**
 * The boat moves for all devices; A stands here only because each happening needs a number of a
 * device that exists.
 */
const drag = (atM: number, ms: number): Happening => ({ atM, by: A, does: "drag", ms, counts: true });
/** C has neither network nor internet. */
const cIsAway = (atM: number): Happening => ({
  ...{ atM, by: C, does: "part" },
  ...{ places: [0, 0, 1], online: [true, true, false] },
});

/** As many as a captain may have. */
const MANY_SETTINGS = Object.fromEntries(Array.from({ length: 70 }, (_, i) => [`note${i}`, "x".repeat(100)]));

/** By what happens in them. Each shows that some rules are needed. */
export const NIGHTS = {
  "a Silence is long on its way, and she drags again": night(
    drag(90 * S, 40 * S),
    { atM: 105 * S, by: C, does: "stall", ms: 70 * S, counts: true },
    { atM: 110 * S, by: B, does: "silence" },
    drag(165 * S, 40 * S),
  ),
  "one is away, and a record of another is lost": night(
    cIsAway(50 * S),
    { atM: 60 * S, by: C, does: "name", name: "Cleo" },
    { atM: 65 * S, by: C, does: "meet" },
    { atM: 70 * S, by: B, does: "damage" },
  ),
  "one that does not know that it was removed presses Silence": night(
    cIsAway(50 * S),
    { atM: 55 * S, by: A, does: "remove", whom: C },
    drag(60 * S, 60 * S),
    // It says so again after five seconds: then they hear it, and it does not know yet.
    { atM: 75 * S, by: C, does: "silence" },
    { atM: 79.98 * S, by: C, does: "meet" },
  ),
  "one joins without internet, and the crew has written much": night(
    { atM: 41 * S, by: A, does: "part", places: [0, 0, 0], online: [false, false, false] },
    { atM: 45 * S, by: A, does: "settings", values: MANY_SETTINGS },
    { atM: 50 * S, by: C, does: "leave" },
    { atM: 120 * S, by: C, does: "join", whom: A },
  ),
  "somebody leaves with all devices of the account": {
    ...night({ atM: 120 * S, by: B, does: "leave" }, drag(130 * S, 30 * S)),
    accounts: [null, 0, 0],
  },
  "one is away, and moves the anchor of before": night(
    cIsAway(50 * S),
    { atM: 55 * S, by: A, does: "drop", radiusM: 31 },
    { atM: 60 * S, by: B, does: "watch", on: true },
    { atM: 65 * S, by: C, does: "move" },
    { atM: 70 * S, by: C, does: "meet" },
  ),
  "one is away, and raises the anchor of before": night(
    cIsAway(50 * S),
    { atM: 55 * S, by: A, does: "drop", radiusM: 31 },
    { atM: 60 * S, by: B, does: "watch", on: true },
    { atM: 65 * S, by: C, does: "raise" },
    { atM: 70 * S, by: C, does: "meet" },
  ),
  "an anchor is dropped beside a clock that runs ahead, and one that is away drops the next": night(
    { atM: 50 * S, by: A, does: "part", places: [0, 1, 1], online: [false, false, false] },
    { atM: 51 * S, by: C, does: "clock", jumpMs: 600_000 },
    { atM: 52 * S, by: C, does: "name", name: "Cleo" },
    { atM: 60 * S, by: B, does: "drop", radiusM: 31 },
    { atM: 70 * S, by: A, does: "drop", radiusM: 32 },
    { atM: 80 * S, by: A, does: "meet" },
  ),
  "a computer is closed for some minutes, and then she drags": {
    ...night({ atM: 60 * S, by: C, does: "sleep", ms: 150 * S, counts: false }, drag(280 * S, 60 * S)),
    computer: C,
  },
  "one is away while two alarms are silenced": night(
    cIsAway(50 * S),
    drag(60 * S, 40 * S),
    { atM: 75 * S, by: B, does: "silence" },
    drag(180 * S, 40 * S),
    { atM: 195 * S, by: B, does: "silence" },
    { atM: 240 * S, by: C, does: "meet" },
  ),
  "one is away, removes all others, and is closed": {
    ...night(
      // Only C has internet.
      { atM: 50 * S, by: C, does: "part", places: [0, 0, 1], online: [false, false, true] },
      { atM: 55 * S, by: C, does: "remove", whom: A },
      { atM: 55 * S, by: C, does: "remove", whom: B },
      { atM: 65 * S, by: C, does: "sleep", ms: 600 * S, counts: true },
      { atM: 70 * S, by: C, does: "meet" },
    ),
    accounts: [0, 1, 2],
  },
  "the crew publishes the boat, and two of it call each other": {
    ...night({ atM: 50 * S, by: B, does: "call", whom: C }),
    ...{ accounts: [0, 1, 2], computer: C, healedMs: 100 * S },
  },
};
/**
 * Other tests name their nights by this type, so a night that is renamed here fails their type
 * check until they follow.
 */
export type Night = keyof typeof NIGHTS;
