// The tide that the chart was last drawn with: opened there again, it has one from its first picture on.
import { parseJson, recordOf } from "../../../src/json.ts";
import { modelReaches } from "../../../src/tide/heldWater.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { latLonOf, placeFrom, sourceFrom, type TideSource } from "../../../src/watch/tide/tideRecords.ts";
import { type DeviceTexts, deviceTexts } from "../../platform/deviceTexts.ts";

const KEY = "quillomarn:tide";

type TideLook = (lon: number, lat: number, signal: AbortSignal) => Promise<TideModel | null>;

/** Answers the first question at once where the kept tide reaches. Later ones, which soon follow, are looked up. */
export function keptTideFirst(look: TideLook, texts: Pick<DeviceTexts, "getItem" | "setItem"> = deviceTexts): TideLook {
  let isFirst = true;
  return async (lon, lat, signal) => {
    const kept = isFirst ? keptSource(texts.getItem(KEY), lon, lat) : null;
    isFirst = false;
    if (kept?.state === "known") return kept.model;
    if (kept?.state === "none") return null;
    const model = await look(lon, lat, signal);
    const source: TideSource = model ? { state: "known", model } : { state: "none" };
    texts.setItem(KEY, JSON.stringify({ place: [lon, lat], source }));
    return model;
  };
}

function keptSource(text: string | null, lon: number, lat: number): TideSource | null {
  const kept = recordOf(parseJson(text));
  const place = placeFrom(kept.place);
  return place && modelReaches(latLonOf(place), lon, lat) ? sourceFrom(kept.source) : null;
}
