// The depth alarms' part of the watch state, as the core gives it.
import type { feedsView } from "../../../src/watch/alarms/crewFeeds.ts";
import type { DepthFeedView } from "../../../src/watch/depth/depthFeed.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";

/** Infinite numbers are null in it. */
export type DepthSection = DepthFeedView & ReturnType<typeof feedsView>;

export const depthOf = (state: WatchState | undefined): DepthSection | null =>
  (state?.depth as DepthSection | undefined) ?? null;
