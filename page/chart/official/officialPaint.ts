// The colours of the official charts, by look, cover and the boat's own limits.
import type { ExpressionSpecification } from "maplibre-gl";
import { ENG_PALETTE, IMAGERY, landDay, type Rgb, STANDARD } from "../../../src/chart/style/palettes.ts";
import type { LengthUnit } from "../../../src/units.ts";
import type { ChartLook } from "../map/chartHost.ts";
import { rgb } from "../renderer/baseStyle.ts";
import { FIGURE_PX } from "./officialLayers.ts";
import {
  type ChartLevels,
  contourText,
  smallOffset,
  soundingPicture,
  soundingText,
  soundingValue,
} from "./soundingStyle.ts";

export interface OfficialStyleOptions {
  readonly look: ChartLook;
  /**
   * Metres, like `draftM`. It bounds the shallow tint and also decides which soundings get the
   * shoal colour.
   */
  readonly shallowM: number;
  readonly draftM: number;
  readonly unit: LengthUnit;
  /**
   * Added to the `official-` soundings only; the `charted-` ones are given an empty map and keep
   * their published depths.
   */
  readonly levels: ChartLevels;
  /**
   * Read only by day in the engraved look; otherwise the land colour comes straight from a
   * palette.
   */
  readonly landShade: number;
}

/** What a layer shows: its paint and layout, by property. */
export interface LayerStyle {
  readonly paint?: Readonly<Record<string, unknown>>;
  readonly layout?: Readonly<Record<string, unknown>>;
}

/**
 * Finished CSS colours, after theme, look and cover have been settled, so the style below need not
 * know which palette they came from.
 */
interface Colours {
  readonly land: string;
  readonly drying: string;
  readonly very: string;
  readonly shallow: string;
  readonly deep: string;
  readonly none: string;
  readonly line: string;
  readonly coast: string;
  readonly shoalFigure: string;
  readonly deepFigure: string;
  readonly halo: string;
}

/**
 * Paints nothing while the layer stays in place, so that imagery below shows through.
 */
const NOTHING = "rgba(0, 0, 0, 0)";
/** Over imagery. By night it is dark, and white would glare. */
const OVER_IMAGERY = {
  day: { line: "rgba(255,255,255,0.72)", coast: "rgba(255,255,255,0.9)", figures: IMAGERY },
  night: { line: "rgba(160,180,198,0.62)", coast: "rgba(196,212,226,0.85)", figures: STANDARD.night },
} as const;
/**
 * The mean of each channel, rounded: 100 and 201 give 150.5, hence 151.
 */
const between = (a: Rgb, b: Rgb): string => rgb([0, 1, 2].map((i) => Math.round(((a[i] ?? 0) + (b[i] ?? 0)) / 2)));

/**
 * Full imagery overrules the engraved look, which in turn overrules the standard one. Over imagery
 * only lines, coast, figures and halo change; the fills are still worked out here, but
 * `officialStyle` makes them transparent.
 */
function coloursOf({ look: { theme, traditional, cover }, landShade }: OfficialStyleOptions): Colours {
  const standard = STANDARD[theme];
  const isOverImagery = cover === "all";
  const isEngraved = traditional && !isOverImagery;
  const engraved = ENG_PALETTE[theme];
  const land = isEngraved ? (theme === "day" ? landDay(landShade) : ENG_PALETTE.night.land) : standard.land;
  const very = isEngraved ? engraved.washVery : standard.very;
  const over = OVER_IMAGERY[theme];
  const figures = isOverImagery ? over.figures : standard;
  const standardLine = theme === "night" ? "rgba(110,140,165,0.5)" : "rgba(34,84,118,0.5)";
  const ink = rgb(engraved.ink);
  return {
    land: rgb(land),
    drying: between(land, very),
    very: rgb(very),
    shallow: rgb(isEngraved ? engraved.washShallow : standard.shallow),
    deep: rgb(isEngraved ? engraved.paper : standard.deep),
    none: rgb(standard.hatch.base.slice(0, 3)),
    line: isOverImagery ? over.line : isEngraved ? ink : standardLine,
    coast: isOverImagery ? over.coast : isEngraved ? ink : rgb(standard.sounding),
    shoalFigure: isEngraved ? ink : rgb(figures.sounding),
    deepFigure: isEngraved ? ink : rgb(figures.deepSounding),
    halo: isEngraved ? rgb(engraved.paper) : rgb(figures.halo),
  };
}

