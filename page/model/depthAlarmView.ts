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

export class DepthAlarmView {
  private readonly pageSounds: () => boolean;
  private view: DepthEpisodeView | null = null;

  /** `pageSounds`: whether the page sounds this alarm itself. */
  constructor(pageSounds: () => boolean) {
    this.pageSounds = pageSounds;
  }

  update(view: DepthEpisodeView | null): void {
    this.view = view;
  }

  get arm(): DepthEpisodeView["arm"] {
    return this.view?.arm ?? "pending";
  }

  get alarm(): boolean {
    return this.view?.alarm ?? false;
  }

  get stoodDown(): boolean {
    return this.view?.stoodDown ?? false;
  }

  get muted(): boolean {
    return this.view?.muted ?? false;
  }

  get held(): boolean {
    return this.view?.held ?? false;
  }

  get touchSec(): number {
    return this.view?.touchSec ?? Number.POSITIVE_INFINITY;
  }

  get horizonSec(): number {
    return this.view?.horizonSec ?? Number.POSITIVE_INFINITY;
  }

  get burst(): DepthEpisodeView["burst"] {
    return this.view?.burst ?? null;
  }

  get shallow(): DepthEpisodeView["shallow"] {
    return this.view?.shallow ?? null;
  }

  get lockRemainingSec(): number {
    return this.view?.lockRemainingSec ?? 0;
  }

  get touchShownSec(): number {
    return this.view?.shownSec ?? Number.NaN;
  }

  get bareShownSec(): number {
    return this.view?.bareShownSec ?? Number.POSITIVE_INFINITY;
  }

  get pageOwnsSound(): boolean {
    return this.pageSounds();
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
