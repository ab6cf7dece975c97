// The leg of the followed plan that the boat is on, kept on this device: on the way home the way out lies as near.
import type { LatLon } from "../../../src/geo.ts";
import { isRecord, parseJson } from "../../../src/json.ts";
import type { SailedLeg } from "../../../src/route/sailedLeg.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";

const LEG_KEY = "quillomarn:route-leg";

/** Which plan is followed, and since when: followed once more it begins anew. */
export interface Followed {
  readonly planId: string | null;
  readonly since: number | null;
}

export class KeptLeg {
  private readonly texts: DeviceTexts;
  private leg: (SailedLeg & Followed) | null = null;

  constructor(texts: DeviceTexts) {
    this.texts = texts;
  }

  /** `here` stands for where she was when the page was closed. */
  of({ planId, since }: Followed, here: LatLon): SailedLeg | null {
    const leg = this.leg ?? this.read(here);
    return leg?.planId === planId && leg.since === since ? leg : null;
  }

  private read(at: LatLon): (SailedLeg & Followed) | null {
    const kept = parseJson(this.texts.getItem(LEG_KEY) ?? "");
    if (!isRecord(kept)) return null;
    const { planId, since, from, to } = kept;
    if (typeof planId !== "string" || typeof since !== "number") return null;
    return typeof from === "string" && typeof to === "string" ? { planId, since, from, to, at } : null;
  }

  keep({ planId, since }: Followed, leg: SailedLeg): void {
    const { from, to } = leg;
    const before = this.of({ planId, since }, leg.at);
    this.leg = { ...leg, planId, since };
    if (before?.from === from && before.to === to) return;
    this.texts.setItem(LEG_KEY, JSON.stringify({ planId, since, from, to }));
  }
}
