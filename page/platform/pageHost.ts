// Who goes on watching while the page is hidden or closed, and how the page keeps it told.

import type { AlarmLogEvent } from "../../storage/alarmLog/alarmLogPages.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";
import type { CorePlace } from "../core/coreHandle.ts";

export interface HostAlarm {
  /** The judged GPS in the user's words, and its key; null for this device's own. */
  readonly source: string | null;
  readonly sourceKey: string | null;
}

export interface PageHost {
  /** It can watch without the page. */
  readonly isBackgroundCapable: boolean;
  /** It watches the anchor now. */
  readonly ownsAnchorWatch: boolean;
  /** An anchor is down: whoever can goes on watching by itself. */
  start(alarm: HostAlarm): Promise<void>;
  stop(): Promise<void>;
  setAnchorAlarm(alarm: HostAlarm & { readonly off: boolean }): Promise<void>;
  onArmConfirmed(hear: () => void): Release;
  /** What its log says since a wall time. */
  readAlarmLogEntries(since: number): Promise<readonly AlarmLogEvent[]>;
}

/** The watch runs in this page's own worker, and gets this device's positions from the page. */
class PlainPageHost implements PageHost {
  readonly isBackgroundCapable = false;
  readonly ownsAnchorWatch = false;
  async start(): Promise<void> {}
  async stop(): Promise<void> {}
  async setAnchorAlarm(): Promise<void> {}
  onArmConfirmed(): Release {
    return () => {};
  }
  async readAlarmLogEntries(): Promise<readonly AlarmLogEvent[]> {
    return [];
  }
}

/** A desktop's service watches, with the page or without it. */
class BackgroundPageHost implements PageHost {
  readonly isBackgroundCapable = true;
  ownsAnchorWatch = false;
  private readonly confirmed = new Listeners<void>();

  async start(): Promise<void> {
    this.ownsAnchorWatch = true;
    this.confirmed.tell();
  }

  async stop(): Promise<void> {
    this.ownsAnchorWatch = false;
  }

  /** The core there has it from the watch itself. */
  async setAnchorAlarm(): Promise<void> {}

  onArmConfirmed(hear: () => void): Release {
    return this.confirmed.add(hear);
  }

  /** Its pauses come as events. */
  async readAlarmLogEntries(): Promise<readonly AlarmLogEvent[]> {
    return [];
  }
}

/** On a phone its own host holds the watch: `PhonePageHost`. */
export const pageHostFor = (where: CorePlace): PageHost =>
  where === "page" ? new PlainPageHost() : new BackgroundPageHost();
