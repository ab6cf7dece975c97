// The tide at a place as depths are judged with it, and the page's word on it for the watch core.
import { tideForStay } from "../../../src/tide/tideFacts.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import { STAY_DEFAULT_H, type TideFact, type TideSource } from "../../../src/watch/tide/tideRecords.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { Preview } from "../../model/shownTime.ts";
import type { TideLookup } from "../../model/tide/tideLookup.ts";
import type { ViewTide } from "../../model/tide/viewTide.ts";

/** At a wall time, with the lowest and highest water of the stay from then on. */
export const tideStateOf = (source: TideSource, ms: number): TideState =>
  source.state === "known" ? tideForStay(source.model, ms, STAY_DEFAULT_H) : source;

/** Of the place that the user looks at, or of the view; null: the present is shown, or no tide is known. */
export function previewedTide(preview: Preview | null, view: Pick<ViewTide, "model">): TideState | null {
  const model = preview?.tide ?? view.model;
  return preview && model ? tideStateOf({ state: "known", model }, preview.at) : null;
}

/** Tells the core what the page knows of the tide at the boat, whenever that changed. */
export class BoatTide {
  private readonly core: Pick<CoreHandle, "input">;
  private source: TideSource | null = null;
  private sent = "";

  constructor(core: Pick<CoreHandle, "input">) {
    this.core = core;
  }

  pushBoatTide(lookup: Pick<TideLookup, "lastAnswer">): void {
    const answer = lookup.lastAnswer();
    if (!answer || answer.source === this.source) return;
    this.source = answer.source;
    const { lon, lat } = answer.place;
    const fact: TideFact = { place: [lon, lat], source: answer.source, stayHours: STAY_DEFAULT_H, clockOffsetMs: 0 };
    const text = JSON.stringify(fact);
    if (text === this.sent) return;
    this.sent = text;
    this.core.input({ kind: "tide", ...fact });
  }
}
