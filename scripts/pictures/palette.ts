// The colours of the pictures beside the anchoring's help: those of the page, for each look of the chart, by day and night.

export const LOOKS = ["standard", "traditional"] as const;
/**
 * The types below are taken from these lists, so a new entry here stops COLOURS from compiling
 * until its colours are given for each combination.
 */
export const THEMES = ["day", "night"] as const;
export type Look = (typeof LOOKS)[number];
export type PictureTheme = (typeof THEMES)[number];

/**
 * The look travels with the colours because a drawing may differ in more than colour: shapes.ts
 * hatches its areas for "traditional" alone. The theme is not carried, as only the colours depend
 * on it.
 */
export interface Palette {
  readonly look: Look;
  readonly sky: string;
  readonly water: string;
  readonly deep: string;
  readonly land: string;
  readonly hull: string;
  readonly ink: string;
  readonly soft: string;
  readonly accent: string;
  readonly warm: string;
  readonly alarm: string;
  readonly good: string;
}

/**
 * Two looks by two themes make four keys, and the type demands them all, so paletteOf needs no
 * fallback.
 */
const COLOURS: Readonly<Record<`${Look}-${PictureTheme}`, Omit<Palette, "look">>> = {
  "standard-day": {
    sky: "#eef5f6",
    water: "#b9dbe8",
    deep: "#8fc2d6",
    land: "#dccb9c",
    hull: "#ffffff",
    ink: "#0c1a20",
    soft: "#5b7078",
    accent: "#0a5877",
    warm: "#b4701a",
    alarm: "#b21218",
    good: "#0f6239",
  },
  "standard-night": {
    sky: "#0c1721",
    water: "#12303e",
    deep: "#0d2430",
    land: "#2b2718",
    hull: "#1d2f3b",
    ink: "#cfcabd",
    soft: "#7f8d91",
    accent: "#7fb0bf",
    warm: "#d9a653",
    alarm: "#ea8176",
    good: "#79b38d",
  },
  "traditional-day": {
    sky: "#fbf7ec",
    water: "#e6ecdf",
    deep: "#d3e0d6",
    land: "#eadcb4",
    hull: "#fffdf7",
    ink: "#33291a",
    soft: "#7f7458",
    accent: "#2f5d6c",
    warm: "#98621c",
    alarm: "#a01f18",
    good: "#3c6440",
  },
  "traditional-night": {
    sky: "#14120d",
    water: "#17211e",
    deep: "#131b19",
    land: "#272115",
    hull: "#2a261b",
    ink: "#c8b991",
    soft: "#85795c",
    accent: "#8fb0ac",
    warm: "#cfa04f",
    alarm: "#dd8070",
    good: "#8fae83",
  },
};

/**
 * "traditional" and "night" give the entry "traditional-night" with look "traditional" added, as a
 * new object at each call.
 */
export const paletteOf = (look: Look, theme: PictureTheme): Palette => ({ look, ...COLOURS[`${look}-${theme}`] });
