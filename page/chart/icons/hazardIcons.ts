// Hazards, lights and fog signals. A cross is a rock, a hull's ribs are a wreck, and dots around them say danger.
import type { FlareColour } from "../../../src/chart/marks/lightText.ts";
import { box, circle, type Drawing, type DrawnPath, line, shape } from "./drawing.ts";

/** Lines of ink that are read on any ground. */
const inked = (path: string, width = 1.5, more: Partial<DrawnPath> = {}): Drawing => [
  { path, stroke: "casing", width: width + 1.7, ...more },
  { path, stroke: "ink", width, ...more },
];

/**
 * Two arms of 9.6, crossing in the middle at 12, 12.
 */
const PLUS = line([12, 7.2], [12, 16.8]) + line([7.2, 12], [16.8, 12]);
/**
 * Each diagonal spans 6.8 both ways, which makes it about 9.6 long, the same as an arm of `PLUS`.
 */
const SALTIRE = line([8.6, 8.6], [15.4, 15.4]) + line([15.4, 8.6], [8.6, 15.4]);
/**
 * Pairs both x values with both y values, which gives four dots, each 3.3 from the middle in x and
 * in y. They fall in the open quarters between the arms of `PLUS`.
 */
const FOUR = [8.7, 15.3].flatMap((x) => [8.7, 15.3].map((y) => circle(x, y, 0.95))).join("");
/**
 * The casing's stroke adds 0.8 around each dot of 0.95, and the ink goes on top of it.
 */
const fourDots: Drawing = [
  { path: FOUR, fill: "casing", stroke: "casing", width: 1.6 },
  { path: FOUR, fill: "ink" },
];
/** A ring of dots about what lies there. */
const dotted = (rx: number, ry = rx): Drawing => {
  // The number of dots follows the ring's size, so that their spacing stays near 3.3 units. A
  // radius of 7.6 gives 15.2 * 0.95 = 14.44, hence 14 dots; the wreck's 9 by 6.8 gives 15.
  // Rounding to a whole number closes the ring without an odd gap.
  const count = Math.round((rx + ry) * 0.95);
  const dots = Array.from({ length: count }, (_, i) => {
    // Starts at the top and goes clockwise: y grows downwards, so the cosine is subtracted below.
    // The first dot stands at 12, 12 - ry.
    const angle = (2 * Math.PI * i) / count;
    return circle(12 + rx * Math.sin(angle), 12 - ry * Math.cos(angle), 0.72);
  }).join("");
  return [
    { path: dots, fill: "casing", stroke: "casing", width: 1.4 },
    { path: dots, fill: "ink" },
  ];
};
/**
 * A single part and not a list, so it goes into a drawing without being spread. It has to come
 * first there, or its tint would lie over the dots and the cross.
 */
const shallow = (path: string): DrawnPath => ({ path, fill: "Bu", opacity: 0.28 });

/**
 * A hull of 12.8 with a middle rib of 9.2 and two shorter ribs of 6, set 3.2 to either side. It
 * stays within the 9 by 6.8 ring that is drawn around it.
 */
const WRECK =
  line([5.6, 12], [18.4, 12]) + line([12, 7.4], [12, 16.6]) + line([8.8, 9], [8.8, 15]) + line([15.2, 9], [15.2, 15]);
/**
 * Each `t` mirrors the control point before it, so crests and troughs take turns. Four half waves
 * of 3.2 run from x 5.6 to 18.4; their height is half of the 2.4, thus 1.2.
 */
const WAVE = (y: number): string => `M5.6 ${y}q1.6 -2.4 3.2 0t3.2 0t3.2 0t3.2 0`;

/**
 * Keyed by what follows "hazard-" in the id, and listed from the back to the front. The wreck's
 * ellipse ends 0.01 beside its start, because an SVG arc that ends exactly where it starts is not
 * drawn at all.
 */
