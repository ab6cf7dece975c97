/*
 * Runs the simulated crews over ranges of seeds and expects no run to fail, then takes out one
 * rule at a time and expects that some run does. Both halves use the same search for a first
 * failing seed: null means that all seeds tried held, while a string has the seed and story needed
 * to repeat the run. Rules in modules are replaced before the simulation is imported afresh; rules
 * in Replica are replaced on its prototype, which the simulation imported at the top shares. The
 * hook after each test there undoes both.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import { Replica } from "../../src/watch/crew/document/replica.ts";
import { replicaWorld } from "./replicaWorld.ts";

function firstFailure(run: typeof replicaWorld, from: number, count: number, hasGuest = false): string | null {
  for (let seed = from; seed < from + count; seed += 1) {
    const { failure, story } = run(seed, hasGuest);
    if (failure !== null) return [`seed ${seed}`, ...story, failure].join("\n");
  }
  return null;
}

test("whoever joins, leaves or is removed while others are away: one key, and nobody who is gone has it", () => {
  expect(firstFailure(replicaWorld, 1, 40)).toBeNull();
}, 120_000);

test("whoever was removed and speaks on under the earlier keys, in every member's name, writes nothing", () => {
  expect(firstFailure(replicaWorld, 100, 15, true)).toBeNull();
}, 120_000);

// In each he speaks in the name of who was invited again, to somebody who slept over that.
test.each([3283, 3294])(
  "no member has to go by what somebody removed says and repeats (seed %i)",
  (seed) => {
    // With no frame lost, the simulation draws no random number per frame carried, so the guest's
    // additional frames do not shift what the seed decides later. Hence story and crew can be
    // compared whole.
    expect(replicaWorld(seed, true, 0)).toEqual(replicaWorld(seed, false, 0));
  },
  60_000,
);

test.each([3017, 3068, 3087])(
  "whom somebody removed let in is told that it is no member (seed %i)",
  (seed) => {
    expect(firstFailure(replicaWorld, seed, 1)).toBeNull();
  },
  60_000,
);

describe("a rule taken out is found out:", () => {
  const epochCell = "../../src/watch/crew/document/epochCell.ts";
  const earlierChannels = "../../src/watch/crew/link/writes/earlierChannels.ts";
  const provenDoc = "../../src/watch/crew/link/writes/provenDoc.ts";
  afterEach(() => {
    vi.doUnmock(epochCell);
    vi.doUnmock(earlierChannels);
    vi.doUnmock(provenDoc);
    vi.resetModules();
    vi.restoreAllMocks();
  });

  // The first seed tried is one that shows it.
  test.each([
    ["who has the key is told in the document", epochCell, { withBoxFor: () => null }, 60],
    ["somebody makes the next key when one is needed", epochCell, { needsNextKey: () => false }, 339],
    ["who was invited again is heard", epochCell, { wasInvitedAgain: () => false }, 2603],
    ["who has an earlier key hears that documents differ", earlierChannels, { missedChannels: () => [] }, 52],
    ["a member that proves itself leads to a later key", provenDoc, { isProven: () => false }, 79],
  ])(
    "%s",
    async (_, file, faulty, seed) => {
      // The simulation imported at the top already holds the real modules; only one that is loaded
      // anew gets the replaced rule.
      vi.resetModules();
      vi.doMock(file, async (original) => ({ ...(await original<object>()), ...faulty }));
      const spoilt = await import("./replicaWorld.ts");
      expect(firstFailure(spoilt.replicaWorld, seed, 500)).toMatch(/ key/);
    },
    120_000,
  );

  test("under an earlier key only a member leads to a later one", async () => {
    vi.resetModules();
    vi.doMock(provenDoc, async (original) => ({ ...(await original<object>()), isProven: () => true }));
    const spoilt = await import("./replicaWorld.ts");
    expect(firstFailure(spoilt.replicaWorld, 1, 40, true)).toMatch(/guest/);
  }, 120_000);

  // Taken before the spies are set: read inside them, these would be the spies themselves, and
  // call themselves without end.
  const { rekey, epochKeys } = Replica.prototype;
  test.each([
    [
      "of two keys that were made at once the document decides, whatever their numbers",
      () =>
        vi.spyOn(Replica.prototype, "rekey").mockImplementation(function (this: Replica, c, key, epoch, graceMs) {
          // A key with the same number as the present one is refused here, before the real method
          // can compare the two.
          return epoch > this.epoch && rekey.call(this, c, key, epoch, graceMs);
        }),
      122,
    ],
    [
      "who was away while the key changed twice is heard",
      () =>
        vi.spyOn(Replica.prototype, "epochKeys").mockImplementation(function (this: Replica, t) {
          return epochKeys.call(this, t).slice(0, 2);
        }),
      40,
    ],
  ])(
    "%s",
    (_, takeOut, seed) => {
      takeOut();
      expect(firstFailure(replicaWorld, seed, 100)).toMatch(/ key/);
    },
    120_000,
  );
});
