// The frame around the chart's title: a sheet with scrolls, brackets and leaves.
import type { Point } from "../../../src/rings.ts";
import { curve, Engraver, number, type OrnamentLook, pathOf, taperedStroke } from "./engravedSvg.ts";

/**
 * Builds the title's frame as one SVG string in a fixed space of 240 by 84, which is stretched to
 * whatever size the title gets. Scrolls and leaves are drawn once about their own origin and then
 * moved and mirrored into place; the other shapes have their coordinates written out. These all
 * refer to the same sheet, from 22 to 218 across and from 7 to 77 down, so moving an edge means
 * moving its ornaments too. Later parts lie over earlier ones.
 */
const WIDTH = 240;
const HEIGHT = 84;

/** A curl that opens to the right, and its shade. */
function scroll(draw: Engraver, x: number, y: number, isRight: boolean, isLow: boolean): string {
  // 1.8 turns inwards from radius 5. Dividing by 40 and not by 33 leaves the last point at radius
  // 0.875, so the curl stays open in the middle.
  const coil: Point[] = Array.from({ length: 34 }, (_, i) => {
    const turn = (i / 33) * 3.6 * Math.PI;
    const radius = 5 * (1 - i / 40);
    return [radius * Math.cos(turn), radius * Math.sin(turn)];
  });
  // Ends 9 across and 12 down from the centre. With the scrolls at 13 and 30, that is 22 and 42,
  // halfway down the sheet's left edge; the mirrored ones meet it there or at 218.
  const stem = curve([
    [5, 0],
    [6.5, 5],
    [8.5, 9],
    [9, 12],
  ]);
  const hatches = Array.from({ length: 6 }, (_, i) => `M${number(-4.6 + 0.7 * i)} ${number(-1.4 - 0.5 * i)}l1.3 1.2`);
  const parts = [
    draw.body("ring", "M-5 0A5 5 0 1 0 5 0A5 5 0 1 0 -5 0Z"),
    draw.body("shade", taperedStroke(coil, 0.3, 1.1)),
    draw.body("shade", taperedStroke(stem, 0.3, 1.2)),
    draw.lines("hatch", ...hatches),
  ];
  // Drawn for the upper left; a factor of -1 mirrors it for the other side or the lower half.
  const turned = `scale(${isRight ? -1 : 1} ${isLow ? -1 : 1})`;
  return `<g transform="translate(${x} ${y}) ${turned}">${parts.join("")}</g>`;
}

/** One half of an acanthus leaf, that points inwards from its corner. */
function leaf(draw: Engraver, x: number, y: number): string {
  const outline = "M0 0C5 -5 9 -5 12 -9C13 -5 16 -6 20 -8C19 -4 22 -3 27 -2C22 1 20 5 15 4C13 8 9 6 7 10C4 7 2 5 0 0Z";
  const veins = ["M1 0.5C8 -0.5 15 -1.5 23 -1.8", "M6 0L10 -5.5", "M11 -0.8L16 -5", "M7 0.5L8.5 6", "M13 0L15 3.2"];
  // The corner itself tells the direction: right of 120 the leaf is turned to the left, and below
  // 42 it is turned upwards.
  const [right, low] = [x > WIDTH / 2 ? -1 : 1, y > HEIGHT / 2 ? -1 : 1];
  const body = draw.body("light", outline) + draw.lines("hatch", ...veins);
  return `<g transform="translate(${x} ${y}) scale(${0.7 * right} ${0.52 * low})">${body}</g>`;
}

const stroke = (points: readonly [Point, Point, Point, Point], end: number, middle: number): string =>
  taperedStroke(curve(points), end, middle);

/** The title is engraved over it. */
export function titleFrame(look: OrnamentLook): string {
  const draw = new Engraver(look);
  // A rectangle with rounded corners, clockwise from the end of its upper left corner. Width and
  // height must be at least 2 * r, or the straight runs turn back on themselves.
  const sheet = (x: number, y: number, width: number, height: number, r: number): string =>
    `M${x + r} ${y}h${width - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${height - 2 * r}a${r} ${r} 0 0 1 ${-r} ${r}h${2 * r - width}a${r} ${r} 0 0 1 ${-r} ${-r}v${2 * r - height}a${r} ${r} 0 0 1 ${r} ${-r}Z`;
  const shade: string[] = [];
  // These strokes fill the strip between the inner border, which ends at 73 below and 214 on the
  // right, and the sheet's edge at 77 and 218. Only these two sides are shaded, as if light fell
  // from the upper left.
  for (let x = 30; x <= 214; x += 2.2) shade.push(`M${number(x)} 73.6l2 2.8`);
  for (let y = 14; y <= 72; y += 2.2) shade.push(`M214.6 ${number(y)}l2.8 2`);
  // The first two bow outwards at the sheet's sides, the next two meet at 120, 80 under it, and
  // the last two cross at the top, where the small diamond lies over them.
  const brackets = [
    stroke(
      [
        [22, 30],
        [17, 36],
        [17, 48],
        [22, 54],
      ],
      0.4,
      1.4,
    ),
    stroke(
      [
        [218, 30],
        [223, 36],
        [223, 48],
        [218, 54],
      ],
      0.4,
      1.4,
    ),
    stroke(
      [
        [100, 77],
        [108, 83],
        [114, 83],
        [120, 80],
      ],
      0.4,
      1.4,
    ),
    stroke(
      [
        [120, 80],
        [126, 83],
        [132, 83],
        [140, 77],
      ],
      0.4,
      1.4,
    ),
    stroke(
      [
        [111, 6.5],
        [114, 0.6],
        [126, 0.6],
        [129, 6.5],
      ],
      0.4,
      1.2,
    ),
    stroke(
      [
        [111, 0.8],
        [114, 6.8],
        [126, 6.8],
        [129, 0.8],
      ],
      0.4,
      1.2,
    ),
  ];
  const scrolls = [13, 227].flatMap((x) => [30, 54].map((y) => scroll(draw, x, y, x > WIDTH / 2, y > HEIGHT / 2)));
  const leaves = [22, 218].flatMap((x) => [7, 77].map((y) => leaf(draw, x, y)));
  const parts = [
    ...scrolls,
    draw.body("ring", sheet(22, 7, 196, 70, 3)),
    draw.lines("thin", sheet(22, 7, 196, 70, 3)),
    draw.lines("hair", sheet(26, 11, 188, 62, 2)),
    draw.lines("hatch", ...shade),
    ...brackets.map((path) => draw.body("shade", path)),
    ...leaves,
    draw.body(
      "light",
      pathOf([
        [117.4, 3.7],
        [120, 1.2],
        [122.6, 3.7],
        [120, 6.2],
      ]),
    ),
  ];
  // Without "none" the frame would keep its proportions and leave empty strips in a picture of
  // another shape.
  const box = `viewBox="0 0 ${WIDTH} ${HEIGHT}" preserveAspectRatio="none"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${box}>${parts.join("")}</svg>`;
}
