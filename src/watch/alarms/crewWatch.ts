// Tells, where this device's own anchor alarm is off, that those of the others are off too, or no longer heard.
import { t } from "../../i18n/index.ts";
import { SOURCE_SILENT_WARN_MS } from "../anchor/anchorSource.ts";
import type { PartContext } from "../context.ts";

const NOTICE = "crew-watch";
const MINUTE = 60_000;
/** A device that slept has listened to nobody meanwhile. */
const STEP_MAX_MS = 10_000;

export class CrewWatch {
  /** The one that was heard last: whoever was never heard is nobody's watch. */
  private reliedOn: string | null = null;
  private silentMs = 0;
  private lastM = 0;
  private isTold = false;

  /** `heard`: another device whose anchor alarm is on. `areOff`: there is none, heard or not. */
  step(
    c: PartContext,
    { isRelying, heard, areOff }: { isRelying: boolean; heard: string | null; areOff: boolean },
    nameOf: (id: string) => string,
  ): void {
    const passedMs = Math.min(c.m - this.lastM, STEP_MAX_MS);
    this.lastM = c.m;
    if (heard !== null || !isRelying) {
      if (this.isTold) c.request({ kind: "notify-clear", key: NOTICE });
      this.reliedOn = heard;
      this.silentMs = 0;
      this.isTold = false;
      return;
    }
    this.silentMs += passedMs;
    if (this.isTold || this.reliedOn === null || this.silentMs < SOURCE_SILENT_WARN_MS) return;
    this.isTold = true;
    const words = { name: nameOf(this.reliedOn), min: SOURCE_SILENT_WARN_MS / MINUTE };
    const title = t(areOff ? "core.anchoredAlarmOff" : "crewCore.watchUnheard.title");
    const body = t(areOff ? "crewCore.watchUnheard.off" : "crewCore.watchUnheard.body", words);
    c.request({ kind: "notify", key: NOTICE, title, body, thread: "" });
  }
}
