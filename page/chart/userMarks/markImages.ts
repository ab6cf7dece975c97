// The pictures of the user's marks on the chart. An image's id says all that it shows.
import { MARK_ICONS, type MarkIcon } from "../../../src/route/mark.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { MARK_SIGNS } from "../../elements/markIcon.ts";
import { drawPixels } from "../overlays/drawnImage.ts";

const PREFIX = "user-mark";
/** CSS pixels. */
export const MARK_PX = 30;
const CORNER_PX = 7;
const SIGN_PX = 19;

interface Inks {
  readonly ground: string;
  readonly ink: string;
  readonly danger: string;
  /** Part of the plan in use: the colour of its line. */
  readonly planned: string;
}

const INKS: Readonly<Record<Theme, Inks>> = {
  day: { ground: "#ffffff", ink: "#0a4f6d", danger: "#b21218", planned: "#7a2a92" },
  night: { ground: "#0d1820", ink: "#8fb9c6", danger: "#d8776f", planned: "#b58ac6" },
};

/** The theme goes behind it. */
export const markImageId = (icon: MarkIcon, isPlanned: boolean): string =>
  `${PREFIX}|${icon}|${isPlanned ? "planned" : ""}|`;

/** Nothing for the id of somebody else's picture. `ratio`: pixels for each CSS pixel. */
export function markImage(id: string, ratio: number): ImageData | undefined {
  const [prefix, name, planned, theme] = id.split("|");
  const icon = MARK_ICONS.find((one) => one === name);
  if (prefix !== PREFIX || !icon || (theme !== "day" && theme !== "night")) return undefined;
  const { ground, ink, danger, planned: plannedInk } = INKS[theme];
  const { stroke, fill, isDanger } = MARK_SIGNS[icon];
  const isPlanned = planned === "planned";
  const rim = isPlanned ? plannedInk : isDanger ? danger : ink;
  const sign = isPlanned ? ground : rim;
  const side = Math.ceil(MARK_PX * ratio);
  return drawPixels(side, side, (canvas) => {
    canvas.scale(side / MARK_PX, side / MARK_PX);
    canvas.lineJoin = "round";
    canvas.lineCap = "round";
    const tag = (inset: number) => {
      canvas.beginPath();
      canvas.roundRect(inset, inset, MARK_PX - 2 * inset, MARK_PX - 2 * inset, CORNER_PX - inset);
    };
    // Set off from any ground, then the rim.
    canvas.fillStyle = ground;
    tag(0);
    canvas.fill();
    canvas.fillStyle = isPlanned ? plannedInk : ground;
    canvas.strokeStyle = rim;
    canvas.lineWidth = 2;
    tag(2);
    canvas.fill();
    canvas.stroke();
    canvas.translate((MARK_PX - SIGN_PX) / 2, (MARK_PX - SIGN_PX) / 2);
    canvas.scale(SIGN_PX / 24, SIGN_PX / 24);
    canvas.strokeStyle = sign;
    canvas.fillStyle = sign;
    canvas.lineWidth = 2.1;
    canvas.stroke(new Path2D(stroke));
    if (fill) canvas.fill(new Path2D(fill));
  });
}

export const markLabelColours = (theme: Theme): { readonly ink: string; readonly halo: string } => ({
  ink: INKS[theme].ink,
  halo: INKS[theme].ground,
});
