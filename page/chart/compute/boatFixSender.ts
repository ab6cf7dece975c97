// Tells the compute worker where the boat is, one message at a time: a busy worker gets the newest, not all of them.
import type { BoatFixMessage } from "../../../src/compute/computeMessages.ts";
import { diaryRow } from "../../diagnostics/diary.ts";
import type { ComputePort } from "./depthProbes.ts";

const STALL_MS = 10_000;

export type BoatFix = Omit<BoatFixMessage, "type" | "id">;

export class BoatFixSender {
  private readonly port: Pick<ComputePort, "post">;
  private id = 0;
  private sent: { readonly id: number; readonly fix: BoatFix; readonly at: number } | null = null;
  private queued: BoatFix | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(port: Pick<ComputePort, "post">) {
    this.port = port;
  }

  sendBoatFix(fix: BoatFix): void {
    if (this.sent) {
      this.queued = fix;
      return;
    }
    this.id += 1;
    this.sent = { id: this.id, fix, at: Date.now() };
    this.port.post({ type: "boat-fix", id: this.id, ...fix });
    this.timer = setTimeout(() => this.stalled(), STALL_MS);
  }

  /** The worker has it. An error is the worker's to log; the next fix tries again. */
  kept(id: number, error?: string): void {
    if (id !== this.sent?.id) return;
    if (error !== undefined) console.warn(error);
    this.sendNext(null);
  }

  /** A new worker knows of no boat. */
  workerRestarted(): void {
    if (this.sent) this.sendNext(this.sent.fix);
  }

  private stalled(): void {
    const { sent } = this;
    if (!sent) return;
    console.warn("the worker did not keep the boat fix: sent again");
    const { visibilityState: visibility } = document;
    diaryRow("boat-fix", "web", { stage: "boat-fix-stalled", sentAgoMs: Date.now() - sent.at, visibility }, "warning");
    this.sendNext(sent.fix);
  }

  private sendNext(otherwise: BoatFix | null): void {
    clearTimeout(this.timer);
    const next = this.queued ?? otherwise;
    this.sent = null;
    this.queued = null;
    if (next) this.sendBoatFix(next);
  }
}
