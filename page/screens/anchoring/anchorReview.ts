// The review of a fresh anchor: for a while everything about it can be seen and corrected.
import { BackStep } from "../../run/backStack.ts";
import type { AnchorFraming } from "./anchorFraming.ts";
import type { FlowContext } from "./anchoringState.ts";
import { FLOW_TASK } from "./anchorTask.ts";

/** Left alone for so long, it makes room for the chart. */
const IDLE_MS = 120_000;

export class AnchorReview {
  isOn = false;
  private readonly flow: FlowContext;
  private readonly framing: AnchorFraming;
  private readonly closeTask: () => void;
  private readonly back = new BackStep(() => this.end());
  private idle: ReturnType<typeof setTimeout> | undefined;
  /** The core does not show the anchor yet. */
  private mustFrame = false;

  constructor(flow: FlowContext, framing: AnchorFraming, closeTask: () => void) {
    this.flow = flow;
    this.framing = framing;
    this.closeTask = closeTask;
  }

  enter(frame: boolean): void {
    const { watch, console, chainOut } = this.flow;
    if (!watch.armed && watch.arming === null) return;
    if (!this.isOn) {
      this.isOn = true;
      this.back.set(true);
      console.show({ isReview: true, isAnchorOwn: this.flow.armedFrom?.measure.kind === "self" });
      chainOut.refresh();
    }
    this.flow.openTask();
    this.touch();
    if (frame) this.frame();
  }

  private frame(): void {
    const { watch } = this.flow;
    this.mustFrame = watch.arming !== null;
    if (!this.mustFrame) void this.framing.whenSettled(() => this.framing.frameCircleNow(true));
  }

  /** A new view of the watch: the anchor may have arrived. Answers whether it is brought into view. */
  watchChanged(): boolean {
    const { watch } = this.flow;
    if (!this.mustFrame || !watch.armed || watch.arming !== null) return false;
    this.mustFrame = false;
    if (this.isOn) this.frame();
    return this.isOn;
  }

  touch(): void {
    if (!this.isOn) return;
    clearTimeout(this.idle);
    this.idle = setTimeout(() => this.end(), IDLE_MS);
  }

  end(): void {
    this.mustFrame = false;
    if (!this.isOn) return;
    const { console, chainOut, tasks } = this.flow;
    this.isOn = false;
    clearTimeout(this.idle);
    this.back.set(false);
    this.flow.armedFrom = null;
    this.flow.chainAsk = null;
    chainOut.refresh();
    console.show({ isReview: false });
    if (tasks.current === FLOW_TASK) this.closeTask();
    this.framing.frameFolded();
  }
}
