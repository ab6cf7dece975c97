// Tells the watch what helps when positions stop while this tab is out of sight: browsers give a hidden page none.
import { t } from "../../src/i18n/index.ts";
import type { CoreHandle } from "./coreHandle.ts";

/** Whoever comes back to the tab reads what helped, until positions come again. */
const READ_MS = 30_000;

export function tellSight(core: Pick<CoreHandle, "where" | "input" | "onStanding">): void {
  if (core.where !== "page") return;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tell = () => {
    const isHidden = document.visibilityState === "hidden";
    const anchorNoFixAction = isHidden ? t("native.core.bringTabBack") : null;
    core.input({ kind: "watch", op: "info", anchorNoFixAction });
  };
  document.addEventListener("visibilitychange", () => {
    clearTimeout(timer);
    if (document.visibilityState === "hidden") tell();
    else timer = setTimeout(tell, READ_MS);
  });
  core.onStanding(({ state }) => {
    if (state === "running") tell();
  });
}
