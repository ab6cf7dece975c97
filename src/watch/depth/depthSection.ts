// What the page is shown of the depth alarms: how they judge, and which crew devices they rest on.
import { withoutInfinities } from "../../json.ts";
import { feedsView, type InstrumentSources } from "../alarms/crewFeeds.ts";
import type { DepthFeedView } from "./depthFeed.ts";

/** Infinite numbers are null in it. */
export type DepthSection = DepthFeedView & ReturnType<typeof feedsView>;

export const depthSection = (view: DepthFeedView, feeds: InstrumentSources): DepthSection =>
  Object.assign(withoutInfinities(view) as unknown as DepthFeedView, feedsView(feeds));
