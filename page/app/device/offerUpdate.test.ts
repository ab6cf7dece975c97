/*
 * Checks when offerUpdate shows or withdraws its offer, and when isIdle calls a page free. The
 * hand-made updater and core keep the hearers that offerUpdate registers, so a test first changes
 * the state and then calls news or tell to have it judged again.
 */
import { expect, test } from "vitest";
import type { WatchState } from "../../../src/watch/watchState.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageWatch } from "../../core/openWatch.ts";
import { isIdle, offerUpdate } from "./offerUpdate.ts";

test("a build that waits is offered to a tab in sight, unless its watch would be interrupted", () => {
  let news = () => {};
  let tell = () => {};
  const updater = {
    waiting: undefined as string | undefined,
    apply: () => true,
    onUpdate: (hear: (build: string) => void) => {
      news = () => hear("2");
      return () => {};
    },
  };
  const core = {
    where: "page",
    watchState: undefined as WatchState | undefined,
    onWatchState: (hear: () => void) => {
      tell = hear;
      return () => {};
    },
  };
  let isOffered = false;
  offerUpdate(updater, core as unknown as CoreHandle, {
    show: (_, words) => {
      isOffered = words !== null;
    },
  });
  // Sets the watch, tells of it and reads what was shown last; all of it runs synchronously.
  const anchored = (anchor: boolean) => {
    core.watchState = { armed: { anchor, grounding: false, sounder: false } } as unknown as WatchState;
    tell();
    return isOffered;
  };
  expect(anchored(false)).toBe(false);
  updater.waiting = "2";
  news();
  // The array is filled from left to right: news() has brought the offer, an anchor watch
  // withdraws it, and the end of that watch brings it back.
  expect([isOffered, anchored(true), anchored(false)]).toEqual([true, false, true]);
});

test.each([
  ["does nothing", false, false, true],
  ["watches", true, false, false],
  ["says depths", false, true, false],
])("a hidden page that %s", (_, sounder, saysDepths, isFree) => {
  const core = { where: "page", watchState: { armed: { anchor: false, grounding: false, sounder } } };
  expect(isIdle({ core, speaker: { saysDepths } } as unknown as PageWatch)).toBe(isFree);
});
