// What the pictures are put together from, as SVG. Sizes in the picture's own units, 640 by 400.
import type { Palette } from "./palette.ts";

/**
 * The paths below have 640 and 400 written into them, so another size here would not stretch them.
 */
export const WIDTH = 640;
export const HEIGHT = 400;
/** The water's surface where a boat is seen from the side. */
export const SURFACE = 178;

/**
 * SVG applies these from right to left: the drawing is scaled and turned about its own origin,
 * then moved. With x 100, y 50, turn 90 and size 2, its point 10,0 goes to 20,0, then 0,20, and
 * ends at 100,70. Stroke widths grow with the size too.
 */
export const at = (x: number, y: number, drawing: string, turn = 0, size = 1): string =>
  `<g transform="translate(${x} ${y}) rotate(${turn}) scale(${size})">${drawing}</g>`;

/**
 * Without fill="none" SVG would fill an open path with black. What is in "more" goes into the tag
 * as it stands, so it must be whole attributes.
 */
export const line = (path: string, colour: string, width = 3, more = ""): string =>
  `<path d="${path}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round" ${more}/>`;

export const shape = (path: string, fill: string, stroke = "none", width = 2.5): string =>
  `<path d="${path}" fill="${fill}" stroke="${stroke}" stroke-width="${width}" stroke-linejoin="round"/>`;

export const ring = (x: number, y: number, r: number, colour: string, width = 4, more = ""): string =>
  `<circle cx="${x}" cy="${y}" r="${r}" fill="none" stroke="${colour}" stroke-width="${width}" ${more}/>`;

/**
 * The round ends of a line add its width to each dash: at width 3 one sees 5 drawn and 8 free. A
 * ring has no round ends and keeps 2 and 11.
 */
export const DASHED = 'stroke-dasharray="2 11"';

/** An engraver has lines alone: what is water, and what is ground, he hatches. */
export function patterns({ soft }: Palette): string {
  // The ids are what area() refers to, so a picture in the traditional look must contain these
  // definitions once.
  return `<defs>
    <pattern id="ripple" width="56" height="18" patternUnits="userSpaceOnUse">
      <path d="M4 9q6-4 12 0t12 0" fill="none" stroke="${soft}" stroke-width="1" opacity=".5"/>
    </pattern>
    <pattern id="hatch" width="7" height="7" patternUnits="userSpaceOnUse" patternTransform="rotate(38)">
      <path d="M0 0v7" stroke="${soft}" stroke-width="1.1" opacity=".65"/>
    </pattern>
  </defs>`;
}

/**
 * The pattern is clear between its strokes, so the plain fill has to lie beneath it.
 */
function area(path: string, fill: string, pattern: "ripple" | "hatch", p: Palette): string {
  return shape(path, fill) + (p.look === "traditional" ? shape(path, `url(#${pattern})`) : "");
}

// Seen from the side ------------------------------------------------------------------------------------------------------

const BED = "M0 338C120 322 210 344 330 336S540 318 640 332";

/**
 * Painted from back to front: each area reaches down to the lower edge and is covered by the next.
 * The surface comes last, to lie over the edge of sky and water.
 */
export function depths(p: Palette): string {
  return [
    `<rect width="${WIDTH}" height="${HEIGHT}" fill="${p.sky}"/>`,
    area(`M0 ${SURFACE}H640V400H0z`, p.water, "ripple", p),
    area("M0 262C160 250 300 276 640 256V400H0z", p.deep, "ripple", p),
    area(`${BED}V400H0z`, p.land, "hatch", p),
    line(BED, p.soft, 2),
    line(
      `M0 ${SURFACE}q20-6 40 0t40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0 40 0`,
      p.accent,
      2.5,
    ),
  ].join("");
}

/** Her bow points left; the origin is amidships at the waterline. */
export function yacht(p: Palette): string {
  // What is under water is drawn first, so that the hull covers its upper ends. The mast reaches
  // 164 up: placed at SURFACE, 178, its top is at 14, just inside the picture.
  return [
    shape("M-12 14h30l-7 34h-16z", p.soft),
    shape("M62 10h12l-2 22h-9z", p.soft),
    shape("M-88-22L86-16 78 10C30 24-30 22-58 6z", p.hull, p.ink, 3),
    shape("M-24-20l12-16h48l10 18z", p.hull, p.ink, 2.5),
    line("M-4-36V-164M-4-48L66-44", p.ink, 4),
    line("M0-54L64-50", p.soft, 9),
    line("M-4-162L-86-24M-4-162L84-18", p.soft, 1.5),
    line("M-64-6C-30 8 30 8 78 2", p.accent, 3),
  ].join("");
}

