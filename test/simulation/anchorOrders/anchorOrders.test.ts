import { afterEach, expect, test, vi } from "vitest";
import { lastWriteWins } from "../../made/lastWriteWins.ts";
import { anchorEvents, replayAnchorOrder, searchAnchorOrders } from "./anchorOrders.ts";

afterEach(() => {
  vi.doUnmock("../../../src/watch/crew/document/crewAnchors.ts");
  vi.resetModules();
});

test.each([
  ["right clocks", [0, 0]],
  ["a clock that runs behind", [0, -10_000]],
])(
  "no order of three things is unsound, with %s",
  (_, offsMs) => {
    expect(searchAnchorOrders({ offsMs, events: 3 })).toBeNull();
  },
  120_000,
);

test("where the last write wins, a Raise ends the alarm on an anchor that nobody there had heard of", async () => {
  const story = [
    ...["Ann drops the anchor", "nobody hears anybody", "Ann drops the anchor", "Ben raises it"],
    "all hear each other",
  ];
  const way = story.map((name) => anchorEvents(2).findIndex((event) => event.name === name));
  expect(replayAnchorOrder([0, 0], way).at(-1)).toMatch(/Ann: anchor 2, alarm on; Ben: anchor 2, alarm off/);
  vi.resetModules();
  vi.doMock("../../../src/watch/crew/document/crewAnchors.ts", async (original) => ({
    ...(await original<object>()),
    mergeAnchors: lastWriteWins,
  }));
  const spoilt = await import("./anchorOrders.ts");
  expect(spoilt.replayAnchorOrder([0, 0], way).at(-1)).toBe("the alarm of Ann ends, and nobody meant that");
});
