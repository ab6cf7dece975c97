// Joins the parts of the chart screen. Each part joins in a step of its own; one that fails leaves the others standing.
import "./chart/chart.css";
import type { LatLon } from "../src/geo.ts";
import type { FollowMode } from "./chart/follow/followMode.ts";
import { followTool } from "./chart/follow/followTool.ts";
import { NorthUp } from "./chart/follow/northUp.ts";
import { ChartContextMenu, type MenuEntry } from "./chart/frame/contextMenu.ts";
import { FrameScheduler } from "./chart/frame/frameScheduler.ts";
import { type FrameStep, frameTick } from "./chart/frame/frameTick.ts";
import { ChartMap } from "./chart/map/chartMap.ts";
import { OwnShipMark } from "./chart/ownShip/ownShipMark.ts";
import { readSavedView } from "./chart/renderer/createChartMap.ts";
import type { PageWatch } from "./core/openWatch.ts";
import type { PageLayout } from "./layout/pageLayout.ts";
import type { ThemeMode } from "./platform/themeMode.ts";
import { AisPicture } from "./screens/ais/aisPicture.ts";
import { CoreSettings } from "./screens/settings/coreSettings.ts";
import { PageSettings } from "./screens/settings/pageSettings.ts";
import { startDataBlocks } from "./start/dataBlocks.ts";

/** What the steps find, and what they add to. */
export interface ChartScreen {
  readonly layout: PageLayout;
  readonly watch: PageWatch;
  readonly theme: ThemeMode;
  readonly settings: PageSettings;
  readonly chart: ChartMap;
  readonly follow: FollowMode;
  readonly frames: FrameScheduler;
  /** Run on each display frame, in this order. */
  readonly frameSteps: FrameStep[];
  /** When something that a part shows changes by its age: wall-clock milliseconds in and out. */
  readonly nextChanges: ((nowMs: number) => number)[];
  /** What the chart's menu offers at a place, in this order. */
  readonly menuEntries: ((at: LatLon) => readonly MenuEntry[])[];
}

/**
 * The name appears in the console when the step fails.
 */
type JoinStep = readonly [name: string, join: (screen: ChartScreen) => void];

/**
 * Run from first to last by `mountChartScreen`, once the whole screen object exists. The functions
 * named here stand further down, which works because function declarations are hoisted.
 */
const STEPS: readonly JoinStep[] = [
  ["settings of the watch", joinSettings],
  ["theme", ({ chart, theme }) => theme.onChange(() => chart.setTheme(theme.theme))],
  ["own ship", joinOwnShip],
  ["camera", ({ layout, follow }) => layout.onFitted(() => follow.fitted())],
  ["menu", joinMenu],
  ["frames", ({ frames, watch }) => watch.core.onWatchState(() => frames.wake())],
];

function joinSettings({ settings, watch }: ChartScreen): void {
  // Neither object is kept here: they are built for what they join to the core and the settings
  // themselves.
  new CoreSettings(watch.core, settings);
  new AisPicture(watch.core, settings);
}

function joinOwnShip({ chart, watch, follow, frameSteps }: ChartScreen): void {
  const ship = chart.add(new OwnShipMark());
  frameSteps.push({
    name: "own ship",
    run: ({ input }) => {
      // Read anew in each frame, so the mark and the follow mode work from the same, latest state.
      // Until there are instruments, neither of them is touched.
      const instruments = watch.core.watchState?.instruments;
      if (!input || !instruments) return false;
      ship.show(instruments);
      return follow.frame(instruments.position ?? null, instruments.motion?.cogTrueDeg ?? null, null);
    },
  });
}

function joinMenu({ chart, menuEntries }: ChartScreen): void {
  const menu = new ChartContextMenu();
  document.body.append(menu.root);
  const open = (at: LatLon, x: number, y: number) => {
    // Asked on each opening, so entries that a part adds later count too. Where no part offers
    // anything, no menu opens.
    const entries = menuEntries.flatMap((entriesAt) => entriesAt(at));
    if (entries.length > 0) menu.open(x, y, entries);
  };
  chart.press.onContextMenu = (at, { x, y }) => open(at, x, y);
  // A reopening brings only a spot on the screen, so the place under it is looked up anew; the
  // chart may have moved since.
  menu.onReopen = (x, y) => open(chart.placeAt(x, y), x, y);
}

/**
 * The order matters: container, chart, tool, follow mode, then the lists and the scheduler, and
 * the join steps last, since they take all of these from the finished object.
 */
export function mountChartScreen(layout: PageLayout, watch: PageWatch, theme: ThemeMode): ChartScreen {
  startDataBlocks();
  const container = document.createElement("div");
  container.className = "qm-chart";
  container.dataset.ui = "chart";
  document.body.prepend(container);
  // Asked before the chart exists, so that nothing the chart may save can pass for a view from an
  // earlier visit.
  const isFirstStart = readSavedView() === null;
  const chart = new ChartMap(container, theme.theme);

  // Tool and follow mode need each other. The tool comes first, so that `onMode` finds it at once;
  // its own callback names `follow`, which is declared below, and so must not run before that
  // line.
  const tool = followTool(() => follow.cycle(watch.core.watchState?.instruments?.position ?? null));
  layout.mount("rail", tool.root, "follow");
  const follow = new NorthUp({
    map: chart.map,
    openChart: () => layout.openChartPadding(),
    onMode: (mode) => tool.show(mode !== "free"),
  });
  // A first start follows from the beginning; with a saved view this call is left out.
  if (isFirstStart) follow.resume();

  // The scheduler's callbacks and the screen share these very arrays. Parts have to push into
  // them; a new array in their place would not be seen.
  const frameSteps: FrameStep[] = [];
  const nextChanges: ChartScreen["nextChanges"] = [];
  const frames = new FrameScheduler({
    frame: (timeMs, input) => frameTick(frameSteps, { timeMs, input }),
    due: (nowMs) => {
      const wallMs = Date.now();
      // Turns wall-clock time into the scheduler's own: with `nowMs` 5,000, a wall clock of
      // 1,000,000 and the next change at 1,000,250, the answer is 5,250. With no entries
      // `Math.min` gives Infinity, so no change is ever due.
      return nowMs + Math.min(...nextChanges.map((next) => next(wallMs))) - wallMs;
    },
    polled: () => false,
  });
  const settings = new PageSettings({
    // The edit's `settings` go out under the name `values`; the rest of it is passed on as it is.
    crewEdit: ({ settings: values, ...edit }) => watch.core.command({ type: "crew.vessel", ...edit, values }),
  });
  const screen = { layout, watch, theme, settings, chart, follow, frames, frameSteps, nextChanges, menuEntries: [] };
  for (const [name, join] of STEPS) {
    // Caught for each step alone, so the later ones still run. What a failing step did before it
    // threw is not undone.
    try {
      join(screen);
    } catch (error) {
      console.error(`chart screen, ${name}:`, error);
    }
  }
  return screen;
}
