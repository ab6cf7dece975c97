// The part of a public page's chart that one sees: over its card, or beside it on a phone held sideways.
import type { Insets } from "../model/insets.ts";

const MARGIN_PX = 48;
/** Lower windows have the card beside what one looks at. */
const LOW_PX = 480;

type LonLat = [lon: number, lat: number];

/** CSS pixels. */
interface Size {
  readonly width: number;
  readonly height: number;
}

export function besideCard(cardPx: number, { width, height }: Size): Insets {
  const edges = { top: MARGIN_PX, right: MARGIN_PX };
  return height < LOW_PX
    ? { ...edges, left: width / 2, bottom: MARGIN_PX }
    : { ...edges, left: MARGIN_PX, bottom: cardPx + MARGIN_PX };
}

interface MovableMap {
  isMoving(): boolean;
  project(spot: LonLat): { readonly x: number; readonly y: number };
  easeTo(camera: { readonly center: LonLat; readonly padding: Insets }): unknown;
}

/** Moves the map where the card or the page's edge hides the spot. */
export function keepInSight(map: MovableMap, spot: LonLat, room: Insets, { width, height }: Size): void {
  // Its end asks again. To move it anew meanwhile would end that move at once, and so on for good.
  if (map.isMoving()) return;
  const { x, y } = map.project(spot);
  const { top, right, bottom, left } = room;
  const isSeen = x >= left && x <= width - right && y >= top && y <= height - bottom;
  if (!isSeen) map.easeTo({ center: spot, padding: { top, right, bottom, left } });
}
