// A plan's figures: how far, how long and when, at the speed made good while it is followed, else at the planning speed.
import { html, nothing } from "lit-html";
import { clockFromNow, durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { activePath, pathLength } from "../../../src/route/activePath.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { fmtRange, fmtSpeed, LABEL, MPS_PER, units } from "../../../src/units.ts";
import type { FollowReadout, RouteFollowing } from "../../model/routes/routeFollowing.ts";
import { timeHere } from "../../model/timeHere.ts";

/**
 * Builds the block of figures for one plan and the field for the planning speed. planFigures asks
 * the follower for a readout only when this plan is the one being followed; otherwise it works out
 * length and time from the active path. That readout, which may be null or stale, then decides
 * every line of text: followingLine heads the block and speedLine explains which speed the time
 * rests on. planningSpeedField writes the speed back to the same follower, so nothing is stored
 * here.
 */
const NONE = "—";
/** In the user's unit. */
const SPEED = { least: 0.5, most: 60, step: 0.5 } as const;

export function planFigures(plan: Plan, following: RouteFollowing): unknown {
  const isFollowed = following.plan?.id === plan.id;
  // One reading of the clock serves the readout, the time left and the wording of the arrival, so
  // they agree with each other.
  const now = Date.now();
  const found = isFollowed ? following.readout(now) : null;
  const metres = found ? found.readout.remainingM : pathLength(activePath(plan));
  // A stale readout still gives the distance to go, but no arrival time.
  const arrival = found && !found.stale ? found.readout.endEtaMs : null;
  // An unfollowed plan of 18000 m at 2.5 m/s gives 7200 seconds. A followed one has null here
  // while no arrival is known. Null and 0 both end as the dash, so a plan of no length shows no
  // time.
  const seconds = isFollowed ? arrival && (arrival - now) / 1000 : metres / following.planningSpeedMps;
  return html`
    ${isFollowed ? html`<p class="qm-line">${followingLine(found)}</p>` : nothing}
    <dl class="qm-plan-figures">
      ${figure(t(isFollowed ? "plans.toGo" : "plans.distance"), fmtRange(metres))}
      ${figure(t("plans.time"), seconds ? durationText(seconds) : NONE)}
      ${isFollowed ? figure(t("plans.eta"), arrival ? clockFromNow(timeHere(arrival), timeHere(now)) : NONE) : nothing}
    </dl>
    <p class="qm-hint">${speedLine(isFollowed, found, following.planningSpeedMps)}</p>
  `;
}

const figure = (label: string, value: string): unknown => html`<div><dt>${label}</dt><dd>${value}</dd></div>`;

function followingLine(found: FollowReadout | null): string {
  if (!found) return t("plans.followingWaiting");
  const { label, stale } = found;
  return t(stale ? "plans.followingToStale" : "plans.followingTo", { label });
}

function speedLine(isFollowed: boolean, found: FollowReadout | null, planningMps: number): string {
  if (!isFollowed) return t("plans.atPlanning", { speed: fmtSpeed(planningMps) });
  // followingLine already says that the readout is awaited, so the hint stays empty.
  if (!found) return "";
  if (found.stale) return t("plans.noFixNoArrival");
  const { speedKind, speedMps, etaMs } = found.readout;
  if (speedMps === null) return t("plans.waitingSpeed");
  const speed = fmtSpeed(speedMps);
  if (speedKind === "planning") return t("plans.stoppedPlanning", { speed });
  return etaMs === null ? t("plans.notClosing") : t("plans.madeGood", { speed });
}

/** In the user's own unit. */
export function planningSpeedField(following: RouteFollowing): unknown {
  const unit = units().speed;
  const take = ({ target }: Event) => {
    if (!(target instanceof HTMLInputElement)) return;
    const { valueAsNumber: value } = target;
    // An emptied field reads as NaN, which fails both comparisons, so it is put back to the last
    // drawn value just like a number out of range.
    if (value >= SPEED.least && value <= SPEED.most) following.setPlanningSpeed(value * MPS_PER[unit]);
    else target.value = shown;
  };
  // One decimal at most, and Number drops a trailing zero: 5.04 becomes "5.0" and then "5".
  const shown = String(Number((following.planningSpeedMps / MPS_PER[unit]).toFixed(1)));
  return html`<label class="qm-field qm-plan-speed">
    ${t("plans.planningSpeed")} (${LABEL[unit]})
    <input
      class="qm-input"
      type="number"
      inputmode="decimal"
      min=${SPEED.least}
      max=${SPEED.most}
      step=${SPEED.step}
      .value=${shown}
      @change=${take}
    />
  </label>`;
}
