// Joins the parts of the chart screen. Each part joins in a step of its own; one that fails leaves the others standing.
import "./chart/chart.css";
import { FrameScheduler } from "./chart/frame/frameScheduler.ts";
import { type FrameStep, frameTick } from "./chart/frame/frameTick.ts";
import { ChartMap } from "./chart/map/chartMap.ts";
import type { PageWatch } from "./core/openWatch.ts";
import type { PageLayout } from "./layout/pageLayout.ts";
import type { ThemeMode } from "./platform/themeMode.ts";
import { startDataBlocks } from "./start/dataBlocks.ts";

/** What the steps find, and what they add to. */
export interface ChartScreen {
  readonly layout: PageLayout;
  readonly watch: PageWatch;
  readonly theme: ThemeMode;
  readonly chart: ChartMap;
  readonly frames: FrameScheduler;
  /** Run on each display frame, in this order. */
  readonly frameSteps: FrameStep[];
  /** When something that a part shows changes by its age: wall-clock milliseconds in and out. */
  readonly nextChanges: ((nowMs: number) => number)[];
}

type JoinStep = readonly [name: string, join: (screen: ChartScreen) => void];

const STEPS: readonly JoinStep[] = [
  ["theme of the chart", ({ chart, theme }) => theme.onChange(() => chart.setTheme(theme.theme))],
  ["frames", ({ frames }) => frames.start()],
];

export function mountChartScreen(layout: PageLayout, watch: PageWatch, theme: ThemeMode): ChartScreen {
  startDataBlocks();
  const container = document.createElement("div");
  container.className = "qm-chart";
  container.dataset.ui = "chart";
  document.body.prepend(container);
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
  const chart = new ChartMap(container, theme.theme);
  const screen: ChartScreen = { layout, watch, theme, chart, frames, frameSteps, nextChanges };
  for (const [name, join] of STEPS) {
    try {
      join(screen);
    } catch (error) {
      console.error(`chart screen, ${name}:`, error);
    }
  }
  return screen;
}
