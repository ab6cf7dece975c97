// Gives the watch of this page its plain line: which alarm is on, in the user's language.
import { t } from "../../src/i18n/index.ts";
import type { CoreHandle } from "./coreHandle.ts";

export function tellWatchTitle(core: Pick<CoreHandle, "where" | "input" | "onStanding" | "onWatchState">): void {
  // A phone's own host words its line.
  if (core.where === "phone") return;
  let told = "";
  core.onStanding(({ state }) => {
    // One that starts anew has a line of its own.
    if (state !== "running") told = "";
  });
  core.onWatchState(({ armed }) => {
    if (armed === undefined) return;
    // Nobody may take a depth alarm for a watch of the anchor.
    const isDepthAlone = !armed.anchor && (armed.grounding || armed.sounder);
    const body = t(isDepthAlone ? "anchorConsole.depthWatchOn" : "opsCore.watchOnTitle");
    if (body === told) return;
    told = body;
    core.input({ kind: "watch", op: "info", body });
  });
}
