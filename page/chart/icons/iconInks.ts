// The inks of charted marks, in each look, by day and by night.
import { ENG_PALETTE } from "../../../src/chart/style/palettes.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { rgb } from "../renderer/baseStyle.ts";
import type { InkSet } from "./drawing.ts";

/** A look's ending in the name of a picture. */
export const INK_ENDINGS = ["", "-dark", "-day", "-night"] as const;
export type InkEnding = (typeof INK_ENDINGS)[number];

export const inkEnding = (theme: Theme, traditional: boolean): InkEnding =>
  traditional ? `-${theme}` : theme === "night" ? "-dark" : "";

const LIGHTS = {
  day: { "light-y": "#e6b000", "light-r": "#d8322a", "light-g": "#12964e", "light-m": "#b8429f", virtual: "#b346a9" },
  night: { "light-y": "#d9b54a", "light-r": "#cf5247", "light-g": "#43a06b", "light-m": "#b065a3", virtual: "#a55f9e" },
} as const;

const DAY = {
  ...LIGHTS.day,
  ink: "#16222b",
  casing: "#ffffff",
  anchor: "#b8429f",
  W: "#ffffff",
  B: "#1b1f22",
  R: "#d5382f",
  G: "#1f9152",
  Bu: "#2d72b8",
  Y: "#f4c81e",
  Gy: "#97a1a8",
  Br: "#8c5e38",
  Am: "#f0a322",
  Vi: "#7c53a5",
  Or: "#ef7d1e",
  Ma: "#b8429f",
  Pi: "#eb9db4",
} as const;

/** Dark enough not to outshine the boat. */
const NIGHT = {
  ...LIGHTS.night,
  ink: "#a9bac6",
  casing: "#08121b",
  anchor: "#99508b",
  W: "#c3ccd1",
  B: "#0e1418",
  R: "#b8463d",
  G: "#35855a",
  Bu: "#3f76a8",
  Y: "#c2a238",
  Gy: "#66727a",
  Br: "#7b5a40",
  Am: "#b98534",
  Vi: "#74588f",
  Or: "#b76c30",
  Ma: "#99508b",
  Pi: "#a8727f",
} as const;

/** In the boat's own black a charted anchor would pass for the one that she dropped. */
const ENGRAVED_ANCHOR: Readonly<Record<Theme, string>> = { day: "#a4568f", night: "#99508b" };

const engraved = (theme: Theme): InkSet => {
  const { ink, paper } = ENG_PALETTE[theme];
  const colours = theme === "day" ? DAY : NIGHT;
  return {
    // One ink, also for most of what other charts print in magenta.
    colours: {
      ...{ ...colours, ink: rgb(ink), Ma: rgb(ink), anchor: ENGRAVED_ANCHOR[theme] },
      ...{ casing: rgb(paper), B: rgb(theme === "day" ? ink : paper) },
    },
    wash: { strong: 0.85, weak: 0.55 },
  };
};

export const ICON_INKS: Readonly<Record<InkEnding, InkSet>> = {
  "": { colours: DAY },
  "-dark": { colours: NIGHT },
  "-day": engraved("day"),
  "-night": engraved("night"),
};
