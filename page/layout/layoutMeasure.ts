// What an arrangement of the page costs: content outside its room, and chart that is covered.
import {
  type Box,
  boxOf,
  excess,
  HAIR_PX,
  heightOf,
  isShown,
  sharedHeight,
  sharedWidth,
  shownChildren,
} from "./box.ts";
import type { BandSide } from "./layoutFit.ts";
import type { LayoutParts } from "./layoutParts.ts";

/** Within the shell's padding, which keeps clear of a phone's notch and rounded corners. */
export function innerBox(shell: HTMLElement): Box {
  const { left, top, right, bottom } = boxOf(shell);
  const style = getComputedStyle(shell);
  return {
    left: left + Number.parseFloat(style.paddingLeft),
    top: top + Number.parseFloat(style.paddingTop),
    right: right - Number.parseFloat(style.paddingRight),
    bottom: bottom - Number.parseFloat(style.paddingBottom),
  };
}

const scrolls = (overflow: string) => overflow === "auto" || overflow === "scroll";

/** Content that an element cuts off or lets hang out, unless it can be scrolled to. */
function hidden(element: HTMLElement): number {
  const { overflowX, overflowY } = getComputedStyle(element);
  const across = scrolls(overflowX) ? 0 : Math.max(0, element.scrollWidth - element.clientWidth - 1);
  if (element.dataset.reach !== undefined) {
    const { bottom } = boxOf(element);
    const reach = Math.max(0, ...shownChildren(element).map(({ box }) => box.bottom - bottom));
    return across + (reach > 1 ? reach : 0);
  }
  return across + (scrolls(overflowY) ? 0 : Math.max(0, element.scrollHeight - element.clientHeight - 1));
}

function regionOver(region: HTMLElement, room: Box): number {
  const box = boxOf(region);
  if (!isShown(box)) return 0;
  let over = excess(box, room);
  for (const child of shownChildren(region)) over += excess(child.box, room) + hidden(child.element);
  return over;
}

/** Readouts beside the chart may neither leave the screen nor reach under the bar at the bottom. */
function columnOver(band: HTMLElement, room: Box, taskbar: Box): number {
  let over = 0;
  for (const { box, element } of shownChildren(band)) {
    over += excess(box, room) + hidden(element);
    if (sharedWidth(box, taskbar) > HAIR_PX) over += Math.max(0, box.bottom - taskbar.top);
  }
  return over;
}

/** How far the boxes of one list lie over those of another, by the shorter way out. */
function clash(some: readonly Box[], others: readonly Box[]): number {
  let over = 0;
  for (const a of some) {
    for (const b of others) {
      const shared = Math.min(sharedWidth(a, b), sharedHeight(a, b));
      if (shared > HAIR_PX) over += shared;
    }
  }
  return over;
}

export interface Shortfalls {
  /** Height that the foot lacks. */
  readonly foot: number;
  /** What open drawers and the open panel lack of the least that makes sense. */
  readonly drawers: number;
  readonly sheet: number;
  /** Width that an open card lacks to be read. */
  readonly card: number;
}

export function overflow(parts: LayoutParts, band: BandSide, short: Shortfalls): { over: number; held: number } {
  const { regions, shell, stage } = parts;
  const room = innerBox(shell);
  const taskbar = boxOf(parts.taskbar);
  let held = regionOver(regions.alert, room) + short.foot;
  held += band === "col" ? columnOver(regions.band, room, taskbar) : regionOver(regions.band, room);
  if (isShown(taskbar)) held += excess(taskbar, room);
  let over = held + short.drawers + short.sheet + short.card;

  const stageBox = boxOf(stage);
  if (getComputedStyle(stage).display === "none") return { over, held };
  const boxes = (region: HTMLElement) => shownChildren(region).map(({ box }) => box);
  const rail = boxes(regions.rail);
  const cards = boxes(regions.card);
  const others = [...cards, ...boxes(regions.info)];
  const floating = [...rail, ...others];
  over += excess(stageBox, room);
  for (const box of floating) over += excess(box, stageBox);
  for (const { element } of shownChildren(regions.card)) over += hidden(element);
  over += clash(rail, others) + clash(boxes(regions.info), cards) + clash(boxes(regions.band), floating);

  const covered = floating.reduce((sum, box) => {
    const apart = !isShown(taskbar) || sharedWidth(box, taskbar) <= HAIR_PX;
    return sum + (apart ? 0 : Math.max(0, sharedHeight(box, taskbar)));
  }, 0);
  held += covered;
  return { over: over + covered, held };
}

