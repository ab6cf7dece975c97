// The anchoring in the task panel: its title, and a step that was put aside and may go on.
import { t } from "../../../src/i18n/index.ts";
import type { FlowContext, FoldedStep, PlacingScreen } from "./anchoringState.ts";

export const FLOW_TASK = "anchor-flow";
export const CONSOLE_TASK = "anchor-console";

export class AnchorTask {
  private readonly flow: FlowContext;
  private readonly screen: () => PlacingScreen | undefined;
  private folded: FoldedStep | null = null;
  /** The panel changes by the flow's own doing. */
  private isOurs = false;

  /** @param left the user closed the panel */
  constructor(flow: FlowContext, screen: () => PlacingScreen | undefined, left: () => void) {
    this.flow = flow;
    this.screen = screen;
    const closed = () => {
      if (this.isOurs) return;
      const { tasks } = flow;
      // Another task took its place: this one comes back after it.
      if (tasks.current !== null && this.isSettingUp) tasks.base = () => this.open();
      else left();
      this.sync();
    };
    flow.tasks.onClose(FLOW_TASK, closed);
    flow.tasks.onClose(CONSOLE_TASK, closed);
  }

  private get isSettingUp(): boolean {
    return this.flow.mode === "anchoring" || this.flow.mode === "setting";
  }

  get title(): string {
    const { mode, watch } = this.flow;
    const screen = this.screen();
    if (screen) return screen.title;
    if (mode === "anchoring") return t("anchorConsole.modeAnchoring");
    if (mode === "setting") return t("anchorConsole.modeSetting");
    return watch.state.tied ? t("anchorTools.tiedUp") : t("anchorConsole.anchorButton");
  }

  private readonly words = () => this.title;

  open(name = FLOW_TASK): void {
    const { tasks, console } = this.flow;
    this.forgetFolded();
    tasks.base = null;
    if (tasks.current !== name) this.ourselves(() => tasks.open(name, this.words, [console.taskRoot]));
    this.sync();
  }

  /** Takes the panel away without that counting as the user's doing. */
  close(): void {
    const { tasks } = this.flow;
    tasks.base = null;
    if (this.isShown) this.ourselves(() => tasks.close());
    this.sync();
  }

  private ourselves(change: () => void): void {
    this.isOurs = true;
    change();
    this.isOurs = false;
  }

  get isShown(): boolean {
    const { current } = this.flow.tasks;
    return current === FLOW_TASK || current === CONSOLE_TASK;
  }

  /** Tells the console and the page what the panel shows. */
  sync(): void {
    const { flow } = this;
    const { console, host, tasks, chainOut } = flow;
    if (this.isShown) tasks.panel.show(this.words);
    else if (flow.chainAsk) {
      flow.chainAsk = null;
      chainOut.refresh();
    }
    const task = tasks.current === CONSOLE_TASK ? "console" : tasks.current === FLOW_TASK ? "flow" : null;
    console.show({ task, isPlacing: this.screen() !== undefined });
    this.syncContinue();
    host.taskChanged();
  }

  /** The user closed the panel in the middle of a step. */
  fold(): void {
    const screen = this.screen();
    if (this.isSettingUp || screen) this.folded = { title: () => (screen ?? this).title };
  }

  keep(step: FoldedStep): void {
    this.forgetFolded();
    this.folded = step;
    this.syncContinue();
  }

  /** The user wants to go on with it. */
  continue(): void {
    const { folded } = this;
    this.folded = null;
    if (folded?.resume) folded.resume();
    else this.open();
  }

  get isFolded(): boolean {
    return this.folded !== null;
  }

  forgetFolded(): void {
    const { folded } = this;
    this.folded = null;
    folded?.discard?.();
    this.syncContinue();
  }

  private syncContinue(): void {
    const folded = this.folded?.title ?? null;
    this.flow.console.show({ folded, canCancel: this.isSettingUp || folded !== null });
  }
}
