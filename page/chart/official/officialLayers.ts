// The layers of the official charts: over the depth chart what it cannot paint, or the whole chart as it was published,
// and the soundings of both.
import type {
  ExpressionSpecification,
  FilterSpecification,
  LayerSpecification,
  SymbolLayerSpecification,
} from "maplibre-gl";
import { MAP_FONT } from "../lettering/mapFonts.ts";

/**
 * `enc` feeds the areas and lines of the `official-` layers, `charted` those of the `charted-`
 * ones; the soundings of both come from `figures`.
 */
export const OFFICIAL_SOURCES = {
  enc: "official-src",
  charted: "charted-src",
  figures: "official-figure-src",
} as const;
const LAYER = "enc";

/** Characters of the map's own figures, CSS pixels. */
export const FIGURE_PX = { whole: 11.5, small: 8.5 } as const;

/**
 * The kinds are wrapped in `literal` because a bare array would be read as an expression with its
 * first kind as the operator.
 */
const kindIs = (...kinds: readonly string[]): ExpressionSpecification => ["in", ["get", "k"], ["literal", [...kinds]]];
const isArea: ExpressionSpecification = ["==", ["geometry-type"], "Polygon"];
const all = (...filters: readonly ExpressionSpecification[]): FilterSpecification => ["all", ...filters];

/**
 * Starts the layer ids. `OfficialCharts` tests for `charted-` to decide which of the two families
 * shows, so the prefix is more than a label.
 */
type Prefix = "official" | "charted";

/** Soundings stand where they were taken, the shoaler above the deeper. */
const PLACED: SymbolLayerSpecification["layout"] = { "symbol-sort-key": ["-", ["to-number", ["get", "d"]]] };

/**
 * Three layers draw the same points: one as a picture, two as the large and the small part of a
 * text. Features with `gt` are left out of the picture, those with `gs` out of the text.
 * `OfficialCharts` picks between picture and text by `-sounding-` and `-engraved` in the id, so
 * renaming one breaks that choice.
 */
function soundingLayers(prefix: Prefix): LayerSpecification[] {
  const from = { type: "symbol", source: OFFICIAL_SOURCES.figures, "source-layer": LAYER } as const;
  // The whole and the small figure share a point and would push each other out without the overlap
  // settings. The viewport alignments keep figures upright when the map is turned or tilted.
  const text: SymbolLayerSpecification["layout"] = {
    ...PLACED,
    "text-font": [MAP_FONT],
    "text-allow-overlap": true,
    "text-ignore-placement": true,
    "text-rotation-alignment": "viewport",
    "text-pitch-alignment": "viewport",
  };
  return [
    {
      id: `${prefix}-sounding-engraved`,
      ...from,
      filter: all(kindIs("sounding"), ["!", ["has", "gt"]]),
      layout: {
        ...PLACED,
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
        "icon-rotation-alignment": "viewport",
        "icon-pitch-alignment": "viewport",
      },
    },
    {
      id: `${prefix}-sounding-whole`,
      ...from,
      filter: all(kindIs("sounding"), ["!", ["has", "gs"]]),
      layout: { ...text, "text-size": FIGURE_PX.whole },
      paint: { "text-halo-width": 1.4 },
    },
    {
      id: `${prefix}-sounding-small`,
      ...from,
      filter: all(kindIs("sounding"), ["!", ["has", "gs"]]),
      layout: { ...text, "text-size": FIGURE_PX.small, "text-anchor": "left" },
      paint: { "text-halo-width": 1.4 },
    },
  ];
}

/**
 * Dashes are measured in line widths: at width 1 this gives 4 px drawn and 2 px left open.
 */
const dredgedLine = (prefix: Prefix, source: string): LayerSpecification => ({
  id: `${prefix}-dredged`,
  type: "line",
  source,
  "source-layer": LAYER,
  filter: kindIs("dredged"),
  layout: { "line-join": "round" },
  paint: { "line-dasharray": [4, 2] },
});

/**
 * Array order is drawing order, so the fill must come first or it would lie over the dredged
 * outlines and soundings.
 */
const officialAreaLayers = (): LayerSpecification[] => [
  {
    id: "official-area",
    type: "fill",
    source: OFFICIAL_SOURCES.enc,
    "source-layer": LAYER,
    filter: all(isArea, ["any", kindIs("unsurveyed"), ["has", "nt"]]),
    paint: { "fill-antialias": false },
  },
  dredgedLine("official", OFFICIAL_SOURCES.enc),
  ...soundingLayers("official"),
];

/**
 * Within the fill a higher sort key lies on top: cover 0, unsurveyed 1, then areas and dredged
 * areas at the default 2, and land 3.
 */
const chartedAreaLayers = (): LayerSpecification[] => [
  {
    id: "charted-area",
    type: "fill",
    source: OFFICIAL_SOURCES.charted,
    "source-layer": LAYER,
    filter: all(isArea, kindIs("cover", "unsurveyed", "area", "dredged", "land")),
    layout: { "fill-sort-key": ["match", ["get", "k"], "cover", 0, "unsurveyed", 1, "land", 3, 2] },
    // Below 1 the renderer keeps the order of the areas.
    paint: { "fill-antialias": false, "fill-opacity": 0.999 },
  },
  {
    id: "charted-contour",
    type: "line",
    source: OFFICIAL_SOURCES.charted,
    "source-layer": LAYER,
    filter: kindIs("contour"),
    layout: { "line-join": "round" },
  },
  dredgedLine("charted", OFFICIAL_SOURCES.charted),
  {
    id: "charted-coast",
    type: "line",
    source: OFFICIAL_SOURCES.charted,
    "source-layer": LAYER,
    filter: kindIs("coast"),
    layout: { "line-join": "round" },
  },
  {
    id: "charted-contour-label",
    type: "symbol",
    source: OFFICIAL_SOURCES.charted,
    "source-layer": LAYER,
    filter: all(kindIs("contour"), ["has", "v"]),
    layout: {
      "symbol-placement": "line",
      "symbol-spacing": 320,
      "text-font": [MAP_FONT],
      "text-size": 10.5,
      "text-max-angle": 30,
      "text-padding": 6,
    },
    paint: { "text-halo-width": 1.6 },
  },
  ...soundingLayers("charted"),
];

/**
 * Layers start unseen, keeping the rest of their layout, until `OfficialCharts.apply` writes their
 * visibility.
 */
const hidden = (layer: LayerSpecification): LayerSpecification =>
  ({ ...layer, layout: { ...layer.layout, visibility: "none" } }) as LayerSpecification;

/**
 * `apply` walks the keys of `officialStyle`, so an id added here without an entry there stays
 * hidden.
 */
export const officialLayers = (): LayerSpecification[] => [...officialAreaLayers(), ...chartedAreaLayers()].map(hidden);