/**
 * A missing `d1` would become 0 and so pass for a depth; `charted-area` therefore asks `has`
 * first.
 */
const d1: ExpressionSpecification = ["to-number", ["get", "d1"]];

/** From `d1`, the shoaler limit of an area. */
function byDepth(colours: Colours, { draftM, shallowM }: OfficialStyleOptions): unknown {
  // The first match wins. With a draft of 2 and a shallow limit of 5, -1 is drying, 1 very
  // shallow, 3 shallow and 5 deep. The smaller limit keeps the order when the draft is the
  // greater: at draft 6 everything from 0 to below 5 is very shallow.
  const { drying, very, shallow, deep } = colours;
  return [
    "case",
    ["<", d1, 0],
    drying,
    ["<", d1, Math.min(draftM, shallowM)],
    very,
    ["<", d1, shallowM],
    shallow,
    deep,
  ];
}

/**
 * Keys must be ids from `officialLayers`, since the caller sets each property on the layer of that
 * name. Values must survive JSON, by which the caller tells whether they changed.
 */
export function officialStyle(options: OfficialStyleOptions): Readonly<Record<string, LayerStyle>> {
  const { look, unit } = options;
  const colours = coloursOf(options);
  const { land, none, line, coast, halo } = colours;
  // The same condition as `isEngraved` in `coloursOf`; the two must change together, or ink lines
  // get the wrong width.
  const width = look.traditional && look.cover !== "all" ? 0.85 : 1;
  // With imagery on land only, land turns transparent while the depth tints stay.
  const landHere = look.cover === "land" ? NOTHING : land;
  const depths = byDepth(colours, options);
  const isUnsurveyed = ["==", ["get", "k"], "unsurveyed"];
  // A missing `d2` counts as very deep, so such an area is not taken for land. An area from -2 to
  // 0 is painted as land, one from -2 to 2 as drying.
  const dries = ["<=", ["coalesce", ["get", "d2"], 1e6], 0];
  const lines: LayerStyle = { paint: { "line-color": line, "line-width": width } };
  const isEverywhere = look.cover === "all";
  const contour = soundingText(["to-number", ["get", "v"]], unit);
  return {
    "official-area": {
      paint: { "fill-color": isEverywhere ? NOTHING : ["case", isUnsurveyed, none, dries, landHere, depths] },
    },
    "official-dredged": lines,
    "charted-area": {
      paint: {
        "fill-color": isEverywhere
          ? NOTHING
          : [
              "match",
              ["get", "k"],
              "land",
              landHere,
              ["cover", "unsurveyed"],
              none,
              ["case", ["has", "d1"], depths, none],
            ],
      },
    },
    "charted-contour": lines,
    "charted-dredged": lines,
    "charted-coast": { paint: { "line-color": coast, "line-width": 1.2 } },
    "charted-contour-label": {
      paint: { "text-color": isEverywhere ? colours.shoalFigure : colours.deepFigure, "text-halo-color": halo },
      layout: {
        "text-field": contourText(contour, unit),
      },
    },
    ...soundingStyles("official", options, colours, options.levels),
    ...soundingStyles("charted", options, colours, new Map()),
  };
}

function soundingStyles(
  prefix: string,
  { look, unit, shallowM }: OfficialStyleOptions,
  { shoalFigure, deepFigure, halo }: Colours,
  levels: ChartLevels,
): Record<string, LayerStyle> {
  // Text and colour share this value, so both follow the water: 4.2 m with a level of 1.2 reads
  // 5.4 and leaves the shoal colour at a limit of 5.
  const value = soundingValue(levels);
  const text = soundingText(value, unit);
  const paint = { "text-color": ["case", ["<", value, shallowM], shoalFigure, deepFigure], "text-halo-color": halo };
  // The offset counts in ems of the small figure, hence the ratio of the sizes, 11.5 / 8.5 or
  // about 1.35.
  const offset = smallOffset(text.whole, FIGURE_PX.whole / FIGURE_PX.small);
  return {
    [`${prefix}-sounding-engraved`]: { layout: { "icon-image": soundingPicture(text, look.theme) } },
    [`${prefix}-sounding-whole`]: { paint, layout: { "text-field": text.whole } },
    [`${prefix}-sounding-small`]: { paint, layout: { "text-field": text.small, "text-offset": offset } },
  };
}
