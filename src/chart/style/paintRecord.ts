// Everything of style and camera that changes a pixel of the chart, in whole device pixels and centimetres.
import { clamp } from "../../numbers.ts";
import { MARGIN } from "../frame/frameGeometry.ts";
import type { ChartCamera, ChartStyle } from "./chartStyle.ts";
import { type ContourLevel, contourLevels } from "./contourLevels.ts";
import {
  ENG_PALETTE,
  ENGRAVED_RULE_ALPHA,
  landDay,
  type Rgb,
  type Rgba,
  standardPalette,
  themeOf,
  withAlpha,
} from "./palettes.ts";

/** Half widths of coast, major and minor contours in 1/256 pixel. */
export type HalfWidths = readonly [coast: number, major: number, minor: number];

export interface PaintRecord {
  /** The water's level in centimetres, added to every depth. */
  readonly shift: number;
  readonly shallow: number;
  /** Below this depth water is very shallow; never above `shallow`. */
  readonly vs: number;
  /** Contour levels in centimetres, ascending, at most `MAX_LEVELS`, and 1 for each major one. */
  readonly lines: readonly number[];
  readonly linesMajor: readonly number[];
  /** Imagery: 0 nowhere, 1 on land, 2 everywhere. */
  readonly cover: 0 | 1 | 2;
  /** Pixels about a line that it can reach. */
  readonly isoR: number;
  /** Width of the dark casing on either side of a line, in 1/256 pixel. */
  readonly casing8: number;
  readonly hw8: HalfWidths;
  /** Pitch and stripe of the hatching where there is no data, of the ruling over water, in pixels. */
  readonly hatchP: number;
  readonly hatchS: number;
  readonly ruleP: number;
  readonly ruleS: number;
  readonly rule: Rgba;
  readonly land: Rgba;
  readonly very: Rgba;
  readonly shallowC: Rgba;
  readonly deep: Rgba;
  readonly free: Rgba;
  readonly freeOcean: Rgba;
  readonly coast: Rgba;
  readonly major: Rgba;
  readonly minor: Rgba;
  readonly casing: Rgba;
  readonly hatchBase: Rgba;
  readonly hatchStripe: Rgba;
  readonly loading: Rgba;
  /** How far surveyed water looks for unsurveyed water, in pixels; 0 draws no seam. */
  readonly seamR: number;
  /** Lengths of the seam's dash and gap in pixels. */
  readonly seamDash: readonly [on: number, off: number];
  readonly eng?: EngravedPaint;
}

export interface EngravedPaint {
  readonly levels: readonly number[];
  readonly major: readonly number[];
  readonly hw8: HalfWidths;
  /** Twelve points about a pixel, x and y of each: ink stays only where a line parts them. */
  readonly ring: readonly number[];
  readonly paper: Rgb;
  readonly land: Rgb;
  readonly washVery: Rgb;
  readonly washShallow: Rgb;
  readonly free: Rgb;
  readonly freeOcean: Rgb;
  readonly inkCoast: Rgba;
  readonly inkMajor: Rgba;
  readonly inkMinor: Rgba;
  readonly inkWater: Rgba;
  /** Distances of the water lines from the shore in pixels, and the strength of each, 0 to 256. */
  readonly waterPx: readonly number[];
  readonly waterFade: readonly number[];
  readonly hwWater: number;
}

/** No line is wider, in pixels; over imagery its casing needs room for two more. */
const MAX_LINE_WIDTH = 12;
/** Lengths in CSS pixels. */
const HATCH_PITCH = 10;
const HATCH_STRIPE = 2.5;
const RULE_PITCH = 7;
const CASING = 0.7;
const SEAM_WIDTH = 1;
const SEAM_DASH = 7;
const SEAM_GAP = 5;
const RING_RADIUS = 4;
const RING_LIMIT = 11;
/** The engraver's water lines: distances from the shore, their strengths and their width. */
const WATER_LINES = [3.5, 8, 13.5, 20, 27.5];
const WATER_FADES = [0.85, 0.7, 0.55, 0.4, 0.28];
const WATER_WIDTH = 0.5;
/** In CSS pixels, as far as a line can reach. */
const COAST_WIDTH = 1.5;
/** The coast leads on every screen: depth lines are hairs beside it, major ones a little stronger. Parts of its width. */
const HAIRS = { major: 1 / 2, minor: 1 / 3 } as const;
/** The same of the standard look, whose lines are read from farther away. */
const LINES = { major: 2 / 3, minor: 2 / 5 } as const;
/** In device pixels: a thinner hair breaks into dots between two rows of them. */
const THINNEST_HAIR = 0.75;

