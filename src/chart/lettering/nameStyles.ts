// How the name of a place is lettered, by its kind, its rank and the zoom.
import { clamp } from "../../numbers.ts";
import { MARK_ZOOMS } from "../markTiles/markTileUrl.ts";
import { chartPlaceName } from "./chartPlaceName.ts";
import type { GlyphBank } from "./glyphBank.ts";
import { type WrappedLabel, wrapLabel } from "./labelText.ts";
import { layoutLettering, letteringBounds } from "./letteringLayout.ts";
import type { LetteringStyle } from "./letteringStyle.ts";

/** A charted name as the names of the release give it. */
export interface ChartedName {
  readonly name: string;
  readonly cls: string;
  /** The lower, the more important. */
  readonly rank: number;
}

interface NameStyle {
  readonly face: LetteringStyle["face"];
  readonly bold?: true;
  readonly caps?: true;
  readonly track: number;
  /** Of the rank's capital height. */
  readonly scale: number;
  readonly place: "point" | "beside" | "water" | "along";
}

/** Letters for water slope, letters for land stand upright. */
function nameStyle(cls: string, rank: number): NameStyle {
  const lesser = rank >= 3;
  switch (cls) {
    case "island":
      return lesser
        ? { face: "roman", track: 0.02, scale: 0.82, place: "beside" }
        : { face: "roman", caps: true, track: 0.2, scale: 0.84, place: "beside" };
    case "island_group":
      return { face: "roman", caps: true, track: 0.25, scale: 0.8, place: "point" };
    case "sea":
    case "ocean":
      return { face: "sloped", caps: true, track: 0.9, scale: 1.05, place: "water" };
    case "gulf":
      return { face: "sloped", bold: true, caps: true, track: 0.35, scale: 1, place: "water" };
    case "strait":
    case "channel":
    case "sound":
    case "fjord":
      return { face: "sloped", bold: true, caps: true, track: 0.15, scale: rank <= 1 ? 0.87 : 1, place: "along" };
    case "bay":
      return { face: "sloped", bold: true, caps: true, track: 0.13, scale: lesser ? 0.86 : 0.8, place: "water" };
    case "harbour":
    case "anchorage":
    case "lagoon":
      return { face: "sloped", caps: true, track: 0.55, scale: 0.86, place: "water" };
    case "cape":
    case "peninsula":
      return { face: "italic", track: 0.02, scale: lesser ? 0.86 : 0.8, place: "beside" };
    case "reef":
    case "shoal":
      return { face: "roman", track: 0.02, scale: 0.82, place: "point" };
    case "beach":
    case "marina":
      return { face: "italic", track: 0.02, scale: 0.78, place: "point" };
    case "town":
      return { face: "roman", caps: true, track: 0.15, scale: lesser ? 0.84 : 0.78, place: "point" };
    case "settlement":
      return rank <= 1
        ? { face: "roman", caps: true, track: 0.15, scale: 0.72, place: "point" }
        : { face: "roman", track: 0.02, scale: lesser ? 0.86 : 0.8, place: "point" };
    default:
      return { face: "roman", track: 0.02, scale: 0.8, place: "point" };
  }
}

/** The name of a strait follows its water. */
export const standsAlong = (cls: string): boolean => nameStyle(cls, 0).place === "along";

/** From this zoom on names of the rank are lettered; never for a rank beyond the table. */
export const nameZoom = (rank: number): number =>
  rank <= 0 ? MARK_ZOOMS.names[0] : Math.floor(MARK_ZOOMS.names[Math.round(rank)] ?? 99);

/** When a rank's names begin to show, and when they are largest. */
const CAPS: readonly (readonly [first: number, most: number])[] = [
  [12, 19],
  [12, 17],
  [11.5, 15.5],
  [10.5, 14],
  [9.8, 12.5],
  [9, 11],
];
const GROWTH_PX = 0.8;

function capOf(rank: number, zoom: number): number {
  const [first, most] = CAPS[clamp(Math.round(rank), 0, CAPS.length - 1)] ?? [9, 11];
  return clamp(first + GROWTH_PX * (zoom - nameZoom(rank)), first, most);
}

export function letteringStyle(cls: string, rank: number, zoom: number): LetteringStyle {
  const { face, bold, track, scale } = nameStyle(cls, rank);
  return { face, ...(bold && zoom >= MARK_ZOOMS.bold && { bold }), cap: capOf(rank, zoom) * scale, track };
}

const WIDEST_NAME_PX = 420;
const LEGIBLE_PX = 5.5;

export type LetteringLane = "land" | "water";

/** What a picture of lettering is made from; its name on the map holds it. */
export interface LetteringKey {
  readonly text: string;
  readonly style: LetteringStyle;
  /** It stands in a strip of its ground, kept clear of lines. */
  readonly lane: LetteringLane | null;
}

export interface NameLettering extends LetteringKey {
  readonly w: number;
  readonly h: number;
  readonly isLegible: boolean;
}

export function layoutNameLettering(
  bank: GlyphBank,
  { name, cls, rank }: ChartedName,
  zoom: number,
  lane: LetteringLane | null = null,
): NameLettering {
  const worded = chartPlaceName(name, cls);
  // What is raised keeps its case: "POINT" has no raised T.
  const text = nameStyle(cls, rank).caps ? worded.toUpperCase() : worded;
  let style = letteringStyle(cls, rank, zoom);
  const measured = () => letteringBounds(bank, layoutLettering(bank, text, style), style.cap, lane !== null);
  let { w, h } = measured();
  for (let tries = 0; tries < 4 && w > WIDEST_NAME_PX; tries += 1) {
    style = { ...style, cap: (style.cap * (WIDEST_NAME_PX - 0.05)) / w };
    ({ w, h } = measured());
  }
  // A name is written down with few digits: the same picture serves at many places.
  style = { ...style, cap: Math.floor(style.cap * 20) / 20 };
  ({ w, h } = measured());
  return { text, style, lane, w, h, isLegible: style.cap >= LEGIBLE_PX };
}

const PLAIN_SIZES = [15, 14, 13, 12, 11.5, 11];

/** For the standard look, in the map's own font. */
export const layoutPlainName = ({ name, rank }: ChartedName): WrappedLabel =>
  wrapLabel(name, PLAIN_SIZES[clamp(Math.round(rank), 0, PLAIN_SIZES.length - 1)] ?? 11);
