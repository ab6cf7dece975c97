// Which of the crew's devices show on the chart, with their names and how old their positions are.
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { crewFixLive } from "../../../src/position/quietFix.ts";
import { type CrewFixNow, crewFixes, type PositionSources } from "../../model/position/sourceChoices.ts";
import type { AnchorOverlay } from "../anchor/anchorOverlay.ts";
import type { CrewMarks, PeerMark } from "../people/crewMarks.ts";

/** Older positions say nothing about where somebody is. */
const SHOWN_MS = 15 * 60_000;
const AGE_TEXT_MS = 15_000;

/** Answers whether the chart changed. */
export function refreshCrewMarks(
  marks: CrewMarks,
  positions: PositionSources,
  anchor: Pick<AnchorOverlay, "sourceMarkDevice" | "inSwingHeat">,
  now: number,
): boolean {
  const shown = crewFixes(positions, now).filter(
    (fix) => fix.ageMs <= SHOWN_MS && fix.id !== anchor.sourceMarkDevice && !anchor.inSwingHeat(fix),
  );
  return marks.setPeers(shown.map((fix) => markOf(fix, now)));
}

export function markOf(fix: CrewFixNow, now: number): PeerMark {
  const { lon, lat, hdg, name, ageMs } = fix;
  const isFresh = crewFixLive(fix, now, false);
  return {
    ...{ lon, lat, stale: !isFresh, heading: isFresh ? hdg : null },
    name: name || t("chart.crewDevice"),
    ageText: ageMs < AGE_TEXT_MS ? "" : durationText(stepped(ageMs) / 1000),
  };
}

/** Ages are told every five seconds, from a minute on every minute. */
const stepped = (ageMs: number): number => ageMs - (ageMs % stepMs(ageMs));
const stepMs = (ageMs: number): number => (ageMs < 60_000 ? 5000 : 60_000);

/** When an age's words change next. */
export const nextAgeText = (ageMs: number, now: number): number =>
  ageMs < AGE_TEXT_MS ? now + AGE_TEXT_MS - ageMs + 1 : now + stepMs(ageMs) - (ageMs % stepMs(ageMs)) + 1;
