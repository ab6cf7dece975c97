// Drawers open beside the tool that they belong to, as large as the room there allows.
import { type Box, boxOf, HAIR_PX, heightOf, isShown, sharedWidth, widthOf } from "./box.ts";

export interface Drawer {
  readonly element: HTMLElement;
  /** The tool it opens from. The element lies inside the same positioned box. */
  readonly anchor: HTMLElement;
  /** A class for an arrangement in width, where the height does not do. */
  readonly wide?: string;
  /** The tool is gone: the drawer's owner closes it. */
  readonly lost: () => void;
}

export interface Popover {
  readonly element: HTMLElement;
  /** A class for less width than it would like. */
  readonly narrow?: string;
}

export interface DrawerRoom {
  readonly stage: Box;
  /** The whole column that the tools stand in. */
  readonly rail: Box;
  /** Below the readouts; the drawer starts there where that leaves it enough. */
  readonly bandHead: number;
  /** What a drawer keeps clear of, and what only if there is room. */
  readonly items: readonly Box[];
  readonly info: readonly Box[];
  readonly gap: number;
  /** Chart cells that are missing with this box over the chart. */
  readonly chartShort: (drawer: Box) => number;
}

/** A drawer that scrolls is content with this height, and gives height to the chart down to the floor. */
const CAP_PX = 360;
const FLOOR_PX = 180;
const SHRINK_PX = 24;

const VARIABLES = ["--pop-top", "--pop-right", "--pop-w", "--pop-h"] as const;

interface Place {
  readonly wide: boolean;
  readonly width: number;
  readonly top: number;
  readonly height: number;
  readonly missing: number;
}

function clearPlace({ element, wide }: Drawer): void {
  for (const name of VARIABLES) element.style.removeProperty(name);
  if (wide !== undefined) element.classList.remove(wide);
}

/** Answers how many pixels of height it lacks. */
export function placeDrawer(drawer: Drawer, room: DrawerRoom): number {
  const { element, anchor } = drawer;
  clearPlace(drawer);
  const from = boxOf(anchor);
  if (!isShown(from) || !isShown(room.rail)) {
    drawer.lost();
    return 0;
  }
  const best = bestPlace(drawer, from, room);
  if (!best) return 0;
  if (drawer.wide !== undefined) element.classList.toggle(drawer.wide, best.wide);

  const right = from.left - room.gap;
  const boxWith = (height: number): Box => ({
    left: right - best.width,
    right,
    top: best.top,
    bottom: best.top + height,
  });
  let { height } = best;
  const least = Math.min(height, FLOOR_PX);
  while (height > least && room.chartShort(boxWith(height)) > 0) height = Math.max(least, height - SHRINK_PX);

  const holder = boxOf(element.offsetParent ?? anchor);
  const values = [best.top - holder.top, holder.right - right, best.width, height];
  VARIABLES.forEach((name, i) => {
    element.style.setProperty(name, `${values[i]}px`);
  });
  return best.missing;
}

/** The least height missing wins, then the usual arrangement, then the one that leaves the info alone. */
function bestPlace(drawer: Drawer, anchor: Box, room: DrawerRoom): Place | null {
  const { element, wide } = drawer;
  const left = anchor.left - room.stage.left - room.gap;
  let best: Place | null = null;
  for (const isWide of wide === undefined ? [false] : [false, true]) {
    if (wide !== undefined) element.classList.toggle(wide, isWide);
    const size = boxOf(element);
    if (isWide && widthOf(size) > left) continue;
    for (const items of [[...room.items, ...room.info], room.items]) {
      const place = placeAmong(items, size, anchor, left, room, isWide);
      if (!best || place.missing < best.missing - HAIR_PX) best = place;
    }
  }
  return best;
}

function placeAmong(
  items: readonly Box[],
  size: Box,
  anchor: Box,
  left: number,
  { rail, bandHead, gap }: DrawerRoom,
  wide: boolean,
): Place {
  const width = Math.min(widthOf(size), left - gap);
  const across: Box = { left: anchor.left - gap - width, right: anchor.left, top: rail.top, bottom: rail.bottom };
  let { bottom } = rail;
  for (const item of items) {
    if (item.top > rail.top && sharedWidth(item, across) > HAIR_PX) bottom = Math.min(bottom, item.top - gap);
  }
  const wanted = heightOf(size);
  const enough = bottom - bandHead >= Math.min(wanted, CAP_PX) - HAIR_PX;
  const top = enough ? Math.max(bandHead, rail.top) : rail.top;
  const height = Math.max(0, Math.min(wanted, bottom - top));
  return { wide, width, top, height, missing: Math.max(0, Math.min(wanted, CAP_PX) - height) };
}

/** A popover over the stage: within its width, and no higher than the stage's top, wherever its own foot stands. */
export function placePopover({ element, narrow }: Popover, stage: Box, gap: number): void {
  if (narrow !== undefined) {
    element.classList.remove(narrow);
    element.classList.toggle(narrow, widthOf(boxOf(element)) > widthOf(stage) - 2 * gap);
  }
  const bottom = Math.max(stage.bottom - gap, boxOf(element).bottom);
  element.style.setProperty("--pop-h", `${Math.max(0, bottom - stage.top - gap)}px`);
}
