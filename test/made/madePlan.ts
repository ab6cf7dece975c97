// A plan that nobody has named yet.
import { emptyGraph, type Plan, type RouteGraph } from "../../src/route/planRecord.ts";

export const madePlan = (graph: RouteGraph = emptyGraph()): Plan => ({
  ...{ id: "p", name: "", notes: "", source: "user", createdAt: 0, updatedAt: 0, graph },
});
