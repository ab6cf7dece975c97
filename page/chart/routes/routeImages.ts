// The pictures of a route: numbered discs for its waypoints, and their names. An image's id says all that it shows.
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { drawPixels } from "../overlays/drawnImage.ts";

export type WaypointState = "plain" | "target" | "picked";

const PREFIX = "route-img";
const FONT = 'system-ui, "Segoe UI", Roboto, "Noto Sans", "Liberation Sans", sans-serif';
/**
 * The ids carry the theme's name, so both sets of pictures can be in the map at once.
 */
const MARK_PALETTE: Readonly<Record<Theme, { readonly ink: string; readonly halo: string }>> = {
  day: { ink: "#5b1d6e", halo: "#ffffff" },
  night: { ink: "#c9a6d6", halo: "#0a121a" },
};

/** CSS pixels. */
const DIAMETER: Readonly<Record<WaypointState, number>> = { plain: 22, target: 26, picked: 30 };
/**
 * Added to the whole side of the square, so half of it, 8, falls on each side of the disc.
 */
const FORK_ROOM = 16;
const NAME = { height: 18, mostWidth: 160, side: 4, font: `700 12px ${FONT}` } as const;

export interface WaypointDot {
  readonly theme: Theme;
  readonly state: WaypointState;
  /** On the way, from 1; null for a stop beside it. */
  readonly number: number | null;
  /** Several legs leave it. */
  readonly fork: boolean;
}

/**
 * The order of the fields is a contract with routeImage, which splits the id again. A missing
 * number or fork leaves its field empty rather than dropping it, so later fields keep their
 * places: a plain stop beside the way ends in "plain||".
 */
export const dotImageId = ({ theme, state, number, fork }: WaypointDot): string =>
  [PREFIX, "dot", theme, state, number ?? "", fork ? "fork" : ""].join("|");

/** Half a character, which a cut file may leave, cannot stand in an address. */
export const nameImageId = (theme: Theme, text: string): string =>
  [PREFIX, "name", theme, encodeURIComponent(text.replace(/\p{Surrogate}/gu, "\uFFFD"))].join("|");

/** Nothing for the id of somebody else's picture. `ratio`: pixels for each CSS pixel. */
export function routeImage(id: string, ratio: number): ImageData | undefined {
  // A "|" inside a name cannot break this, since nameImageId encodes it as %7C.
  const [prefix, kind, theme, ...fields] = id.split("|");
  if (prefix !== PREFIX || (theme !== "day" && theme !== "night")) return undefined;
  if (kind === "name") return routeNameImage(theme, decodeURIComponent(fields[0] ?? ""), ratio);
  const [state = "plain", number, fork] = fields;
  // An empty field stands for no number, which must stay null: Number("") would be 0 and be drawn.
  const dot = { theme, state: state as WaypointState, number: number ? Number(number) : null, fork: fork === "fork" };
  return waypointDotImage(dot, ratio);
}

/**
 * Draws the disc in the middle of a square, so that the middle of the picture stands on the
 * waypoint with or without a fork sign.
 */
export function waypointDotImage({ theme, state, number, fork }: WaypointDot, ratio: number): ImageData {
  const { ink, halo } = MARK_PALETTE[theme];
  const diameter = DIAMETER[state];
  // The 6 leaves 3 pixels around the disc. A plain disc at ratio 2 takes (22 + 6) * 2 = 56 pixels,
  // and with a fork (22 + 6 + 16) * 2 = 88.
  const side = Math.ceil((diameter + 6 + (fork ? FORK_ROOM : 0)) * ratio);
  return drawPixels(side, side, (canvas) => {
    // First to the middle in real pixels, then the scale; from here on all measures are CSS pixels
    // around the middle.
    canvas.translate(side / 2, side / 2);
    canvas.scale(ratio, ratio);
    const disc = (radius: number) => {
      canvas.beginPath();
      canvas.arc(0, 0, radius, 0, 2 * Math.PI);
    };
    canvas.fillStyle = halo;
    canvas.strokeStyle = ink;
    // For a plain disc the halo reaches 12 and the ring, 2 wide around radius 10, ends at 11, so
    // one pixel of halo shows outside it.
    disc(diameter / 2 + 1);
    canvas.fill();
    canvas.lineWidth = 2;
    disc(diameter / 2 - 1);
    canvas.stroke();
    if (number !== null) {
      canvas.fillStyle = ink;
      canvas.font = `800 ${state === "picked" ? 13 : 11}px ${FONT}`;
      canvas.textAlign = "center";
      canvas.textBaseline = "middle";
      canvas.fillText(String(number), 0, 0.5);
    }
    if (!fork) return;
    // The fork sign sits at the lower right corner. Moving the origin lets disc draw around the
    // new place, so this has to come after the disc and its number.
    canvas.translate(diameter / 2, diameter / 2);
    canvas.fillStyle = halo;
    canvas.lineWidth = 1.5;
    canvas.lineCap = "round";
    disc(7);
    canvas.fill();
    canvas.stroke();
    canvas.beginPath();
    // Both strokes climb the same stem from below and part at the middle, which makes a Y.
    for (const x of [-3.5, 3.5]) {
      canvas.moveTo(0, 4);
      canvas.lineTo(0, 0);
      canvas.lineTo(x, -3.5);
    }
    canvas.stroke();
  });
}

export function routeNameImage(theme: Theme, text: string, ratio: number): ImageData {
  const { ink, halo } = MARK_PALETTE[theme];
  const { height, mostWidth, side, font } = NAME;
  // The size of the picture depends on the width of the text, so the text is measured on a canvas
  // of its own before the real one is made.
  const ruler = new OffscreenCanvas(1, 1).getContext("2d");
  if (!ruler) throw new Error("no canvas to draw on");
  ruler.font = font;
  const shown = cutToWidth(text, mostWidth, (words) => ruler.measureText(words).width);
  // The margin holds the halo, which reaches 1.5 beyond the letters. A name of the full 160 makes
  // a picture 168 wide.
  const width = Math.ceil(ruler.measureText(shown).width) + 2 * side;
  return drawPixels(Math.ceil(width * ratio), Math.ceil(height * ratio), (canvas) => {
    canvas.scale(ratio, ratio);
    canvas.font = font;
    canvas.textBaseline = "middle";
    canvas.lineJoin = "round";
    canvas.lineWidth = 3;
    canvas.strokeStyle = halo;
    // The halo goes first: drawn after the fill, it would cover the inner edge of the letters.
    canvas.strokeText(shown, side, height / 2);
    canvas.fillStyle = ink;
    canvas.fillText(shown, side, height / 2);
  });
}

/** Loses whole characters from its end until it fits with a "…". */
export function cutToWidth(text: string, most: number, widthOf: (text: string) => number): string {
  if (widthOf(text) <= most) return text;
  // Spreading splits by code points, so an emoji of two UTF-16 units goes as a whole.
  const letters = [...text];
  // Measured with the "…" each time. If no letter fits, the loop ends on an empty list and the "…"
  // is returned alone, whatever its width.
  while (letters.length > 0 && widthOf(`${letters.join("")}…`) > most) letters.pop();
  return `${letters.join("")}…`;
}
