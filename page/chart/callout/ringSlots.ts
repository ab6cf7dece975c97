// Where the buttons of a callout stand: in one ring or two around a middle that keeps clear of everything else, each as
// near as can be to the thing that it stands for. All in CSS pixels, down is positive.
import { type Box, sharedHeight, sharedWidth } from "../../layout/box.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

const ONE_RING = 8;
const GROW_PX = 2;
/** Of several buttons in two rings. */
const INNER_PART = 0.4;

/** Places about the middle that `n` buttons of one size can take without touching. */
export function ringSlots(n: number, width: number, height: number, gap: number): readonly ScreenPoint[] {
  const cell = { x: width + gap, y: height + gap };
  const start = 0.75 * Math.max(width, height) + gap;
  if (n <= ONE_RING) return fittedRing(n, start, n === 2 ? Math.PI : -Math.PI / 2, cell, []).slots;
  const innerCount = Math.ceil(INNER_PART * n);
  const outerCount = n - innerCount;
  const inner = fittedRing(innerCount, start, -Math.PI / 2, cell, []);
  const from = inner.radius + Math.min(cell.x, cell.y);
  // Turned by half a step: its first two stand beside the one straight up.
  const outer = fittedRing(outerCount, from, -Math.PI / 2 + Math.PI / outerCount, cell, inner.slots);
  return [...inner.slots, ...outer.slots];
}

/** The smallest ring from a radius on on which nothing meets. */
function fittedRing(
  count: number,
  from: number,
  firstAngle: number,
  cell: ScreenPoint,
  others: readonly ScreenPoint[],
): { readonly radius: number; readonly slots: readonly ScreenPoint[] } {
  const meet = (a: ScreenPoint, b: ScreenPoint) => Math.abs(a.x - b.x) < cell.x && Math.abs(a.y - b.y) < cell.y;
  for (let radius = from; ; radius += GROW_PX) {
    const slots = Array.from({ length: count }, (_, i): ScreenPoint => {
      const angle = firstAngle + (i * 2 * Math.PI) / count;
      return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
    });
    const isFree = slots.every((slot, i) => ![...others, ...slots.slice(0, i)].some((other) => meet(slot, other)));
    if (isFree) return { radius, slots };
  }
}

