// The layers of charted marks, hazards, lines and limits.
import type { ExpressionSpecification, FilterSpecification, LayerSpecification } from "maplibre-gl";
import { SECTOR_PICTURE } from "../../../src/chart/marks/lightSectors.ts";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import { LINE_CLASSES } from "../../../src/chart/shapes/limitForms.ts";
import { HAZARD_CLASSES } from "../../../src/data/features/chartedHazards.ts";
import { metresPerPx } from "../../../src/geo.ts";
import { FOOT_Y } from "../icons/buoyBeaconIcon.ts";
import { ICON_SIDE } from "../icons/drawing.ts";
import { DOT_SOURCE, FEATURE_SOURCES } from "./markSources.ts";

/** By the source they are drawn from: open data lies beneath official charts. */
export const PREFIXES = { osm: "feat-osm", official: "feat" } as const;
export type FeatureSide = keyof typeof PREFIXES;
const SIDES = ["osm", "official"] as const;

/** Drawn elsewhere: hazards come with their dots, structures as large as they are. */
const NOT_POINTS = [...HAZARD_CLASSES, "structure"];
const UPRIGHT = ["buoy", "beacon", "mooring"];

/** Symbols stand where the thing is: none gives way, and names were placed around them already. */
const FIXED = {
  "icon-allow-overlap": true,
  "icon-ignore-placement": true,
  "icon-rotation-alignment": "viewport",
  "icon-pitch-alignment": "viewport",
} as const;

const ICON_SIZE: ExpressionSpecification = ["interpolate", ["linear"], ["zoom"], 9, 0.72, 12, 0.9, 15, 1.15];

/** A light's sectors reach as far as the light, up to the size of their picture. */
const SECTOR_SIZE: ExpressionSpecification = [
  "interpolate",
  ["linear"],
  ["zoom"],
  ...Array.from({ length: 9 }, (_, i) => i + MARK_ZOOMS.marks).flatMap((zoom) => [
    zoom,
    [
      "min",
      1,
      ["/", ["max", SECTOR_PICTURE.leastArc, ["*", ["coalesce", ["get", "_rpx0"], 1], 2 ** zoom]], SECTOR_PICTURE.arc],
    ],
  ]),
] as unknown as ExpressionSpecification;

/** Two numbers as one offset: between the corners of a square that holds them all. */
const FAR_PX = 32;
const OFFSET = [
  "interpolate",
  ["linear"],
  ["get", "_dy"],
  ...[-FAR_PX, FAR_PX].flatMap((dy) => [
    dy,
    ["interpolate", ["linear"], ["get", "_dx"], ...[-FAR_PX, FAR_PX].flatMap((dx) => [dx, ["literal", [dx, dy]]])],
  ]),
] as unknown as ExpressionSpecification;

const all = (...filters: readonly ExpressionSpecification[]): FilterSpecification => ["all", ...filters];
const isKind = (kind: "Point" | "LineString" | "Polygon"): ExpressionSpecification => ["==", ["geometry-type"], kind];
const isOf = (classes: readonly string[]): ExpressionSpecification => ["in", ["get", "cls"], ["literal", [...classes]]];
/** The official chart draws it. */
const isSingle: ExpressionSpecification = ["!", ["has", "_cp"]];

/** Marks that no electronic chart tells of carry a sign of it. */
export const IS_OFFICIAL: ExpressionSpecification = ["!", ["has", "_ne"]];

/** They warn of nothing, and nothing of them stands in the water. */
const CALM = ["anchorage", "anchor_berth", "harbour", "small_craft", "pilot"];
const isCalm: ExpressionSpecification = [
  "all",
  isKind("Point"),
  ["any", isOf(CALM), ["==", ["get", "limit"], "anchor"]],
];

/** All but the calm signs in the anchor's circle: a charted anchor there reads as the boat's own. */
export function isClearOf({ lon, lat, halfPx, radiusM = 0 }: StandingSign): ExpressionSpecification {
  const halfM: ExpressionSpecification = ["/", halfPx * metresPerPx(lat, 0), ["^", 2, ["zoom"]]];
  const offM: ExpressionSpecification = ["distance", { type: "Point", coordinates: [lon, lat] }];
  return ["any", ["!", isCalm], [">", offM, ["max", radiusM, halfM]]];
}

const SHOALS = ["reef", "foul_ground", "obstruction", "wreck", "rock", "submerged_structure"];

