/*
 * Drives `offerUpdate` with a hand-made updater and core, and reads from the status line whether
 * the update is on offer at that moment.
 */
import { expect, test } from "vitest";
import type { WatchState } from "../../src/watch/watchState.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { offerUpdate } from "./offerUpdate.ts";

test("a build that waits is offered to a tab in sight, unless its watch would be interrupted", () => {
  // Both are replaced once `offerUpdate` subscribes: `news` then reports build 2, and `tell`
  // announces a changed watch state.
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
  const anchored = (anchor: boolean) => {
    core.watchState = { armed: { anchor, grounding: false, sounder: false } } as unknown as WatchState;
    tell();
    return isOffered;
  };
  // No build waits yet, so even an idle watch brings no offer.
  expect(anchored(false)).toBe(false);
  updater.waiting = "2";
  news();
  // The entries are evaluated from left to right: offered on the news, withdrawn while anchored,
  // offered again once the anchor watch ends.
  expect([isOffered, anchored(true), anchored(false)]).toEqual([true, false, true]);
});
