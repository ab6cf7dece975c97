// What a charted hazard is called.
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import { t } from "../i18n/index.ts";
import { isFiniteNumber } from "../numbers.ts";
import { categoryOf, isAlwaysIncludedDanger } from "./hazardRelevance.ts";

/** `words`: in the shown language, or in the voice's. */
export function hazardNoticeLabel(hazard: ChartedHazard, words = t): string {
  const { kind, name } = hazard;
  // Lower-cased, and "" when the chart gives no category, so the comparisons below need only
  // lower-case words: "Awash" matches "awash".
  const cat = categoryOf(hazard);
  switch (kind) {
    case "buoy":
    case "beacon":
    case "isolated_danger":
      // These three kinds get a translated label only for this category. With another one, a buoy
      // leaves the switch and is called by its charted name.
      if (cat === "isolated_danger") return words("opsCore.hazard.isolatedDanger");
      break;
    case "wreck":
      // The test that makes a wreck matter whatever its depth also chooses the word, so label and
      // relevance agree: a category containing "mast" gives the dangerous wreck, and "" the plain
      // one.
      return words(isAlwaysIncludedDanger(hazard) ? "opsCore.hazard.dangerousWreck" : "opsCore.hazard.wreck");
    case "rock":
      return rockLabel(cat, hazard, words);
    case "obstruction":
      // Dangerous here means the category "foul" or "dangerous"; the charted depth plays no part
      // in the wording.
      return words(
        isAlwaysIncludedDanger(hazard) ? "opsCore.hazard.dangerousObstruction" : "opsCore.hazard.obstruction",
      );
    case "reef":
      return words("opsCore.hazard.reef");
    case "pile":
      return words("opsCore.hazard.pile");
    case "platform":
      return words("opsCore.hazard.platform");
    case "hulk":
      return words("opsCore.hazard.hulk");
    case "fishing_facility":
      return fishingLabel(cat, words);
    case "marine_farm":
      return words("opsCore.hazard.marineFarm");
    case "submerged_structure":
      if (cat === "awash") return words("opsCore.hazard.structureAwash");
      return words(cat === "covers" ? "opsCore.hazard.structureCovers" : "opsCore.hazard.submergedStructure");
  }
  // Reached by kinds without a case and by the marks that broke out above. An empty name counts as
  // none, and the kind itself is then shown untranslated: "isolated_danger" becomes "isolated
  // danger".
  return name || kind.replaceAll("_", " ");
}

/**
 * Expects the category already lower-cased by `categoryOf`. The depth is read only when no
 * category below matches.
 */
function rockLabel(cat: string, { depth }: ChartedHazard, words: typeof t): string {
  switch (cat) {
    case "awash":
      return words("opsCore.hazard.rockAwash");
    case "covers":
      return words("opsCore.hazard.rockCovers");
    case "dry":
    case "part-submerged":
      return words("opsCore.hazard.rockAboveWater");
    case "submerged":
      return words("opsCore.hazard.submergedRock");
    default:
      // Without a known category the label tells whether a depth is charted. "floods" has no case
      // of its own, so it is worded here too.
      return words(isFiniteNumber(depth) ? "opsCore.hazard.rock" : "opsCore.hazard.rockUnknownDepth");
  }
}

/**
 * Changes the wording only: a fishing facility is an always included danger in each of these
 * categories. An empty or unlisted one gets the general term.
 */
function fishingLabel(cat: string, words: typeof t): string {
  switch (cat) {
    case "stake":
      return words("opsCore.hazard.fishingStakes");
    case "trap":
      return words("opsCore.hazard.fishTrap");
    case "weir":
      return words("opsCore.hazard.fishWeir");
    case "tunny":
      return words("opsCore.hazard.tunnyNet");
    default:
      return words("opsCore.hazard.fishingFacility");
  }
}
