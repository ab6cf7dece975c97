// The pins of posts on the chart. An image's id says all that it shows.
import { POST_KINDS, type PostKind } from "../../../src/social/sharingRules.ts";
import { POST_COLOURS } from "../../elements/postDot.ts";
import { circlePath, drawGlyph, type Glyph } from "../icons/glyph.ts";
import { drawPixels } from "../overlays/drawnImage.ts";
import { PLACE_GLYPHS } from "../places/placeGlyphs.ts";

/** "unread": the user has not seen it, or not all comments. "publishing": others do not see it yet. */
export type PostBadge = "" | "-unread" | "-publishing";

/** CSS pixels. */
export const PIN_PX = { width: 30, pointer: 8 } as const;
const CORNER_PX = 7;
const GLYPH_PX = 17;
const UNREAD_PX = 5;
const PUBLISHING_PX = 7;

const RIM = { day: "#ffffff", night: "#0d1820" } as const;
const UNREAD = { day: "#0a5877", night: "#7fb0bf" } as const;

const PERSON: Glyph = { fill: `${circlePath(0, -3.6, 3.2)}M-6.8 7.2C-6.8 3.4-3.9.8 0 .8S6.8 3.4 6.8 7.2Z` };
const GLYPHS: Readonly<Record<PostKind, Glyph>> = {
  warning: PLACE_GLYPHS.caution,
  question: {
    stroke: "M-3.6-3.4C-3.6-5.8-2-7.2 0-7.2S3.8-5.8 3.8-3.6C3.8-.9 0-.8 0 2.2",
    fill: circlePath(0, 5.8, 1.6),
  },
  event: { stroke: "M-6.5-4.5H6.5V7H-6.5ZM-3.5-7V-3M3.5-7V-3", fill: "M-6.5-4.5H6.5V-1H-6.5Z" },
  crew_wanted: PERSON,
  crew_available: PERSON,
};

/** The theme and the badge go behind it. */
export const pinId = (kind: PostKind): string => `post-${kind}-`;

/** Nothing for the id of somebody else's picture. `ratio`: pixels for each CSS pixel. */
export function postPinImage(id: string, ratio: number): ImageData | undefined {
  const [, kindName, theme, badge] = /^post-([a-z_]+)-(day|night)(?:-(unread|publishing))?$/.exec(id) ?? [];
  const kind = POST_KINDS.find((one) => one === kindName);
  if (!kind || (theme !== "day" && theme !== "night")) return undefined;
  const side = Math.round(PIN_PX.width * ratio);
  const pointer = Math.round(PIN_PX.pointer * ratio);
  const rimPx = Math.max(1, Math.round(ratio));
  const { fill, ink } = POST_COLOURS[kind][theme];
  return drawPixels(side, side + pointer, (canvas) => {
    const body = (inset: number, colour: string) => {
      canvas.fillStyle = colour;
      canvas.fill(pinBodyPath(side, pointer, inset, CORNER_PX * ratio));
    };
    body(0, RIM[theme]);
    body(rimPx, fill);
    canvas.save();
    canvas.translate(side / 2, side / 2);
    drawGlyph(canvas, GLYPHS[kind], ink, GLYPH_PX * ratio);
    canvas.restore();

    const radius = (badge === "unread" ? UNREAD_PX : PUBLISHING_PX) * ratio;
    const disc = (reach: number, colour: string) => {
      canvas.beginPath();
      canvas.arc(side - radius, radius, reach, 0, 2 * Math.PI);
      canvas.fillStyle = colour;
      canvas.fill();
    };
    if (badge) disc(radius, RIM[theme]);
    if (badge === "unread") disc(radius - rimPx, UNREAD[theme]);
    if (badge !== "publishing") return;
    canvas.beginPath();
    canvas.arc(side - radius, radius, 0.55 * radius, -Math.PI / 2, Math.PI);
    canvas.lineWidth = 1.6 * ratio;
    canvas.lineCap = "round";
    canvas.strokeStyle = fill;
    canvas.stroke();
  });
}

/** A square with round corners, and a pointer at its lower edge. All in the image's own pixels. */
function pinBodyPath(side: number, pointer: number, inset: number, corner: number): Path2D {
  const path = new Path2D();
  const low = side - inset;
  path.roundRect(inset, inset, side - 2 * inset, side - 2 * inset, Math.max(1, corner - inset));
  const half = 0.9 * pointer - 0.4 * inset;
  // Turning as the square does, and reaching into it: no seam is left between them.
  path.moveTo(side / 2 + half, low - 1);
  path.lineTo(side / 2 + half, low);
  path.lineTo(side / 2, side + pointer - 1.4 * inset);
  path.lineTo(side / 2 - half, low);
  path.lineTo(side / 2 - half, low - 1);
  path.closePath();
  return path;
}
