/*
 * Runs the simulated crew over many seeds and expects no failure, then swaps one merge or clock
 * rule at a time for a faulty one and expects the same simulation to notice.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import type { DocCell } from "../../src/watch/crew/document/cell.ts";
import { documentWorld } from "./documentWorld.ts";

const SEEDS = 1000;

/**
 * Stops at the lowest failing seed, which alone is enough to replay that run; null means all seeds
 * passed.
 */
function firstFailure(run: typeof documentWorld, seeds = SEEDS): string | null {
  for (let seed = 1; seed <= seeds; seed += 1) {
    const { failure, story } = run(seed);
    if (failure !== null) return [`seed ${seed}`, ...story, failure].join("\n");
  }
  return null;
}

test("whatever is written at once, lost or told twice, all copies come to one document", () => {
  expect(firstFailure(documentWorld)).toBeNull();
});

describe("a rule taken out is found out:", () => {
  afterEach(() => {
    vi.doUnmock("../../src/watch/crew/document/cell.ts");
    vi.doUnmock("../../src/watch/crew/document/hlc.ts");
    vi.resetModules();
  });

  const first = <T>(a: T): T => a;
  test.each([
    ["of two days of joining the earlier one counts", "hlc", { minHlc: first }],
    [
      "an older write never replaces a newer one",
      "cell",
      { newerCell: (_: DocCell<unknown>, b: DocCell<unknown>) => b },
    ],
    [
      "stamps are ordered by their writers too",
      "hlc",
      { compareHlc: (a: { wall: number }, b: { wall: number }) => a.wall - b.wall },
    ],
  ])("%s", async (_, file, faulty) => {
    // The static import above has already loaded the real modules, so without this reset the fresh
    // import below could get them from the cache, unmocked.
    vi.resetModules();
    vi.doMock(`../../src/watch/crew/document/${file}.ts`, async (original) => ({
      ...(await original<object>()),
      ...faulty,
    }));
    const spoilt = await import("./documentWorld.ts");
    // A null result fails here too, so a faulty rule that goes unnoticed through 5000 seeds breaks
    // the test.
    expect(firstFailure(spoilt.documentWorld, 5 * SEEDS)).toMatch(/never agree|another document/);
  });
});
