import { afterEach, describe, expect, it, vi } from "vitest";
import { BoatAnchor } from "../../src/watch/anchor/boatAnchor.ts";
import { Replica } from "../../src/watch/crew/document/replica.ts";
import { FrameLateness } from "../../src/watch/crew/link/frames/frameLateness.ts";
import { Seen } from "../../src/watch/crew/seen.ts";
import type { CrewPlan, Happening } from "./crewPlan.ts";
import { crewWorld } from "./crewWorld.ts";

const LIMIT_MS = 120_000;

afterEach(() => {
  vi.restoreAllMocks();
});

it(
  "a crew whose devices are killed, sleep and lose each other has one watch",
  () => {
    const { failure, story } = crewWorld(240);
    expect(failure, story.join("\n")).toBeNull();
  },
  LIMIT_MS,
);

const [A, B, C] = [0, 1, 2];
const S = 1000;

/** Three devices at one anchor, whose alarms are on from the first minute. What happens then is told in its order. */
function night(...happenings: readonly Happening[]): CrewPlan {
  const watching = [A, B, C].map((by): Happening => ({ atM: 40 * S, by, does: "watch", on: true }));
  const endM = (happenings.at(-1)?.atM ?? 0) + 40 * S;
  return {
    ...{ devices: 3, isBad: false, endM, healedMs: 20 * S },
    happenings: [{ atM: 30 * S, by: A, does: "drop", radiusM: 30 }, ...watching, ...happenings],
  };
}

const drag = (atM: number, ms: number): Happening => ({ atM, by: A, does: "drag", ms, counts: true });
/** C has neither network nor internet. */
const cIsAway = (atM: number): Happening => ({
  ...{ atM, by: C, does: "part" },
  ...{ places: [0, 0, 1], online: [true, true, false] },
});

describe("a rule taken out is found out:", () => {
  it.each<[string, CrewPlan, () => void, RegExp]>([
    [
      "a Silence counts on every device",
      night(drag(90 * S, 40 * S), { atM: 110 * S, by: B, does: "silence" }),
      () => vi.spyOn(BoatAnchor.prototype, "heardSilence").mockReturnValue(),
      / goes on after the Silence /,
    ],
    [
      "and once, however often it comes",
      night(drag(60 * S, 40 * S), { atM: 80 * S, by: B, does: "silence" }),
      () => vi.spyOn(Seen.prototype, "fresh").mockReturnValue(true),
      /takes a Silence twice/,
    ],
    [
      "one that was long on its way does not end the next alarm",
      night(
        drag(60 * S, 40 * S),
        { atM: 75 * S, by: C, does: "stall", ms: 70 * S, counts: true },
        { atM: 80 * S, by: B, does: "silence" },
        drag(135 * S, 40 * S),
      ),
      () => vi.spyOn(FrameLateness.prototype, "take").mockReturnValue(0),
      /C is quiet while the boat drags/,
    ],
    [
      "a crew whose record was lost ends no watch",
      night({ atM: 60 * S, by: B, does: "damage" }),
      () => {
        const { crewIs } = BoatAnchor.prototype;
        vi.spyOn(BoatAnchor.prototype, "crewIs").mockImplementation(function (this: BoatAnchor, c, id) {
          Reflect.set(this, "crewKnown", true);
          crewIs.call(this, c, id);
        });
      },
      /the watch of B ends by itself/,
    ],
    [
      "whose document differs is answered",
      night(cIsAway(50 * S), { atM: 60 * S, by: C, does: "name", name: "Cleo" }, { atM: 65 * S, by: C, does: "meet" }),
      () => {
        const { receive } = Replica.prototype;
        vi.spyOn(Replica.prototype, "receive").mockImplementation(function (this: Replica, ...heard) {
          const receipt = receive.apply(this, heard);
          return receipt.taken ? { ...receipt, answer: false } : receipt;
        });
      },
      /different documents/,
    ],
  ])(
    "%s",
    (_, plan, takeOut, failure) => {
      expect(crewWorld(1, { plan }).failure).toBeNull();
      takeOut();
      expect(crewWorld(1, { plan }).failure).toMatch(failure);
    },
    LIMIT_MS,
  );

  it(
    "who was removed silences nobody",
    async () => {
      const plan = night(
        cIsAway(50 * S),
        { atM: 55 * S, by: A, does: "remove", whom: C },
        drag(60 * S, 60 * S),
        // It says so again after five seconds: then they hear it, and it does not know yet.
        { atM: 75 * S, by: C, does: "silence" },
        { atM: 79.95 * S, by: C, does: "meet" },
      );
      expect(crewWorld(1, { plan }).failure).toBeNull();
      const crewRoles = "../../src/watch/crew/document/crewRoles.ts";
      vi.resetModules();
      vi.doMock(crewRoles, async (original) => ({ ...(await original<object>()), wasRemoved: () => false }));
      const spoilt = await import("./crewWorld.ts");
      vi.doUnmock(crewRoles);
      expect(spoilt.crewWorld(1, { plan }).failure).toMatch(/ is quiet while the boat drags/);
    },
    LIMIT_MS,
  );
});
