// A core in a page ends with it. A mark on the device tells the next page, and the other tabs, that a watch is set; the
// browser is to keep what the watch goes on from, and to ask before the page is closed.
import { deviceTexts } from "../platform/deviceTexts.ts";
import { type CoreHandle, isWatching } from "./coreHandle.ts";

const KEY = "quillomarn:watching";

export const isWatchMarked = (): boolean => deviceTexts.getItem(KEY) !== null;

export function markWatch(core: Pick<CoreHandle, "where" | "onWatchState">): void {
  if (core.where !== "page") return;
  let marked: boolean | undefined;
  core.onWatchState((watchState) => {
    const watches = isWatching({ watchState });
    if (watches === marked) return;
    marked = watches;
    if (watches) {
      deviceTexts.setItem(KEY, "yes");
      void keepStorage();
    } else deviceTexts.removeItem(KEY);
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
