// A new position along a plan that is as long as plans may be, and a step of a waypoint that is dragged on it.
import { bench, describe } from "vitest";
import { longestPlan } from "../../test/made/longestPlan.ts";
import { activePath } from "./activePath.ts";
import { replaceStops } from "./planEdits.ts";
import { routeProgress } from "./routeProgress.ts";
import { legEnd, type SailedLeg, sailedLeg } from "./sailedLeg.ts";

const NOW = 1_767_225_600_000;

const plan = longestPlan();
let step = 0;
let leg: SailedLeg | null = null;

describe("a plan with nine thousand points", () => {
  bench("a new position", () => {
    step += 1;
    const position = { lat: 46.3 + (step % 100) / 1e4, lon: -29.2, time: NOW };
    const active = activePath(plan);
    leg = sailedLeg(active, position, position, leg);
    const underway = { position, now: NOW, ground: { ve: 2, vn: 1 }, planningSpeedMps: 2.5 };
    routeProgress(plan, leg ? legEnd(active, leg) : 0, underway);
  });
  bench("a waypoint is dragged on", () => {
    step += 1;
    const stops = plan.graph.stops.map((stop, i) => (i === 100 ? { ...stop, lat: 46 + (step % 100) / 1e4 } : stop));
    activePath(replaceStops(plan, stops));
  });
});
