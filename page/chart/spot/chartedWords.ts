// What an official chart says of a tapped spot, in words.
import type { OfficialSpot } from "../../../src/data/charts/officialSpot.ts";
import { t } from "../../../src/i18n/index.ts";
import { fmtLen } from "../../../src/units.ts";
import type { SpotStatus } from "../../model/spot/spotStatus.ts";
import { depthFigure } from "../hud/depthReadout.ts";
import { dayAndTime, NO_WORDS, type SpotFigure, type SpotWords } from "./spotWords.ts";

/**
 * Narrowed to the charted kind, so the functions below can read spot and levelM without testing
 * the kind again.
 */
type Charted = Extract<SpotStatus, { kind: "charted" }>;

/** By the chart's categories from 1 to 6. */
const QUALITIES = ["a1", "a2", "b", "c", "d", "u"] as const;
/** Poorer surveys give no verdict on anchoring. */
const WORST_JUDGED = 4;

/** What a figure is called now, at a later time, and where no tide is added. */
const LABELS = {
  surveyed: { now: "readout.depthNow", at: "readout.depthAt", plain: "readout.depth" },
  area: { now: "readout.depthFromChartNow", at: "readout.depthFromChartAt", plain: "readout.depthFromChart" },
  dredged: { now: "readout.dredgedDepthNow", at: "readout.dredgedDepthAt", plain: "readout.dredgedDepth" },
} as const;

export interface ChartedFacts {
  /**
   * Null means the figure is for now; a time picks the labels and sums of a later moment.
   */
  readonly previewAt: number | null;
  /** A channel there that nobody keeps deep. */
  readonly notMaintained: boolean;
  /** The official chart alone is shown. */
  readonly isAsCharted: boolean;
}

/**
 * The cases go from the best known to the least. A surveyed depth returns first, before the
 * chart's quality is read, so it carries no quality note and no warning of a poor survey. After it
 * come sheets on another datum, then what the chart itself says.
 */
export function chartedWords(status: Charted, { previewAt, notMaintained, isAsCharted }: ChartedFacts): SpotWords {
  const { spot, levelM, shownM, isSurveyed } = status;
  const { what } = spot;
  // Built on NO_WORDS, so a caller can spread more after it: that replaces the verdict, notes and
  // warnings but leaves the figures.
  const figure = (kind: keyof typeof LABELS, depthM: number, name = ""): SpotWords => ({
    ...NO_WORDS,
    figures: [figureOf(kind, depthM, status, previewAt, name)],
  });
  const range = isAsCharted ? rangeWords(spot) : [];
  if (isSurveyed && shownM !== null && (what.kind === "area" || what.kind === "dredged")) {
    const kept = notMaintained ? "map.enc.notMaintained" : "readout.channelMaintained";
    const channel = what.kind === "dredged" ? [t(kept, { depth: fmtLen(what.d1) })] : [];
    return { ...figure("surveyed", shownM), notes: [...channel, ...range] };
  }
  // The quality is told in one place only. A catzoc of 2 makes it a note with a null verdict; a
  // catzoc of 5, or none, makes it a warning and the verdict "unsure".
  const { quality, isJudged } = qualityWords(spot);
  const notes = [...(isJudged ? [quality] : []), ...range];
  const more = { verdict: isJudged ? null : "unsure", notes, warnings: isJudged ? [] : [quality] } as const;
  // This has to stand before the switch. shownM is null on such a sheet, so an area would
  // otherwise be told as not loaded, and a dredged channel would show d1 as if it counted from the
  // region's datum. Land and unsurveyed ground go on, as their words hold no depth.
  if (spot.otherDatum !== null && (what.kind === "area" || what.kind === "dredged" || what.kind === "none")) {
    const { soundingDatum: datum } = spot.region;
    return { ...NO_WORDS, ...more, head: t("readout.otherDatum", { other: spot.otherDatum, datum }) };
  }
  switch (what.kind) {
    case "area":
      return shownM === null
        ? { ...NO_WORDS, ...more, head: t("readout.depthNotLoaded") }
        : { ...figure("area", shownM), ...more };
    case "dredged":
      // A channel without a survey has no shownM, so its own depth is used: d1 of 7.5 with a level
      // of 0.5 gives 8 m. Without a level, 7.5 m stands, and figureOf names the datum instead of
      // the tide.
      return { ...figure("dredged", what.d1 + (levelM ?? 0), what.name), ...more };
    default:
      return { ...NO_WORDS, ...more, head: t(HEADS[what.kind]) };
  }
}

