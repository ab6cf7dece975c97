// What is drawn of a vessel that comes close: her course, both boats where they will pass, and how far apart.
import type { ClosestGhosts } from "../../../src/data/ais/closingVessel.ts";
import { DEG, deltaLon, type LatLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import type { Letters, NamePlace } from "./aisNames.ts";
import type { AisPass } from "./aisTargetsLayer.ts";

/**
 * The course and the ghosts are independent of one another; either may be null.
 */
export interface AisApproachItem {
  readonly mmsi: number;
  /** The watch holds her for dangerous. */
  readonly red: boolean;
  readonly course: readonly [from: LatLon, to: LatLon] | null;
  readonly ghost: (ClosestGhosts & { readonly label: string }) | null;
}

/** What the passes are drawn with. */
export interface ApproachLook {
  readonly colour: (isRed: boolean) => string;
  readonly vesselIcon: (isRed: boolean) => string;
  readonly ownIcon: string;
  readonly letters: (text: string, isRed: boolean) => Letters;
  /** Pixels. */
  readonly letterPx: number;
  readonly pointOf: (place: LatLon) => ScreenPoint;
  readonly screen: { readonly width: number; readonly height: number };
}

/** So far beyond the screen nothing of a pass is seen: not its label either. */
const BEYOND_PX = 200;

/** All that is seen of a pass, to the pixel; null: nothing. */
function seenOf({ course, join, ghosts, label, colour }: AisPass, { pointOf, screen }: ApproachLook): string | null {
  // Whole pixels, so that a shift too small to be seen leaves the text the same.
  const points = [...(course ?? []), ...(join ?? [])].map((place) => {
    const { x, y } = pointOf(place);
    return [Math.round(x), Math.round(y)] as const;
  });
  // All points must lie beyond the same edge. On a screen 800 wide a line from -300 to 1100 is
  // kept, since it crosses the screen. With neither course nor ghosts there are no points, which
  // holds for any edge, and the pass is left out.
  const isBeyond = (far: (point: readonly [number, number]) => boolean) => points.every(far);
  if (
    isBeyond(([x]) => x < -BEYOND_PX) ||
    isBeyond(([, y]) => y < -BEYOND_PX) ||
    isBeyond(([x]) => x > screen.width + BEYOND_PX) ||
    isBeyond(([, y]) => y > screen.height + BEYOND_PX)
  ) {
    return null;
  }
  // Headings count in steps of 2 degrees: 90 and 90.9 both give 45, and 91 gives 46.
  const signs = ghosts.map(({ rot, icon }) => [icon, rot === null ? null : Math.round(rot / LEAST_TURN_DEG)]);
  return JSON.stringify([points, signs, colour, label?.anchor, label?.letters.key]);
}

interface Side extends NamePlace {
  /** From the ghost to its label on the screen. */
  readonly dir: readonly [x: number, y: number];
}

const LEAST_TURN_DEG = 2;
const SLANT = Math.SQRT1_2;
/** Offsets are in letters. */
const SIDES: readonly Side[] = [
  { dir: [1, 0], anchor: "left", off: [1.2, 0] },
  { dir: [-1, 0], anchor: "right", off: [-1.2, 0] },
  { dir: [0, 1], anchor: "top", off: [0, 1.1] },
  { dir: [0, -1], anchor: "bottom", off: [0, -1.1] },
  { dir: [SLANT, SLANT], anchor: "top-left", off: [0.9, 0.7] },
  { dir: [SLANT, -SLANT], anchor: "bottom-left", off: [0.9, -0.7] },
  { dir: [-SLANT, SLANT], anchor: "top-right", off: [-0.9, 0.7] },
  { dir: [-SLANT, -SLANT], anchor: "bottom-right", off: [-0.9, -0.7] },
];
/**
 * The width of a letter as a share of its height. It is an estimate from the number of characters,
 * so a side can be chosen without measuring the text.
 */
const LETTER_WIDE = 0.55;
const LINE_HIGH = 1.2;
const EQUAL = 1e-6;

type Vector = readonly [x: number, y: number];

/**
 * The corners of the label in letters, seen from the ghost, with y pointing down. The anchor names
 * the part of the label that lies at the offset: 6 characters are 3.3 wide, so with "right" and
 * -1.2 they reach from -4.5 to -1.2, and from -0.6 to 0.6 in height.
 */
function cornersOf({ anchor, off: [x, y] }: Side, text: string): readonly Vector[] {
  const [wide, high] = [text.length * LETTER_WIDE, LINE_HIGH];
  const left = anchor.endsWith("left") ? x : anchor.endsWith("right") ? x - wide : x - wide / 2;
  const top = anchor.startsWith("top") ? y : anchor.startsWith("bottom") ? y - high : y - high / 2;
  return [
    [left, top],
    [left + wide, top],
    [left, top + high],
    [left + wide, top + high],
  ];
}

/**
 * How well a side keeps off the headings: -1 if a heading line runs through the label, otherwise
 * the sine of the smallest angle between such a line and a corner.
 */
interface Clearance {
  readonly side: Side;
  readonly clear: number;
  /** On which side of each heading line the label lies; 0: across it. */
  readonly across: string;
}

function clearanceOf(side: Side, text: string, headings: readonly Vector[]): Clearance {
  const corners = cornersOf(side, text);
  let clear = Number.POSITIVE_INFINITY;
  const across = headings.map(([x, y]) => {
    // The cross product over the distance is the sine of the angle between heading and corner,
    // positive to the right of the heading. Heading up, a corner at [1.2, 0.6] gives 0.89. The
    // bound keeps a corner at the ghost itself from dividing by zero.
    const off = corners.map(([cx, cy]) => (x * cy - y * cx) / Math.max(EQUAL, Math.hypot(cx, cy)));
    const [least, most] = [Math.min(...off), Math.max(...off)];
    // Corners on both sides mean that the line cuts the label. The -1 then stays, however clear
    // the other heading is.
    if (least < 0 && most > 0) {
      clear = -1;
      return 0;
    }
    if (clear >= 0) clear = Math.min(clear, Math.abs(least), Math.abs(most));
    return Math.sign(least + most);
  });
  return { side, clear, across: across.join() };
}

/**
 * Remembers between calls which side each label took, so that labels do not jump, and what was
 * last handed out, so that an unchanged picture causes no repaint.
 */
export class ApproachLines {
  private readonly sides = new Map<number, { readonly side: Side; readonly across: string }>();
  private drawn = "";

  /** `bearingDeg`: of what points up. Null: nothing of it looks otherwise than before. */
  passes(items: readonly AisApproachItem[], bearingDeg: number, look: ApproachLook): readonly AisPass[] | null {
    // Passes beyond the screen are worked out too, which keeps the sides of their labels up to
    // date.
    const all = items.map((item) => this.passOf(item, bearingDeg, look));
    const ghosts = new Set(items.flatMap(({ mmsi, ghost }) => (ghost ? [mmsi] : [])));
    // A vessel whose ghosts are gone loses its side; should she close again, it is chosen afresh.
    for (const mmsi of this.sides.keys()) if (!ghosts.has(mmsi)) this.sides.delete(mmsi);
    const seen = all.flatMap((pass) => {
      const looks = seenOf(pass, look);
      return looks === null ? [] : [{ pass, looks }];
    });
    const key = seen.map(({ looks }) => looks).join();
    // The text starts out empty, so a first call with nothing to show gives null as well.
    if (key === this.drawn) return null;
    this.drawn = key;
    return seen.map(({ pass }) => pass);
  }

  private passOf({ mmsi, red, course, ghost }: AisApproachItem, bearingDeg: number, look: ApproachLook): AisPass {
    const colour = look.colour(red);
    if (!ghost) return { course, colour, join: null, ghosts: [], label: null };
    const { anchor, off } = this.cpaLabelSide(mmsi, ghost, bearingDeg * DEG);
    // The label hangs on the vessel's ghost, not on the own one. Its offset turns from letters
    // into pixels here: 1.2 becomes 14.4 with letters of 12.
    return {
      ...{ course, colour, join: [ghost.vessel, ghost.own] },
      ghosts: [
        { at: ghost.vessel, rot: ghost.vesselDir, icon: look.vesselIcon(red) },
        { at: ghost.own, rot: ghost.ownHeading, icon: look.ownIcon },
      ],
      label: {
        ...{ at: ghost.vessel, anchor, letters: look.letters(ghost.label, red) },
        off: [off[0] * look.letterPx, off[1] * look.letterPx],
      },
    };
  }

  /** Where the label covers neither boat's way. It stays there until it would. */
  cpaLabelSide(mmsi: number, ghost: NonNullable<AisApproachItem["ghost"]>, bearing: number): NamePlace {
    // Unit vectors on the screen, where y points down: on a chart with north up, heading 0 is [0,
    // -1] and 90 is [1, 0]. The order must stay the same, since the sides are compared as one
    // joined text.
    const headings = [ghost.ownHeading, ghost.vesselDir].map((degrees): Vector => {
      const turned = degrees * DEG - bearing;
      return [Math.sin(turned), -Math.cos(turned)];
    });
    const before = this.sides.get(mmsi);
    // The side is kept while the label lies to the same hand of both headings as when it was
    // chosen, even if another has become clearer.
    if (before && clearanceOf(before.side, ghost.label, headings).across === before.across) return before.side;

    // Degrees of longitude shrink towards the poles: at 60 degrees of latitude one counts for
    // half, and x and y have the same measure.
    const x = deltaLon(ghost.vessel.lon, ghost.own.lon) * Math.cos(ghost.own.lat * DEG);
    const y = ghost.own.lat - ghost.vessel.lat;
    // Where the own ghost lies as seen from the vessel's, turned with the chart and with y
    // pointing down, to match the directions in SIDES.
    const own: Vector = [
      x * Math.cos(bearing) - y * Math.sin(bearing),
      -(x * Math.sin(bearing) + y * Math.cos(bearing)),
    ];
    // Grows as the side points away from the own ghost. If that lies to the right, the left side
    // scores highest.
    const away = ({ dir }: Side) => -(dir[0] * own[0] + dir[1] * own[1]);
    const best = SIDES.map((side) => clearanceOf(side, ghost.label, headings)).reduce((a, b) => {
      // The clearest side wins. Sides as good as equal are told apart by their distance from the
      // own ghost, and if that is equal too, the earlier in SIDES stays.
      const isEqual = Math.abs(a.clear - b.clear) <= EQUAL;
      return (isEqual ? away(b.side) > away(a.side) : b.clear > a.clear) ? b : a;
    });
    this.sides.set(mmsi, best);
    return best.side;
  }
}
