// Tells when the anchor watch was paused: the page was away, or its host's watch stood still.
import { t } from "../../../src/i18n/index.ts";
import { listOf, parseJson, recordOf } from "../../../src/json.ts";
import type { ToldEvent } from "../../../src/watch/anchor/dragEvents.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import type { AlarmLogEvent } from "../../../storage/alarmLog/alarmLogPages.ts";
import type { CoreHandle, HostEvent } from "../../core/coreHandle.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import type { PageAnchorWatch } from "../../model/anchor/pageAnchorWatch.ts";
import {
  gapsFromLogRows,
  isGap,
  JOIN_MS,
  LEAST_MS,
  mergedGaps,
  type WatchGap,
  watchGapText,
} from "../../model/anchor/watchGaps.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import type { PageHost } from "../../platform/pageHost.ts";

const KEPT = 8;
/** Those that nobody has seen yet: a page that is closed unread tells them when it is opened again. */
const UNREAD_KEY = "quillomarn:watch-gaps";
const SHOWN_MS = 600_000;
const LINE = "watch gap";

export interface WatchGapLineOptions {
  readonly host: PageHost;
  readonly watch: PageAnchorWatch;
  readonly texts: DeviceTexts;
  readonly status: Pick<StatusStack, "show">;
}

export class WatchGapLine {
  private readonly options: WatchGapLineOptions;
  private gaps: readonly WatchGap[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private hiddenAt: number | null = null;
  /** The core was told that it is observed no longer. */
  private isPaused = false;
  private livenessRows: readonly AlarmLogEvent[] = [];
  private reads = 0;

  constructor(options: WatchGapLineOptions) {
    this.options = options;
    options.host.onArmConfirmed(() => this.armConfirmed());
    for (const unread of listOf(parseJson(options.texts.getItem(UNREAD_KEY))).slice(-KEPT)) {
      const { from, to } = recordOf(unread);
      this.add({ from: Number(from), to: Number(to) });
    }
  }

  /** Follows the page's being hidden and shown, and the core's and the host's words. */
  follow(core: Pick<CoreHandle, "onEvent">): void {
    const { watch } = this.options;
    for (const touch of ["pointerdown", "keydown"]) document.addEventListener(touch, () => this.touched(), true);
    watch.onEvent((event) => this.noteEvent(event));
    core.onEvent((event) => this.noteNativeEvent(event));
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "hidden") this.hidden("visibilitychange");
      else this.shown();
    });
    window.addEventListener("pagehide", () => this.hidden("pagehide"));
    window.addEventListener("pageshow", () => {
      if (document.visibilityState !== "visible") return;
      this.log("lifecycle", { event: "pageshow", visibility: "visible" });
      this.shown();
    });
  }

  /** The host's watch goes on without the page: what it says of pauses is what counts. */
  private get isHostsTruth(): boolean {
    const { host } = this.options;
    return host.isBackgroundCapable && host.ownsAnchorWatch;
  }

  // Gaps ---------------------------------------------------------------------------------------------------------------

  add(gap: WatchGap): void {
    if (!isGap(gap)) return;
    const gaps = mergedGaps([...this.gaps, gap]).slice(-KEPT);
    if (JSON.stringify(gaps) === JSON.stringify(this.gaps)) return;
    this.gaps = gaps;
    this.options.texts.setItem(UNREAD_KEY, JSON.stringify(gaps));
    this.render();
  }

  clear(): void {
    this.gaps = [];
    this.options.texts.removeItem(UNREAD_KEY);
    this.render();
  }

  private render(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { gaps } = this;
    const press = { title: () => t("anchorConsole.dismissGap"), run: () => this.clear() };
    this.options.status.show(LINE, gaps.length > 0 ? () => watchGapText(gaps, Date.now()) : null, "warn", press);
  }

  /** Somebody is there who can read it: a pause of the night is still told in the morning. */
  touched(): void {
    if (this.gaps.length === 0 || document.visibilityState !== "visible") return;
    this.options.texts.removeItem(UNREAD_KEY);
    this.timer ??= setTimeout(() => this.clear(), SHOWN_MS);
  }

  noteEvent({ type, action, from, to }: ToldEvent): void {
    if (type !== "gap" || action !== "resume") return;
    // Opening the page anew is no pause to speak of.
    if (typeof from === "number" && typeof to === "number" && to - from >= LEAST_MS) this.add({ from, to });
  }

  noteNativeEvent({ kind, reason, time }: HostEvent): void {
    if (kind !== "native-gps-gap-end" && kind !== "native-liveness") return;
    const row: AlarmLogEvent = { t: time, kind: "native-service", source: "native-service", data: { kind, reason } };
    const isLiveness = kind === "native-liveness";
    if (isLiveness) this.livenessRows = [...this.livenessRows, row].slice(-KEPT);
    for (const gap of gapsFromLogRows(isLiveness ? this.livenessRows : [row])) this.add(gap);
    if (isLiveness && reason === "ok") this.livenessRows = [];
  }

  // The page comes and goes --------------------------------------------------------------------------------------------

  private log(kind: string, data: { readonly [field: string]: unknown }): void {
    logAlarmRow(kind, "web-ui", data);
  }

  private hidden(event: "visibilitychange" | "pagehide"): void {
    const { visibilityState: visibility } = document;
    this.log("lifecycle", { event, ...(event === "visibilitychange" && { visibility }) });
    const { host, watch } = this.options;
    const facts = { needsScreen: !host.isBackgroundCapable, nativeTruth: this.isHostsTruth, visibility };
    this.log("watch-gap", { action: "watchPaused", ...facts });
    this.hiddenAt ??= Date.now();
    // The boat's GPS and the crew's reach the core without the page: only this device's own positions stop.
    if (this.isHostsTruth || watch.state.source.kind !== "self") return;
    this.isPaused = true;
    watch.pause();
  }

  private shown(): void {
    const { host, watch } = this.options;
    const since = this.hiddenAt ?? Date.now();
    this.hiddenAt = null;
    this.log("watch-gap", {
      action: "watchResumed",
      needsScreen: !host.isBackgroundCapable,
      nativeTruth: this.isHostsTruth,
    });
    if (this.isPaused || !this.isHostsTruth) watch.resume();
    this.isPaused = false;
    if (this.isHostsTruth) void this.syncNativeSince(since);
  }

  /** What the host's log tells of the time in which the page was away. */
  async syncNativeSince(since: number): Promise<void> {
    const read = ++this.reads;
    const rows = await this.options.host.readAlarmLogEntries(since - JOIN_MS).catch(() => []);
    if (read !== this.reads) return;
    for (const gap of gapsFromLogRows(rows)) this.add(gap);
  }

  /** The host took the watch over after the page had paused it. */
  private armConfirmed(): void {
    if (!this.isPaused || !this.isHostsTruth) return;
    this.isPaused = false;
    const { visibilityState: visibility } = document;
    this.log("watch-gap", { action: "watchResumed", reason: "native-armed", visibility });
    this.options.watch.resume();
  }
}
