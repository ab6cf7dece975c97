import { afterEach, expect, test, vi } from "vitest";
import type { WatchState } from "../../src/watch/watchState.ts";
import { isWatchMarked, markWatch } from "./watchMark.ts";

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
  markWatch({ where: "page", onWatchState });
  const seen = [false, true, true, false].map((anchor) => {
    tell({ armed: { anchor, grounding: false, sounder: false } } as unknown as WatchState);
    const preventDefault = vi.fn();
    close({ preventDefault });
    return [isWatchMarked(), preventDefault.mock.calls.length];
  });
  expect(seen).toEqual([false, true, true, false].map((isSet) => [isSet, isSet ? 1 : 0]));
  await vi.waitFor(() => expect(persist).toHaveBeenCalledTimes(1));
});