const HAZARDS: Readonly<Record<string, Drawing>> = {
  rock: inked(PLUS),
  "rock-awash": [...inked(PLUS), ...fourDots],
  "rock-covers": inked(line([12, 7], [12, 17]) + line([7.7, 9.5], [16.3, 14.5]) + line([7.7, 14.5], [16.3, 9.5])),
  "rock-dry": [
    { path: "M6.6 16.4L9 9.8L11.6 12L14 7.6L17.4 16.4Z", fill: "Br", stroke: "casing", width: 3 },
    { path: "M6.6 16.4L9 9.8L11.6 12L14 7.6L17.4 16.4Z", fill: "Br", stroke: "ink", width: 1.3 },
  ],
  "rock-depth": [shallow(circle(12, 12, 7.6)), ...dotted(7.6), ...inked(PLUS, 1.4)],
  reef: [...inked(PLUS), ...fourDots],
  wreck: [shallow("M12 5.6a8.6 6.4 0 1 0 .01 0Z"), ...dotted(9, 6.8), ...inked(WRECK, 1.4)],
  obstruction: [shallow(circle(12, 12, 6.4)), ...dotted(6.4), { path: circle(12, 12, 1.5), fill: "ink" }],
  pile: [
    { path: circle(12, 12, 3.2), fill: "casing", stroke: "ink", width: 1.5 },
    { path: circle(12, 12, 1.3), fill: "ink" },
  ],
  platform: [
    { path: box(6.8, 6.8, 10.4, 10.4), fill: "casing", stroke: "casing", width: 3 },
    { path: box(6.8, 6.8, 10.4, 10.4), fill: "casing", stroke: "ink", width: 1.5 },
    { path: circle(12, 12, 1.7), fill: "ink" },
  ],
  hulk: [
    { path: shape([4.6, 9.6], [17, 9.6], [19.6, 12], [17, 14.4], [4.6, 14.4]), fill: "Gy", stroke: "casing", width: 3 },
    { path: shape([4.6, 9.6], [17, 9.6], [19.6, 12], [17, 14.4], [4.6, 14.4]), fill: "Gy", stroke: "ink", width: 1.3 },
  ],
  fishing_facility: inked(
    line([6.4, 6.8], [6.4, 17.2]) +
      line([12, 6.8], [12, 17.2]) +
      line([17.6, 6.8], [17.6, 17.2]) +
      line([6.4, 9], [12, 13], [17.6, 9]),
    1.3,
  ),
  marine_farm: [
    ...inked(box(4.8, 6.8, 14.4, 10.4), 1.1, { dash: [2, 1.8], butt: true }),
    ...inked("M8 12Q11.4 8.6 14.4 12Q11.4 15.4 8 12ZM14.4 12L16.8 10.2L16.8 13.8Z", 1.1),
  ],
  submerged_structure: [...dotted(8.2, 5.4), ...inked(line([8.4, 14], [8.4, 10.4], [15.6, 10.4], [15.6, 14]), 1.4)],
  foul_ground: inked(
    line([9.4, 7.6], [8, 16.4]) +
      line([15.4, 7.6], [14, 16.4]) +
      line([7, 10.4], [17.4, 10.4]) +
      line([6.6, 13.8], [17, 13.8]),
    1.3,
  ),
  water_turbulence: inked(WAVE(9) + WAVE(12.6) + WAVE(16.2), 1.3),
  eddies: inked("M12 12c0 -1.6 2.6 -1.4 2.6 .6c0 2.6 -4.6 2.8 -5.4 -.2c-.8 -3.6 3 -6 6 -4.4c3.6 2 3.4 7 0 8.8", 1.3),
  weed: inked("M9 17.4q-2 -2.6 0 -5.2t0 -5.2M13.2 17.4q-2 -2.4 0 -4.6t0 -4.6M17 17.4q-1.6 -2 0 -3.8t0 -3.8", 1.3),
  offshore_area: inked(
    line([12, 11], [12, 19]) + line([12, 11], [12, 4.4]) + line([12, 11], [17.8, 14.4]) + line([12, 11], [6.2, 14.4]),
    1.5,
  ),
  caution: [
    { path: shape([12, 5], [19.4, 18], [4.6, 18]), fill: "casing", stroke: "casing", width: 3.4 },
    { path: shape([12, 5], [19.4, 18], [4.6, 18]), stroke: "Ma", width: 1.6 },
    { path: line([12, 9.8], [12, 13.6]), stroke: "Ma", width: 1.7 },
    { path: circle(12, 15.9, 1), fill: "Ma" },
  ],
  unknown: inked(SALTIRE),
};