const HEADS = { land: "readout.land", unsurveyed: "readout.unsurveyed", none: "readout.noDepthCharted" } as const;

function figureOf(
  kind: keyof typeof LABELS,
  depthM: number,
  { spot, levelM }: Charted,
  previewAt: number | null,
  name: string,
): SpotFigure {
  const { now, at, plain } = LABELS[kind];
  const isLater = previewAt !== null;
  const hasTide = levelM !== null;
  // A missing tide outweighs a later time: without it the figure belongs to no moment, so the
  // plain label is used even in a preview.
  const label = !hasTide ? t(plain) : isLater ? t(at, { time: dayAndTime(previewAt) }) : t(now);
  const note = hasTide
    ? t(SUMS[kind === "surveyed" ? "surveyed" : "charted"][isLater ? 1 : 0])
    : datumWords(spot, kind);
  return { label, ...depthFigure(depthM), note: name ? `${note} · ${name}` : note };
}

/** With the tide now, and at a later time. */
const SUMS = {
  surveyed: ["readout.surveyPlusTideNow", "readout.surveyPlusTideAt"],
  charted: ["readout.chartedPlusTideNow", "readout.chartedPlusTideAt"],
} as const;

function datumWords({ nonTidal, region }: OfficialSpot, kind: keyof typeof LABELS): string {
  // A basin with its own level is tested first, because its depths do not count from the region's
  // sounding datum.
  if (nonTidal !== null) return t("readout.belowNonTidal", { level: nonTidal });
  const key = kind === "surveyed" ? "readout.belowDatumSurvey" : "readout.belowDatum";
  return t(key, { datum: region.soundingDatum });
}

function qualityWords({ catzoc, surveyYears, what }: OfficialSpot): { quality: string; isJudged: boolean } {
  // Categories count from 1 and the array from 0, so a catzoc of 2 reads "a2". A number outside 1
  // to 6 gives undefined, which is worded as "none".
  const category = catzoc === null ? undefined : QUALITIES[catzoc - 1];
  // The test for undefined also keeps out 0, which would pass the comparison with WORST_JUDGED.
  const isJudged = category !== undefined && catzoc !== null && catzoc <= WORST_JUDGED;
  const words = t(isJudged ? "readout.surveyQuality" : "readout.surveyQualityNoVerdict", {
    quality: t(`data.zoc.${category ?? "none"}`),
  });
  const years = what.kind === "land" ? null : yearWords(surveyYears);
  return { quality: years ? `${years} · ${words}` : words, isJudged };
}

function yearWords(years: OfficialSpot["surveyYears"]): string | null {
  // The defaults turn a missing object and missing fields into null, so the lines below have one
  // empty value to test for.
  const { from = null, to = null } = years ?? {};
  if (from !== null && to !== null && from !== to) return t("data.surveyedYears", { from, to });
  // Reached with equal years or with at most one known: the one there is gets told, and null
  // leaves the years out.
  const year = to ?? from;
  return year === null ? null : t("data.surveyedYear", { year });
}

function rangeWords({ what }: OfficialSpot): string[] {
  if (what.kind !== "area") return [];
  const from = fmtLen(what.d1);
  const isOpen = what.d2 === null;
  // Areas of 2 to 5 m name both ends; with d2 null only the shallow end is told.
  return [isOpen ? t("readout.chartedRangeFrom", { from }) : t("readout.chartedRange", { from, to: fmtLen(what.d2) })];
}

/** Which sheet it is, and how new. */
export function editionWords({ cell, cellInfo }: OfficialSpot): string {
  if (!cellInfo) return t("readout.chartCell", { cell });
  const { producer, edition, update, issueDate } = cellInfo;
  return t("readout.chartEdition", { producer, cell, edition, update, date: issueDate }).trim();
}
