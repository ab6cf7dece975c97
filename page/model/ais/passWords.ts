// How close a vessel passes and when, in words: for her card, her label on the chart and the line that warns of her.
import type { Closing } from "../../../src/data/ais/closingVessel.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { lang, t } from "../../../src/i18n/index.ts";
import { fmtRange } from "../../../src/units.ts";
import type { CollisionView } from "../../../src/watch/collision/coreCollision.ts";
import { vesselKey, vesselNoun } from "../../../src/watch/collision/judge/vesselKind.ts";

/** Nobody can tell a closer pass from a collision: positions err by as much. */
const STRAIGHT_M = 40;

const capital = (words: string): string => words.charAt(0).toLocaleUpperCase(lang()) + words.slice(1);

export function closestText(closing: Closing): string {
  if (closing.kind === "notClosing") return t("chart.ais.notClosing");
  const { cpaM, remainS } = closing;
  const dist = fmtRange(cpaM);
  return remainS >= 1
    ? t("chart.ais.closestIn", { dist, time: durationText(remainS) })
    : t("chart.ais.closestNow", { dist });
}

interface Pass {
  /** Null: not judged. */
  readonly cpaM: number | null;
  readonly tcpaS: number;
}

/** "Passes 120 m from you in 5 min" */
export function passText({ cpaM, tcpaS }: Pass): string | null {
  if (cpaM === null) return null;
  const isStraight = cpaM < STRAIGHT_M;
  const pass = capital(
    isStraight ? t("chart.collision.straight") : t("chart.collision.passes", { dist: fmtRange(cpaM) }),
  );
  return tcpaS >= 1 ? t("cards.ais.passIn", { pass, time: durationText(tcpaS) }) : t("cards.ais.passNow", { pass });
}

/** The same, with who it is. */
export function collisionText({ target, a }: NonNullable<CollisionView["named"]>): string {
  const { name, type } = target;
  const who = name ? `${name} (${t(`dataCore.vesselName.${vesselKey(type)}`)})` : capital(vesselNoun(type));
  const cpaM = a.cpaM ?? 0;
  const time = durationText(a.tcpaS);
  const dist = fmtRange(cpaM);
  if (cpaM < STRAIGHT_M) {
    return a.tcpaS >= 1 ? t("chart.collision.straightIn", { who, time }) : t("chart.collision.straightNow", { who });
  }
  return a.tcpaS >= 1
    ? t("chart.collision.passesIn", { who, dist, time })
    : t("chart.collision.passesNow", { who, dist });
}
