// A chart with a plan of nine thousand points, of which a waypoint is dragged.
import "../../../page/chart/chart.css";
import { ChartMap } from "../../../page/chart/map/chartMap.ts";
import { RouteLayer } from "../../../page/chart/routes/routeLayer.ts";
import { queueFrameJob } from "../../../page/run/frameJobs.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { replaceStops } from "../../../src/route/planEdits.ts";
import { longestPlan } from "../../made/longestPlan.ts";

// Puts a long plan on a chart with its middle waypoint selected for editing, and leaves an object
// on the window for a script to drive. The script waits until the chart is ready, then moves the
// waypoint step by step; each step resolves to the script time that it cost.
useEnglish(Object.values(NAMESPACES));

const container = document.querySelector<HTMLElement>(".qm-chart");
if (!container) throw new Error("no place for the chart");
const plan = longestPlan();
const dragged = plan.graph.stops[plan.graph.stops.length >> 1];
if (!dragged) throw new Error("no waypoint");
const chart = new ChartMap(container, "day", { view: { lon: dragged.lon, lat: dragged.lat, zoom: 9 } });
const layer = chart.add(new RouteLayer());
layer.set([{ route: plan, target: 40, editing: true, selectedId: dragged.id }]);

let moves = 0;

const page = {
  ready: new Promise<void>((resolve) => chart.onReady(resolve)),
  /** The finger moves on: the script's milliseconds of that frame. */
  drag: () =>
    new Promise<number>((resolve) => {
      moves += 1;
      let drawnFrom = 0;
      // The plan is drawn between these two.
      queueFrameJob(() => {
        drawnFrom = performance.now();
      });
      const from = performance.now();
      // Reckoned from the first latitude and not from the last step, so the waypoint stays near:
      // move 49 lies 0.049 degrees north, and move 50 is back at the start.
      const lat = dragged.lat + (moves % 50) / 1000;
      const stops = plan.graph.stops.map((stop) => (stop === dragged ? { ...stop, lat } : stop));
      layer.setPreview({ route: replaceStops(plan, stops), stopId: dragged.id });
      const toldMs = performance.now() - from;
      // Leaves out the wait for the frame: with 2 ms for the hand-over and frame jobs from 10 to
      // 15 ms, the answer is 7.
      queueFrameJob(() => resolve(toldMs + performance.now() - drawnFrom));
    }),
};
declare global {
  interface Window {
    dragging: typeof page;
  }
}
window.dragging = page;
