// Places the names of vessels so that they cover neither an icon nor each other, and draws their letters.

import { type NameBox, TakenRoom } from "../labels/takenRoom.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import type { RgbaPicture } from "./aisShapes.ts";

/** Which point of a label's box lies at its place, as parts of its width and height. */
const ANCHORS = {
  left: [0, 0.5],
  right: [1, 0.5],
  top: [0.5, 0],
  bottom: [0.5, 1],
  "top-left": [0, 0],
  "top-right": [1, 0],
  "bottom-left": [0, 1],
  "bottom-right": [1, 1],
} as const;

export type LabelAnchor = keyof typeof ANCHORS;

export interface NamePlace {
  readonly anchor: LabelAnchor;
  /** Pixels from the vessel. */
  readonly off: readonly [x: number, y: number];
}

export interface LabelPicture extends RgbaPicture {
  /** The text's size in CSS pixels. */
  readonly box: readonly [width: number, height: number];
  /** What is kept clear around it. */
  readonly pad: number;
}

export interface Letters {
  /** The same for the same picture. */
  readonly key: string;
  draw(): LabelPicture;
}

export interface NamedIcon {
  readonly mmsi: number;
  readonly at: ScreenPoint;
  /** Null: she has an icon alone. */
  readonly name: Letters | null;
  /** The lowest is placed first. */
  readonly rank: number;
  /** Her name is read whatever else is written there. */
  readonly isUrgent: boolean;
}

/** Of an icon, for names. */
const ICON_PX = 18;
const OUTSIDE_PX = 100;

export function boxAt(at: ScreenPoint, { anchor, off }: NamePlace, [width, height]: LabelPicture["box"]): NameBox {
  const [x, y] = ANCHORS[anchor];
  const left = at.x + off[0] - x * width;
  const top = at.y + off[1] - y * height;
  return { left, top, right: left + width, bottom: top + height };
}

const grown = ({ left, top, right, bottom }: NameBox, by: number): NameBox => ({
  left: left - by,
  top: top - by,
  right: right + by,
  bottom: bottom + by,
});

export interface PlacedName {
  readonly mmsi: number;
  readonly letters: Letters;
  readonly box: NameBox;
}

export interface NameOptions {
  readonly places: readonly NamePlace[];
  readonly screen: { readonly width: number; readonly height: number };
  /** What else no name may cover. */
  readonly obstacles: readonly ScreenPoint[];
  /** Words of the chart: only an urgent name may cover them. */
  readonly written: readonly ScreenPoint[];
  readonly pictureOf: (letters: Letters) => Pick<LabelPicture, "box" | "pad">;
  /** On which side each name stood last: it stays there while it can. */
  readonly before: Map<number, LabelAnchor>;
}

const about = ({ x, y }: ScreenPoint): NameBox => ({
  left: x - ICON_PX / 2,
  top: y - ICON_PX / 2,
  right: x + ICON_PX / 2,
  bottom: y + ICON_PX / 2,
});

export function placeAisNames(
  icons: readonly NamedIcon[],
  { places, screen, obstacles, written, pictureOf, before }: NameOptions,
): PlacedName[] {
  const taken = new TakenRoom();
  for (const at of [...icons.map((icon) => icon.at), ...obstacles]) taken.add(about(at));
  const words = new TakenRoom();
  for (const at of written) words.add(about(at));
  const isNear = ({ at: { x, y } }: NamedIcon) =>
    x >= -OUTSIDE_PX && y >= -OUTSIDE_PX && x <= screen.width + OUTSIDE_PX && y <= screen.height + OUTSIDE_PX;
  const placed: PlacedName[] = [];
  const named = icons.filter((icon) => icon.name !== null && isNear(icon)).sort((a, b) => a.rank - b.rank);
  for (const { mmsi, at, name: letters, isUrgent } of named) {
    if (!letters) continue;
    const { box: size, pad } = pictureOf(letters);
    const last = before.get(mmsi);
    const isLast = ({ anchor }: NamePlace) => anchor === last;
    const tried = last ? [...places.filter(isLast), ...places.filter((place) => !isLast(place))] : places;
    for (const place of tried) {
      const box = boxAt(at, place, size);
      const room = grown(box, pad);
      if (taken.meets(room) || (!isUrgent && words.meets(room))) continue;
      taken.add(room);
      placed.push({ mmsi, letters, box });
      before.set(mmsi, place.anchor);
      break;
    }
  }
  const there = new Set(icons.map(({ mmsi }) => mmsi));
  for (const mmsi of before.keys()) if (!there.has(mmsi)) before.delete(mmsi);
  return placed;
}

export interface LabelInk {
  readonly fill: string;
  readonly halo: string;
  readonly haloPx: number;
}

const LINE = 1.2;
const PAD_PX = 2;
/** Of a letter, as a part of its size, where nothing can measure it. */
const LETTER = 0.6;

export function labelImage(
  text: string,
  sizePx: number,
  { fill, halo, haloPx }: LabelInk,
  ratio: number,
): LabelPicture {
  const font = `${sizePx * ratio}px "Noto Sans", sans-serif`;
  const measured = contextOf(1, 1);
  if (measured) measured.font = font;
  const wide = measured?.measureText(text).width ?? text.length * sizePx * LETTER * ratio;
  const margin = Math.ceil(haloPx * ratio) + 1;
  const line = sizePx * LINE;
  const width = Math.max(1, Math.ceil(wide) + 2 * margin);
  const height = Math.max(1, Math.ceil(line * ratio) + 2 * margin);
  const box = [wide / ratio, line] as const;
  const canvas = contextOf(width, height);
  if (!canvas) return { width, height, data: new Uint8ClampedArray(4 * width * height), ratio, box, pad: PAD_PX };
  canvas.font = font;
  canvas.textBaseline = "middle";
  canvas.lineJoin = "round";
  canvas.strokeStyle = halo;
  canvas.lineWidth = 2 * haloPx * ratio;
  canvas.strokeText(text, margin, height / 2);
  canvas.fillStyle = fill;
  canvas.fillText(text, margin, height / 2);
  return { width, height, data: canvas.getImageData(0, 0, width, height).data, ratio, box, pad: PAD_PX };
}

/** Null where nothing can be drawn. */
export function contextOf(width: number, height: number): OffscreenCanvasRenderingContext2D | null {
  if (typeof OffscreenCanvas === "undefined") return null;
  return new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
}
