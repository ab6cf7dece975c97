// Gives the watch of this page its plain line: which alarm is on, in the user's language.
import { t } from "../../src/i18n/index.ts";
import type { ArmedSection } from "../../src/watch/alarms/armedWatch.ts";
import type { CoreHandle } from "./coreHandle.ts";

export function tellWatchTitle(core: Pick<CoreHandle, "where" | "input" | "onStanding" | "onWatchState">): void {
  // A phone's own host words its line.
  if (core.where === "phone") return;
  let told: string | null = null;
  core.onStanding(({ state }) => {
    // One that starts anew has a line of its own.
    if (state !== "running") told = null;
  });
  core.onWatchState(({ armed }) => {
    if (armed === undefined) return;
    const body = lineOf(armed);
    if (body === told) return;
    told = body;
    core.input({ kind: "watch", op: "info", body });
  });
}

/** Nobody may take a depth alarm for a watch of the anchor: it arms before new words for it can come. */
function lineOf({ anchor, grounding, sounder }: ArmedSection): string {
  if (anchor) return t("opsCore.watchOnTitle");
  return grounding || sounder ? t("anchorConsole.depthWatchOn") : "";
}
