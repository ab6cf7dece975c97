// Where a tide comes from, in the user's language and units.
import { t } from "../../../src/i18n/index.ts";
import type { TideOrigin } from "../../../src/tide/tideModel.ts";
import { fmtRange } from "../../../src/units.ts";

/** A nearest station so far off may have its tide at other times. */
const FAR_STATION_M = 30_000;

/** `worldwide`: what is said of the worldwide model where it has the place itself. */
export function tideOriginWords(origin: TideOrigin | null, worldwide: string): string {
  if (!origin) return "";
  const { station: name, distanceM } = origin;
  const dist = fmtRange(distanceM);
  if (name === null) return distanceM === 0 ? worldwide : t("data.tide.farModel", { dist });
  return distanceM > FAR_STATION_M ? t("data.tide.farStation", { name, dist }) : `${name} · ${dist}`;
}
