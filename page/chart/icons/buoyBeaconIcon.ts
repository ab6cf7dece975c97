// Buoys and beacons as they look on the water: shape, colours, pattern and topmark.
import type { ColourCode, MarkLook } from "../../../src/chart/marks/buoyBeaconId.ts";
import { box, circle, type Drawing, type DrawnPath, line, shape } from "./drawing.ts";
import { topmarkDrawing } from "./topmarkIcon.ts";

/**
 * Heights in the square of 24 units, where y grows downwards: with a topmark the body starts
 * lower, at 9.4, to leave room above it.
 */
const TOP = { plain: 6.4, withTopmark: 9.4 } as const;
const BOTTOM = { buoy: 19, beacon: 18.6 } as const;

/**
 * The path to draw, and the box around it by which the pattern is laid out. `y0` is also where the
 * topmark's staff ends.
 */
interface Outline {
  readonly path: string;
  readonly x0: number;
  readonly y0: number;
  readonly x1: number;
  readonly y1: number;
  /** A framework, which has no surface to paint. */
  readonly open?: true;
}

type Corner = readonly [x: number, y: number];

/**
 * An outline of straight edges, whose box is taken from its corners.
 */
const flat = (points: readonly Corner[], y0 = Math.min(...points.map(([, y]) => y))): Outline => {
  const xs = points.map(([x]) => x);
  return {
    path: shape(...points),
    x0: Math.min(...xs),
    x1: Math.max(...xs),
    y0,
    y1: Math.max(...points.map(([, y]) => y)),
  };
};

/**
 * Builds a shape between the heights `t` and `b`. These are guides: a spar rises 2 above `t`, and
 * a float starts 5 below it.
 */
type OutlineOf = (t: number, b: number) => Outline;
const spar: OutlineOf = (t, b) =>
  flat([
    [11, t - 2],
    [13, t - 2],
    [13.6, b],
    [10.4, b],
  ]);
const stake: OutlineOf = (t, b) =>
  flat([
    [11.1, t],
    [12.9, t],
    [12.9, b],
    [11.1, b],
  ]);

const OUTLINES: Readonly<Record<MarkLook["shape"], OutlineOf>> = {
  can: (t, b) =>
    flat([
      [8.2, t],
      [15.8, t],
      [16.6, b],
      [7.4, b],
    ]),
  conical: (t, b) =>
    flat([
      [12, t - 1],
      [17.2, b],
      [6.8, b],
    ]),
  // The height sets the width: a plain buoy from 6.4 to 19 gets a radius of 6.3, one with a
  // topmark 4.8.
  spherical: (t, b) => {
    const r = (b - t) / 2;
    return { path: circle(12, t + r, r), x0: 12 - r, y0: t, x1: 12 + r, y1: b };
  },
  pillar: (t, b) =>
    flat([
      [10, t - 1],
      [14, t - 1],
      [15.8, b],
      [8.2, b],
    ]),
  spar,
  "ice-buoy": spar,
  // The curved ends are no corners, so the box is given by hand.
  barrel: (t, b) => ({
    path: `M6.4 ${t + 3}Q12 ${t + 0.6} 17.6 ${t + 3}L17.6 ${b - 1.4}Q12 ${b + 0.6} 6.4 ${b - 1.4}Z`,
    ...{ x0: 6.4, y0: t + 1, x1: 17.6, y1: b },
  }),
  "super-buoy": (t, b) =>
    flat([
      [4.6, t + 4],
      [19.4, t + 4],
      [18.2, b],
      [5.8, b],
    ]),
  float: (t, b) =>
    flat([
      [4.4, t + 5],
      [19.6, t + 5],
      [17.2, b],
      [6.8, b],
    ]),
  vessel: (t, b) =>
    flat([
      [3.8, t + 6],
      [11.4, t + 6],
      [11.4, t],
      [12.6, t],
      [12.6, t + 6],
      [20.2, t + 6],
      [17.6, b],
      [6.4, b],
    ]),
  stake,
  pole: stake,
  tower: (t, b) =>
    flat([
      [9.6, t],
      [14.4, t],
      [15.8, b],
      [8.2, b],
    ]),
  lattice: (t, b) => {
    // Half way down, the legs stand at 8.8 and 15.2, which is where the braces touch them.
    const m = (t + b) / 2;
    const braces = line([10, t], [15.2, m], [7.6, b]) + line([14, t], [8.8, m], [16.4, b]);
    return {
      ...flat([
        [10, t],
        [14, t],
        [16.4, b],
        [7.6, b],
      ]),
      path: shape([10, t], [14, t], [16.4, b], [7.6, b]) + braces,
      open: true,
    };
  },
  pile: (t, b) =>
    flat([
      [10.6, t],
      [13.4, t],
      [13.4, b],
      [10.6, b],
    ]),
  cairn: (t, b) => ({
    path: `M7 ${b}C7.6 ${t + 3} 9.6 ${t} 12 ${t}C14.4 ${t} 16.4 ${t + 3} 17 ${b}Z`,
    ...{ x0: 7, y0: t, x1: 17, y1: b },
  }),
  buoyant: (t, b) =>
    flat([
      [11, t],
      [13, t],
      [13.6, b],
      [10.4, b],
    ]),
};

