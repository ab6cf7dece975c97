// What a boat's instruments read in her last minute, as lines of her card.
import { wrap360 } from "../../../../src/geo.ts";
import { fixed, t } from "../../../../src/i18n/index.ts";
import { type BoatSample, sampleDepthM } from "../../../../src/social/boatSample.ts";
import { fmtLen, fmtSpeed, KNOT_MPS } from "../../../../src/units.ts";
import { type CardLine, courseText } from "./boatCardFacts.ts";

/** As sailors say an angle to the bow. */
function toBowText(degrees: number): string {
  // Angles past 180 are on port and are counted back from 360: 330 becomes 30° to port. Exactly 0
  // and 180 count as starboard.
  const angle = wrap360(degrees);
  const isPort = angle > 180;
  return `${Math.round(isPort ? 360 - angle : angle)}° ${t(isPort ? "chrome.hud.port" : "chrome.hud.starboard")}`;
}

/**
 * Samples hold knots, while fmtSpeed takes metres per second. Without a speed the angle stands
 * alone.
 */
const windText = (angle: string, speedKt: number | null): string =>
  speedKt === null ? angle : `${angle} · ${fmtSpeed(speedKt * KNOT_MPS, 0)}`;

/** Only what she has instruments for. */
export function boatInstrumentLines(sample: BoatSample): readonly CardLine[] {
  const { trueWindDirectionDeg: fromDeg, trueWindAngleDeg: twaDeg, apparentWindAngleDeg: awaDeg } = sample;
  const { trueWindDirectionSpeedKt, trueWindAngleSpeedKt, apparentWindSpeedKt } = sample;
  const { headingTrueDeg, heelDeg, waterTemperatureC, pressureHpa, depthNoBottom } = sample;
  // The speed that came with the direction goes first. Only null passes on to the other one, so a
  // calm of 0 is kept.
  const trueKt = trueWindDirectionSpeedKt ?? trueWindAngleSpeedKt;
  const depthM = sampleDepthM(sample);
  // A measured depth wins; the words for no bottom need both a missing depth and the flag.
  const depth = depthM === null ? (depthNoBottom ? t("boatPage.card.noBottom") : null) : fmtLen(depthM);
  // True wind gets one line: as a compass direction if she has it, else as an angle to the bow,
  // under another label.
  const lines: readonly (readonly [label: string, words: string | null])[] = [
    [t("boatPage.card.depth"), depth],
    [t("boatPage.card.heading"), headingTrueDeg === null ? null : courseText(headingTrueDeg)],
    fromDeg === null
      ? [t("chart.hud.trueWindAngle"), twaDeg === null ? null : windText(toBowText(twaDeg), trueKt)]
      : [t("chart.hud.trueWind"), windText(courseText(fromDeg), trueKt)],
    [t("chart.hud.apparentWind"), awaDeg === null ? null : windText(toBowText(awaDeg), apparentWindSpeedKt)],
    [t("boatPage.card.heel"), heelDeg === null ? null : `${Math.round(heelDeg)}°`],
    [t("boatPage.card.water"), waterTemperatureC === null ? null : `${fixed(waterTemperatureC, 1)} °C`],
    [t("boatPage.card.pressure"), pressureHpa === null ? null : `${Math.round(pressureHpa)} hPa`],
  ];
  // Readings that are null lose their whole line, label included, so the result may be empty.
  return lines.flatMap(([label, words]) => (words === null ? [] : [[label, words] as const]));
}
