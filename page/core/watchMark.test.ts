/*
 * Takes a page through four states of its watch and checks after each what the mark says and
 * whether closing is held up. Storage, navigator and the page's events are stubs, so the mark can
 * be read back as the next page would read it.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { WatchState } from "../../src/watch/watchState.ts";
import { markedWatch, markWatch } from "./watchMark.ts";

afterEach(() => {
  vi.unstubAllGlobals();
});

test("while a watch is set the next page knows of it, the browser keeps its data, and closing the tab asks", async () => {
  const texts = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => texts.set(key, text),
    removeItem: (key: string) => texts.delete(key),
  });
  const persist = vi.fn(async () => true);
  // Storage is not yet persistent here, so setting a watch must ask for it.
  vi.stubGlobal("navigator", { storage: { persisted: async () => false, persist } });
  let close = (_event: object) => {};
  vi.stubGlobal("addEventListener", (name: string, hear: typeof close) => {
    if (name === "beforeunload") close = hear;
  });
  let tell = (_state: WatchState) => {};
  const onWatchState = (hear: typeof tell) => {
    tell = hear;
    return () => {};
  };
  const none = { watching: false, anchor: false };
  const core = { where: "page" as const, left: none, onWatchState };
  markWatch(core);
  const sets = [none, { watching: true, anchor: true }, { watching: true, anchor: false }, none];
  const seen = sets.map((left) => {
    // Set before `tell`, because the listener reads `core.left` and ignores the state it is given.
    core.left = left;
    tell({} as WatchState);
    const preventDefault = vi.fn();
    close({ preventDefault });
    // After the third state the mark is "depth", which reads back as watching without an anchor.
    // After the last it is removed, so `none` stands in and closing is not held up.
    return [markedWatch() ?? none, preventDefault.mock.calls.length];
  });
  expect(seen).toEqual(sets.map((left) => [left, left.watching ? 1 : 0]));
  // The request follows an awaited look at `persisted`, so it comes only after the loop above.
  await vi.waitFor(() => expect(persist).toHaveBeenCalled());
});
