// The verdict on a place whose depth was measured just now: that is surer than what the chart says.
import { t } from "../../i18n/index.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { AnchoringParams } from "./anchoringGeometry.ts";
import { evaluateCell, NO_ROOM, verdictWords } from "./cellVerdict.ts";
import type { ProbeAnswer } from "./depthProbe.ts";

/** `depthM`: of the water now. What the chart says of the room and of dangers stays. */
export function spotWithSounderDepth(spot: ProbeAnswer, depthM: number, params: AnchoringParams): ProbeAnswer {
  const { clearanceBuffer, swingRadius, slopeDeg, depth, lowDepth, highDepth, tideNow, tideStatus, inGrid } = spot;
  const roomM = clearanceBuffer + swingRadius;
  const isTideOpen = tideStatus === "pending" || tideStatus === "failed";
  if (isTideOpen || !(roomM > 0) || !isFiniteNumber(roomM) || !isFiniteNumber(slopeDeg)) return spot;
  const tide = { now: tideNow, low: lowDepth - depth, high: highDepth - depth, rate: 0, z0: 0, datum: null };
  const judged = evaluateCell(depthM - tideNow, tide, inGrid, roomM, (slopeDeg * Math.PI) / 180, params);
  // A measured depth confirms the charted one; it knows nothing of dangers beside her.
  const { uncertain: _, unconfirmed, ...rest } = spot;
  const mark = unconfirmed === undefined || unconfirmed === "depth" ? null : { feasible: false, unconfirmed };
  const isToldBetter = mark !== null && judged.feasible;
  const reason = isToldBetter || isStillInWay(spot, judged.reason) ? spot.reason : judged.reason;
  return { ...rest, ...judged, ...mark, reason };
}

/** The chart had named what is in the way. */
const isStillInWay = ({ clearanceBuffer, shortfall, reason }: ProbeAnswer, now: string): boolean =>
  now === verdictWords(NO_ROOM) && clearanceBuffer < 0 && shortfall === 0 && reason !== t("compute.verdict.tooTight");
