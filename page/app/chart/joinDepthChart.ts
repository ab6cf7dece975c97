// Joins the depth chart's layer with the workers that read and paint it.
import { whenMemoryShort } from "../../../src/data/tiles/memoryShort.ts";
import { blockClient } from "../../../storage/blocks/blockClient.ts";
import { WorkerPingWatch } from "../../chart/compute/workerPingWatch.ts";
import { ChartController } from "../../chart/controller/chartController.ts";
import type { ViewState } from "../../chart/controller/viewState.ts";
import { tileCamera } from "../../chart/depth/mapCamera.ts";
import { PaperLayer } from "../../chart/engraving/paperLayer.ts";
import { publishForDebugging } from "../../chart/map/debugChip.ts";
import { reworded } from "../../elements/view.ts";
import { noteFailure, onCollectGarbage, watchSight } from "../../run/memorySignals.ts";
import type { ChartWorkers } from "../../start/earlyChart.ts";
import type { ChartScreen } from "../pageParts.ts";
import type { ComputeLink } from "../surroundings/joinComputeWorker.ts";

const PING_MS = 5000;

interface DepthChartScreen extends Pick<ChartScreen, "chart" | "depth" | "workers"> {
  /** Told what the chart itself lacks. */
  readonly compute: Pick<ComputeLink, "setChartWarning">;
}

export function joinDepthChart(screen: DepthChartScreen, blocks = blockClient()): void {
  const { chart, depth: layer, workers, compute } = screen;
  // An empty or missing text clears the warning. The controller's `isFailing` is passed on as
  // `isTrying`.
  const tellView = ({ warning: text, isFailing: isTrying }: ViewState) =>
    compute.setChartWarning(text ? { text, isTrying } : null);
  // The controller posts to the chart worker through `post`; the answers come back through the
  // message listener below, which hands them to `receive`.
  const controller = new ChartController(chart.map, layer, {
    post: (message) => workers.chart.post(message),
    readsAhead: () => true,
    onView: tellView,
    onDrawn: ({ lon, lat }) => blocks.noteChart({ t: "drawn", lon, lat }),
    onZoomSetUsed: (z, mapZoom) => blocks.noteChart({ t: "canvasZoom", z, mapZoom }),
  });
  // Says the present warning again, since the text was put into words when it was last told.
  reworded.add(() => tellView(controller.view));
  const noteView = () => blocks.noteChart({ t: "view", bbox: chart.viewBbox() });
  chart.settled.addFirst(noteView);
  // A new size changes the box in view too, so it is noted as well as each settled view.
  chart.map.on("resize", noteView);
  // A worker that hangs or was ended by the system never says so.
  const pings = new WorkerPingWatch(
    (id) => workers.chart.post({ type: "chart-ping", id }),
    () => workers.chart.restart(),
  );
  // The compute worker has its own watch, so that either worker can be restarted without the
  // other.
  const computePings = new WorkerPingWatch(
    (id) => workers.compute.post({ type: "ping", id }),
    () => workers.compute.restart(),
  );
  // Both watches are driven by this one timer, every five seconds, with a clock that does not jump
  // when the device's time is set.
  setInterval(() => {
    for (const watch of [pings, computePings]) watch.tick(performance.now());
  }, PING_MS);
  workers.chart.onMessage((answer) => {
    // Pongs end here. Every other answer goes to the controller, frame errors included, which are
    // noted as a failure besides.
    if (answer.type === "chart-pong") pings.answered(answer.id);
    else controller.receive(answer);
    if (answer.type === "chart-frame-error") noteFailure(answer.message);
  });
  workers.chart.onRestart(() => {
    // The new worker never got the pings sent to the old one, so waiting for their answers would
    // make it look hung.
    pings.reset();
    controller.workerLost();
  });
  // The chart worker reads through this one: what it waited for will not come.
  workers.compute.onRestart(() => {
    computePings.reset();
    // Only the controller is told; the chart worker itself is not restarted here.
    controller.workerLost();
  });
  whenMemoryShort(() => layer.letGo());
  // Each worker finds out by itself what it can do without while it is at work.
  whenMemoryShort(() => tellBoth(workers, { type: "memory-short" }), true);
  onCollectGarbage(() => tellBoth(workers, { type: "collect-garbage" }));
  watchSight();
  let isFirst = true;
  workers.compute.onMessage((answer) => {
    if (answer.type === "pong") computePings.answered(answer.id);
    if (answer.type === "view-hazards") controller.view.setHazardsOwed(answer.owed);
    // A release needs both a version and a manifest. An answer without them changes nothing and
    // does not use up `isFirst`.
    if (answer.type !== "manifest" || answer.version === null || !answer.manifest) return;
    // One region with `enc` is enough.
    chart.setOfficialKnown(answer.manifest.regions.some(({ enc }) => enc !== undefined));
    // The paper is forgotten before the controller takes the new release, so that no sheet of the
    // old one is kept. `paper` is a constant declared further down: this line must not run before
    // that declaration, or it throws.
    paper.forget();
    controller.setRelease(answer.version, answer.manifest, isFirst, answer.why);
    // True for the first usable manifest only; later ones reach the controller as a change of
    // release.
    isFirst = false;
  });
  const paper = new PaperLayer({
    lacksData: () => controller.view.lacksData,
    known: ({ z, x, y }, signal) => {
      // Read at each request, so a tile is asked for in the look the chart has then, night
      // included.
      const style = chart.chartStyle;
      return controller.tiles.paper({ sheet: "", z, x, y, night: style.night }, tileCamera(z, x, y), style, signal);
    },
  });
  chart.add({
    name: "paper",
    addLayers: (host) => host.addLayer(paper),
    // Pictures from the air are on no paper.
    recolour: ({ theme, traditional, cover }) => paper.setLook(traditional && cover === "none", theme),
  });
  // The first view is noted here, without waiting for the chart to settle, and only then is the
  // controller attached.
  chart.onReady(() => {
    noteView();
    controller.attach((hear) => chart.settled.addFirst(hear));
  });
  publishForDebugging({ depthChart: layer, chartLogs: controller.logs });
}

/**
 * Both workers get the same message, since each holds memory of its own.
 */
function tellBoth({ chart, compute }: ChartWorkers, message: { type: "memory-short" | "collect-garbage" }): void {
  chart.post(message);
  compute.post(message);
}
