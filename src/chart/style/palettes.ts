// Every colour of the chart, by day and by night, in the standard and in the engraved look. The map's own layers read
// them here too, so that both meet without a step.
import { clamp } from "../../numbers.ts";
import type { Theme } from "../../settings/themeRecord.ts";
import type { ChartCover } from "./chartStyle.ts";

/** Red, green, blue and alpha, 0 to 255. */
export type Rgba = readonly [red: number, green: number, blue: number, alpha: number];
export type Rgb = readonly [red: number, green: number, blue: number];

export const themeOf = (night: boolean): Theme => (night ? "night" : "day");

/** A fraction of full opacity as a byte. */
const alpha = (fraction: number): number => Math.round(255 * fraction);
export const withAlpha = ([red, green, blue]: Rgb, fraction: number): Rgba => [red, green, blue, alpha(fraction)];
export const opaque = (colour: Rgb): Rgba => withAlpha(colour, 1);

interface Hatching {
  readonly base: Rgba;
  readonly stripe: Rgba;
}

interface StandardColours {
  readonly land: Rgb;
  readonly very: Rgb;
  readonly shallow: Rgb;
  readonly deep: Rgb;
  /** Water that nobody surveyed; with the open sea told apart, `freeOcean` far from land. */
  readonly free: Rgb;
  readonly freeOcean: Rgb;
  readonly coast: Rgba;
  /** The coast where imagery lies on the land. */
  readonly coastOnImagery: Rgba;
  readonly line: Rgba;
  readonly casing: Rgba;
  readonly hatch: Hatching;
  readonly rule: Rgb;
  /** Also the ground before the first chart. */
  readonly loading: Rgb;
  /** Soundings: the shoal ones, the others, and the halo about both. */
  readonly sounding: Rgb;
  readonly deepSounding: Rgb;
  readonly halo: Rgb;
}

export const STANDARD: Readonly<Record<Theme, StandardColours>> = {
  day: {
    land: [238, 223, 183],
    very: [131, 190, 214],
    shallow: [178, 216, 231],
    deep: [232, 242, 246],
    free: [214, 228, 233],
    freeOcean: [202, 219, 226],
    coast: [92, 78, 54, alpha(1)],
    coastOnImagery: [38, 34, 26, alpha(0.9)],
    line: [16, 54, 84, alpha(0.8)],
    casing: [8, 20, 30, alpha(0.55)],
    hatch: { base: [206, 213, 214, 255], stripe: [164, 176, 180, 255] },
    rule: [52, 86, 108],
    loading: [222, 231, 235],
    sounding: [18, 42, 62],
    deepSounding: [78, 106, 126],
    halo: [240, 246, 249],
  },
  night: {
    land: [48, 43, 35],
    very: [30, 70, 96],
    shallow: [21, 50, 71],
    deep: [9, 22, 34],
    free: [15, 30, 42],
    freeOcean: [12, 25, 36],
    coast: [200, 184, 146, alpha(0.9)],
    coastOnImagery: [150, 138, 112, alpha(0.9)],
    line: [150, 178, 200, alpha(0.78)],
    casing: [0, 0, 0, alpha(0.72)],
    hatch: { base: [26, 33, 40, 255], stripe: [56, 68, 78, 255] },
    rule: [126, 156, 178],
    loading: [14, 27, 38],
    sounding: [176, 198, 214],
    deepSounding: [104, 130, 150],
    halo: [8, 18, 28],
  },
};

/** Over imagery that covers everything, in either look. */
export const IMAGERY = {
  coast: { day: [255, 255, 255, alpha(0.95)], night: [196, 212, 226, alpha(0.85)] },
  minor: { day: [255, 255, 255, alpha(0.72)], night: [160, 180, 198, alpha(0.62)] },
  hatch: { base: [20, 32, 42, alpha(0.35)], stripe: [214, 224, 230, alpha(0.35)] },
  sounding: [255, 255, 255],
  deepSounding: [206, 222, 234],
  halo: [10, 22, 32],
} as const satisfies Record<string, Readonly<Record<Theme, Rgba>> | Hatching | Rgb>;

