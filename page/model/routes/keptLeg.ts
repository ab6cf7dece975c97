// The leg of the followed plan that the boat is on, kept on this device: on the way home the way out lies as near.
import { isRecord, parseJson } from "../../../src/json.ts";
import { isPositiveNumber } from "../../../src/numbers.ts";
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
  private text: string | null = null;
  private leg: (SailedLeg & Followed) | null = null;

  constructor(texts: DeviceTexts) {
    this.texts = texts;
  }

  of({ planId, since }: Followed): SailedLeg | null {
    if (this.text === null) {
      this.text = this.texts.getItem(LEG_KEY) ?? "";
      this.leg = legOf(parseJson(this.text));
    }
    return this.leg?.planId === planId && this.leg.since === since ? this.leg : null;
  }

  keep({ planId, since }: Followed, { from, to, isNear, doubtM }: SailedLeg): void {
    this.leg = { planId, since, from, to, ...(isNear && { isNear }), ...(doubtM !== undefined && { doubtM }) };
    const text = JSON.stringify(this.leg);
    if (text !== this.text) this.texts.setItem(LEG_KEY, text);
    this.text = text;
  }
}

function legOf(kept: unknown): (SailedLeg & Followed) | null {
  if (!isRecord(kept)) return null;
  const { planId, since, from, to, isNear, doubtM } = kept;
  if (typeof planId !== "string" || typeof since !== "number") return null;
  if (typeof from !== "string" || typeof to !== "string") return null;
  return { planId, since, from, to, isNear: isNear === true, ...(isPositiveNumber(doubtM) && { doubtM }) };
}
