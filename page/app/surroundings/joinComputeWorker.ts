// Joins the page with its compute worker: the anchorages of the view, depths at single points, and what the chart lacks.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { LatLon } from "../../../src/geo.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { BoatFixSender } from "../../chart/compute/boatFixSender.ts";
import { BoatTide, tideStateOf } from "../../chart/compute/boatTide.ts";
import { ComputeRequests } from "../../chart/compute/computeRequest.ts";
import { DepthProbes } from "../../chart/compute/depthProbes.ts";
import { BoatWindowMirror, OwnFixProbe } from "../../chart/compute/ownFixProbe.ts";
import { onComputeWorkerMessage, type WorkerRoutes } from "../../chart/compute/workerRoutes.ts";
import type { ChartWarning } from "../../chart/frame/chartWarnings.ts";
import type { ShownBoat } from "../../chart/frame/shownBoat.ts";
import type { ChartMap } from "../../chart/map/chartMap.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import type { ShownTime } from "../../model/shownTime.ts";
import { keptTideAt, keptTideFirst } from "../../model/tide/keptTide.ts";
import { newTideLookup, tideRetryMs } from "../../model/tide/newTideLookup.ts";
import { tideTimeOf } from "../../model/tide/tideTime.ts";
import { ViewTide } from "../../model/tide/viewTide.ts";
import { WorkerTides } from "../../model/tide/workerTides.ts";
import type { ComputeWorker } from "../../start/earlyChart.ts";
import { showAwaitedWater } from "./awaitedWater.ts";
import { showChartDataLine } from "./chartDataLine.ts";

const PARAMS_MS = 220;
/** A finger that looks ahead moves on: the anchorages follow once it rests. */
const PREVIEW_MS = 300;
/** A page that opens has the boat's position after so long, or goes on without it. */
const FIRST_POSITION_MS = 15_000;
/** The water rises and falls: so often the view is worked out anew. */
const TIDE_GOES_ON_MS = 300_000;

interface ComputeLinkParts {
  readonly worker: ComputeWorker;
  readonly core: CoreHandle;
  readonly chart: ChartMap;
  readonly settings: PageSettings;
  readonly status: StatusStack;
  readonly isFollowing: () => boolean;
  readonly boat: ShownBoat;
  readonly shownTime: ShownTime;
  readonly openInstruments: () => void;
  /** Something came that may have to be drawn. */
  readonly heard: () => void;
}

export interface ComputeLink {
  readonly probes: DepthProbes;
  readonly ownFix: OwnFixProbe;
  readonly requests: ComputeRequests;
  readonly tides: WorkerTides;
  /** What the release has charts of; null while none was read. */
  readonly charts: BathyRegistry | null;
  readonly chartsChanged: Listeners<void>;
  /** What the depth chart itself lacks joins the line of warnings. */
  setChartWarning(warning: ChartWarning | null): void;
  /** Of a proposed anchor; a newer question takes the place of an older one. */
  probeAnchor(at: LatLon, tide: TideState, answer: (answer: ProbeAnswer) => void, again: () => void): void;
  cancelAnchorProbe(): void;
}

