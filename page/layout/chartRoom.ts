// The chart that panels leave free: for whoever places the camera, or something of their own on the chart.
import type { Insets } from "../model/insets.ts";
import { areaOf, around, type Box, boxOf, grown, HAIR_PX, isShown, overlaps, shownChildren } from "./box.ts";
import { isRightToLeft, type LayoutParts } from "./layoutParts.ts";

export interface OpenRoom {
  readonly area: Box;
  /** Everything that stands in it, each with a gap around. */
  readonly blocks: readonly Box[];
  readonly info: Box | null;
}

type Side = keyof Insets;

/** Readouts that begin lower than this below the top do not cut the chart's top off. */
const BAND_REACH_PX = 160;

const CUTS: Readonly<Record<Side, (room: Box, item: Box) => Box>> = {
  top: (room, item) => ({ ...room, top: Math.max(room.top, item.bottom) }),
  bottom: (room, item) => ({ ...room, bottom: Math.min(room.bottom, item.top) }),
  left: (room, item) => ({ ...room, left: Math.max(room.left, item.right) }),
  right: (room, item) => ({ ...room, right: Math.min(room.right, item.left) }),
};

/** What is left of a room beside an item, on the side that leaves the most; the sides named first win. */
export function cutAway(room: Box, item: Box, sides: readonly Side[]): Box {
  if (!overlaps(room, item)) return room;
  let best: Box | null = null;
  for (const side of sides) {
    const left = CUTS[side](room, item);
    if (!best || areaOf(left) > areaOf(best) + HAIR_PX) best = left;
  }
  return best ?? room;
}

const windowBox = (): Box => ({ left: 0, top: 0, right: innerWidth, bottom: innerHeight });

function insetsOf({ left, top, right, bottom }: Box): Insets {
  return { top, left, right: innerWidth - right, bottom: innerHeight - bottom };
}

const padded = ({ top, right, bottom, left }: Insets, by: number): Insets => ({
  top: top + by,
  right: right + by,
  bottom: bottom + by,
  left: left + by,
});

/** The window without the frame around the chart, the alarms at the top, and the bar at the bottom or the side. */
function barsAway(parts: LayoutParts, frame: Insets): Box {
  const window = windowBox();
  let room: Box = {
    left: frame.left,
    top: frame.top,
    right: window.right - frame.right,
    bottom: window.bottom - frame.bottom,
  };
  for (const { box } of shownChildren(parts.regions.alert)) room = cutAway(room, box, ["top"]);
  const taskbar = boxOf(parts.taskbar);
  return isShown(taskbar) ? cutAway(room, taskbar, ["bottom", "right", "left"]) : room;
}

/** The largest plain rectangle of chart beside the readouts, the tools and an open card. */
function openChart(parts: LayoutParts, frame: Insets): Box {
  const { band, card, rail } = parts.regions;
  let room = barsAway(parts, frame);
  const { top } = room;
  const readouts = shownChildren(band).map(({ box }) => box);
  if (parts.shell.dataset.band === "col" && readouts.length > 0) {
    // One above the other at the side, they take it from top to bottom.
    room = cutAway(room, readouts.reduce(around), ["top", "right", "left"]);
  } else {
    for (const box of readouts) if (box.top - top < BAND_REACH_PX) room = cutAway(room, box, ["top", "right", "left"]);
  }
  for (const { box } of shownChildren(rail)) room = cutAway(room, box, [isRightToLeft(parts) ? "left" : "right"]);
  for (const { box } of shownChildren(card)) room = cutAway(room, box, ["bottom", "left", "right"]);
  return room;
}

export const openChartPadding = (parts: LayoutParts, frame: Insets, extra = 0): Insets =>
  padded(insetsOf(openChart(parts, frame)), extra);

/** The same, beside an element that is about to show or lies in no region. */
export function openChartPaddingBeside(parts: LayoutParts, frame: Insets, element: Element, margin = 24): Insets {
  const room = cutAway(openChart(parts, frame), boxOf(element), ["bottom", "right", "left"]);
  return padded(insetsOf(room), margin);
}

/** `others`: open popovers and drawers. */
export function openRoom(
  parts: LayoutParts,
  decorated: Element | null,
  others: readonly Element[],
  gap: number,
): OpenRoom {
  const { regions, taskbar } = parts;
  const boxes = Object.values(regions).flatMap((region) => shownChildren(region).map(({ box }) => box));
  for (const element of [...others, taskbar]) boxes.push(boxOf(element));
  const info = boxOf(regions.info);
  return {
    area: boxOf(decorated ?? parts.stage),
    blocks: boxes.filter(isShown).map((box) => grown(box, gap)),
    info: isShown(info) ? info : null,
  };
}
