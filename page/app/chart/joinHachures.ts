// Joins the hills of the traditional look with the worker that traces them.
import type { ChartWorkerMessage, ReliefHostAnswer } from "../../../src/chart/chartMessages.ts";
import type { ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { whenMemoryShort } from "../../../src/data/tiles/memoryShort.ts";
import { WorkerPingWatch } from "../../chart/compute/workerPingWatch.ts";
import { TileRequests } from "../../chart/controller/tileRequests.ts";
import { tileCamera } from "../../chart/depth/mapCamera.ts";
import { publishForDebugging } from "../../chart/map/debugChip.ts";
import { HachureLayer } from "../../chart/relief/hachureLayer.ts";
import { diaryRow } from "../../diagnostics/diary.ts";
import { deviceMemoryGiB } from "../../run/deviceMemory.ts";
import { onCollectGarbage } from "../../run/memorySignals.ts";
import { PageWorker } from "../../run/pageWorker.ts";
import { workerName } from "../../start/earlyChart.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * A recolour of the chart settles whether hills are wanted, and the relief host is started at the
 * first moment that allows it and then kept. The host holds one message port to the compute worker
 * and one to the chart worker; when one of the three restarts, the channels it had an end of are
 * made anew. The layer asks for its plates through a source that makes relief tile requests of
 * them, and the host's frames come back into the same requests. Pings run beside this and restart
 * a host when the watch over it calls for that.
 */
type ReliefHost = PageWorker<ChartWorkerMessage<MessagePort>, ReliefHostAnswer>;

const PING_MS = 5000;

interface HachureOptions {
  /** The page is there to look at. */
  readonly viewOnly?: boolean;
  /** Whose data blocks it reads. */
  readonly profile?: string;
}

export function joinHachures(
  { chart, depth, workers }: Pick<ChartScreen, "chart" | "depth" | "workers">,
  { viewOnly = false, profile = "" }: HachureOptions = {},
): HachureLayer {
  const layer = new HachureLayer(depth, { viewOnly });
  let host: ReliefHost | undefined;
  // False until the first recolour, so an image shown before that starts no worker.
  let isOn = false;
  // Called from both a newly shown depth image and a recolour, as either condition may be met
  // last. Once a host exists, ??= keeps it and further calls do nothing.
  const startHost = () => {
    // Without the depth chart's land no hills are seen: whoever comes to look is shown that first.
    if (isOn && (!viewOnly || depth.shownCamera())) host ??= startReliefHost(workers, layer, profile);
  };
  depth.shownImages.add(startHost);
  chart.add({
    name: "hachures",
    addLayers: (map) => map.addLayer(layer),
    recolour: ({ theme, traditional, cover }) => {
      // Pictures from the air show the hills themselves.
      isOn = traditional && cover === "none";
      // Comes after isOn is set, because startHost reads it.
      startHost();
      layer.setTheme(theme);
      layer.setOn(isOn);
    },
  });
  workers.compute.onMessage((answer) => {
    if (answer.type === "manifest" && answer.version !== null) layer.setReliefRelease(answer.version);
  });
  whenMemoryShort(() => layer.letGo(), true);
  // The host is looked up when memory runs short, not now: before one is started there is nobody
  // to tell.
  whenMemoryShort(() => host?.post({ type: "memory-short" }), true);
  onCollectGarbage(() => host?.post({ type: "collect-garbage" }));
  publishForDebugging({ hachures: layer });
  return layer;
}

function startReliefHost(workers: ChartScreen["workers"], layer: HachureLayer, profile: string): ReliefHost {
  const host: ReliefHost = new PageWorker(
    () =>
      new Worker(new URL("../../../workers/relief/reliefHost.ts", import.meta.url), {
        type: "module",
        name: workerName("relief-host") + profile,
      }),
  );
  let lastId = 0;
  const post = (message: ChartWorkerMessage<MessagePort>) => host.post(message);
  // The count lives outside the worker and runs on over its restarts, so no two requests share an
  // id.
  const nextId = () => {
    lastId += 1;
    return lastId;
  };
  const tiles = new TileRequests(nextId, post);
  const pings = new WorkerPingWatch(
    (id) => post({ type: "chart-ping", id }),
    () => host.restart(),
  );
  setInterval(() => pings.tick(performance.now()), PING_MS);
  host.onMessage((answer) => {
    if (answer.type === "chart-pong") pings.answered(answer.id);
    else if (answer.type === "relief-archive-read") diaryRow("relief-archive", "web-ui", answer.read);
    else if (answer.type === "chart-frame" || answer.type === "chart-frame-error") tiles.receive(answer);
  });

  // Posting transfers a port away from this page, so ports can't be kept for a second use and each
  // join makes a new channel.
  const joinData = () => {
    const { port1, port2 } = new MessageChannel();
    const room = deviceMemoryGiB();
    workers.compute.post({ type: "chart-data-port", port: port1, client: "relief" }, [port1]);
    // An unknown memory size is left out of the message instead of being sent as null.
    host.post({ type: "chart-data-port", port: port2, ...(room !== null && { room }) }, [port2]);
  };
  const joinGates = () => {
    const { port1, port2 } = new MessageChannel();
    workers.chart.post({ type: "relief-gate-port", port: port1 }, [port1]);
    host.post({ type: "relief-gate-port", port: port2 }, [port2]);
  };
  joinData();
  joinGates();
  workers.chart.onRestart(joinGates);
  workers.compute.onRestart(() => {
    // The port goes first: messages to the host keep their order, so a request that is sent again
    // after this finds the new channel there.
    joinData();
    tiles.lost();
  });
  // Both channels lost their end in the old host, though the compute and chart workers run on, so
  // both are joined again before the open requests are dealt with.
  host.onRestart(() => {
    pings.reset();
    joinData();
    joinGates();
    tiles.lost();
  });

  layer.setSource(async ({ spec, focus, have, signal, onPlate }) => {
    const options = { focus, have: { plates: have }, onPlate };
    const { level, stages } = await tiles.relief(
      spec,
      tileCamera(spec.zr, spec.tx, spec.ty, spec.dpr),
      STYLE,
      signal,
      options,
    );
    // An answer without a level gives null here, while its stages are still passed on.
    return { level: level?.cov ?? null, stages };
  });
  return host;
}

/** Hills are the same for everybody, whatever their water and their units. */
const STYLE: ChartStyle = { night: false, engraved: true, cover: "chart", shiftM: 0, shallowM: 0, draftM: 0 };
