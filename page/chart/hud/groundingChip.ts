// The button that shows a depth alarm which sounds or is muted, and mutes it.
import { html, nothing } from "lit-html";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { firstMoreUrgent } from "../../../src/watch/depth/depthTouch.ts";
import type { DepthAlarmView, DepthWarning } from "../../model/depthAlarmView.ts";

interface ShownDepthAlarm {
  readonly judge: "chart" | "sounder";
  readonly warning: DepthWarning;
  readonly lockRemainingSec: number;
  /** Both judges sound. */
  readonly isBoth: boolean;
}

/** The alarm to show: the more urgent one that sounds, else one that is muted. */
export function shownDepthAlarm(chart: DepthAlarmView, sounder: DepthAlarmView): ShownDepthAlarm | null {
  const [a, b] = [chart.warning(), sounder.warning()];
  const isBoth = a.alarming && b.alarming;
  const isChart = isBoth ? firstMoreUrgent(a.aground, a.sec, b.aground, b.sec) : a.alarming || (!b.alarming && a.muted);
  const [warning, view] = isChart ? [a, chart] : [b, sounder];
  if (!warning.alarming && !warning.muted) return null;
  return { judge: isChart ? "chart" : "sounder", warning, lockRemainingSec: view.lockRemainingSec, isBoth };
}

/** A count that is not known has no words; one that ran out says now. */
export function chipWords({ aground, sec }: Pick<DepthWarning, "aground" | "sec">): string {
  if (Number.isNaN(sec)) return t(aground ? "grounding.chipAground" : "grounding.chipShallow");
  if (sec <= 0 || !Number.isFinite(sec)) return t(aground ? "grounding.chipAgroundNow" : "grounding.chipShallowNow");
  const whole = { sec: Math.ceil(sec) };
  return aground ? t("grounding.chipAgroundSec", whole) : t("grounding.chipShallowSec", whole);
}

export function groundingChip(alarm: ShownDepthAlarm | null, silence: () => void): unknown {
  if (!alarm) return nothing;
  const { warning, isBoth, lockRemainingSec } = alarm;
  const judge = t(alarm.judge === "chart" ? "grounding.judgeChart" : "grounding.judgeSounder");
  const isMuted = warning.muted && !warning.alarming;
  const action = isMuted
    ? t("grounding.chipMuted", { time: durationText(lockRemainingSec), judge })
    : t("grounding.chipSilence", { judge });
  const title = t(isMuted ? "grounding.chipTitleMuted" : isBoth ? "grounding.chipTitleBoth" : "grounding.chipTitleOne");
  return html`<button
    class="qm-hud-alarm ${isMuted ? "muted" : ""}"
    data-ui="grounding-chip"
    data-urgent
    title=${title}
    ?disabled=${isMuted}
    @click=${silence}
  >
    <strong>${chipWords(warning)}</strong>
    <span>${action}</span>
  </button>`;
}