/** Its ring is the origin; it hangs down. */
export function anchor(colour: string): string {
  // The circle's centre is 5 down with a radius of 5, so its top touches the origin. A chain can
  // end at that point, and a turn swings the anchor about it.
  return (
    ring(0, 5, 5, colour, 3.5) +
    line(
      "M0 10V48M-11 19H11M-22 32C-20 44-10 49 0 49S20 44 22 32M-22 32l-6 7M-22 32l8 5M22 32l6 7M22 32l-8 5",
      colour,
      4.5,
    )
  );
}

/**
 * Round ends make each dash of 1 into a link 5.5 long at this width, with 3 free between links.
 */
export const chain = (path: string, colour: string): string => line(path, colour, 4.5, 'stroke-dasharray="1 7.5"');

// Seen from above -----------------------------------------------------------------------------------------------------------

export function chart(p: Palette): string {
  // The shore is drawn again as an open line, since a stroke on the land's closed shape would also
  // run along the picture's edges. Both paths hold the same curve and must change together.
  return [
    `<rect width="${WIDTH}" height="${HEIGHT}" fill="${p.water}"/>`,
    area("M0 0H640V400H0z", p.water, "ripple", p),
    area("M110 400C150 250 330 300 420 190S560 60 640 70V400z", p.deep, "ripple", p),
    area("M0 0H150C130 60 70 70 60 130S30 210 0 220z", p.land, "hatch", p),
    line("M150 0C130 60 70 70 60 130S30 210 0 220", p.soft, 2),
    line("M214 0C190 90 116 96 110 168S60 270 0 284", p.soft, 1.2, 'opacity=".6"'),
  ].join("");
}

/** Her bow points up; the origin is amidships. */
export function hull(p: Palette, colour = p.ink, more = ""): string {
  // As the bow points up, a turn of 90 in at() points it right. What is in "more" sits on the
  // group and so affects the whole boat.
  return `<g ${more}>${[
    shape("M0-50C17-26 19 8 14 44H-14C-19 8-17-26 0-50z", p.hull, colour, 3.5),
    shape("M-7 14H7V36H-7z", "none", colour, 2),
    line("M0-8V16", colour, 2.5),
    ring(0, -10, 2.5, colour, 2.5),
  ].join("")}</g>`;
}

export function wind(p: Palette): string {
  // The arrow points down when not turned, and a turn of 90 points it left.
  return line("M0-26V20M-10 8L0 21 10 8M-9-26h18M-9-18h18", p.soft, 3.5);
}

// Devices and signs -----------------------------------------------------------------------------------------------------------

export function phone(p: Palette, sign: string): string {
  // The sign comes last, over the screen, and is drawn about the phone's centre: it has 34 to each
  // side and 60 up and down.
  return (
    `<rect x="-34" y="-60" width="68" height="120" rx="11" fill="${p.hull}" stroke="${p.ink}" stroke-width="4"/>` +
    line("M-8-50H8", p.soft, 3) +
    sign
  );
}

/** From the origin to the right. */
export const waves = (colour: string, more = ""): string =>
  line("M12-12a17 17 0 010 24M24-24a34 34 0 010 48M36-36a51 51 0 010 72", colour, 4.5, more);

/**
 * It ends at 6 on the right and the waves begin at 12, so both can be placed at the same point.
 */
export const speaker = (colour: string): string => shape("M-14-7h9L6-17V17L-5 7h-9z", colour, colour, 3);

export const cross = (colour: string): string => line("M-9-9L9 9M9-9L-9 9", colour, 5);

export const tick = (colour: string): string => line("M-12 0l8 9L12-10", colour, 6);

export function satellite(p: Palette): string {
  // The panels begin 14 from the middle and the body ends at 9, which leaves a gap on both sides.
  return (
    `<rect x="-9" y="-9" width="18" height="18" rx="3" fill="${p.hull}" stroke="${p.ink}" stroke-width="3"/>` +
    shape("M-32-7h18V7h-18zM14-7h18V7H14z", p.accent, p.ink, 2.5) +
    line("M0 9v8", p.ink, 3)
  );
}
