// Joins the parts of the chart screen. Each part joins in a step of its own; one that fails leaves the others standing.
import "../chart/chart.css";
import type { LatLon } from "../../src/geo.ts";
import { t } from "../../src/i18n/index.ts";
import { AnchorOverlay } from "../chart/anchor/anchorOverlay.ts";
import { DepthChartLayer } from "../chart/depth/depthChartLayer.ts";
import type { FollowMode } from "../chart/follow/followMode.ts";
import { followTool } from "../chart/follow/followTool.ts";
import { NorthUp } from "../chart/follow/northUp.ts";
import { zoomTools } from "../chart/follow/zoomTools.ts";
import { ChartContextMenu, type ChartMenuEntry } from "../chart/frame/contextMenu.ts";
import { FrameScheduler } from "../chart/frame/frameScheduler.ts";
import { type FrameStep, frameTick } from "../chart/frame/frameTick.ts";
import { ShownBoat } from "../chart/frame/shownBoat.ts";
import { mountMapCredits } from "../chart/hud/mapCredits.ts";
import { ChartMap } from "../chart/map/chartMap.ts";
import { OwnVessel } from "../chart/ownShip/ownVessel.ts";
import { readSavedView } from "../chart/renderer/savedView.ts";
import { isWatching } from "../core/coreHandle.ts";
import { MainBar } from "../layout/mainBar.ts";
import { TaskPanel } from "../layout/tasks.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { AisPicture } from "../model/aisPicture.ts";
import { CoreSettings } from "../model/coreSettings.ts";
import type { InstrumentLink } from "../model/instruments/instrumentLink.ts";
import { PageSettings } from "../model/pageSettings.ts";
import { PagePositions } from "../model/position/pagePositions.ts";
import { whatsNew } from "../notices/whatsNew.ts";
import { type NamedStep, runSteps } from "../run/namedSteps.ts";
import { AccountPage } from "../screens/account/pages/accountPage.ts";
import { calloutsTool } from "../screens/instruments/calloutsTool.ts";
import { CalibrationBox } from "../screens/settings/calibrationBox.ts";
import { MenuPages } from "../screens/settings/menuPages.ts";
import type { ChartWorkers } from "../start/earlyChart.ts";
import { joinAboard } from "./joinAboard.ts";
import { joinBoat } from "./joinBoat.ts";
import { joinChartAnchor } from "./joinChartAnchor.ts";
import { type ComputeLink, joinComputeWorker } from "./joinComputeWorker.ts";
import { joinDepthChart } from "./joinDepthChart.ts";
import { joinInstruments } from "./joinInstruments.ts";
import { joinLook, joinSettingPages } from "./joinSettingPages.ts";
import type { PageRecords } from "./pageRecords.ts";
import type { ScreenParts } from "./plainScreen.ts";

/** What the application hands over. */
interface GivenParts extends ScreenParts {
  readonly records: PageRecords;
  readonly workers: ChartWorkers;
}

/** What is there on every device, also where no chart can be drawn. */
interface PageParts extends GivenParts {
  readonly settings: PageSettings;
  readonly positions: PagePositions;
  readonly calibration: CalibrationBox;
  readonly instruments: InstrumentLink;
  readonly tasks: TaskPanel;
  readonly mainBar: MainBar;
  readonly menu: MenuPages;
}

/** What the chart's steps find, and what they add to. */
export interface ChartScreen extends PageParts {
  readonly chart: ChartMap;
  readonly depth: DepthChartLayer;
  readonly boat: ShownBoat;
  readonly vessel: OwnVessel;
  readonly anchor: AnchorOverlay;
  readonly compute: ComputeLink;
  readonly follow: FollowMode;
  readonly frames: FrameScheduler;
  /** Run on each display frame, in this order. */
  readonly frameSteps: FrameStep[];
  /** When something that a part shows changes by its age: wall-clock milliseconds in and out. */
  readonly nextChanges: ((nowMs: number) => number)[];
  /** What the chart's menu offers at a place, in this order. */
  readonly menuEntries: ((at: LatLon) => readonly ChartMenuEntry[])[];
}

/** The watch depends on these: none of them may need the chart. */
const PAGE_STEPS: readonly NamedStep<PageParts>[] = [
  { name: "settings of the watch", run: joinSettings },
  { name: "positions", run: ({ positions }) => positions.start() },
  { name: "look", run: joinLook },
  { name: "pages of settings", run: joinSettingPages },
  { name: "account", run: joinAccount },
  { name: "changes", run: ({ menu }) => menu.add(whatsNew.menuPage) },
];

const CHART_STEPS: readonly NamedStep<ChartScreen>[] = [
  { name: "theme", run: ({ chart, theme }) => theme.onChange(() => chart.setTheme(theme.theme)) },
  { name: "look of the chart", run: joinChartPrefs },
  { name: "depth chart", run: joinDepths },
  { name: "boat", run: joinBoat },
  { name: "camera", run: ({ layout, follow }) => layout.onFitted(() => follow.fitted()) },
  { name: "anchoring", run: joinChartAnchor },
  { name: "aboard", run: joinAboard },
  { name: "menu", run: ({ mainBar, menu }) => mainBar.add(menu.button) },
  { name: "menu of the chart", run: joinMenu },
  { name: "credits", run: ({ chart, layout }) => mountMapCredits(chart, layout) },
  { name: "frames", run: ({ frames, watch }) => watch.core.onWatchState(() => frames.wake()) },
];