/** Side by side in one row or in some, for where rings do not fit. */
function rowSlots(n: number, rows: number, { width, height }: Size): readonly ScreenPoint[] {
  const inRow = Math.ceil(n / rows);
  return Array.from({ length: n }, (_, i): ScreenPoint => {
    const row = Math.floor(i / inRow);
    const count = Math.min(inRow, n - row * inRow);
    return { x: ((i % inRow) - (count - 1) / 2) * width, y: (row - (rows - 1) / 2) * height };
  });
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

interface Spread {
  readonly slots: readonly ScreenPoint[];
  readonly middle: ScreenPoint;
}

/** In rings about the tap, or in rows where a ring would lie under what stands on a low screen. */
export function spreadSlots(
  tap: ScreenPoint,
  n: number,
  { width, height, gap }: Size & { readonly gap: number },
  area: Box,
  blocks: readonly Box[],
): Spread {
  const cell = { width: width + gap, height: height + gap };
  let best: (Spread & { readonly cost: number }) | null = null;
  for (const rows of [0, 2, 1, 3]) {
    const slots = rows === 0 ? ringSlots(n, width, height, gap) : rowSlots(n, rows, cell);
    const found = bestCentre(tap, slots, cell, area, blocks);
    if (!best || found.cost < best.cost - LEAST_GAIN) best = { slots, ...found };
    if (best.cost === 0) break;
  }
  return best as Spread;
}

const STEP_PX = 8;
const DIRECTIONS = 24;
/** A middle farther off must be better by this many square pixels. */
const LEAST_GAIN = 0.5;

/**
 * Around which middle the buttons lie within the area and on none of the blocks: the nearest one to the tap, or the best.
 * `cost`: so much of them lies elsewhere, in square pixels.
 */
export function bestCentre(
  tap: ScreenPoint,
  slots: readonly ScreenPoint[],
  cell: Size,
  area: Box,
  blocks: readonly Box[],
): { readonly middle: ScreenPoint; readonly cost: number } {
  const costOf = (middle: ScreenPoint): number =>
    slots.reduce((sum, slot) => {
      const [x, y] = [middle.x + slot.x, middle.y + slot.y];
      const [dx, dy] = [cell.width / 2, cell.height / 2];
      const box = { left: x - dx, right: x + dx, top: y - dy, bottom: y + dy };
      const outside = cell.width * cell.height - sharedArea(box, area);
      return blocks.reduce((covered, block) => covered + sharedArea(box, block), sum + outside);
    }, 0);
  let best = { middle: tap, cost: costOf(tap) };
  const reach = Math.max(area.right - area.left, area.bottom - area.top);
  for (let radius = STEP_PX; best.cost > 0 && radius <= reach; radius += STEP_PX) {
    for (let i = 0; i < DIRECTIONS; i += 1) {
      const angle = (i * 2 * Math.PI) / DIRECTIONS;
      const middle = { x: tap.x + radius * Math.cos(angle), y: tap.y + radius * Math.sin(angle) };
      const cost = costOf(middle);
      if (cost < best.cost - LEAST_GAIN) best = { middle, cost };
    }
  }
  return best;
}

const sharedArea = (a: Box, b: Box): number => Math.max(0, sharedWidth(a, b)) * Math.max(0, sharedHeight(a, b));

/**
 * The slot of each thing, so that all leaders together are as short as can be: then none cross. The cheapest assignment
 * is found a thing at a time, along the cheapest way of moving others out of theirs.
 */
export function assignSlots(
  things: readonly ScreenPoint[],
  slots: readonly ScreenPoint[],
  shift: ScreenPoint,
): readonly number[] {
  const n = slots.length;
  const cost = (thing: number, slot: number): number => {
    const [from, to] = [things[thing], slots[slot]];
    return from && to ? Math.hypot(shift.x + to.x - from.x, shift.y + to.y - from.y) : 0;
  };
  // Slots count from 1; 0 is where the thing that is being placed comes from.
  const ofThing = new Array<number>(n).fill(0);
  const ofSlot = new Array<number>(n + 1).fill(0);
  const holder = new Array<number>(n + 1).fill(-1);
  for (let thing = 0; thing < things.length; thing += 1) {
    const least = new Array<number>(n + 1).fill(Number.POSITIVE_INFINITY);
    const before = new Array<number>(n + 1).fill(0);
    const done = new Set<number>();
    holder[0] = thing;
    let slot = 0;
    while ((holder[slot] as number) >= 0) {
      done.add(slot);
      const held = holder[slot] as number;
      let delta = Number.POSITIVE_INFINITY;
      let next = 0;
      for (let other = 1; other <= n; other += 1) {
        if (done.has(other)) continue;
        const more = cost(held, other - 1) - (ofThing[held] as number) - (ofSlot[other] as number);
        if (more < (least[other] as number)) {
          least[other] = more;
          before[other] = slot;
        }
        if ((least[other] as number) < delta) {
          delta = least[other] as number;
          next = other;
        }
      }
      for (let other = 0; other <= n; other += 1) {
        if (done.has(other)) {
          ofThing[holder[other] as number] = (ofThing[holder[other] as number] as number) + delta;
          ofSlot[other] = (ofSlot[other] as number) - delta;
        } else {
          least[other] = (least[other] as number) - delta;
        }
      }
      slot = next;
    }
    while (slot !== 0) {
      const from = before[slot] as number;
      holder[slot] = holder[from] as number;
      slot = from;
    }
  }
  return things.map((_, thing) => holder.indexOf(thing, 1) - 1);
}
