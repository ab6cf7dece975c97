// The part of a public page's chart that one sees: over its card, or beside it on a phone held sideways.
import type { Insets } from "../model/insets.ts";

const MARGIN_PX = 48;
/** Lower windows have the card beside what one looks at. */
const LOW_PX = 480;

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

export const isBesideCard = (
  { x, y }: { readonly x: number; readonly y: number },
  { top, right, bottom, left }: Insets,
  { width, height }: Size,
): boolean => x >= left && x <= width - right && y >= top && y <= height - bottom;