function joinSettings({ settings, watch, layout, status }: PageParts): void {
  const { core, speaker } = watch;
  const told = new CoreSettings(core, settings, speaker);
  new AisPicture(core, settings);
  layout.mount("rail", calloutsTool({ core, speaker, status, set: (on) => told.setCallouts(on) }), "callouts");
}

function joinAccount({ menu, tasks, watch }: PageParts): void {
  const leave = () => tasks.close();
  menu.add(new AccountPage({ account: accountStore, isWatching: () => isWatching(watch.core), leave }).menuPage);
}

function joinChartPrefs({ chart, settings }: ChartScreen): void {
  const apply = () => {
    const { units, basemap, landShade, layers } = settings.prefs;
    chart.feet = units.length !== "m";
    chart.setBasemap(basemap);
    chart.setLandShade(landShade);
    chart.setLayerVisible("contours", layers.contours !== false);
  };
  chart.onReady(apply);
  settings.onChange(apply);
}

function joinDepths({ chart, depth, workers, compute }: ChartScreen): void {
  joinDepthChart(chart, depth, workers, ({ warning: text, isFailing: isTrying }) =>
    compute.setChartWarning(text ? { text, isTrying } : null),
  );
}

function joinMenu({ chart, menuEntries }: ChartScreen): void {
  const menu = new ChartContextMenu();
  document.body.append(menu.root);
  const open = (at: LatLon, x: number, y: number) => {
    const entries = menuEntries.flatMap((entriesAt) => entriesAt(at));
    if (entries.length > 0) menu.open(x, y, entries);
  };
  chart.press.onContextMenu = (at, { x, y }) => open(at, x, y);
  // Fingers have no other button.
  chart.press.onLongPress = (at, _, { clientX, clientY }) => open(at, clientX, clientY);
  menu.onReopen = (x, y) => open(chart.press.placeAt({ x, y }), x, y);
}

/** Null where the browser can't draw a chart: the rest of the page goes on. */
export function mountChartScreen(given: GivenParts): ChartScreen | null {
  const { watch, status } = given;
  const settings = new PageSettings({
    crewEdit: ({ settings: values, ...edit }) => watch.core.command({ type: "crew.vessel", ...edit, values }),
  });
  const positions = new PagePositions({ core: watch.core, settings, theme: given.theme, track: given.records.track });
  const instruments = joinInstruments(watch, settings);
  const tasks = new TaskPanel(given.layout);
  const mainBar = new MainBar(given.layout.parts.foot);
  const own = { settings, positions, instruments, tasks, mainBar, calibration: new CalibrationBox() };
  const parts = { ...given, ...own, menu: new MenuPages(tasks) };
  runSteps("chart screen", PAGE_STEPS, parts);
  try {
    const screen = makeChart(parts);
    runSteps("chart screen", CHART_STEPS, screen);
    return screen;
  } catch (error) {
    console.error("chart:", error);
    status.show("chart", t("chart.noMap"), "error");
    given.layout.mount("rail", parts.menu.tool(), "menu");
    return null;
  }
}

function makeChart(parts: PageParts): ChartScreen {
  const { layout, watch, theme } = parts;
  const container = document.createElement("div");
  // The layout looks there for what covers the chart.
  container.id = "map";
  container.className = "qm-chart";
  container.dataset.ui = "chart";
  document.body.prepend(container);
  const isFirstStart = readSavedView() === null;
  const depth = new DepthChartLayer();
  const chart = new ChartMap(container, theme.theme, { depth });

  for (const tool of zoomTools(chart.map)) layout.mount("rail", tool, "zoom");
  const tool = followTool(() => follow.cycle(watch.core.watchState?.instruments?.position ?? null));
  layout.mount("rail", tool.root, "follow");
  const follow = new NorthUp({
    map: chart.map,
    openChart: () => layout.openChartPadding(),
    onMode: (mode) => tool.show(mode !== "free"),
  });
  if (isFirstStart) follow.resume();

  const frameSteps: FrameStep[] = [];
  const nextChanges: ChartScreen["nextChanges"] = [];
  const frames = new FrameScheduler({
    frame: (timeMs, input) => frameTick(frameSteps, { timeMs, input }),
    due: (nowMs) => {
      const wallMs = Date.now();
      return nowMs + Math.min(...nextChanges.map((next) => next(wallMs))) - wallMs;
    },
    polled: () => false,
  });
  const boat = new ShownBoat();
  const vessel = chart.add(new OwnVessel());
  const anchor = chart.add(
    new AnchorOverlay(
      (point) => vessel.isAt(point),
      () => layout.openChartPadding(),
    ),
  );
  const compute = joinComputeWorker({
    ...{ chart, boat, settings: parts.settings, status: parts.status },
    core: watch.core,
    worker: parts.workers.compute,
    isFollowing: () => follow.mode !== "free",
    heard: () => frames.wake(false),
  });
  const drawn = { chart, depth, boat, vessel, anchor, compute };
  return { ...parts, ...drawn, follow, frames, frameSteps, nextChanges, menuEntries: [] };
}
