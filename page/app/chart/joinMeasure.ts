// Joins the distance tool: its button, its taps on the chart, and what keeps it with the boat.
import { t } from "../../../src/i18n/index.ts";
import { project } from "../../chart/map/project.ts";
import { distanceTool } from "../../chart/measure/distanceTool.ts";
import { MeasureOverlay } from "../../chart/measure/measureOverlay.ts";
import { MeasureTool } from "../../chart/measure/measureTool.ts";
import { reworded } from "../../elements/view.ts";
import type { ChartScreen } from "../pageParts.ts";

/** The shore is searched and lines are drawn anew no more often. */
const FOLLOW_EVERY_MS = 250;

export function joinMeasure(screen: ChartScreen): void {
  const { boat, callouts, chart, chartTools, depth, frameSteps, frames, layout, toaster } = screen;
  const { map } = chart;
  // Overlay and tool need each other. The overlay is made first and gets a function that looks up
  // measure only when an end is moved.
  const overlay = chart.add(
    new MeasureOverlay(
      (end, at, how) => void measure.moveMeasureEnd(end, at, how),
      () => layout.openChartPadding(),
      () => layout.openRoom().blocks,
    ),
  );
  const measure = new MeasureTool({
    overlay,
    // A place that the boat holds without being heard counts as none.
    boat: () => (boat.isHeard ? boat.place : null),
    view: {
      project: ({ lon, lat }) => project(map, lon, lat),
      unproject: ({ x, y }) => {
        // A chart panned past the date line can give a longitude of 190; wrap() makes it -170.
        const { lng: lon, lat } = map.unproject([x, y]).wrap();
        return { lon, lat };
      },
      size: () => {
        const { clientWidth: width, clientHeight: height } = map.getContainer();
        return { width, height };
      },
      metresPerPx: (lat) => chart.metresPerPx(lat),
      field: () => depth.fieldNow(),
      // Read anew each time, as browser zoom or another screen changes the ratio. At a ratio of 2
      // one device pixel is 0.5 CSS pixels.
      get devicePixel() {
        return 1 / (window.devicePixelRatio || 1);
      },
    },
  });
  chart.tapOrder.add("work", ({ at }) => (measure.takesTaps ? () => measure.tap(at) : null));
  map.on("mousemove", ({ lngLat, originalEvent }) => {
    const { lng: lon, lat } = lngLat.wrap();
    // A move with a button held is a drag, not a hover.
    if (originalEvent.buttons === 0) measure.hover({ lon, lat });
  });
  reworded.add(() => measure.refreshMeasure());
  // The line goes from edge to edge of another view, and another frame may know the shore.
  map.on("idle", () => measure.follow());
  measure.read.add((metres) => callouts.setDistance(metres));
  // Lets the first frame with a mode through, whatever its time.
  let followedMs = Number.NEGATIVE_INFINITY;
  frameSteps.push({
    name: "measurement",
    run: ({ timeMs }) => {
      // With frames at 1000, 1100 and 1250 ms the line follows at the first and the third. While
      // no mode is set, followedMs stays as it was.
      if (measure.mode === null || timeMs - followedMs < FOLLOW_EVERY_MS) return false;
      followedMs = timeMs;
      measure.follow();
      return false;
    },
  });
  const tool = distanceTool(measure, layout, (mode) => {
    if (mode !== "shore") toaster.show(t("chart.distance.tapTwo"));
    frames.wake();
  });
  layout.mount("rail", tool, "distance");
  chartTools.measure = measure;
}
