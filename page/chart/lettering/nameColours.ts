// The colours of words in the map's own letters, by look and by what lies under them.
import { LAND_NAMES } from "../../../src/chart/labels/groundGrid.ts";
import { ENG_PALETTE, IMAGERY, type Rgb, STANDARD } from "../../../src/chart/style/palettes.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { ChartLook } from "../map/chartHost.ts";
import { rgb } from "../renderer/baseStyle.ts";

export interface TextColours {
  readonly "text-color": string;
  readonly "text-halo-color": string;
}
const inked = (ink: Rgb, halo: Rgb): TextColours => ({ "text-color": rgb(ink), "text-halo-color": rgb(halo) });
const standard = (theme: Theme): TextColours => inked(STANDARD[theme].sounding, STANDARD[theme].halo);
/** By night imagery is dark, and white would glare. */
const overImagery = (theme: Theme): TextColours =>
  theme === "day" ? inked(IMAGERY.sounding, IMAGERY.halo) : standard(theme);

export const textColours = ({ theme, traditional, cover }: ChartLook): TextColours => {
  if (cover === "all") return overImagery(theme);
  const { ink, paper } = ENG_PALETTE[theme];
  return traditional ? inked(ink, paper) : standard(theme);
};

/** Names ashore lie on the imagery that the sea's do not. */
export function nameColours(look: ChartLook): Readonly<Record<keyof TextColours, unknown>> {
  const colours = textColours(look);
  if (look.cover !== "land") return colours;
  const over = overImagery(look.theme);
  const ashore = (name: keyof TextColours) => ["match", ["get", "cls"], LAND_NAMES, over[name], colours[name]];
  return { "text-color": ashore("text-color"), "text-halo-color": ashore("text-halo-color") };
}
