// A core in a page ends with it. A mark on the device tells the next page, and the other tabs, that a watch is set; the
// browser is to keep what the watch goes on from, and to ask before the page is closed.
import type { SetWatches } from "../../src/coreHost/hostMessages.ts";
import { deviceTexts } from "../platform/deviceTexts.ts";
import type { CoreHandle } from "./coreHandle.ts";

const KEY = "quillomarn:watching";
const ANCHOR = "anchor";

/** Nothing without a mark. */
export function markedWatch(): SetWatches | undefined {
  const mark = deviceTexts.getItem(KEY);
  return mark === null ? undefined : { watching: true, anchor: mark === ANCHOR };
}

export const isWatchMarked = (): boolean => markedWatch() !== undefined;

export function markWatch(core: Pick<CoreHandle, "where" | "left" | "onWatchState">): void {
  if (core.where !== "page") return;
  let marked: string | null | undefined;
  core.onWatchState(() => {
    const { left } = core;
    if (left === undefined) return;
    const mark = left.watching ? (left.anchor ? ANCHOR : "depth") : null;
    if (mark === marked) return;
    marked = mark;
    if (mark === null) deviceTexts.removeItem(KEY);
    else {
      deviceTexts.setItem(KEY, mark);
      void keepStorage();
    }
  });
  addEventListener("beforeunload", (event) => {
    if (marked) event.preventDefault();
  });
}

/** Else a browser that is short of room may throw it away. */
async function keepStorage(): Promise<void> {
  const { storage } = navigator;
  if (!(await storage?.persisted?.())) await storage?.persist?.();
}
