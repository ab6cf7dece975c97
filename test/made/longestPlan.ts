// A plan with as many points as one may have.
import { linearGraph } from "../../src/route/planEdits.ts";
import { type Plan, parsePlan, type RouteLeg, type Vertex } from "../../src/route/planRecord.ts";
import { madePlan } from "./madePlan.ts";

const LEGS = 200;
const VERTICES = 45;

/** Round a group of islands. */
const placeAt = (i: number): Vertex => [46 + Math.sin(i / 900) + (i % 7) / 1000, -30 + Math.cos(i / 700)];

export function longestPlan(): Plan {
  const stops = Array.from({ length: LEGS + 1 }, (_, i) => {
    const [lat, lon] = placeAt(i * VERTICES);
    return { id: `s${i}`, name: "", lat, lon };
  });
  const legs = Array.from({ length: LEGS }, (_, i): RouteLeg => {
    // One point more than VERTICES, so that each leg ends on the very point where the next begins:
    // leg 0 covers points 0 to 45, leg 1 covers 45 to 90, and stop s1 lies at point 45.
    const path = Array.from({ length: VERTICES + 1 }, (_, k) => placeAt(i * VERTICES + k));
    return { from: `s${i}`, to: `s${i + 1}`, path };
  });
  const plan = parsePlan(madePlan(linearGraph(stops, legs)));
  // A plan that the parser turns down ends the test here, not later as a puzzling null.
  if (!plan) throw new Error("no plan");
  return plan;
}
