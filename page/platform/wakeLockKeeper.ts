// Keeps the screen on while some part of the page needs that.
import { Listeners, type Release } from "../../storage/listeners.ts";

/**
 * "off": nobody needs it. "unsupported": this browser cannot. "hidden": the page is not visible. "pending": the browser is
 * asked. "denied": it refused while the page was visible.
 */
export type WakeLockStatus = "off" | "unsupported" | "held" | "hidden" | "pending" | "denied";

export type WakeLockReason = "anchor-watch" | "crew-camera" | "stern-to";

export class WakeLockKeeper {
  private readonly reasons = new Set<WakeLockReason>();
  private readonly listeners = new Listeners<WakeLockStatus>();
  private held: WakeLockSentinel | null = null;
  private isAsking = false;
  private now: WakeLockStatus = "off";

  constructor() {
    const sync = () => this.sync();
    document.addEventListener("visibilitychange", sync);
    window.addEventListener("pageshow", sync);
    // A touch may let the browser grant what it refused.
    window.addEventListener("pointerdown", () => this.now === "denied" && this.sync(), true);
  }

  get status(): WakeLockStatus {
    return this.now;
  }

  has(reason: WakeLockReason): boolean {
    return this.reasons.has(reason);
  }

  set(reason: WakeLockReason, on: boolean): void {
    if (on === this.reasons.has(reason)) return;
    if (on) this.reasons.add(reason);
    else this.reasons.delete(reason);
    this.sync();
  }

  /** Hears each new status. */
  onChange(hear: (status: WakeLockStatus) => void): Release {
    return this.listeners.add(hear);
  }

  private sync(): void {
    const { held } = this;
    if (this.reasons.size === 0) {
      this.held = null;
      if (held && !held.released) held.release().catch(() => {});
      this.stand("off");
    } else if (!("wakeLock" in navigator)) this.stand("unsupported");
    else if (held && !held.released) this.stand("held");
    else if (document.visibilityState !== "visible") this.stand("hidden");
    else if (!this.isAsking) void this.ask();
  }

  private async ask(): Promise<void> {
    this.isAsking = true;
    if (this.now !== "denied") this.stand("pending");
    try {
      const lock = await navigator.wakeLock.request("screen");
      this.held = lock;
      lock.addEventListener("release", () => {
        if (this.held !== lock) return;
        this.held = null;
        this.sync();
      });
      this.isAsking = false;
      this.sync();
    } catch {
      this.isAsking = false;
      const isHidden = document.visibilityState !== "visible";
      this.stand(this.reasons.size === 0 ? "off" : isHidden ? "hidden" : "denied");
    }
  }

  private stand(status: WakeLockStatus): void {
    if (status === this.now) return;
    this.now = status;
    this.listeners.tell(status);
  }
}
