// The colours and widths of charted lines, limits and shoal areas, by look.
import { ENG_PALETTE } from "../../../src/chart/style/palettes.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { ChartLook } from "../map/chartHost.ts";
import { rgb } from "../renderer/baseStyle.ts";

type Paint = Readonly<Record<string, unknown>>;

const MAGENTA: Readonly<Record<Theme, string>> = { day: "#a8408f", night: "#8d4f82" };
const DANGER: Readonly<Record<Theme, string>> = { day: "#2b4e66", night: "#8ba7b8" };
const SHOAL: Readonly<Record<Theme, string>> = { day: "#5b9cb9", night: "#2e6484" };

/**
 * Widths grow evenly from far at zoom 8 to width at zoom 13 and stay level outside that range.
 * With far left out, 1.7 gives 1.02 at zoom 8 and 1.36 at zoom 10.5.
 */
const widthTo = (width: number, far = width * 0.6): unknown => ["interpolate", ["linear"], ["zoom"], 8, far, 13, width];

export function limitPaint({
  theme,
  traditional,
}: ChartLook): Readonly<Record<"limit" | "danger" | "line" | "shoal", Paint>> {
  const ink = rgb(ENG_PALETTE[theme].ink);
  // One colour serves both the limit and the line entries, so the traditional look turns both to
  // ink. The shoal fills below do not ask for the look: they keep their colours in it and change
  // with the theme alone.
  const limit = traditional ? ink : MAGENTA[theme];
  return {
    limit: {
      "line-color": limit,
      "line-opacity": traditional ? 0.9 : 0.8,
      // Without colour it is told from depth lines by its strength alone.
      "line-width": widthTo(traditional ? 1.8 : 1.2, 1),
    },
    danger: { "line-color": traditional ? ink : DANGER[theme], "line-width": widthTo(1.7) },
    line: { "line-color": limit, "line-opacity": 0.75, "line-width": widthTo(1.1), "line-dasharray": [7, 3] },
    shoal: {
      "fill-color": ["match", ["get", "cls"], "tss_zone", MAGENTA[theme], SHOAL[theme]],
      "fill-opacity": ["match", ["get", "cls"], "tss_zone", 0.12, 0.3],
    },
  };
}
