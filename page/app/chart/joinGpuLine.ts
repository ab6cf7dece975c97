// Says that the chart is blank because the graphics processor does not come back, and offers what helps.
import { t } from "../../../src/i18n/index.ts";
import { isWatching } from "../../core/coreHandle.ts";
import type { ChartScreen } from "../pageParts.ts";

const SOURCE = "graphics";

export function joinGpuLine({ chart, status, watch: { core } }: Pick<ChartScreen, "chart" | "status" | "watch">): void {
  let isGone = false;
  const show = () => {
    // A watch of this page's own would end with it.
    const endsWatch = core.where === "page" && isWatching(core);
    if (!isGone) status.show(SOURCE, null);
    else if (endsWatch) status.show(SOURCE, t("chart.gpuGone.watching"), "error");
    else {
      const words = t("chart.gpuGone.reload");
      status.show(SOURCE, words, "error", { title: words, run: () => location.reload() });
    }
  };
  chart.gpuGone.add((gone) => {
    isGone = gone;
    show();
  });
  core.onWatchState(() => {
    if (isGone) show();
  });
}
