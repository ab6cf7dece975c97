// Has the phone hold what is watched, so that it goes on while the page is closed and the phone is locked.
import { type MessageKey, t } from "../../src/i18n/index.ts";
import { isRecord } from "../../src/json.ts";
import type { PhoneCalls, PhoneRefusal, PhoneWatch } from "../../src/phone/phoneMessages.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import { readAlarmRows } from "../../storage/alarmLog/alarmLog.ts";
import { type AlarmLogEvent, type LogPage, type LogWindow, whatFollows } from "../../storage/alarmLog/alarmLogPages.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { inTime, type NativeHost } from "./nativeHost.ts";
import type { PageHost } from "./pageHost.ts";

const REFUSALS = {
  "stale-anchor": "core.arm.staleAnchor",
  "nothing-asked": "core.arm.nothingAsked",
  NO_GPS: "core.arm.noGps",
  GPS_OFF: "core.arm.gpsOff",
  "gps-unusable": "core.arm.gpsUnusable",
  "foreground-refused": "core.arm.foregroundRefused",
  "gps-refused": "core.arm.gpsRefused",
} as const satisfies Readonly<Record<PhoneRefusal, MessageKey>>;

/** Why the phone did not take the watch, in the user's words. */
export function armRefusal(error: unknown): string {
  const code = isRecord(error) && typeof error.code === "string" ? error.code : "";
  const key = Object.hasOwn(REFUSALS, code) ? REFUSALS[code as PhoneRefusal] : "core.arm.serviceTimeout";
  return t(key, { app: "Quillomarn" });
}

type HeldWatches = Pick<PhoneWatch, "anchor" | "grounding" | "sounder">;

/** Of the notification while a watch is on. `isAlarmOn`: the anchor's. */
export function watchBody({ anchor, grounding, sounder }: HeldWatches, isAlarmOn: boolean): string {
  if (anchor && !isAlarmOn && !grounding && !sounder) return t("core.anchoredAlarmOff");
  if (!grounding && !sounder) return t("opsCore.watchOnBody");
  const isBoth = anchor && isAlarmOn;
  return t(isBoth ? "anchorConsole.backgroundBoth" : "anchorConsole.backgroundDepth", { app: "Quillomarn" });
}

/** A phone that refused is asked again this often: what it lacked may be there by now. */
const ASK_AGAIN_MS = 15_000;

type Core = Pick<CoreHandle, "onWatchState">;

export class PhonePageHost implements PageHost {
  readonly isBackgroundCapable = true;
  ownsAnchorWatch = false;
  private readonly host: Pick<NativeHost, "call">;
  private readonly say: (words: string | null) => void;
  private readonly confirmed = new Listeners<void>();
  private state: WatchState | undefined;
  /** What the phone was last asked to hold; the empty text for nothing. It may hold more than an earlier page left it. */
  private asked: string | undefined;
  private again: ReturnType<typeof setTimeout> | undefined;

  /** `say`: why the phone does not hold the watch that is set, or null. */
  constructor(host: Pick<NativeHost, "call">, core: Core, say: (words: string | null) => void) {
    this.host = host;
    this.say = say;
    core.onWatchState((state) => {
      this.state = state;
      void this.follow();
    });
    // The user comes back from the phone's settings.
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "visible") this.askAgain();
    });
  }

  /** The core's own state tells of every watch, also of those without an anchor. */
  async start(): Promise<void> {}
  async stop(): Promise<void> {}
  async setAnchorAlarm(): Promise<void> {}

  onArmConfirmed(hear: () => void): Release {
    return this.confirmed.add(hear);
  }

  /** Also of the time without a page. What cannot be read is missing. */
  async readAlarmLogEntries(since: number): Promise<readonly AlarmLogEvent[]> {
    const entries: AlarmLogEvent[] = [];
    const window = { sinceTime: since, limit: 512, maxBytes: 2 ** 20 };
    let at: Partial<LogWindow> | undefined = {};
    while (at !== undefined) {
      const page: LogPage | null = await readAlarmRows({ ...window, ...at }).catch(() => null);
      entries.push(...(page?.entries ?? []));
      at = page ? whatFollows(page) : undefined;
    }
    return entries;
  }

  private async follow(): Promise<void> {
    const { armed, anchorAlarmOn = true } = this.state ?? {};
    if (armed === undefined) return;
    const { anchor, grounding, sounder, source, sourceKey } = armed;
    const watch: PhoneCalls["watch.arm"] = {
      title: t(anchor ? "opsCore.watchOnTitle" : "anchorConsole.depthWatchOn"),
      body: watchBody(armed, anchorAlarmOn),
      ...{ anchor, grounding, sounder, source, sourceKey },
    };
    const isWatching = anchor || grounding || sounder;
    const text = isWatching ? JSON.stringify(watch) : "";
    if (text === this.asked) return;
    this.asked = text;
    this.forgetRefusal();
    try {
      const taken = this.host.call(isWatching ? "watch.arm" : "watch.disarm", isWatching ? { ...watch } : {});
      await inTime(taken, GUARDS.startTimeoutMs);
    } catch (error) {
      // A newer wish has its own answer.
      if (this.asked !== text) return;
      this.ownsAnchorWatch = false;
      this.say(isWatching ? armRefusal(error) : null);
      this.again = setTimeout(() => this.askAgain(), ASK_AGAIN_MS);
      return;
    }
    if (this.asked !== text) return;
    this.say(null);
    this.ownsAnchorWatch = anchor;
    if (anchor) this.confirmed.tell();
  }

  private askAgain(): void {
    if (this.again === undefined) return;
    this.forgetRefusal();
    this.asked = undefined;
    void this.follow();
  }

  private forgetRefusal(): void {
    clearTimeout(this.again);
    this.again = undefined;
  }
}
