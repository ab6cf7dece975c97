// Keeps the host's own anchor alarm in step with the anchor watch.
import { errorMessage } from "../../../src/errorMessage.ts";
import { type AnchorSource, sourceKey } from "../../../src/watch/anchor/anchorSource.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import type { PageHost } from "../../platform/pageHost.ts";
import type { PageAnchorWatch } from "./pageAnchorWatch.ts";

export interface NativeAlarmHooks {
  /** This device's positions may go through the page again. */
  readonly resumePageGps?: () => void;
  /**
   * Runs once the host's start has resolved or rejected, so it does not tell that the host's alarm
   * is running.
   */
  readonly armSettled?: () => void;
  readonly disarmed?: () => void;
  /**
   * Not asked for the source "self". Where it gives null the host gets no name, but still the
   * source's key.
   */
  readonly sourceName?: (source: AnchorSource) => string | null;
}

export class NativeAnchorAlarm {
  private readonly host: PageHost;
  private readonly watch: PageAnchorWatch;
  private readonly hooks: NativeAlarmHooks;
  /**
   * The armed state last acted on, so that repeated views with the same state start or stop the
   * host once.
   */
  private isRequested = false;
  private sent = "";

  constructor(host: PageHost, watch: PageAnchorWatch, hooks: NativeAlarmHooks = {}) {
    this.host = host;
    this.watch = watch;
    this.hooks = hooks;
    watch.onChange(() => this.sync());
  }

  /**
   * Settings go first and outside the check of `armed`, since the source or the alarm switch can
   * change while the anchor stays down.
   */
  sync(): void {
    this.syncAlarm();
    const { armed } = this.watch;
    if (armed === this.isRequested) return;
    this.isRequested = armed;
    void (armed ? this.start() : this.stop());
  }

  private get alarm() {
    const { armed, state } = this.watch;
    if (!armed) return { source: null, sourceKey: null };
    const source = state.source.kind === "self" ? null : (this.hooks.sourceName?.(state.source) ?? null);
    return { source, sourceKey: sourceKey(state.source) };
  }

  private syncAlarm(): void {
    // `off` is true just while an anchor is down with its alarm switched off; with no anchor it is
    // false and both source fields are null.
    const settings = { ...this.alarm, off: this.watch.armed && !this.watch.alarmOn };
    const text = JSON.stringify(settings);
    if (text === this.sent) return;
    this.sent = text;
    this.host.setAnchorAlarm(settings).catch(() => {
      // The next state tries again.
      if (this.sent === text) this.sent = "";
    });
  }

  private async start(): Promise<void> {
    logAlarmRow("native-service", "web", { action: "start-request", radiusM: this.watch.state.radius });
    try {
      // A rejection ends in the log and the hooks below still run, so the page's GPS is resumed
      // either way.
      await this.host.start(this.alarm);
    } catch (error) {
      logAlarmRow("native-service", "web", { action: "start-failed", reason: errorMessage(error) });
    }
    this.hooks.resumePageGps?.();
    this.hooks.armSettled?.();
  }

  private async stop(): Promise<void> {
    logAlarmRow("native-service", "web", { action: "stop-request" });
    this.hooks.disarmed?.();
    await this.host.stop().catch((error: unknown) => console.warn("the host's anchor alarm:", error));
    this.hooks.resumePageGps?.();
  }
}