const RULE_ALPHA = 0.1;

type StandardPalette = Readonly<
  Record<
    | "land"
    | "very"
    | "shallowC"
    | "deep"
    | "free"
    | "freeOcean"
    | "coast"
    | "major"
    | "minor"
    | "casing"
    | "hatchBase"
    | "hatchStripe"
    | "rule"
    | "loading",
    Rgba
  >
>;

export function standardPalette(night: boolean, cover: ChartCover): StandardPalette {
  const theme = themeOf(night);
  const colours = STANDARD[theme];
  const everywhere = cover === "all";
  const hatch = everywhere ? IMAGERY.hatch : colours.hatch;
  const coast = cover === "land" ? colours.coastOnImagery : colours.coast;
  return {
    land: opaque(colours.land),
    very: opaque(colours.very),
    shallowC: opaque(colours.shallow),
    deep: opaque(colours.deep),
    free: opaque(colours.free),
    freeOcean: opaque(colours.freeOcean),
    coast: everywhere ? IMAGERY.coast[theme] : coast,
    major: everywhere ? IMAGERY.coast[theme] : colours.line,
    minor: everywhere ? IMAGERY.minor[theme] : colours.line,
    casing: colours.casing,
    hatchBase: hatch.base,
    hatchStripe: hatch.stripe,
    rule: withAlpha(colours.rule, everywhere ? 0 : RULE_ALPHA),
    loading: opaque(colours.loading),
  };
}

interface EngravedColours {
  readonly paper: Rgb;
  readonly ink: Rgb;
  readonly washVery: Rgb;
  readonly washShallow: Rgb;
  readonly freeOcean: Rgb;
  readonly hatch: Hatching;
  /** Of the inks of coast and water lines. */
  readonly alpha: number;
  /** Of the depth lines' ink. Bright hairs on a dark ground would read as strong as the coast. */
  readonly hairAlpha: number;
}

/** The traditional look. Its land by day follows the user's shading: `landDay`. */
export const ENG_PALETTE: {
  readonly day: EngravedColours;
  readonly night: EngravedColours & { readonly land: Rgb };
} = {
  day: {
    paper: [247, 242, 225],
    ink: [46, 33, 22],
    washVery: [92, 146, 168],
    washShallow: [132, 178, 193],
    freeOcean: [240, 236, 219],
    hatch: { base: [196, 208, 212, 255], stripe: [120, 138, 150, 255] },
    alpha: 1,
    hairAlpha: 1,
  },
  night: {
    paper: [9, 16, 25],
    land: [52, 47, 39],
    ink: [143, 163, 181],
    washVery: [39, 80, 106],
    washShallow: [29, 58, 80],
    freeOcean: [12, 20, 30],
    // Where there is no chart it may fill half the screen.
    hatch: STANDARD.night.hatch,
    alpha: 0.9,
    hairAlpha: 0.65,
  },
};

export const ENGRAVED_RULE_ALPHA = 0.08;

const LAND_SHADE_MAX = 100;
const LAND_SHADE_DEFAULT = 40;
const LIGHT: Rgb = [231, 214, 175];
const STRONG: Rgb = [219, 190, 128];

/** A shading as stored, in 0 to `LAND_SHADE_MAX`; what is no number is the default. */
export function landShadeOf(shade: unknown): number {
  if (typeof shade !== "number" || Number.isNaN(shade)) return LAND_SHADE_DEFAULT;
  return Math.round(clamp(shade, 0, LAND_SHADE_MAX));
}

/** The engraved look's land by day. */
export function landDay(shade: number): Rgb {
  const part = landShadeOf(shade) / 100;
  const channel = (i: 0 | 1 | 2) => LIGHT[i] + Math.round((STRONG[i] - LIGHT[i]) * part);
  return [channel(0), channel(1), channel(2)];
}
