// The compass rose: a true rose of thirty-two points, and in it a magnetic one.

import { at, Engraver, number, type OrnamentLook, pathOf } from "./engravedSvg.ts";

const POINTS = 32;
/** By kind of point, the cardinal ones first: how long, and how wide on each side of its foot. */
const KINDS = [
  { every: 8, long: 84, half: 9.5 },
  { every: 4, long: 68, half: 8 },
  { every: 2, long: 61, half: 6 },
  { every: 1, long: 56, half: 4.5 },
] as const;
/** Room for the lily on it. */
const NORTH_LONG = 77;

/** Its left half lies in the shade. */
function point(draw: Engraver, bearingDeg: number, long: number, half: number): string {
  const tip = at(bearingDeg, long);
  const side = (turn: number): string => pathOf([[0, 0], tip, at(bearingDeg + turn, half)]);
  return draw.body("shade", side(-90)) + draw.body("light", side(90));
}

/** A lily that stands on the north point, its tip at the top of the given radius. */
function lily(draw: Engraver, tipRadius: number, scale: number): string {
  const petal = (side: 1 | -1): string =>
    [
      `M${number(side * 1.6)} 17.5`,
      `C${number(side * 5)} 14 ${number(side * 6.5)} 9.5 ${number(side * 10.5)} 8.6`,
      `C${number(side * 13.6)} 8 ${number(side * 14.4)} 11.6 ${number(side * 12)} 12.6`,
      `C${number(side * 10.6)} 13.2 ${number(side * 9.6)} 12 ${number(side * 10)} 11`,
      `C${number(side * 7.4)} 12.4 ${number(side * 7)} 16 ${number(side * 2.4)} 19.4Z`,
    ].join("");
  const spindle = "M0 0C1.6 4.6 3.6 7 3.6 11C3.6 14.6 1.6 17.4 0 20C-1.6 17.4 -3.6 14.6 -3.6 11C-3.6 7 -1.6 4.6 0 0Z";
  const foot = "M-1.9 22L0 26.8L1.9 22Z";
  const shade: string[] = [];
  for (let y = 6; y < 17; y += 1.3) shade.push(`M0.6 ${number(y)}l${number(2.7 - Math.abs(y - 11) * 0.22)} 0.9`);
  for (let x = 4.6; x < 12; x += 1.2) shade.push(`M${number(x)} ${number(16.3 - 0.72 * (x - 1.6))}l0.5 -1.5`);
  for (let x = -6.4; x < 6.4; x += 1.1) shade.push(`M${number(x)} 19.8l0.5 1.9`);
  const parts = [
    ...[draw.body("light", petal(-1)), draw.body("light", petal(1)), draw.body("light", foot)],
    draw.body("light", spindle),
    draw.body("light", "M-7 19.5H7V22.1H-7Z"),
    draw.lines("hatch", ...shade),
  ];
  return `<g transform="translate(0 ${number(-tipRadius)}) scale(${scale})">${parts.join("")}</g>`;
}

/** Ticks every five degrees, longer at each tenth and thirtieth. */
function scale(draw: Engraver, from: number, ends: readonly [thirty: number, ten: number, five: number]): string {
  const ticks = Array.from({ length: 72 }, (_, i) => {
    const end = ends[i % 6 === 0 ? 0 : i % 2 === 0 ? 1 : 2];
    return pathOf([at(5 * i, from), at(5 * i, end)], false);
  });
  return draw.lines("hair", ...ticks);
}

/** In a square from -100 to 100. Its figures and words are engraved over it. */
export function compassRose(look: OrnamentLook, variationDeg: number | null): string {
  const draw = new Engraver(look);
  const parts = [
    draw.circle("paper", 99),
    draw.circle("thin", 97),
    draw.circle("thin", 88.5),
    draw.circle("hair", 86.5),
  ];
  parts.push(scale(draw, 88.5, [97, 94, 91.5]));
  for (const [i, { every, long, half }] of [...KINDS.entries()].reverse()) {
    for (let k = 0; k < POINTS; k += every) {
      if (KINDS.slice(0, i).some((larger) => k % larger.every === 0)) continue;
      parts.push(point(draw, (360 * k) / POINTS, k === 0 ? NORTH_LONG : long, half));
    }
  }
  parts.push(lily(draw, 99, 1));
  if (variationDeg !== null) parts.push(magneticRose(draw, variationDeg));
  parts.push(draw.circle("paper", 4), draw.circle("thin", 4), draw.circle("ink", 1.4));
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-100 -100 200 200">${parts.join("")}</svg>`;
}

function magneticRose(draw: Engraver, variationDeg: number): string {
  const parts = [draw.circle("paper", 50), draw.circle("thin", 50), draw.circle("hair", 35)];
  parts.push(scale(draw, 50, [45, 46.5, 48]));
  for (const isCardinal of [false, true]) {
    for (let k = isCardinal ? 0 : 1; k < 8; k += 2) {
      parts.push(point(draw, 45 * k, isCardinal ? 27 : 20, isCardinal ? 5 : 3.5));
    }
  }
  parts.push(lily(draw, 49, 0.64));
  return `<g transform="rotate(${number(variationDeg)})">${parts.join("")}</g>`;
}