export function paintRecord(cam: ChartCamera, style: ChartStyle): PaintRecord {
  const zoom = cam.seenZoom ?? cam.zoom;
  const dpr = cam.dpr * 2 ** (cam.zoom - zoom);
  const { night, cover, freeShelf } = style;
  const engraved = style.engraved === true;
  const everywhere = cover === "all";
  const maxW = MAX_LINE_WIDTH - (everywhere ? 2 : 0);
  const ramp = clamp((zoom - 12) / 5, 0, 1);
  const pixels = (css: number, least: number) => Math.max(least, Math.round(css * dpr));
  const widths = engraved ? { coast: 0.7, major: 0.9, minor: 0.7 } : standardWidths(ramp, everywhere);
  const half = (css: number) => Math.round(clamp(css * dpr, THINNEST_HAIR, maxW) * 128);
  const hw8 = [half(widths.coast), half(widths.major), half(widths.minor)] as const;
  const casing8 = everywhere ? Math.min(512, Math.round(CASING * dpr * 256)) : 0;

  const shallow = Math.round(style.shallowM * 100);
  const standard = standardPalette(night, cover);
  const { ink, hatch } = ENG_PALETTE[themeOf(night)];
  const levels = engraved ? [] : contourLevels(style.contours, style.feet === true, zoom);
  return {
    ...standard,
    ...(freeShelf !== true && { freeOcean: standard.free }),
    ...(engraved && {
      hatchBase: hatch.base,
      hatchStripe: hatch.stripe,
      rule: withAlpha(ink, ENGRAVED_RULE_ALPHA),
    }),
    shift: Math.round(style.shiftM * 100),
    shallow,
    vs: Math.min(Math.round(style.draftM * 100), shallow),
    lines: levels.map(({ cm }) => cm),
    linesMajor: majorFlags(levels),
    cover: cover === "chart" ? 0 : cover === "land" ? 1 : 2,
    // Its cell may lie a pixel's half ramp beyond the line's edge.
    isoR: Math.ceil((Math.max(...hw8) + casing8 + 128) / 256),
    casing8,
    hw8,
    hatchP: pixels(HATCH_PITCH, 2),
    hatchS: pixels(HATCH_STRIPE, 1),
    ruleP: pixels(RULE_PITCH, 3),
    ruleS: 1,
    seamR: engraved ? 0 : Math.min(MARGIN, pixels(SEAM_WIDTH, 1)),
    seamDash: [SEAM_DASH * dpr, SEAM_GAP * dpr],
    ...(engraved && { eng: engravedPaint({ dpr, zoom }, style) }),
  };
}

/** Over imagery lines must be told from what it shows. */
function standardWidths(ramp: number, onImagery: boolean) {
  if (onImagery) return { coast: 1.5, major: 1.2 + ramp, minor: 0.6 + 0.5 * ramp };
  const coast = Math.max(1.5, 1.2 + ramp);
  return { coast, major: coast * LINES.major, minor: coast * LINES.minor };
}

const majorFlags = (levels: readonly ContourLevel[]): number[] => levels.map(({ major }) => (major ? 1 : 0));

function engravedPaint(
  { dpr, zoom }: Pick<ChartCamera, "dpr" | "zoom">,
  { feet, night, lines, landShade = 0, freeShelf }: ChartStyle,
): EngravedPaint {
  const { paper, washVery, washShallow, freeOcean, ink, alpha, hairAlpha } = ENG_PALETTE[themeOf(night)];
  const levels = contourLevels(lines, feet === true, zoom);
  const half = (css: number) => Math.min(384, Math.round(css * dpr * 128));
  const hair = (part: number) => Math.max(THINNEST_HAIR * 128, Math.round(half(COAST_WIDTH) * part));
  const radius = Math.min(RING_LIMIT - 1, Math.round(RING_RADIUS * dpr));
  return {
    levels: levels.map(({ cm }) => cm),
    major: majorFlags(levels),
    hw8: [hair(1), hair(HAIRS.major), hair(HAIRS.minor)],
    ring: Array.from({ length: 12 }, (_, i) => (i * Math.PI) / 6).flatMap((angle) => [
      Math.round(radius * Math.cos(angle)) + 0,
      Math.round(radius * Math.sin(angle)) + 0,
    ]),
    paper,
    land: night ? ENG_PALETTE.night.land : landDay(landShade),
    washVery,
    washShallow,
    free: paper,
    freeOcean: freeShelf ? freeOcean : paper,
    inkCoast: withAlpha(ink, alpha),
    inkMajor: withAlpha(ink, hairAlpha),
    inkMinor: withAlpha(ink, hairAlpha),
    inkWater: withAlpha(ink, alpha),
    waterPx: WATER_LINES.map((css) => css * dpr),
    waterFade: WATER_FADES.map((strength) => Math.round(strength * 256)),
    hwWater: half(WATER_WIDTH),
  };
}

/** Pixels about a frame whose depths can change a pixel of it. */
export function frameMargin({ engraved }: ChartStyle): number {
  return engraved ? Math.max(MARGIN, RING_LIMIT - 1 + 2) : MARGIN;
}

/** The depths at which the colour changes or a line is drawn, ascending: about them the field is interpolated in curves. */
export function fieldLevels({ vs, shallow, lines, eng }: PaintRecord): Int32Array<ArrayBuffer> {
  return Int32Array.from(new Set([1, vs, shallow, ...(eng?.levels ?? lines)])).sort();
}
