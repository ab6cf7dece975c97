// What the bottom is charted as, in words.
import type { SeabedNature } from "../../../src/data/charts/seabedNature.ts";
import { t } from "../../../src/i18n/index.ts";
import { fmtRange } from "../../../src/units.ts";

/** By the codes of official charts, from 0; some were never given a kind. */
const NATURES = [
  ...[null, "mud", "clay", "silt", "sand", "stone", "gravel", "pebbles", "cobbles", "rock", null, "lava", null],
  ...[null, "coral", null, null, "shells", "boulders"],
] as const;
const QUALIFIERS = [
  ...[null, "fine", "medium", "coarse", "broken", "sticky", "soft", "stiff", "volcanic", "calcareous", "hard"],
] as const;

/** Null where the chart's codes have no words. */
export function seabedWords({ natures, qualifier, distanceM }: SeabedNature): string | null {
  const kinds = natures.flatMap((code) => {
    const nature = NATURES[code];
    return nature ? [t(`data.bottom.${nature}`)] : [];
  });
  const [first, ...others] = kinds;
  if (first === undefined) return null;
  const like = QUALIFIERS[qualifier ?? 0];
  // It is said of the first kind, which there is most of.
  const nature = like ? t("data.bottom.withQual", { nature: first, qualifier: t(`data.bottom.q.${like}`) }) : first;
  const what = [nature, ...others].join(", ");
  if (distanceM === 0) return t("data.bottom.line", { what });
  return t("data.bottom.lineNear", { distance: fmtRange(distanceM), what });
}