const COLUMNS = 48;
const MIN_ROWS = 8;

export interface ChartView {
  /** The part of the window that must stay chart, 0 to 1. */
  readonly floor: number;
  readonly width: number;
  readonly height: number;
  /** Whether the chart itself is what one touches there. Nothing where there is no chart. */
  readonly isChart: ((x: number, y: number) => boolean) | null;
}

/** The cells whose centre, whole or rounded to a pixel, lies between two edges: from the first to before the last. */
function cellsBetween(from: number, to: number, size: number, cells: number): readonly [number, number] {
  const inside = (cell: number) => {
    const centre = ((cell + 0.5) * size) / cells;
    const pixel = Math.round(centre);
    return (centre >= from && centre < to) || (pixel >= from && pixel < to);
  };
  let first = Math.max(0, Math.floor((from * cells) / size) - 1);
  while (first < cells && !inside(first)) {
    if ((first * size) / cells >= to) return [0, 0];
    first++;
  }
  let last = first;
  while (last < cells && inside(last)) last++;
  return [first, last];
}

/** How many cells of a grid over the window the chart lacks. Touches are only tried where boxes leave it in doubt. */
export function chartShortfall({ floor, width, height, isChart }: ChartView, covering: readonly Box[]): number {
  if (floor <= 0 || width <= 0 || height <= 0) return 0;
  const rows = Math.max(MIN_ROWS, Math.round((COLUMNS * height) / width));
  const cells = COLUMNS * rows;
  const need = Math.ceil(floor * cells - 1e-9);
  const covered = new Uint8Array(cells);
  for (const { left, top, right, bottom } of covering) {
    const [fromColumn, toColumn] = cellsBetween(left, right, width, COLUMNS);
    const [fromRow, toRow] = cellsBetween(top, bottom, height, rows);
    for (let row = fromRow; row < toRow; row++) covered.fill(1, row * COLUMNS + fromColumn, row * COLUMNS + toColumn);
  }
  const free = covered.reduce((count, cell) => count - cell, cells);
  if (free >= need + COLUMNS) return 0;
  if (!isChart) return Math.max(0, need - free);
  let seen = 0;
  covered.forEach((cell, i) => {
    if (cell) return;
    const x = (((i % COLUMNS) + 0.5) * width) / COLUMNS;
    const y = ((Math.floor(i / COLUMNS) + 0.5) * height) / rows;
    if (isChart(x, y)) seen++;
  });
  return Math.max(0, need - seen);
}

/** Everything that lies over the chart: what the regions hold, and the bar at the bottom. */
export function coveringBoxes({ regions, taskbar }: LayoutParts): Box[] {
  const boxes = Object.values(regions).flatMap((region) => shownChildren(region).map(({ box }) => box));
  const bar = boxOf(taskbar);
  return isShown(bar) ? [...boxes, bar] : boxes;
}

/** The width of an open task beside the chart. Larger words (`scale`) get more, but leave the chart its half. */
export function taskPanelWidth(innerWidth: number, scale: number): number {
  const usual = Math.min(440, Math.max(300, 0.38 * innerWidth));
  return Math.round(Math.max(usual, Math.min(usual * scale, innerWidth / 2)));
}

/** A first row that is higher than this may be cut. */
const LEAST_ROW_PX = 96;

/** The height that an open panel lacks to show the first row of its content. */
export function sheetShortfall(firstRow: Element | null): number {
  const body = firstRow?.closest(".qm-task-body");
  if (!firstRow || !body) return 0;
  const row = boxOf(firstRow);
  // The margin over it is no room for it.
  const room = heightOf(boxOf(body)) - Number.parseFloat(getComputedStyle(body).paddingTop);
  return isShown(row) ? Math.max(0, Math.min(heightOf(row), LEAST_ROW_PX) - room) : 0;
}
