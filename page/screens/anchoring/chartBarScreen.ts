// A screen whose bar stands under the chart, in place of the task and the console, while the user works on the chart.
import type { Release } from "../../../storage/listeners.ts";
import { reworded } from "../../elements/view.ts";
import { BackStep } from "../../run/backStack.ts";
import type { FlowContext, PlacingScreen } from "./anchoringState.ts";
import { FLOW_TASK } from "./anchorTask.ts";

interface ChartBar {
  readonly root: HTMLElement;
  setSource(chip: HTMLElement | null): void;
}

export abstract class ChartBarScreen<Bar extends ChartBar> implements PlacingScreen {
  abstract readonly name: PlacingScreen["name"];
  abstract readonly title: string;
  isOpen = false;
  protected readonly flow: FlowContext;
  protected readonly bar: Bar;
  private readonly left: () => void;
  private readonly back = new BackStep(() => this.leave());
  private endRewording: Release = () => {};

  /** `left`: leads to where the user goes back to. */
  constructor(flow: FlowContext, bar: Bar, left: () => void = () => {}) {
    this.flow = flow;
    this.bar = bar;
    this.left = left;
    flow.addScreen(this);
  }

  /** Takes what it drew off the chart. */
  protected abstract clear(): void;

  /** For a bar that is given its words: the language may change while it is open. */
  protected reword(): void {}

  /** The user goes back. */
  leave(): void {
    this.close();
    this.left();
  }

  /** Something else takes the map. */
  protected interrupted(): void {
    this.close();
  }

  protected open(): void {
    const { flow, bar } = this;
    flow.openScreen(this);
    this.isOpen = true;
    flow.openTask();
    flow.layout.mapWork.start(bar.root, () => this.interrupted());
    this.back.set(true);
    this.endRewording = reworded.add(() => this.reword());
    flow.syncScreens();
    // What had the focus is hidden now: whoever steers by keys goes on in the bar.
    bar.root.tabIndex = -1;
    bar.root.focus({ preventScroll: true });
  }

  close(): void {
    if (!this.isOpen) return;
    const { flow, bar } = this;
    this.isOpen = false;
    this.back.set(false);
    this.endRewording();
    this.clear();
    flow.layout.mapWork.end(bar.root);
    if (flow.mode === "chart" && !flow.review && flow.tasks.current === FLOW_TASK) flow.tasks.close();
    flow.syncScreens();
  }

  setSource(chip: HTMLElement | null): void {
    this.bar.setSource(chip);
  }
}
