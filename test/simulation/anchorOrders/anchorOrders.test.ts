/*
 * Proves two things about the orders of anchor events: that the real merge survives them, and that
 * the check would notice a merge that does not. The search tries every order of up to three
 * events, and the later tests replay longer stories, written as event names and turned into
 * numbers. The last test plays one story twice, first with the real merge and then with
 * last-write-wins in its place. That second run needs a fresh import after the mock is set.
 */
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

/**
 * The numbers hold only for this count of devices, since each device puts its own events first. A
 * name that matches no event becomes -1, which the replay answers with "cannot happen here".
 */
const wayOf = (devices: number, story: readonly unknown[]) =>
  story.map((name) => anchorEvents(devices).findIndex((event) => event.name === name));

test("who hears that the second anchor was raised, and not yet that it replaced the first, still has the first", () => {
  const way = wayOf(2, [
    ...["Ann drops the anchor", "nobody hears anybody", "Ann drops the anchor", "everything is held up"],
    ...["Ann raises it", "what was held up arrives, the newest first, and each twice", "all hear each other"],
  ]);
  expect(replayAnchorOrder([0, 0], way).slice(-2)).toEqual([
    expect.stringMatching("Ann: no anchor; Ben: anchor 1, alarm off$"),
    "all hear each other. Ann: no anchor; Ben: no anchor",
  ]);
});

test.each([
  [
    "a Raise ends the alarm on an anchor that was unknown there",
    ...[2, "Ann drops the anchor", "nobody hears anybody", "Ann drops the anchor", "Ben raises it"],
    ...["all hear each other", "the alarm of Ann ends, and nobody meant that"],
  ],
  [
    "a raised anchor comes back over a third device",
    ...[3, "Ann drops the anchor", "Cy alone is out of reach", "Ann raises it", "Cy lets out chain"],
    ...["Ann alone is out of reach", "a raised anchor stands again for Ben"],
  ],
] as const)("where the last write wins, %s", async (_, devices, ...story) => {
  // The last entry is the expected fault and no event, so it has to go before the names are looked
  // up.
  const fault = story.pop();
  const offsMs = Array.from({ length: devices }, () => 0);
  const way = wayOf(devices, story);
  expect(replayAnchorOrder(offsMs, way)).toHaveLength(way.length);
  // Without the reset, the import below would hand back the module already loaded with the real
  // merge.
  vi.resetModules();
  vi.doMock("../../../src/watch/crew/document/crewAnchors.ts", async (original) => ({
    ...(await original<object>()),
    mergeAnchors: lastWriteWins,
  }));
  const spoilt = await import("./anchorOrders.ts");
  expect(spoilt.replayAnchorOrder(offsMs, way).at(-1)).toBe(fault);
});
