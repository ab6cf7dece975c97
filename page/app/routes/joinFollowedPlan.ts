// Joins the plan that is followed: the line from the boat to where she steers, and the figures over the chart.
import type { PlanFollow } from "../../model/routes/planFollow.ts";
import type { PlanStore } from "../../model/routes/planStore.ts";
import { RouteFollowing } from "../../model/routes/routeFollowing.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { RouteHud } from "../../screens/routes/routeHud.ts";
import type { ChartScreen } from "../pageParts.ts";

/** The line follows her no more often. */
const FOLLOW_EVERY_MS = 200;

export const followingOf = (
  { boatSource, watch: { core } }: ChartScreen,
  plans: PlanStore,
  record: PlanFollow,
): RouteFollowing =>
  new RouteFollowing({
    ...{ plans, record, texts: deviceTexts },
    isAnchored: () => Boolean(core.watchState?.drag?.anchor),
    ground: () => {
      const { filter } = boatSource.motion;
      return filter.hasVelocity && filter.motion(false, Date.now()) !== null ? filter.velocity : null;
    },
  });

export function joinFollowedPlan(
  { boat, boatSource, frameSteps, layout }: ChartScreen,
  following: RouteFollowing,
  open: (planId: string) => void,
): void {
  const hud = new RouteHud(
    () => following.plan && open(following.plan.id),
    () => layout.queueFit("followed plan"),
  );
  layout.mount("band", hud.root, "route-hud");
  // Without a boat the figures would be nobody's.
  following.onChange(() => hud.render(boat.place ? following.readout() : null, Date.now()));
  let followedMs = Number.NEGATIVE_INFINITY;
  frameSteps.push({
    name: "followed plan",
    run: ({ timeMs, input }) => {
      if (!input && timeMs - followedMs < FOLLOW_EVERY_MS) return false;
      followedMs = timeMs;
      const { ref } = boatSource.pick ?? {};
      const fix = ref ? { lat: ref.lat, lon: ref.lon, time: ref.time } : null;
      following.onFix(fix, boat.place, Date.now());
      return false;
    },
  });
}
