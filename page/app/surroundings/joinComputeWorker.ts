// Joins the page with its compute worker: the anchorages of the view, depths at single points, and what the chart lacks.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { BoatFixSender } from "../../chart/compute/boatFixSender.ts";
import { BoatTide, previewedTide, tideStateOf } from "../../chart/compute/boatTide.ts";
import { ComputeRequests } from "../../chart/compute/computeRequest.ts";
import { DepthProbes } from "../../chart/compute/depthProbes.ts";
import { BoatWindowMirror, OwnFixProbe } from "../../chart/compute/ownFixProbe.ts";
import { onComputeWorkerMessage, type WorkerRoutes } from "../../chart/compute/workerRoutes.ts";
import { type ChartWarning, chartWarningLine } from "../../chart/frame/chartWarnings.ts";
import { chartWaterOf } from "../../chart/frame/chartWater.ts";
import type { ShownBoat } from "../../chart/frame/shownBoat.ts";
import { TidePatience } from "../../chart/frame/tidePatience.ts";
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
import { queueFrameJob } from "../../run/frameJobs.ts";
import type { ComputeWorker } from "../../start/earlyChart.ts";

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
  const { worker, core, chart, settings, shownTime, status } = parts;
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

  let chartWarning: ChartWarning | null = null;
  const showWarnings = () => {
    const isBoatUnknown = parts.boat.place === null;
    // The painter sees that nothing is charted here before the first depths are worked out.
    const isUnanswered = requests.stats === null && requests.failure === null;
    const isBlank = isBoatUnknown && isUnanswered && chartWarning?.isTrying === false;
    if (requests.isUncharted || isBlank) {
      const press = isBoatUnknown ? { title: t("menu.instruments"), run: parts.openInstruments } : null;
      status.show("chart data", t(isBoatUnknown ? "chart.whereIsBoat" : "chart.uncharted"), "warn", press);
      return;
    }
    const { stats, failure, withHazards } = requests;
    const data = failure === null ? null : { text: failure, isTrying: true };
    const facts = { data, stats, chart: chartWarning, withHazards, tide: viewTide.banner };
    const { text, level } = chartWarningLine(facts);
    status.show("chart data", text, level);
  };
  const tideNow = () => previewedTide(shownTime.preview, viewTide) ?? viewTide.state;
  const waterNow = () => chartWaterOf(settings.params, settings.prefs, tideNow(), shownTime.preview?.at ?? null);
  const showWater = () => {
    if (chart.ready && !patience.waitsFor(tideNow())) chart.setChartWater(waterNow());
  };
  const patience = new TidePatience(showWater);
  chart.awaitWater(waterNow());
  /** Waters that the known tide says nothing of are drawn with their own, as the first ones are. */
  const lookForOtherWaters = () => {
    const { lng: lon, lat } = chart.map.getCenter().wrap();
    if (!chart.ready || !viewTide.leftFor(chart.viewBbox(), { lon, lat })) return;
    patience.begin();
    chart.awaitWater(waterNow());
    showWater();
  };
  chart.onReady(() => {
    // The boat's position may have moved the chart meanwhile.
    lookForOtherWaters();
    showWater();
  });
  // Before anybody asks for their depths.
  chart.map.on("move", () => {
    if (!chart.map.isMoving()) lookForOtherWaters();
  });
  chart.settled.addFirst(lookForOtherWaters);
  shownTime.onChange(() => {
    queueFrameJob(showWater);
    requests.schedule(PREVIEW_MS);
  });
  requests.statsChanged.add(() => {
    showWater();
    showWarnings();
  });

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
  worker.onLost(() => tides.workerLost());
  worker.onRestart(() => {
    tides.workerRestarted();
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
    setChartWarning: (warning) => {
      chartWarning = warning;
      showWarnings();
    },
    probeAnchor: ({ lon, lat }, tide, answer, again) =>
      probes.ask("anchor", { lon, lat, boat: "anchor", params: params(), tide }, answer, again),
    cancelAnchorProbe: () => {
      probes.drop("anchor");
      worker.post({ type: "boat-window-release", id: "anchor" });
    },
  };
}
