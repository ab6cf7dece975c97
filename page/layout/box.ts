// Rectangles in the page's CSS pixels.

export interface Box {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Layout works in fractions of a pixel: less than this is no difference. */
export const HAIR_PX = 0.5;

export const widthOf = (box: Box): number => box.right - box.left;
export const heightOf = (box: Box): number => box.bottom - box.top;
export const areaOf = (box: Box): number => Math.max(0, widthOf(box)) * Math.max(0, heightOf(box));

/** A box without size is not shown. */
export const isShown = (box: Box): boolean => box.right > box.left && box.bottom > box.top;

const past = (by: number) => (by > HAIR_PX ? by : 0);

/** How far a box passes the edges of another, all four added. */
export function excess(box: Box, room: Box): number {
  return (
    past(room.left - box.left) +
    past(room.top - box.top) +
    past(box.right - room.right) +
    past(box.bottom - room.bottom)
  );
}

/** How many pixels two boxes have in common across, and down; not above 0 where they lie apart. */
export const sharedWidth = (a: Box, b: Box): number => Math.min(a.right, b.right) - Math.max(a.left, b.left);
export const sharedHeight = (a: Box, b: Box): number => Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top);

export const overlaps = (a: Box, b: Box): boolean => sharedWidth(a, b) > HAIR_PX && sharedHeight(a, b) > HAIR_PX;

export function grown({ left, top, right, bottom }: Box, by: number): Box {
  return { left: left - by, top: top - by, right: right + by, bottom: bottom + by };
}

/** The least box that holds both. */
export function around(a: Box, b: Box): Box {
  return {
    left: Math.min(a.left, b.left),
    top: Math.min(a.top, b.top),
    right: Math.max(a.right, b.right),
    bottom: Math.max(a.bottom, b.bottom),
  };
}

export function boxOf(element: Element): Box {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return { left, top, right, bottom };
}

/** The boxes of an element's children that are shown. */
export function shownChildren(parent: Element): { readonly element: HTMLElement; readonly box: Box }[] {
  const shown = [];
  for (const element of parent.children) {
    if (!(element instanceof HTMLElement)) continue;
    const box = boxOf(element);
    if (isShown(box)) shown.push({ element, box });
  }
  return shown;
}
