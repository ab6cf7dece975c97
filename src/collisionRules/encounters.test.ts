/*
 * Works out anew who gives way in each encounter, from courses, distances and wind, and holds the
 * answer against the giver in the table. Then it sails the giver's turn in small steps, to see
 * that the boats stay apart. Both tests lay the boats on a plane with the crossing point at its
 * origin, x to the east and y to the north. Bearings count from a bow, starboard positive and port
 * negative.
 */
import { expect, test } from "vitest";
import { CRAFT_KINDS, type Craft, ENCOUNTERS, type Encounter, type Giver, turnedEncounter } from "./encounters.ts";

/** From -180 to 180, to starboard of a course. */
const relative = (deg: number, course: number): number => ((((deg - course + 180) % 360) + 360) % 360) - 180;

/**
 * Back along her course from the crossing: course 270 with 0.8 to go puts her at x 0.8, y 0.
 */
const place = ({ course, away }: Craft) => {
  const rad = (course * Math.PI) / 180;
  return { x: -away * Math.sin(rad), y: -away * Math.cos(rad) };
};

/** Where one boat sees the other, from her own bow. */
function seen(from: Craft, to: Craft): number {
  const [p, q] = [place(from), place(to)];
  // East goes first into atan2, so that the angle runs clockwise from north as courses do.
  return relative((Math.atan2(q.x - p.x, q.y - p.y) * 180) / Math.PI, from.course);
}

/** The rules as they stand, in the order in which one goes before the other. */
function judged({ a, b, windFrom = 0, isInChannel }: Encounter): Giver {
  if (a.kind === "anchored" || b.kind === "anchored") return a.kind === "anchored" ? "b" : "a";
  // Both reach the crossing together, so whoever has farther to go is the faster.
  const comesUp = (one: Craft, other: Craft) =>
    Math.abs(seen(other, one)) > 112.5 && Math.abs(relative(one.course, other.course)) < 67.5 && one.away > other.away;
  // Asked before the kinds: a sailing boat that overtakes a motor boat gives way, though her rank
  // would spare her.
  if (comesUp(a, b)) return "a";
  if (comesUp(b, a)) return "b";
  if (isInChannel) return "a";
  const rank = CRAFT_KINDS.indexOf(a.kind) - CRAFT_KINDS.indexOf(b.kind);
  if (rank !== 0) return rank < 0 ? "a" : "b";
  if (a.kind === "sail") {
    const wind = (boat: Craft) => relative(windFrom, boat.course);
    // Before the wind her sails hide on which side she has it.
    const isUnseen = (boat: Craft) => Math.abs(wind(boat)) > 170;
    const hasPort = (boat: Craft) => wind(boat) < 0;
    const upwind = (boat: Craft) => {
      const { x, y } = place(boat);
      const rad = (windFrom * Math.PI) / 180;
      return x * Math.sin(rad) + y * Math.cos(rad);
    };
    // Needed before the plain comparison of tacks: dead before the wind, `wind` gives -180, which
    // would pass for port.
    for (const [one, other, id] of [
      [a, b, "a"],
      [b, a, "b"],
    ] as const) {
      if (hasPort(one) && isUnseen(other) && upwind(other) > upwind(one)) return id;
    }
    if (hasPort(a) !== hasPort(b)) return hasPort(a) ? "a" : "b";
    return upwind(a) > upwind(b) ? "a" : "b";
  }
  const [fromA, fromB] = [seen(a, b), seen(b, a)];
  if (Math.abs(fromA) < 6 && Math.abs(fromB) < 6) return "both";
  return fromA > 0 ? "a" : "b";
}

test.each(ENCOUNTERS.map((encounter) => [encounter.id, encounter] as const))("%s", (_, encounter) => {
  for (const deg of [0, 90, 180, 270]) expect(judged(turnedEncounter<Encounter>(encounter, deg))).toBe(encounter.gives);
});

/** The nearest that a sailing boat goes to the wind. */
const CLOSE_HAULED_DEG = 40;

test("whoever gives way keeps clear of the other, crosses no bow, and sails where the wind lets her", () => {
  for (const { a, b, gives, turn, id, windFrom = 0 } of ENCOUNTERS as readonly Encounter[]) {
    const [giver, other] = gives === "b" ? [b, a] : [a, b];
    const start = place(giver);
    const after = (turn + giver.course) * (Math.PI / 180);
    // Both boats would meet at t = 1; the steps go on to nearly 3, with the other one past the
    // crossing.
    const ways = Array.from({ length: 90 }, (_, i) => {
      const t = i / 30;
      const left = place({ ...other, away: other.away * (1 - t) });
      const east = start.x + giver.away * t * Math.sin(after) - left.x;
      const north = start.y + giver.away * t * Math.cos(after) - left.y;
      const away = Math.hypot(east, north);
      return { away, bearing: relative((Math.atan2(east, north) * 180) / Math.PI, other.course) };
    });
    // A change of side counts only forward of the beam, and not from within a degree of dead
    // ahead, where a head-on meeting starts.
    const crossesBow = ways.some(({ bearing }, i) => {
      const { bearing: before } = ways[i - 1] ?? { bearing };
      return Math.abs(bearing) < 90 && Math.abs(before) > 1 && Math.sign(before) !== Math.sign(bearing);
    });
    // The three courses pair by index with their boats, so only those under sail are held to the
    // wind.
    const courses = [a.course, b.course, giver.course + turn].filter((_, i) => [a, b, giver][i]?.kind === "sail");
    const isSailed = courses.every((course) => Math.abs(relative(windFrom, course)) >= CLOSE_HAULED_DEG);
    const isClear = Math.min(...ways.map(({ away }) => away)) > 0.3;
    expect({ id, isClear, crossesBow, isSailed }).toEqual({ id, isClear: true, crossesBow: false, isSailed: true });
  }
});
