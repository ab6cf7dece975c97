// A core in a page ends with it: a mark on the device tells the next page, and the other tabs, that a watch is set.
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
    if (watches) deviceTexts.setItem(KEY, "yes");
    else deviceTexts.removeItem(KEY);
  });
}
