// Places names beside boats and people, so that they cover neither each other nor what matters.
import { DEG, type LatLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

/**
 * Pixels on the screen, where y grows downwards: top is the smaller number.
 */
export interface LabelBox {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

interface LabelPlace {
  /** The side of the text at the point, as the map's symbols take it. */
  readonly anchor: "left" | "right" | "top" | "bottom";
  /** Pixels from the point. */
  readonly offset: readonly [x: number, y: number];
}

/**
 * The order of the points matters, as does the identity of each object: a point's own disc is told
 * from the others by it.
 */
export interface NamedPoint extends LatLon {
  readonly name: string;
  readonly ageText?: string;
  readonly stale: boolean;
  /** Degrees true. */
  readonly heading?: number | null;
  /**
   * Taken instead of the estimate from the number of letters.
   */
  readonly size?: { readonly w: number; readonly h: number };
  readonly places?: readonly LabelPlace[];
  /** The radius of what is drawn at the point. */
  readonly reach?: number;
  /** Rather no name than one over something else. */
  readonly drop?: boolean;
}

/**
 * A hidden label is returned too, with the place it would have had.
 */
interface PlacedLabel extends LatLon, LabelPlace {
  readonly text: string;
  readonly stale: boolean;
  readonly box: LabelBox;
  readonly hidden?: true;
}

const REACH_PX = 10;
/**
 * The width is estimated, not measured: "Ada (20 s)" has 10 characters and counts as 72 px.
 */
const LETTER_PX = 7.2;
const LINE_PX = 16;
const GAP_PX = 12;

const BELOW: LabelPlace = { anchor: "top", offset: [0, GAP_PX] };
const ABOVE: LabelPlace = { anchor: "bottom", offset: [0, -GAP_PX] };
const BESIDE: readonly LabelPlace[] = [
  { anchor: "left", offset: [GAP_PX, 0] },
  { anchor: "right", offset: [-GAP_PX, 0] },
];
/** Behind a boat first: ahead of her is where she goes. */
const HEADING_NORTH = [BELOW, ...BESIDE, ABOVE];
const HEADING_SOUTH = [ABOVE, ...BESIDE, BELOW];
/**
 * A cosine below -0.3 means a heading between about 108 and 252 degrees. One due east or west,
 * with a cosine near 0, still has its name below.
 */
const SOUTHWARD_COS = -0.3;

const labelText = ({ name, ageText }: Pick<NamedPoint, "name" | "ageText">): string =>
  ageText ? `${name} (${ageText})` : name;

/**
 * Boxes that only touch at an edge do not meet, since the comparisons are strict.
 */
export const meets = (a: LabelBox, b: LabelBox): boolean =>
  a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;

function boxAt(at: ScreenPoint, { anchor, offset }: LabelPlace, w: number, h: number): LabelBox {
  // The anchor is the side of the text that lies at the shifted point. For a text 20 px wide at x
  // = 0, "left" with offset 12 gives 12 to 32, and "right" with offset -12 gives -32 to -12.
  const x = at.x + offset[0] - (anchor === "left" ? 0 : anchor === "right" ? w : w / 2);
  const y = at.y + offset[1] - (anchor === "top" ? 0 : anchor === "bottom" ? h : h / 2);
  return { left: x, right: x + w, top: y, bottom: y + h };
}

/** Earlier ones have the first choice. */
export function placeNameLabels(
  points: readonly NamedPoint[],
  project: (point: NamedPoint) => ScreenPoint,
  obstacles: readonly LabelBox[],
): PlacedLabel[] {
  // Nameless points get a disc as well, so names keep clear of them although they are not labelled
  // themselves.
  const discs = points.map((point) => {
    const { x, y } = project(point);
    const reach = point.reach ?? REACH_PX;
    return { point, at: { x, y }, box: { left: x - reach, right: x + reach, top: y - reach, bottom: y + reach } };
  });
  // Only boxes of names that are shown go in here.
  const placed: LabelBox[] = [];
  return discs.flatMap(({ point, at }): PlacedLabel[] => {
    if (!point.name) return [];
    const text = labelText(point);
    const { w, h } = point.size ?? { w: text.length * LETTER_PX, h: LINE_PX };
    const isSouthward = typeof point.heading === "number" && Math.cos(point.heading * DEG) < SOUTHWARD_COS;
    const places = point.places ?? (isSouthward ? HEADING_SOUTH : HEADING_NORTH);
    const options = places.map((place) => ({ place, box: boxAt(at, place, w, h) }));
    const isOver = (box: LabelBox, others: readonly LabelBox[]) => others.some((other) => meets(box, other));
    // A name may lie over the disc of its own point, but not over another's.
    const others = discs.filter((disc) => disc.point !== point).map(({ box }) => box);
    // The first place in order of preference that is clear of everything wins.
    const free = options.find(({ box }) => !isOver(box, placed) && !isOver(box, obstacles) && !isOver(box, others));
    // Where none is free, marks and points may be covered, but not yet another name. The last
    // resort is the first place, which then meets a placed name and is hidden below. An empty list
    // of places gives no label at all.
    const chosen = free ?? options.find(({ box }) => !isOver(box, placed)) ?? options[0];
    if (!chosen) return [];
    const isHidden = (!free && point.drop === true) || isOver(chosen.box, placed);
    // A hidden name takes no room, so a later one may still stand there.
    if (!isHidden) placed.push(chosen.box);
    const { lon, lat, stale } = point;
    return [{ lon, lat, text, stale, ...chosen.place, box: chosen.box, ...(isHidden && { hidden: true as const }) }];
  });
}
