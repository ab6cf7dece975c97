// The pictures of places on the chart: a disc with the sign of the kind, or a round photo with the sign as its badge. An
// image's id says all that it shows.
import { type PlaceKind, placeKindOf } from "../../../src/places/placeKinds.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { drawGlyph } from "../icons/glyph.ts";
import { drawPixels } from "../overlays/drawnImage.ts";
import { PLACE_GLYPHS } from "./placeGlyphs.ts";

interface Colours {
  readonly fill: string;
  readonly ink: string;
}

const PREFIX = "destination";
/** CSS pixels. */
export const DISC_PX = 28;
const GLYPH_PX = 14;
const RIM_PX = 2;
const RIM: Readonly<Record<Theme, string>> = { day: "#ffffff", night: "#0d1820" };
const BOAT = { day: { fill: "#1d5c8f", ink: "#ffffff" }, night: { fill: "#274c66", ink: "#c9d9e3" } };
const ASHORE = { day: { fill: "#6a5441", ink: "#ffffff" }, night: { fill: "#4a4038", ink: "#d8cdbf" } };
const SUPPLIES = { day: { fill: "#3c6b4a", ink: "#ffffff" }, night: { fill: "#2f4b39", ink: "#c6dbcc" } };

/** Few colours, so that they say something: for the boat, ashore, supplies, and what to beware of. */
const COLOURS: Readonly<Record<PlaceKind, Readonly<Record<Theme, Colours>>>> = {
  harbour: BOAT,
  anchorage: BOAT,
  mooring: BOAT,
  ashore: ASHORE,
  restaurant: ASHORE,
  shop: SUPPLIES,
  services: SUPPLIES,
  caution: { day: { fill: "#f2b52c", ink: "#2a1f05" }, night: { fill: "#8a6514", ink: "#fff0cc" } },
};

/** "entry": the boat can clear in there. "own": others do not see it yet. */
export const DISC_STYLES = ["plain", "entry", "own"] as const;
export type DiscStyle = (typeof DISC_STYLES)[number];

/** Of a photo that is shown round, in CSS pixels, and of the badge on its edge. */
export const PHOTO_PX = 44;
const BADGE_PX = 20;
/** At night photos must not glare. */
const NIGHT_FILTER = "saturate(0.5) brightness(0.5)";

/** The theme goes behind it. */
export const imageId = (kind: PlaceKind, style: DiscStyle, photo = ""): string =>
  `${PREFIX}|${kind}|${style}|${photo}|`;

/** Nothing for a picture without one. */
export function photoOfImage(id: string): string | undefined {
  const [prefix, , , photo] = id.split("|");
  return prefix === PREFIX ? photo || undefined : undefined;
}

/** Nothing for the id of somebody else's picture. `ratio`: pixels for each CSS pixel. */
export function placeImage(
  id: string,
  ratio: number,
  photoOf: (photo: string) => OffscreenCanvas | null,
): ImageData | undefined {
  const [prefix, kindName, styleName, photoId = "", theme] = id.split("|");
  const kind = placeKindOf(kindName);
  const style = DISC_STYLES.find((one) => one === styleName);
  if (prefix !== PREFIX || !kind || !style || (theme !== "day" && theme !== "night")) return undefined;
  const photo = photoId === "" ? null : photoOf(photoId);
  const side = Math.ceil((photo ? PHOTO_PX : DISC_PX) * ratio);
  return drawPixels(side, side, (canvas) => {
    canvas.translate(side / 2, side / 2);
    canvas.scale(ratio, ratio);
    if (photo) drawPhoto(canvas, photo, theme);
    if (photo) canvas.translate(PHOTO_PX / 2 - BADGE_PX / 2, PHOTO_PX / 2 - BADGE_PX / 2);
    if (photo) canvas.scale(BADGE_PX / DISC_PX, BADGE_PX / DISC_PX);
    drawDisc(canvas, kind, style, theme);
  });
}

function drawPhoto(canvas: OffscreenCanvasRenderingContext2D, photo: OffscreenCanvas, theme: Theme): void {
  const outer = PHOTO_PX / 2 - 2;
  canvas.save();
  canvas.beginPath();
  canvas.arc(0, 0, outer, 0, 2 * Math.PI);
  canvas.fillStyle = RIM[theme];
  canvas.fill();
  canvas.beginPath();
  canvas.arc(0, 0, outer - RIM_PX, 0, 2 * Math.PI);
  canvas.clip();
  if (theme === "night") canvas.filter = NIGHT_FILTER;
  canvas.drawImage(photo, -outer, -outer, 2 * outer, 2 * outer);
  canvas.restore();
}

function drawDisc(canvas: OffscreenCanvasRenderingContext2D, kind: PlaceKind, style: DiscStyle, theme: Theme): void {
  const { fill, ink } = COLOURS[kind][theme];
  const outer = DISC_PX / 2 - 1;
  const disc = (radius: number) => {
    canvas.beginPath();
    canvas.arc(0, 0, radius, 0, 2 * Math.PI);
  };
  canvas.fillStyle = RIM[theme];
  disc(outer);
  canvas.fill();
  canvas.fillStyle = fill;
  disc(outer - RIM_PX);
  canvas.fill();
  if (style !== "plain") {
    canvas.strokeStyle = ink;
    canvas.lineWidth = 1.5;
    canvas.setLineDash(style === "own" ? [2.5, 2.5] : []);
    disc(outer - RIM_PX - 1.5);
    canvas.stroke();
  }
  drawGlyph(canvas, PLACE_GLYPHS[kind], ink, style === "plain" ? GLYPH_PX : GLYPH_PX - 2);
}
