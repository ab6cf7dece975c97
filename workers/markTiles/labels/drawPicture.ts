// Draws the pictures of lettering and soundings that the map asks for by name.

import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { parseLetteringImage, parseSoundingImage } from "../../../src/chart/lettering/letteringImage.ts";
import type { LetteringLane } from "../../../src/chart/lettering/nameStyles.ts";
import { drawLettering } from "../../../src/chart/lettering/paintLettering.ts";
import { drawSounding } from "../../../src/chart/lettering/soundingFigure.ts";
import type { RgbaImage } from "../../../src/chart/markTiles/markTileMessage.ts";
import { ENG_PALETTE, landDay, landShadeOf, type Rgb } from "../../../src/chart/style/palettes.ts";
import { clamp } from "../../../src/numbers.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { DrawingSheet } from "./drawingSheet.ts";

const rgb = ([red, green, blue]: Rgb): string => `rgb(${red}, ${green}, ${blue})`;

const INK: Readonly<Record<Theme, string>> = { day: rgb(ENG_PALETTE.day.ink), night: rgb(ENG_PALETTE.night.ink) };
/** Of the strip that a name stands in: the ground about it. */
const STRIP: Readonly<Record<Theme, Readonly<Record<LetteringLane, string>>>> = {
  day: { land: rgb(landDay(landShadeOf(undefined))), water: rgb(ENG_PALETTE.day.paper) },
  night: { land: rgb(ENG_PALETTE.night.land), water: rgb(ENG_PALETTE.night.paper) },
};

const sheet = new DrawingSheet();

/** The first names come a second earlier where the graphics processor is slow. */
export const warmUpDrawing = (): void => sheet.warmUp();

/** Null for a name that says nothing. */
export async function drawPicture(
  bank: () => Promise<GlyphBank>,
  name: string,
  devicePixelRatio: number,
): Promise<RgbaImage | null> {
  const ratio = clamp(devicePixelRatio, 1, 3);
  const lettering = parseLetteringImage(name);
  if (lettering) {
    const { theme, text, style, lane } = lettering;
    const picture = { text, style, ink: INK[theme], ...(lane && { halo: STRIP[theme][lane] }) };
    drawLettering(await bank(), picture, ratio, sheet.blank);
    return sheet.pixels();
  }
  const sounding = parseSoundingImage(name);
  if (!sounding) return null;
  const colours = { ink: INK[sounding.theme], paper: STRIP[sounding.theme].water };
  drawSounding(await bank(), sounding.depth, colours, ratio, sheet.blank);
  return sheet.pixels();
}
