// What a charted hazard is called in the core's language.
import type { ChartedHazard } from "../../data/features/chartedHazards.ts";
import { t } from "../../i18n/index.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { categoryOf, isAlwaysIncludedDanger } from "./hazardRelevance.ts";

/**
 * The kind picks the case, and for some kinds the category or the danger test picks among finer
 * labels. A kind without a case of its own, or one that breaks out of its case, ends at the last
 * line.
 */
export function hazardNoticeLabel(hazard: ChartedHazard): string {
  const { kind, name } = hazard;
  const cat = categoryOf(hazard);
  switch (kind) {
    case "buoy":
    case "beacon":
    case "isolated_danger":
      // A buoy or beacon is named so only when its category says so. Without the break, any other
      // one would run on into the wreck's label.
      if (cat === "isolated_danger") return t("opsCore.hazard.isolatedDanger");
      break;
    case "wreck":
      return t(isAlwaysIncludedDanger(hazard) ? "opsCore.hazard.dangerousWreck" : "opsCore.hazard.wreck");
    case "rock":
      return rockLabel(cat, hazard);
    case "obstruction":
      return t(isAlwaysIncludedDanger(hazard) ? "opsCore.hazard.dangerousObstruction" : "opsCore.hazard.obstruction");
    case "reef":
      return t("opsCore.hazard.reef");
    case "pile":
      return t("opsCore.hazard.pile");
    case "platform":
      return t("opsCore.hazard.platform");
    case "hulk":
      return t("opsCore.hazard.hulk");
    case "fishing_facility":
      return fishingLabel(cat);
    case "marine_farm":
      return t("opsCore.hazard.marineFarm");
    case "submerged_structure":
      if (cat === "awash") return t("opsCore.hazard.structureAwash");
      return t(cat === "covers" ? "opsCore.hazard.structureCovers" : "opsCore.hazard.submergedStructure");
  }
  // An empty name counts as none, as `||` passes over it. A kind such as "some_kind" then reads
  // "some kind", untranslated.
  return name || kind.replaceAll("_", " ");
}

/**
 * The category goes before the depth, which is looked at only when no category matches.
 */
function rockLabel(cat: string, { depth }: ChartedHazard): string {
  switch (cat) {
    case "awash":
      return t("opsCore.hazard.rockAwash");
    case "covers":
      return t("opsCore.hazard.rockCovers");
    case "dry":
    case "part-submerged":
      return t("opsCore.hazard.rockAboveWater");
    case "submerged":
      return t("opsCore.hazard.submergedRock");
    default:
      // A depth of 0 is finite and counts as known.
      return t(isFiniteNumber(depth) ? "opsCore.hazard.rock" : "opsCore.hazard.rockUnknownDepth");
  }
}

function fishingLabel(cat: string): string {
  switch (cat) {
    case "stake":
      return t("opsCore.hazard.fishingStakes");
    case "trap":
      return t("opsCore.hazard.fishTrap");
    case "weir":
      return t("opsCore.hazard.fishWeir");
    case "tunny":
      return t("opsCore.hazard.tunnyNet");
    default:
      return t("opsCore.hazard.fishingFacility");
  }
}