/** The colours of a body, larger than it: they are cut to its outline. */
function patternDrawing({ colours, pattern }: MarkLook, { x0, y0, x1, y1 }: Outline): Drawing {
  const [w, h] = [x1 - x0, y1 - y0];
  const count = colours.length;
  // Starts over when the colours run out, and falls back to `Gy` if there are none.
  const colour = (i: number): ColourCode => colours[i % count] ?? "Gy";
  const all: DrawnPath = { path: box(x0 - 1, y0 - 1, w + 2, h + 2), fill: colour(0) };
  // Pattern `b` paints the first colour alone here; the second is drawn as a border by
  // `buoyBeaconDrawing`.
  if (count < 2 || pattern === "b") return [all];
  if (pattern === "v") {
    // Upright stripes of equal width, left to right. The extra 0.05 overlaps the next one, so that
    // no hairline shows between them.
    return colours.map((fill, i) => ({ path: box(x0 + (i * w) / count, y0 - 1, w / count + 0.05, h + 2), fill }));
  }
  if (pattern === "s") {
    // The upper right and the lower left quarter; the other two keep the first colour.
    const quarters = box(x0 + w / 2, y0 - 1, w / 2 + 1, h / 2 + 1) + box(x0 - 1, y0 + h / 2, w / 2 + 1, h / 2 + 1);
    return [all, { path: quarters, fill: colour(1) }];
  }
  if (pattern === "d") {
    const bands: DrawnPath[] = [];
    // Slanting bands 1.3 wide, one every 2.6. They start a full height to the left because each
    // leans right as it rises, and would otherwise leave the upper left corner bare. Counting from
    // 1 gives the first band the second colour.
    for (let f = -h, i = 1; f < w; f += 2.6, i += 1) {
      const [left, right] = [x0 + f, x0 + f + h + 2];
      const path = shape([left, y1 + 1], [right, y0 - 1], [right + 1.3, y0 - 1], [left + 1.3, y1 + 1]);
      bands.push({ path, fill: colour(i) });
    }
    return [all, ...bands];
  }
  // Level bands from the top down, also for a pattern not named above: three colours on a height
  // of 12.6 get 4.2 each.
  return colours.map((fill, i) => ({ path: box(x0 - 1, y0 + (i * h) / count, w + 2, h / count + 0.05), fill }));
}

/** Where it stands: a buoy rides on its mooring, a beacon is built on the ground. */
const FEET: Readonly<Record<MarkLook["kind"], Drawing>> = {
  buoy: [
    { path: line([5.6, 19.6], [18.4, 19.6]), stroke: "ink", width: 1.2 },
    { path: circle(12, 20.4, 1.6), fill: "casing", stroke: "ink", width: 1.1 },
  ],
  beacon: [
    { path: line([8.4, 19.2], [15.6, 19.2]), stroke: "ink", width: 1.3 },
    { path: circle(12, 20.4, 1.3), fill: "ink" },
  ],
};

/** The point of a mark's drawing that stands at its position. */
export const FOOT_Y = 20.4;

/**
 * Puts a mark together from the outline of its shape, its colours, an optional topmark and its
 * foot. Parts are painted in list order, so later ones cover earlier ones.
 */
export function buoyBeaconDrawing(look: MarkLook): Drawing {
  const { kind, topmark, topmarkColours, colours, pattern } = look;
  const top = topmark ? TOP.withTopmark : TOP.plain;
  const outline = OUTLINES[look.shape](top, BOTTOM[kind]);
  const { path } = outline;
  // A mark without colours is painted `Gy`, so that the body and its topmark have one to use.
  const known: MarkLook = colours.length > 0 ? look : { ...look, colours: ["Gy"] };
  const border = pattern === "b" ? known.colours[1] : undefined;
  // A framework gets its colour as a narrow line on a wider dark one, leaving 0.65 of ink on
  // either side. A closed body goes from casing to pattern, border and ink, so that the dark edge
  // stays on top.
  const body: Drawing = outline.open
    ? [
        { path, stroke: "ink", width: 2.6 },
        { path, stroke: known.colours[0] ?? "Gy", width: 1.3 },
      ]
    : [
        { path, stroke: "casing", width: 3.2 },
        { clip: path, parts: patternDrawing(known, outline) },
        ...(border ? [{ path, stroke: border, width: 2.2 }] : []),
        { path, stroke: "ink", width: 1.3 },
      ];
  // The staff reaches down to the body's real top, which for a float lies 5 below `top`. A topmark
  // without colours of its own takes those of the body.
  const above: Drawing = topmark
    ? [
        { path: line([12, top - 1], [12, outline.y0]), stroke: "ink", width: 1.4 },
        ...topmarkDrawing(topmark, topmarkColours.length > 0 ? topmarkColours : known.colours, top - 0.6),
      ]
    : [];
  // The body covers the lower end of the staff, and the foot is painted over the body.
  return [...above, ...body, ...FEET[kind]];
}
