// Whether something may open by itself now: not over an alarm, and not over what the user is doing.
import { isAnythingOpen } from "../run/backStack.ts";
import type { ChartScreen, PageParts } from "./pageParts.ts";

/** Without a chart nothing on it goes on. */
type MomentParts = Pick<PageParts, "layout" | "tasks" | "watch"> & Partial<Pick<ChartScreen, "occupied">>;

export function freeMoment({ layout, occupied = [], tasks, watch }: MomentParts): () => boolean {
  let isAlarming = false;
  watch.core.onHost(({ alarm }) => {
    isAlarming = alarm !== null;
  });
  return () =>
    !isAlarming &&
    tasks.current === null &&
    !isAnythingOpen() &&
    !layout.mapWork.active &&
    document.visibilityState === "visible" &&
    !occupied.some((isGoingOn) => isGoingOn());
}
