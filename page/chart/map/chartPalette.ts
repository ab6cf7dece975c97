// The colours of the map's own ground for each theme and look, and those of the own vessel.
import type { Map as MapRenderer } from "maplibre-gl";
import { ENG_PALETTE, landDay } from "../../../src/chart/style/palettes.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { IMAGERY_PAINT, landColour, rgb, waterColour } from "../renderer/baseStyle.ts";
import type { ChartLook, LinePalette } from "./chartHost.ts";

/** Dark on the day's light chart, warm and light on the night's dark one: she is found at a glance, and never glares. */
export const VESSEL_PALETTE: Readonly<Record<Theme, LinePalette>> = {
  day: { core: "#14222b", casing: "#ffffff" },
  night: { core: "#e6dcc3", casing: "#05090e" },
};

function groundColour({ theme, traditional, cover }: ChartLook, landShade: number): string {
  if (cover === "land") return traditional ? engravedLand(theme, landShade) : landColour(theme);
  return traditional ? rgb(ENG_PALETTE[theme].paper) : waterColour(theme);
}

const engravedLand = (theme: Theme, landShade: number): string =>
  rgb(theme === "day" ? landDay(landShade) : ENG_PALETTE.night.land);

/** Writes only what differs. */
export function setPaint(map: MapRenderer, layerId: string, paint: Readonly<Record<string, unknown>>): void {
  if (!map.getLayer(layerId)) return;
  for (const [name, value] of Object.entries(paint)) {
    const before: unknown = map.getPaintProperty(layerId, name);
    if (JSON.stringify(before) !== JSON.stringify(value)) map.setPaintProperty(layerId, name, value);
  }
}

/** Paints the ground, the land and the imagery. The groups of layers paint what is theirs. */
export function applyChartPalette(map: MapRenderer, look: ChartLook, landShade: number): void {
  const { theme, traditional } = look;
  setPaint(map, "bg", { "background-color": groundColour(look, landShade) });
  setPaint(map, "land", { "fill-color": traditional ? engravedLand(theme, landShade) : landColour(theme) });
  setPaint(map, "imagery", IMAGERY_PAINT[theme]);
}
