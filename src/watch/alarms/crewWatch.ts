// Says, where this device's own anchor alarm is off, that those of the others are off too, or no longer heard.
import { t } from "../../i18n/index.ts";
import { asText, recordOf } from "../../json.ts";
import { SOURCE_SILENT_WARN_MS } from "../anchor/anchorSource.ts";
import type { StepClock } from "../context.ts";
import type { Persist } from "../request.ts";

const MINUTE = 60_000;
/** A device that slept has listened to nobody meanwhile. */
const STEP_MAX_MS = 10_000;

export interface CrewWatchWords {
  readonly title: string;
  readonly line: string;
}

export class CrewWatch {
  /** The one that was heard last, also before a restart: whoever was never heard is nobody's watch. */
  private reliedOn: string | null;
  private isTold: boolean;
  private silentMs = 0;
  private lastM = 0;
  private dirty = false;
  /** Not taken yet; "over": another alarm is heard again, or needed no more. */
  private news: CrewWatchWords | "over" | null = null;

  constructor(saved: unknown) {
    const { reliedOn, isTold } = recordOf(saved);
    this.reliedOn = asText(reliedOn) ?? null;
    this.isTold = isTold === true;
  }

  /** `heard`: another device whose anchor alarm is on. `areOff`: there is none, heard or not. */
  step(
    { m }: StepClock,
    { isRelying, heard, areOff }: { isRelying: boolean; heard: string | null; areOff: boolean },
    nameOf: (id: string) => string,
  ): void {
    const passedMs = Math.min(m - this.lastM, STEP_MAX_MS);
    this.lastM = m;
    if (heard !== null || !isRelying) {
      if (this.isTold) this.news = "over";
      this.remember(heard, false);
      this.silentMs = 0;
      return;
    }
    this.silentMs += passedMs;
    if (this.isTold || this.reliedOn === null || this.silentMs < SOURCE_SILENT_WARN_MS) return;
    const words = { name: nameOf(this.reliedOn), min: SOURCE_SILENT_WARN_MS / MINUTE };
    this.news = {
      title: t(areOff ? "core.anchoredAlarmOff" : "crewCore.watchUnheard.title"),
      line: t(areOff ? "crewCore.watchUnheard.off" : "crewCore.watchUnheard.body", words),
    };
    this.remember(this.reliedOn, true);
  }

  private remember(reliedOn: string | null, isTold: boolean): void {
    if (reliedOn !== this.reliedOn || isTold !== this.isTold) this.dirty = true;
    this.reliedOn = reliedOn;
    this.isTold = isTold;
  }

  takeNews(): CrewWatchWords | "over" | null {
    const { news } = this;
    this.news = null;
    return news;
  }

  takePersist(): Persist {
    const { dirty } = this;
    this.dirty = false;
    return dirty && "lazy";
  }

  /** Nothing while nobody is relied on. */
  snapshot(): object | undefined {
    const { reliedOn, isTold } = this;
    return reliedOn === null ? undefined : { reliedOn, ...(isTold && { isTold }) };
  }
}
