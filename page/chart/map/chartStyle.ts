// The record that the depth chart paints by, made from what the user chose and what the water does.
import type { ChartStyle, ContourSettings } from "../../../src/chart/style/chartStyle.ts";
import { round } from "../../../src/numbers.ts";
import type { ChartLookName, Theme } from "../../../src/settings/themeRecord.ts";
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
  readonly look: ChartLookName;
  readonly contoursShown: boolean;
  readonly officialShown: boolean;
  readonly officialKnown: boolean;
  readonly feet: boolean;
  readonly landShade: number;
  readonly freeShelf: boolean;
  readonly water: ChartWater;
}

/** Its paper would hide imagery that lies everywhere. */
export const isEngraved = (look: ChartLookName, cover: ImageryCover): boolean =>
  look === "traditional" && cover !== "all";

export function chartStyleOf(facts: StyleFacts): ChartStyle {
  const { water, look } = facts;
  const traditional = isEngraved(look, facts.cover);
  const night = facts.theme === "night";
  const standard = facts.officialShown ? water.charted : facts.contoursShown ? water.contours : undefined;
  // Each look keeps lines of its own, over imagery too.
  const contours = look === "traditional" && !traditional ? water.lines : standard;
  const { datum, m } = water.cd;
  return {
    night,
    cover: facts.cover === "none" ? "chart" : facts.cover,
    // To the centimetre: the tide is another one by less with every move of the chart, and each style paints it anew.
    shiftM: round(water.shiftM, 2),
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
