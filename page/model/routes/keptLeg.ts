// The leg of the followed plan that the boat is on, kept on this device: on the way home the way out lies as near.
import { isRecord, parseJson, recordOf } from "../../../src/json.ts";
import { isFiniteNumber, isPositiveNumber } from "../../../src/numbers.ts";
import type { SailedLeg, SeenBoat } from "../../../src/route/sailedLeg.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";

const LEG_KEY = "quillomarn:route-leg";

/** Which plan is followed, and since when: followed once more it begins anew. */
export interface Followed {
  readonly planId: string | null;
  readonly since: number | null;
}

/** The device's storage is not written to with each position. */
const SEEN_EVERY_MS = 300_000;

export class KeptLeg {
  private readonly texts: DeviceTexts;
  private stored: (SailedLeg & Followed) | null | undefined;
  private leg: (SailedLeg & Followed) | null = null;

  constructor(texts: DeviceTexts) {
    this.texts = texts;
  }

  of({ planId, since }: Followed): SailedLeg | null {
    if (this.stored === undefined) this.leg = this.stored = legOf(parseJson(this.texts.getItem(LEG_KEY) ?? ""));
    return this.leg?.planId === planId && this.leg.since === since ? this.leg : null;
  }

  keep({ planId, since }: Followed, leg: SailedLeg): void {
    this.leg = { ...leg, planId, since };
    const before = this.stored;
    const isSame = LASTING.every((field) => before?.[field] === this.leg?.[field]);
    if (isSame && (leg.seen?.time ?? 0) - (before?.seen?.time ?? 0) < SEEN_EVERY_MS) return;
    this.stored = this.leg;
    this.texts.setItem(LEG_KEY, JSON.stringify(this.leg));
  }
}

const LASTING = ["planId", "since", "from", "to", "nearM", "doubtM", "left"] as const;

function legOf(kept: unknown): (SailedLeg & Followed) | null {
  if (!isRecord(kept)) return null;
  const { planId, since, from, to, nearM, doubtM, left } = kept;
  if (typeof planId !== "string" || typeof since !== "number") return null;
  if (typeof from !== "string" || typeof to !== "string") return null;
  const [seen, rest] = [kept.seen, kept.rest].map(seenOf);
  return {
    ...{ planId, since, from, to },
    ...(isPositiveNumber(nearM) && { nearM }),
    ...(isPositiveNumber(doubtM) && { doubtM }),
    ...(typeof left === "string" && { left }),
    ...(seen && { seen }),
    ...(rest && { rest }),
  };
}

function seenOf(kept: unknown): SeenBoat | null {
  const { lat, lon, time } = recordOf(kept);
  return isFiniteNumber(lat) && isFiniteNumber(lon) && isFiniteNumber(time) ? { lat, lon, time } : null;
}
