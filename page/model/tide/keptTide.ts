// The tide that the chart was last drawn with: opened there again, it has one from its first picture on.
import { parseJson, recordOf } from "../../../src/json.ts";
import { modelReaches } from "../../../src/tide/heldWater.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { latLonOf, modelFrom, placeFrom } from "../../../src/watch/tide/tideRecords.ts";
import { type DeviceTexts, deviceTexts } from "../../platform/deviceTexts.ts";

const KEY = "quillomarn:tide";

type TideLook = (lon: number, lat: number, signal: AbortSignal) => Promise<TideModel | null>;
type KeptTexts = Pick<DeviceTexts, "getItem" | "setItem">;

/** What is known of a place without looking it up: its model, or null where there is no tide. Undefined: nothing. */
export function keptTideAt(lon: number, lat: number, texts: KeptTexts = deviceTexts): TideModel | null | undefined {
  const kept = recordOf(parseJson(texts.getItem(KEY)));
  const place = placeFrom(kept.place);
  if (!place || !modelReaches(latLonOf(place), lon, lat)) return undefined;
  return kept.model === null ? null : (modelFrom(kept.model) ?? undefined);
}

/** Answers the first question by what was kept. Later ones, which soon follow, are looked up, and kept. */
export function keptTideFirst(look: TideLook, texts: KeptTexts = deviceTexts): TideLook {
  let isFirst = true;
  return async (lon, lat, signal) => {
    const kept = isFirst ? keptTideAt(lon, lat, texts) : undefined;
    isFirst = false;
    if (kept !== undefined) return kept;
    const model = await look(lon, lat, signal);
    texts.setItem(KEY, JSON.stringify({ place: [lon, lat], model }));
    return model;
  };
}