function sideLayers(side: FeatureSide): LayerSpecification[] {
  const id = PREFIXES[side];
  const from = { source: FEATURE_SOURCES[side], "source-layer": side } as const;
  return [
    {
      id: `${id}-area-fill`,
      type: "fill",
      ...from,
      filter: all(isKind("Polygon"), isOf([...SHOALS, "tss_zone"])),
      paint: { "fill-antialias": false },
    },
    {
      id: `${id}-area-line`,
      type: "line",
      ...from,
      filter: all(isKind("LineString"), ["!", ["has", "edge"]], isOf(LINE_CLASSES)),
      layout: { "line-join": "round" },
    },
    {
      id: `limit-${side}-line`,
      type: "line",
      ...from,
      filter: all(["has", "edge"], ["!", isOf(SHOALS)]),
      layout: { "line-join": "round" },
      paint: { "line-dasharray": [5, 2.4] },
    },
    {
      id: `limit-${side}-danger`,
      type: "line",
      ...from,
      filter: all(["has", "edge"], isOf(SHOALS)),
      layout: { "line-join": "round", "line-cap": "round" },
      paint: { "line-dasharray": [0.1, 2.6] },
    },
    {
      id: `limit-${side}-symbol`,
      type: "symbol",
      ...from,
      filter: ["has", "limit"],
      // It gives way to words: the limit still reads without one of its signs.
      layout: {
        ...FIXED,
        "icon-allow-overlap": false,
        "icon-padding": 0,
        "icon-rotation-alignment": "map",
        "icon-rotate": ["get", "turn"],
        "icon-offset": OFFSET,
      },
    },
    {
      id: `${id}-lane`,
      type: "symbol",
      ...from,
      filter: all(["==", ["get", "cls"], "tss_lane"], ["has", "ori"], ["!", ["has", "edge"]]),
      layout: { ...FIXED, "icon-rotation-alignment": "map", "icon-rotate": ["get", "ori"] },
    },
    {
      id: `${id}-sector`,
      type: "symbol",
      ...from,
      filter: all(isKind("Point"), ["has", "_sect"], isSingle),
      layout: { ...FIXED, "icon-rotation-alignment": "map", "icon-size": SECTOR_SIZE },
    },
    {
      id: `${id}-flare`,
      type: "symbol",
      ...from,
      filter: all(isKind("Point"), ["has", "_flare"], isSingle),
      layout: { ...FIXED, "icon-size": ICON_SIZE },
    },
    {
      id: `${id}-pt`,
      type: "symbol",
      ...from,
      filter: all(isKind("Point"), ["!", ["has", "limit"]], ["!", isOf(NOT_POINTS)], isSingle),
      layout: {
        ...FIXED,
        "icon-size": ICON_SIZE,
        // What stands upright does so on its foot.
        "icon-offset": [
          "case",
          ["all", isOf(UPRIGHT), ["!", ["has", "vais"]]],
          ["literal", [0, ICON_SIDE / 2 - FOOT_Y]],
          ["literal", [0, 0]],
        ],
        // The nearer one stands in front.
        "symbol-z-order": "viewport-y",
      },
    },
  ];
}

/** In the order in which they are added: later ones lie above earlier ones of the same rank. */
export const markLayers = (): LayerSpecification[] => [
  ...SIDES.flatMap(sideLayers),
  {
    id: "aid-dot",
    type: "symbol",
    source: DOT_SOURCE,
    "source-layer": "hazard-dots",
    filter: ["has", "aid"],
    layout: FIXED,
  },
  {
    id: "hazard-dot",
    type: "symbol",
    source: DOT_SOURCE,
    "source-layer": "hazard-dots",
    filter: ["!", ["has", "aid"]],
    layout: FIXED,
  },
  {
    id: "hazard-symbol",
    type: "symbol",
    source: DOT_SOURCE,
    "source-layer": "hazards",
    layout: { ...FIXED, "icon-size": ICON_SIZE },
  },
];

/** The picture that each layer of symbols shows; the look's ending is added to it. */
export const SYMBOL_ICONS: Readonly<Record<string, ExpressionSpecification | string>> = {
  ...Object.fromEntries(
    SIDES.flatMap((side) => {
      const id = PREFIXES[side];
      return [
        [`${id}-pt`, ["coalesce", ["get", "_icon"], "mark-generic"]],
        [`${id}-flare`, ["get", "_flare"]],
        [`${id}-sector`, ["get", "_sect"]],
        [`${id}-lane`, "tss-arrow"],
        [`limit-${side}-symbol`, ["concat", "limit~", ["get", "limit"]]],
      ];
    }),
  ),
  "aid-dot": "aid-dot",
  "hazard-dot": "hazard-dot",
  "hazard-symbol": ["get", "icon"],
};

export const LIMIT_LAYERS: readonly string[] = SIDES.map((side) => `limit-${side}-line`);
export const DANGER_LAYERS: readonly string[] = SIDES.map((side) => `limit-${side}-danger`);
export const AREA_LAYERS: readonly string[] = SIDES.map((side) => `${PREFIXES[side]}-area-fill`);
export const LINE_LAYERS: readonly string[] = SIDES.map((side) => `${PREFIXES[side]}-area-line`);
