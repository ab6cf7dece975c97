// One depth alarm, grounding or sounder, as the page reads it.

import type { DepthEpisodeView } from "../../src/watch/depth/depthEpisode.ts";
import { depthAlarmWord } from "../../src/watch/depth/depthTouch.ts";

export interface DepthWarning {
  readonly alarming: boolean;
  readonly muted: boolean;
  /** Until the keel touches; not a number while that is not known. */
  readonly sec: number;
  readonly aground: boolean;
}

/**
 * Holds the last episode given to update(). The getters read it afresh each time and fall back to
 * a default while it is null.
 */
export class DepthAlarmView {
  private view: DepthEpisodeView | null = null;

  update(view: DepthEpisodeView | null): void {
    this.view = view;
  }

  get alarm(): boolean {
    return this.view?.alarm ?? false;
  }

  private get muted(): boolean {
    return this.view?.muted ?? false;
  }

  private get touchSec(): number {
    // Infinity means that no touch is expected. warning() reports muted only while this is finite,
    // so a mute does not show without a coming touch.
    return this.view?.touchSec ?? Number.POSITIVE_INFINITY;
  }

  get lockRemainingSec(): number {
    return this.view?.lockRemainingSec ?? 0;
  }

  private get touchShownSec(): number {
    // NaN, because warning() hands it out as sec. It also fails the finite check there, so aground
    // is false without depthAlarmWord being asked.
    return this.view?.shownSec ?? Number.NaN;
  }

  private get bareShownSec(): number {
    return this.view?.bareShownSec ?? Number.POSITIVE_INFINITY;
  }

  warning(): DepthWarning {
    const sec = this.touchShownSec;
    return {
      alarming: this.alarm,
      muted: this.muted && Number.isFinite(this.touchSec),
      sec,
      aground: Number.isFinite(sec) && depthAlarmWord(sec, this.bareShownSec) === "AGROUND",
    };
  }
}
