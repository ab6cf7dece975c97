// The mouse shows where a tap would open something on the chart.
import type { Map as MapRenderer } from "maplibre-gl";
import { queueFrameJob } from "../../run/frameJobs.ts";
import type { ScreenPoint } from "./chartHost.ts";

export function showThingCursor(map: MapRenderer, isThingAt: (point: ScreenPoint) => boolean): void {
  let under: ScreenPoint | null = null;
  const look = () => {
    // Without one of its own the chart shows that it can be moved.
    if (under) map.getCanvas().style.cursor = !map.isMoving() && isThingAt(under) ? "pointer" : "";
  };
  map.on("mousemove", ({ point }) => {
    under = point;
    queueFrameJob(look);
  });
}
