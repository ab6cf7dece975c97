// What an account's devices keep the same: a line for each table, with its own columns.
import type { Subject } from "../subject.ts";

export const records: Subject = {
  synced: {
    vessels: { archived: "flag", removed: "flag" },
    plans: { name: "text", graph: "json", notes: "text", source: "text" },
    plan_follow: { plan_id: "text", since: "time" },
    marks: { name: "text", note: "text", icon: "text", lat: "number", lon: "number", plan_id: "text" },
    trips: {
      ...{ start_ms: "number", end_ms: "number", device_id: "text", vessel_id: "text", name: "text", gaps: "json" },
      ...{ hidden_at: "time", metres: "number", seconds: "number", sketch: "json", derived_digest: "text" },
    },
  },
};
