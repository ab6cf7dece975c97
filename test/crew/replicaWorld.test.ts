import { afterEach, describe, expect, test, vi } from "vitest";
import { replicaWorld } from "./replicaWorld.ts";

function firstFailure(run: typeof replicaWorld, from: number, count: number): string | null {
  for (let seed = from; seed < from + count; seed += 1) {
    const { failure, story } = run(seed);
    if (failure !== null) return [`seed ${seed}`, ...story, failure].join("\n");
  }
  return null;
}

test("whoever joins, leaves or is removed while others are away: one key, and nobody removed has it", () => {
  expect(firstFailure(replicaWorld, 1, 40)).toBeNull();
}, 120_000);

describe("a rule taken out is found out:", () => {
  const epochCell = "../../src/watch/crew/document/epochCell.ts";
  afterEach(() => {
    vi.doUnmock(epochCell);
    vi.resetModules();
  });

  // The first seed tried is one that shows it.
  test.each([
    ["who has the key is told in the document", { withBoxFor: () => null }, 36],
    ["somebody makes the next key when one is needed", { needsNextKey: () => false }, 293],
    ["who was invited again is heard", { wasInvitedAgain: () => false }, 293],
  ])(
    "%s",
    async (_, faulty, seed) => {
      vi.resetModules();
      vi.doMock(epochCell, async (original) => ({ ...(await original<object>()), ...faulty }));
      const spoilt = await import("./replicaWorld.ts");
      expect(firstFailure(spoilt.replicaWorld, seed, 500)).toMatch(/ key/);
    },
    120_000,
  );
});
