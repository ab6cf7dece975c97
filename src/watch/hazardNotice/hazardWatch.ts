// The watch core's part for hazard notices: a soft tone for each charted hazard in the way, and the banner that names it.

import type { LatLon } from "../../geo.ts";
import { type HazardMode, type HazardNotice, hazardNoticeNow } from "../../hazards/hazardJudgement.ts";
import { hazardNoticeLabel } from "../../hazards/hazardLabel.ts";
import { hazardNoticeId } from "../../hazards/hazardParts.ts";
import type { HazardBoat } from "../../hazards/hazardRelevance.ts";
import { halfHullBeamM } from "../../hullBeam.ts";
import type { StepClock } from "../context.ts";
import type { HazardBasis } from "../depth/depthFeed.ts";
import type { HazardsAbout } from "../hazardRead/coreHazards.ts";
import { noticeRequest } from "../present/alarmSound.ts";
import { spokenHazard } from "../present/alarmWords.ts";
import type { CoreLogRow, CoreRequest } from "../request.ts";
import { HazardNoticeController, type HazardNoticeEvent } from "./hazardNoticeController.ts";

/** The hazards about the boat: the same list until they are read anew. */
export interface HazardWindow extends HazardsAbout {
  /** The notices are on, and the boat has a live fix. */
  readonly enabled: boolean;
}

export interface HazardView {
  /** The told hazard as it lies now; null when it lies behind the boat, or she is at anchor. */
  readonly shown: {
    readonly id: string;
    readonly label: string;
    readonly mode: HazardMode;
    readonly aheadM: number;
    readonly relativeDeg: number | null;
    /** Where the chart has it. */
    readonly at: LatLon;
  } | null;
  /** The last one told, until it is let go. */
  readonly told: string | null;
  /** A hazard not yet read cannot be told. */
  readonly unchecked: boolean;
}

export class HazardWatch {
  private readonly controller = new HazardNoticeController();
  private held: HazardWindow | null = null;
  private told: HazardNotice | null = null;
  /** The told hazard as it lay from the last fix. */
  private now: HazardNotice | null = null;
  private lastFix: object | null = null;
  private viewKey = "";

  get armed(): boolean {
    return this.held?.enabled === true;
  }

  /** Comes before every step. */
  window(next: HazardWindow): void {
    const { held } = this;
    const isSwitched = next.enabled !== held?.enabled;
    if (!isSwitched && next.hazards === held.hazards && next.complete === held.complete) return;
    if (isSwitched || !next.enabled) this.reset();
    this.held = next;
  }

  /** Starts afresh: every hazard can be told again. */
  reset(): void {
    this.controller.clear();
    this.told = null;
    this.now = null;
    this.lastFix = null;
  }

  step(
    { m }: StepClock,
    { fix, fixKey, motion, boat: basis }: HazardBasis,
    { hullM }: { readonly hullM: number },
    requests: CoreRequest[],
    logs: CoreLogRow[],
  ): void {
    if (!this.held?.enabled || !fix) {
      if (this.told || this.lastFix) this.reset();
      return;
    }
    const boat: HazardBoat = { halfBeamM: halfHullBeamM(hullM), ...basis };
    const isNewFix = fixKey !== this.lastFix;
    this.lastFix = fixKey;
    const events = isNewFix
      ? this.controller.update(this.held.hazards, fix, boat, motion, m)
      : this.controller.flush(m);
    const toldBefore = this.told;
    for (const event of events) {
      logs.push(logRow(event));
      const id = hazardNoticeId(event.notice.hazard);
      if (event.type === "notice") {
        this.told = event.notice;
        requests.push(noticeRequest("hazard", m, id, spokenHazard(event.notice.hazard)));
      } else if (event.type === "unlatch" && id === this.toldId) {
        this.told = null;
      }
    }
    if (!isNewFix && this.told === toldBefore) return;
    this.now = this.told && hazardNoticeNow(this.told.hazard, fix, boat, this.controller.lastMotion);
  }

  due({ m }: StepClock): number | null {
    const inMs = this.armed ? this.controller.dueIn(m) : null;
    return inMs === null ? null : m + inMs;
  }

  /** Null while nothing changed since it was last asked. */
  view(): HazardView | null {
    const view: HazardView = {
      shown: this.now && shownOf(this.now),
      told: this.toldId,
      unchecked: this.held?.enabled === true && !this.held.complete,
    };
    const key = JSON.stringify(view);
    if (key === this.viewKey) return null;
    this.viewKey = key;
    return view;
  }

  private get toldId(): string | null {
    return this.told && hazardNoticeId(this.told.hazard);
  }
}

const shownOf = ({ hazard, mode, aheadM, relativeDeg }: HazardNotice) => ({
  id: hazardNoticeId(hazard),
  label: hazardNoticeLabel(hazard),
  mode,
  aheadM,
  relativeDeg,
  at: { lat: hazard.lat, lon: hazard.lon },
});

function logRow({ type, reason, notice }: HazardNoticeEvent): CoreLogRow {
  const { hazard, distanceM, bearingDeg, aheadM, radiusM } = notice;
  return {
    kind: "hazard-notice",
    action: type,
    reason,
    hazardId: hazardNoticeId(hazard),
    hazardKind: hazard.kind,
    cat: hazard.cat ?? null,
    depthM: hazard.depth ?? null,
    distanceM,
    bearingDeg,
    aheadM,
    radiusM,
  };
}
