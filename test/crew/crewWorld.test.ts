import { afterEach, describe, expect, it, vi } from "vitest";
import { BoatAnchor } from "../../src/watch/anchor/boatAnchor.ts";
import type { CrewPlan, Happening } from "./crewPlan.ts";
import { crewWorld } from "./crewWorld.ts";

afterEach(() => {
  vi.restoreAllMocks();
});

it("a crew whose devices are killed, sleep and lose each other has one watch", () => {
  const { failure, story } = crewWorld(240);
  expect(failure, story.join("\n")).toBeNull();
}, 120_000);

const [A, B, C] = [0, 1, 2];
const S = 1000;

/** Three devices at one anchor, whose alarms are on from the first minute. What happens then is told in its order. */
function night(...happenings: readonly Happening[]): CrewPlan {
  const watching = [A, B, C].map((by): Happening => ({ atM: 40 * S, by, does: "watch", on: true }));
  const endM = (happenings.at(-1)?.atM ?? 0) + 40 * S;
  return {
    ...{ devices: 3, isBad: false, endM, healedMs: 90 * S },
    happenings: [{ atM: 30 * S, by: A, does: "drop", radiusM: 30 }, ...watching, ...happenings],
  };
}

const drag = (atM: number, ms: number): Happening => ({ atM, by: A, does: "drag", ms, counts: true });

describe("a rule taken out is found out:", () => {
  it.each<[string, CrewPlan, () => void, RegExp]>([
    [
      "a Silence counts on every device",
      night(drag(110 * S, 60 * S), { atM: 130 * S, by: B, does: "silence" }),
      () => vi.spyOn(BoatAnchor.prototype, "heardSilence").mockReturnValue(),
      / goes on after the Silence /,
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
  ])(
    "%s",
    (_, plan, takeOut, failure) => {
      expect(crewWorld(1, { plan }).failure).toBeNull();
      takeOut();
      expect(crewWorld(1, { plan }).failure).toMatch(failure);
    },
    120_000,
  );
});