export function joinComputeWorker(parts: ComputeLinkParts): ComputeLink {
  const { worker, core, chart, settings, shownTime } = parts;
  const params = () => settings.params;
  const startedAt = performance.now();
  let registry: BathyRegistry | null = null;
  let release: string | null = null;
  const chartsChanged = new Listeners<void>();

  /** A boat that lies at anchor looks for no place. */
  const isAnchored = () => core.watchState?.armed?.anchor === true;
  const wantsHeat = () => settings.prefs.layers.heat !== false && !isAnchored();
  const tideMs = tideTimeOf(core);
  const { lng, lat } = chart.map.getCenter().wrap();
  const tides = new WorkerTides(worker);
  const viewTide = new ViewTide({ lon: lng, lat });
  const keptTide = keptTideAt(lng, lat);
  if (keptTide !== undefined) viewTide.applyModel(keptTide, tideMs(Date.now()));
  const probes = new DepthProbes(worker, () => {
    const { model, state } = viewTide;
    return model ? tideStateOf({ state: "known", model }, tideMs(Date.now())) : state;
  });
  const sender = new BoatFixSender(worker);
  const mirror = new BoatWindowMirror();
  const requests = new ComputeRequests({
    port: worker,
    chart,
    tide: viewTide,
    preview: () => shownTime.preview,
    tideModelAt: keptTideFirst(tides.modelAt),
    tideMs,
    tideRetryMs,
    params,
    wantsHeat,
    isFollowing: parts.isFollowing,
    isBoatAwaited: () =>
      parts.isFollowing() && parts.boat.place === null && performance.now() - startedAt < FIRST_POSITION_MS,
    release: () => release,
  });
  // With the first depths, which are being read: asked for by a chart that is ready, it would come after them.
  if (keptTide === undefined) void requests.readFirstTide();
  const ownFix: OwnFixProbe = new OwnFixProbe({
    nextId: () => probes.nextId(),
    sender,
    mirror,
    params,
    tide: newTideLookup(tides, () => ownFix.probeAgain(), "boat"),
    tideMs,
    boatTide: new BoatTide(core),
    registry: () => registry,
    boat: () => parts.boat.place,
    depth: () => core.watchState?.depth ?? null,
  });

  showAwaitedWater(parts, requests, viewTide);
  shownTime.onChange(() => requests.schedule(PREVIEW_MS));
  const setChartWarning = showChartDataLine(parts, requests, viewTide);

  const routes: WorkerRoutes = {
    "chart-result": (answer) => requests.takeResult(answer),
    "heat-result": (answer) => requests.takeHeat(answer),
    "chart-current": ({ id }) => requests.takeCurrent(id),
    error: ({ id, message }) => requests.takeError(id, message),
    tide: (answer) => tides.take(answer),
    probeResult: (answer) => probes.take(answer),
    "lowconf-at": (answer) => probes.takeSurface(answer),
    manifest: ({ version, manifest }) => {
      const isNew = version !== release;
      release = version;
      registry = manifest;
      if (isNew) chartsChanged.tell();
      if (manifest) chart.setDepthCredit(manifest.attribution);
      if (isNew && version !== null) requests.schedule(0);
    },
    // Only with all of them is there a heat map: the first request about new waters comes too early for it.
    "hazards-updated": () => requests.schedule(0),
    "fix-window": (answer) => {
      mirror.take(answer);
      ownFix.probeAgain();
    },
    "boat-fix-kept": ({ id, error }) => sender.kept(id, error),
    "boat-window": ({ id }) => probes.windowChanged(id),
    "tiles-reachable": () => {
      probes.tilesReachable();
      requests.schedule(0);
    },
  };
  onComputeWorkerMessage(worker, routes, parts.heard);
  worker.onRestart(() => {
    sender.workerRestarted();
    probes.workerRestarted();
    requests.schedule(0);
  });

  const showHeat = () => chart.setLayerVisible("heat", wantsHeat());
  chart.onReady(() => {
    showHeat();
    requests.schedule(0);
  });
  chart.map.on("moveend", () => requests.viewMoved());
  let wasAnchored = false;
  core.onWatchState(() => {
    if (isAnchored() === wasAnchored) return;
    wasAnchored = !wasAnchored;
    showHeat();
    requests.schedule(0);
  });
  settings.onChange(() => {
    showHeat();
    requests.schedule(PARAMS_MS);
    ownFix.probeAgain();
  });
  setInterval(() => {
    if (document.visibilityState === "visible") requests.schedule(0);
  }, TIDE_GOES_ON_MS);

  return {
    probes,
    ownFix,
    requests,
    tides,
    get charts() {
      return registry;
    },
    chartsChanged,
    setChartWarning,
    probeAnchor: ({ lon, lat }, tide, answer, again) =>
      probes.ask("anchor", { lon, lat, boat: "anchor", params: params(), tide }, answer, again),
    cancelAnchorProbe: () => {
      probes.drop("anchor");
      worker.post({ type: "boat-window-release", id: "anchor" });
    },
  };
}
