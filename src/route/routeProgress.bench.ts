// A new position along a plan that is as long as plans may be, and a step of a waypoint that is dragged on it.
import { bench, describe } from "vitest";
import { activePath } from "./activePath.ts";
import { linearGraph, replaceStops } from "./planEdits.ts";
import { type Plan, parsePlan, type RouteLeg, type Vertex } from "./planRecord.ts";
import { routeProgress } from "./routeProgress.ts";

const LEGS = 200;
const VERTICES = 45;
const NOW = 1_767_225_600_000;

/** Round a group of islands. */
const placeAt = (i: number): Vertex => [46 + Math.sin(i / 900) + (i % 7) / 1000, -30 + Math.cos(i / 700)];

function longestPlan(): Plan {
  const stops = Array.from({ length: LEGS + 1 }, (_, i) => {
    const [lat, lon] = placeAt(i * VERTICES);
    return { id: `s${i}`, name: "", lat, lon };
  });
  const legs = Array.from({ length: LEGS }, (_, i): RouteLeg => {
    const path = Array.from({ length: VERTICES + 1 }, (_, k) => placeAt(i * VERTICES + k));
    return { from: `s${i}`, to: `s${i + 1}`, path };
  });
  const made = {
    id: "p",
    name: "",
    notes: "",
    source: "user",
    createdAt: 0,
    updatedAt: 0,
    graph: linearGraph(stops, legs),
  };
  const plan = parsePlan(made);
  if (!plan) throw new Error("no plan");
  return plan;
}

const plan = longestPlan();
let step = 0;

describe("a plan with nine thousand points", () => {
  bench("a new position", () => {
    step += 1;
    const at = { lat: 46.3 + (step % 100) / 1e4, lon: -29.2 };
    routeProgress(plan, at, NOW, new Date(NOW), { ve: 2, vn: 1 }, 2.5);
  });
  bench("a waypoint is dragged on", () => {
    step += 1;
    const stops = plan.graph.stops.map((stop, i) => (i === 100 ? { ...stop, lat: 46 + (step % 100) / 1e4 } : stop));
    activePath(replaceStops(plan, stops));
  });
});
