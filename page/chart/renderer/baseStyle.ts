// The style that the map starts with: the ground, the land, and aerial imagery.
import type { RasterLayerSpecification, StyleSpecification } from "maplibre-gl";
import { type Rgb, STANDARD } from "../../../src/chart/style/palettes.ts";
import { COAST_LAYER, COAST_MAX_ZOOM } from "../../../src/data/land/coastSource.ts";
import { t } from "../../../src/i18n/index.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { IMAGERY_TILES } from "./imageryWalkUp.ts";
import { LAND_TILES_URL } from "./landTiles.ts";

const LAND_TILES = "land-tiles";
const IMAGERY_MAX_ZOOM = 18;

export const rgb = ([red, green, blue]: Rgb | readonly number[]): string => `rgb(${red}, ${green}, ${blue})`;

type RasterPaint = NonNullable<RasterLayerSpecification["paint"]>;

/** What every picture under the chart shares: it changes at once, for nothing on the chart moves by itself. */
export const RASTER_PAINT: RasterPaint = { "raster-fade-duration": 0 };

/** By night imagery is as dark as the chart about it. */
export const IMAGERY_PAINT: Readonly<Record<Theme, RasterPaint>> = {
  day: { "raster-brightness-max": 1, "raster-saturation": 0 },
  night: { "raster-brightness-max": 0.35, "raster-saturation": -0.35 },
};

/** Water whose depth nobody told. */
export const waterColour = (theme: Theme): string => rgb(STANDARD[theme].free);
export const landColour = (theme: Theme): string => rgb(STANDARD[theme].land);

/** Glyphs are drawn from the device's own fonts: lettering needs no download and works out at sea. */
export function baseStyle(theme: Theme): StyleSpecification {
  return {
    version: 8,
    sources: {
      imagery: {
        type: "raster",
        tiles: [IMAGERY_TILES],
        tileSize: 256,
        maxzoom: IMAGERY_MAX_ZOOM,
        attribution: t("chrome.source.imagery"),
      },
      [LAND_TILES]: { type: "vector", tiles: [LAND_TILES_URL], minzoom: 0, maxzoom: COAST_MAX_ZOOM },
    },
    layers: [
      { id: "bg", type: "background", paint: { "background-color": waterColour(theme) } },
      {
        id: "land",
        type: "fill",
        source: LAND_TILES,
        "source-layer": COAST_LAYER,
        layout: { visibility: "none" },
        paint: { "fill-color": landColour(theme), "fill-antialias": false },
      },
      {
        id: "imagery",
        type: "raster",
        source: "imagery",
        layout: { visibility: "none" },
        paint: { ...RASTER_PAINT, ...IMAGERY_PAINT[theme] },
      },
    ],
  };
}
