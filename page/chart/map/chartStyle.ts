// The record that the depth chart paints by, made from what the user chose and what the water does.
import type { ChartStyle, ContourSettings } from "../../../src/chart/style/chartStyle.ts";
import { round } from "../../../src/numbers.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { ImageryCover } from "./chartHost.ts";

export interface ChartWater {
  /** Added to every depth, metres. */
  readonly shiftM: number;
  readonly shallowM: number;
  readonly draftM: number;
  readonly contours: ContourSettings;
  /** Of the traditional look. */
  readonly lines: ContourSettings;
  /** Of official charts. */
  readonly charted: ContourSettings;
  /** `state`: the tide's, or why it is unknown. */
  readonly tide: { readonly state: string; readonly at: number | null };
  /** The water level above chart datum now, and the datum's name. */
  readonly cd: { readonly m: number; readonly datum: string | null };
}

interface StyleFacts {
  readonly theme: Theme;
  readonly cover: ImageryCover;
  readonly traditional: boolean;
  readonly contoursShown: boolean;
  readonly officialShown: boolean;
  readonly officialKnown: boolean;
  readonly feet: boolean;
  readonly landShade: number;
  readonly freeShelf: boolean;
  readonly water: ChartWater;
}

export function chartStyleOf(facts: StyleFacts): ChartStyle {
  const { water, traditional } = facts;
  const night = facts.theme === "night";
  const contours = facts.officialShown ? water.charted : facts.contoursShown ? water.contours : undefined;
  const { datum, m } = water.cd;
  return {
    night,
    cover: facts.cover === "none" ? "chart" : facts.cover,
    shiftM: water.shiftM,
    shallowM: water.shallowM,
    draftM: water.draftM,
    ...(contours && { contours }),
    ...(traditional && { lines: water.lines, engraved: true }),
    ...(facts.feet && { feet: true }),
    tide: { state: water.tide.state, ...(water.tide.at !== null && { at: water.tide.at }) },
    ...(datum !== null && facts.officialKnown && { datum: { z0: round(m - water.shiftM, 2), datum } }),
    ...(traditional && !night && facts.landShade > 0 && { landShade: facts.landShade }),
    ...(facts.freeShelf && { freeShelf: true }),
  };
}

/** The heat map lies on the water: imagery under it would hide what its colours mean. */
export function imageryCoverOf(basemap: ImageryCover, heatShown: boolean): ImageryCover {
  return heatShown && basemap === "all" ? "land" : basemap;
}
