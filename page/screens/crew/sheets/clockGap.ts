// Says that two devices' clocks are far apart: their positions and alarms would bear wrong times.
import { t } from "../../../../src/i18n/index.ts";
import type { PanelActions } from "../panel/panelState.ts";

const SHOWN_FROM_MS = 2 * 60_000;
const MINUTE_MS = 60_000;

/** Empty while they agree. `name`: for a device that is not of the crew yet. */
export function clockGap({ roster }: PanelActions, id: string, name = ""): string {
  const skewMs = Math.abs(roster.member(id)?.skewMs ?? 0);
  if (skewMs < SHOWN_FROM_MS) return "";
  const min = Math.round(skewMs / MINUTE_MS);
  const shown = roster.named(id) || name;
  return shown === "" ? t("crew.clockGapUnnamed", { min }) : t("crew.clockGap", { name: shown, min });
}
