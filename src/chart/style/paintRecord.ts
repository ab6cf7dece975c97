// Everything of style and camera that changes a pixel of the chart, in whole device pixels and centimetres.

/** Red, green, blue and alpha, 0 to 255. */
export type Rgba = readonly [red: number, green: number, blue: number, alpha: number];
export type Rgb = readonly [red: number, green: number, blue: number];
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
  /** Line widths in whole pixels. */
  readonly wCoast: number;
  readonly wMinor: number;
  readonly wMajor: number;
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