export function hazardDrawing(id: string): Drawing | null {
  // The id "hazard-dot" has the prefix too, but no entry here: `facilityDrawing` answers it
  // earlier.
  const kind = id.startsWith("hazard-") ? id.slice("hazard-".length) : "";
  // Null for an id of another family as well as for an unknown hazard, so `markDrawing` goes on
  // searching.
  return Object.hasOwn(HAZARDS, kind) ? (HAZARDS[kind] ?? null) : null;
}

/**
 * Lies along the x axis with its root at 0, 0 and its tip at 9, 0, so that `flareAt` can give it
 * both place and slant with one turn.
 */
const LEAF = "M0 0C2 -2 7 -2.2 9 0C7 2.2 2 2 0 0Z";
/**
 * The colour's letter must have a matching "light-" ink in every ink set. Without an edge the
 * spread of `false` adds nothing.
 */
const flareAt = (at: number, colour: FlareColour, edge: boolean): Drawing => [
  {
    turn: { deg: 45, x: at, y: at },
    parts: [{ path: LEAF, fill: `light-${colour}`, opacity: 0.9, ...(edge && { stroke: "ink", width: 0.5 }) }],
  },
];

/**
 * Eight rays, 45 degrees apart, starting straight up. Even ones reach 6.2 and odd ones 4.2, so the
 * upright and level rays stand out. They begin 1.6 from the middle, just outside the dot of 1.3.
 */
const RAYS = Array.from({ length: 8 }, (_, i) => {
  const angle = (i * Math.PI) / 4;
  const [dx, dy] = [Math.sin(angle), -Math.cos(angle)];
  const far = i % 2 === 0 ? 6.2 : 4.2;
  return line([12 + 1.6 * dx, 12 + 1.6 * dy], [12 + far * dx, 12 + far * dy]);
}).join("");

/** Three arcs that sound to the lower left. */
export const fogSignal: Drawing = [3.4, 5.6, 7.8].flatMap((r) => {
  // With y growing downwards, 90 degrees is straight down and 180 is left, so 100 to 170 lies in
  // the lower left quarter.
  const at = (deg: number) =>
    [12 + r * Math.cos((deg * Math.PI) / 180), 12 + r * Math.sin((deg * Math.PI) / 180)] as const;
  const [[x0, y0], [x1, y1]] = [at(100), at(170)];
  // The arc covers 70 degrees, so the large-arc flag is 0, and the sweep flag of 1 follows the
  // growing angle. For r 3.4 the path is "M11.41 15.35A3.4 3.4 0 0 1 8.65 12.59".
  return inked(`M${x0.toFixed(2)} ${y0.toFixed(2)}A${r} ${r} 0 0 1 ${x1.toFixed(2)} ${y1.toFixed(2)}`, 1.1);
});

/** "light-r", "flare-y-fog", "fog". */
export function lightDrawing(id: string): Drawing | null {
  if (id === "fog") return fogSignal;
  // "light-r-fog" gives "light", "r" and "-fog". Without a match the empty list leaves `kind`
  // undefined, which the next line turns into null.
  const [, kind, letter, fog] = /^(light|flare)-(y|r|g|m|flare)(-fog)?$/.exec(id) ?? [];
  if (kind === undefined) return null;
  // The letter may also be the word "flare", which names no colour and is drawn in yellow.
  const colour = letter === "flare" ? "y" : (letter as FlareColour);
  const star: Drawing = [...inked(RAYS, 1.1), { path: circle(12, 12, 1.3), fill: "ink" }];
  // The star comes after the flare and covers its root at 12, 12. A flare alone starts at 13 and
  // gets an edge of ink, since no star marks it.
  return [
    ...flareAt(kind === "light" ? 12 : 13, colour, kind === "flare"),
    ...(kind === "light" ? star : []),
    ...(fog ? fogSignal : []),
  ];
}
