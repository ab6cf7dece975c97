// Starts the workers of the chart's data before the application itself is fetched: they read meanwhile.
import type { ChartWorkerAnswer, ChartWorkerMessage } from "../../src/chart/chartMessages.ts";
import type { ChartCamera } from "../../src/chart/style/chartStyle.ts";
import type { ComputeWorkerAnswer, ComputeWorkerMessage } from "../../src/compute/computeMessages.ts";
import { type Bbox, DEG } from "../../src/geo.ts";
import { readSavedView, type SavedView } from "../chart/renderer/savedView.ts";
import { deviceMemoryGiB } from "../run/deviceMemory.ts";
import { PageWorker } from "../run/pageWorker.ts";
import { wordsForWorkers } from "./pageWords.ts";
import { runBlockHost } from "./runBlockHost.ts";

export type ComputeWorker = PageWorker<ComputeWorkerMessage<MessagePort>, ComputeWorkerAnswer>;
export type ChartWorker = PageWorker<ChartWorkerMessage<MessagePort>, ChartWorkerAnswer>;

export interface ChartWorkers {
  /** Judges depths and anchorages, and reads the chart's tiles for all. */
  readonly compute: ComputeWorker;
  /** Paints the depth chart. */
  readonly chart: ChartWorker;
}

let started: ChartWorkers | undefined;

/** Once for each page. `profile`: whose data blocks it reads. */
export function startEarlyChart(profile = ""): ChartWorkers {
  if (started) return started;
  runBlockHost(profile);
  const compute: ComputeWorker = new PageWorker(
    () =>
      new Worker(new URL("../../workers/compute/computeWorker.ts", import.meta.url), {
        type: "module",
        name: workerName("compute") + profile,
      }),
  );
  const chart: ChartWorker = new PageWorker(
    () =>
      new Worker(new URL("../../workers/chart/chartWorker.ts", import.meta.url), {
        type: "module",
        name: workerName("chart") + profile,
      }),
  );
  started = { compute, chart };
  for (const worker of [compute, chart]) worker.onRestart(() => joinPorts({ compute, chart }));
  compute.onRestart(() => compute.post(wordsForWorkers()));
  joinPorts(started);
  // Whoever opens a link is to see something else than his own chart's last view.
  const view = profile === "" ? readSavedView() : null;
  if (view) {
    const camera = cameraOf(view);
    chart.post({ type: "chart-early", cam: camera });
    compute.post({ type: "view-early", bbox: boxOf(camera) });
  }
  return started;
}

/** The application takes over what was started for it, worded in the user's language. */
export function takeEarlyWorkers(profile = ""): ChartWorkers {
  const workers = startEarlyChart(profile);
  workers.compute.post(wordsForWorkers());
  return workers;
}

/** Lets the chart worker read its tiles from the compute worker. New ports take the place of earlier ones. */
export function joinPorts({ compute, chart }: ChartWorkers): void {
  const { port1, port2 } = new MessageChannel();
  const room = deviceMemoryGiB();
  compute.post({ type: "chart-data-port", port: port1, client: "chart" }, [port1]);
  chart.post({ type: "chart-data-port", port: port2, ...(room !== null && { room }) }, [port2]);
}

/** "?workerSlow=4" shows the page as a slow device has it. */
export function workerName(name: string): string {
  const factor = Number(new URLSearchParams(location.search).get("workerSlow"));
  return factor > 1 ? `${name};workerSlow=${factor}` : name;
}

/** The chart lies under the whole window. */
function cameraOf({ lon, lat, zoom }: SavedView): ChartCamera {
  const { innerWidth: cssWidth, innerHeight: cssHeight, devicePixelRatio: dpr } = window;
  const size = { width: Math.round(cssWidth * dpr), height: Math.round(cssHeight * dpr), cssWidth, cssHeight };
  return { lon, lat, zoom, bearing: 0, ...size, dpr };
}

function boxOf({ lon, lat, zoom, cssWidth, cssHeight }: ChartCamera): Bbox {
  const degPerPx = 360 / 2 ** (zoom + 9);
  const halfWidth = (degPerPx * cssWidth) / 2;
  const halfHeight = ((degPerPx * cssHeight) / 2) * Math.cos(lat * DEG);
  return [lon - halfWidth, lat - halfHeight, lon + halfWidth, lat + halfHeight];
}
