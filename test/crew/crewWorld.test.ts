import { afterEach, describe, expect, it, vi } from "vitest";
import { ObservationClock } from "../../src/time/observationClock.ts";
import { BoatAnchor } from "../../src/watch/anchor/boatAnchor.ts";
import { BoatBeats } from "../../src/watch/crew/boatLive/boatBeats.ts";
import type { CrewDoc } from "../../src/watch/crew/document/crewDoc.ts";
import { Replica } from "../../src/watch/crew/document/replica.ts";
import { CrewEnds } from "../../src/watch/crew/joining/crewEnds.ts";
import { CallDelivery } from "../../src/watch/crew/link/calls/callDelivery.ts";
import { FrameLateness } from "../../src/watch/crew/link/frames/frameLateness.ts";
import { Seen } from "../../src/watch/crew/seen.ts";
import { lastWriteWins } from "../made/lastWriteWins.ts";
import type { CrewPlan, Happening } from "./crewPlan.ts";
import { crewWorld } from "./crewWorld.ts";

afterEach(() => {
  vi.restoreAllMocks();
});

/** Takes a rule away. */
type Spoil = (real: object) => object;

const earlierKeyCounts: Spoil = (real) => {
  const { FrameChannel } = real as typeof import("../../src/watch/crew/sealing/frameChannel.ts");
  return {
    FrameChannel: class extends FrameChannel {
      override take(...args: Parameters<InstanceType<typeof FrameChannel>["take"]>) {
        const taken = super.take(...args);
        return taken && "stale" in taken ? { ...taken, stale: false } : taken;
      }
    },
  };
};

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

/** As many as a captain may have. */
const MANY_SETTINGS = Object.fromEntries(Array.from({ length: 70 }, (_, i) => [`note${i}`, "x".repeat(100)]));

/** By what happens in them. Each shows that some rules are needed. */
const NIGHTS = {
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
  "one is away, and removes all others": {
    ...night(
      cIsAway(50 * S),
      { atM: 55 * S, by: C, does: "remove", whom: A },
      { atM: 55 * S, by: C, does: "remove", whom: B },
      { atM: 65 * S, by: C, does: "meet" },
    ),
    accounts: [0, 1, 2],
  },
  "the crew publishes the boat, and two of it call each other": {
    ...night({ atM: 50 * S, by: B, does: "call", whom: C }),
    ...{ accounts: [0, 1, 2], computer: C, healedMs: 100 * S },
  },
};
type Night = keyof typeof NIGHTS;

it.each(Object.entries(NIGHTS))(
  "%s: nothing breaks",
  (_, plan) => {
    expect(crewWorld(1, { plan }).failure).toBeNull();
  },
  120_000,
);

describe("a rule taken out is found out:", () => {
  it.each<[string, Night, () => void, RegExp, seed?: number]>([
    [
      "a Silence counts on every device",
      "a Silence is long on its way, and she drags again",
      () => vi.spyOn(BoatAnchor.prototype, "heardSilence").mockReturnValue(),
      / goes on after the Silence /,
    ],
    [
      "and once, however often it comes",
      "a Silence is long on its way, and she drags again",
      () => vi.spyOn(Seen.prototype, "fresh").mockReturnValue(true),
      /takes a Silence twice/,
    ],
    [
      "and never for an alarm that began after it",
      "a Silence is long on its way, and she drags again",
      () => vi.spyOn(FrameLateness.prototype, "take").mockReturnValue(0),
      /C is quiet while the boat drags/,
    ],
    [
      "a crew whose record was lost ends no watch",
      "one is away, and a record of another is lost",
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
      "an alarm that is on goes on with another anchor that stands",
      "an anchor is dropped beside a clock that runs ahead, and one that is away drops the next",
      () => {
        const { receive } = BoatAnchor.prototype;
        vi.spyOn(BoatAnchor.prototype, "receive").mockImplementation(function (this: BoatAnchor, c, told) {
          receive.call(this, c, { ...told, goesOn: false });
        });
      },
      /the watch of [AB] ends by itself/,
    ],
    [
      "GPS time is forgotten when the device slept",
      "a computer is closed for some minutes, and then she drags",
      () => vi.spyOn(ObservationClock.prototype, "step").mockReturnValue(),
      /GPS time of C is -\d+ ms wrong/,
      // Here both phones know it.
      6,
    ],
    [
      "one device publishes the boat for all",
      "the crew publishes the boat, and two of it call each other",
      () => vi.spyOn(BoatBeats.prototype, "elect").mockImplementation(({ d }) => d),
      /both publish the boat/,
    ],
    [
      "the server knows who was removed",
      "one is away, and removes all others",
      () => vi.spyOn(CrewEnds.prototype, "ended").mockReturnValue(),
      /A and C have different keys/,
    ],
    [
      "whoever hangs up tells the other one",
      "the crew publishes the boat, and two of it call each other",
      () => {
        const { send } = CallDelivery.prototype;
        vi.spyOn(CallDelivery.prototype, "send").mockImplementation(function (this: CallDelivery, ...told) {
          if (told[4].t !== "end") send.apply(this, told);
        });
      },
      /talks to nobody/,
    ],
    [
      "who has another document is answered",
      "one is away, and a record of another is lost",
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
    (_, name, takeOut, failure, seed = 1) => {
      takeOut();
      expect(crewWorld(seed, { plan: NIGHTS[name] }).failure).toMatch(failure);
    },
    120_000,
  );

  // Not every seed carries the frame that shows it.
  it.each<[string, Night, Readonly<Record<string, Spoil>>, RegExp, number]>([
    [
      "who was removed silences nobody",
      "one that does not know that it was removed presses Silence",
      // Whoever was removed has the earlier key alone: its frames would have to count as well.
      { "document/crewRoles": () => ({ wasRemoved: () => false }), "sealing/frameChannel": earlierKeyCounts },
      / is quiet while the boat drags/,
      2,
    ],
    [
      "a Raise ends the anchors that were known where it was pressed",
      "one is away, and raises the anchor of before",
      { "document/crewAnchors": () => ({ mergeAnchors: lastWriteWins }) },
      /the watch of [AB] ends by itself/,
      1,
    ],
    [
      "all devices of an account leave together",
      "somebody leaves with all devices of the account",
      { "document/crewRights": () => ({ disembarkAlso: () => [] }) },
      /C stays aboard when B leaves/,
      1,
    ],
    [
      "a long document is not handed over whole",
      "one joins without internet, and the crew has written much",
      { "document/docParts": () => ({ smallDoc: (doc: CrewDoc) => doc }) },
      /a line of \d+ octets; 16384 may go/,
      1,
    ],
  ])(
    "%s",
    async (_, name, spoils, failure, seed) => {
      const faulty = Object.entries(spoils).map(
        ([module, spoil]) => [`../../src/watch/crew/${module}.ts`, spoil] as const,
      );
      vi.resetModules();
      for (const [file, spoil] of faulty) {
        vi.doMock(file, async (original) => {
          const real = await original<object>();
          return { ...real, ...spoil(real) };
        });
      }
      const spoilt = await import("./crewWorld.ts");
      for (const [file] of faulty) vi.doUnmock(file);
      expect(spoilt.crewWorld(seed, { plan: NIGHTS[name] }).failure).toMatch(failure);
    },
    120_000,
  );
});
