// Which pixels of a frame, and of the margin about it, lie inside official charts and inside cleared areas.
import { scanlineFill } from "../../compute/anchoring/scanlineFill.ts";
import { clamp } from "../../numbers.ts";
import { type Point, type PolygonSet, type PreparedPolygon, polysHold, prepared, type Ring } from "../../rings.ts";
import { subFrame } from "../field/cameraGeometry.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import { type FrameGeometry, marginOf, type PixelRect, sampleBox, samplePos } from "../frame/frameGeometry.ts";
import type { SampledFrame } from "../frame/plannedFrame.ts";

export const IN_OFFICIAL = 1;
export const IN_CLEAR = 2;

/** A byte for each pixel, the margin's included. */
export function areaMask(
  { official, clears }: Pick<SampledFrame, "official" | "clears">,
  geo: FrameGeometry,
): Uint8Array<ArrayBuffer> {
  const margin = marginOf(geo);
  const field: Field = { geo, margin, w: geo.width + 2 * margin, h: geo.height + 2 * margin };
  if (official.length === 0) return marked(field, clears, IN_CLEAR);
  const mask = marked(field, official, IN_OFFICIAL);
  if (clears.length === 0) return mask;
  const cleared = marked(field, clears, IN_CLEAR);
  for (let at = 0; at < mask.length; at += 1) mask[at] = (mask[at] as number) | (cleared[at] as number);
  return mask;
}

/** `bit` for each pixel that lies in some polygon. */
function marked(field: Field, sets: readonly PolygonSet[], bit: number): Uint8Array<ArrayBuffer> {
  const { geo, margin, w, h } = field;
  const mask = new Uint8Array(w * h);
  if (sets.length === 0) return mask;
  const range = sampleBox(geo, -margin, geo.width + margin - 1, -margin, geo.height + margin - 1);
  const isNorthUp = geo.b === 0 && geo.c === 0 && geo.a > 0 && geo.d > 0;
  const scratch = new Uint8Array(mask.length);
  for (const polygon of sets.flatMap(prepared)) {
    if (polygon.e < range[0] || polygon.w > range[1] || polygon.n < range[2] || polygon.s > range[3]) continue;
    if (isNorthUp) markRows(mask, scratch, field, polygon, bit);
    else markTurned(mask, scratch, field, polygon, bit);
  }
  return mask;
}

interface Field {
  readonly geo: FrameGeometry;
  readonly margin: number;
  readonly w: number;
  readonly h: number;
}

/** A ring flips what it holds, so that the holes of a polygon stay out. */
function flip(inside: Uint8Array, across: number): (row: number, start: number, end: number) => void {
  return (row, start, end) => {
    for (let at = row * across + start; at < row * across + end; at += 1) inside[at] = 1 - (inside[at] as number);
  };
}

/** Moves what was found into the mask, and leaves `inside` empty for the next polygon. */
function merge(mask: Uint8Array, inside: Uint8Array, { w }: Field, { x0, x1, y0, y1 }: PixelRect, bit: number): void {
  for (let y = y0; y < y1; y += 1) {
    for (let at = y * w + x0; at < y * w + x1; at += 1) if (inside[at] === 1) mask[at] = bit;
    inside.fill(0, y * w + x0, y * w + x1);
  }
}

/** `ends` holds only where the rings are crossed: between two crossings all of a row is inside. */
function markRows(mask: Uint8Array, ends: Uint8Array, field: Field, polygon: PreparedPolygon, bit: number): void {
  const { geo, margin, w, h } = field;
  const [originX, originY] = samplePos(geo, -margin, -margin);
  const x0 = clamp(Math.ceil((polygon.w - originX) / geo.a), 0, w);
  const x1 = clamp(Math.floor((polygon.e - originX) / geo.a) + 1, 0, w);
  const y0 = clamp(Math.ceil((polygon.s - originY) / geo.d), 0, h);
  const y1 = clamp(Math.floor((polygon.n - originY) / geo.d) + 1, 0, h);
  const lattice = { originX, originY, stepX: geo.a, stepY: geo.d, ...latticeOf({ x0, x1, y0, y1 }) };
  const cross = (row: number, column: number) => {
    if (column < x1) ends[row * w + column] = 1 - (ends[row * w + column] as number);
  };
  for (const ring of polygon.rings) {
    scanlineFill(Float64Array.from(ring.flat()), lattice, (row, start, end) => {
      cross(row, start);
      cross(row, end);
    });
  }
  for (let y = y0; y < y1; y += 1) {
    const from = y * w + x0;
    const row = ends.subarray(from, y * w + x1);
    for (let start = row.indexOf(1); start >= 0; start = row.indexOf(1, start)) {
      const next = row.indexOf(1, start + 1);
      const end = next < 0 ? row.length : next;
      mask.fill(bit, from + start, from + end);
      row.fill(0, start, end + 1);
      start = end;
    }
  }
}

/** The rings are turned instead of the frame, and pixels so near an edge that this may err are asked for themselves. */
function markTurned(mask: Uint8Array, inside: Uint8Array, field: Field, polygon: PreparedPolygon, bit: number): void {
  const { geo, margin, w } = field;
  const { rings, w: west, e: east, s: top, n: bottom } = polygon;
  const turned = rings.map((ring) => inPixels(ring, geo, margin));
  // A hole may reach out of the outer ring.
  const corners: Ring = [west, east].flatMap((x) => [top, bottom].map((y) => [x, y] as const));
  const box = boxAbout((rings.length === 1 && turned[0]) || inPixels(corners, geo, margin), field);
  if (box.x0 >= box.x1 || box.y0 >= box.y1) return;
  const lattice = { originX: 0, originY: 0, stepX: 1, stepY: 1, ...latticeOf(box) };
  for (const ring of turned) scanlineFill(ring, lattice, flip(inside, w));

  const own = [rings];
  const isBeyond = ([x, y]: Point) => x < west || x > east || y < top || y > bottom;
  const hasStray = rings.some((ring) => ring.some(isBeyond));
  const uncertain = new Set<number>();
  const isIn = (x: number, y: number) => x >= box.x0 && x < box.x1 && y >= box.y0 && y < box.y1;
  for (const ring of turned) {
    for (let i = 0; i + 1 < ring.length; i += 2) {
      const [x, y] = [Math.round(ring[i] as number), Math.round(ring[i + 1] as number)];
      for (let dy = -1; dy <= 1; dy += 1) {
        for (let dx = -1; dx <= 1; dx += 1) if (isIn(x + dx, y + dy)) uncertain.add((y + dy) * w + x + dx);
      }
    }
  }
  for (let y = box.y0; y < box.y1; y += 1) {
    for (let x = box.x0; x < box.x1; x += 1) {
      const at = y * w + x;
      if (x + 1 < box.x1 && inside[at] !== inside[at + 1]) uncertain.add(at).add(at + 1);
      if (y + 1 < box.y1 && inside[at] !== inside[at + w]) uncertain.add(at).add(at + w);
      if (hasStray && inside[at] === 1 && isBeyond(samplePos(geo, x - margin, y - margin))) uncertain.add(at);
    }
  }
  for (const at of uncertain) {
    inside[at] = polysHold(own, ...samplePos(geo, (at % w) - margin, Math.floor(at / w) - margin)) ? 1 : 0;
  }
  merge(mask, inside, field, box, bit);
}

/** Corners as columns and rows of the field. */
function inPixels(ring: Ring, { a, b, c, d, cx, cy, width, height }: FrameGeometry, margin: number): Float64Array {
  const determinant = a * d - b * c;
  const corners = new Float64Array(2 * ring.length);
  ring.forEach(([x, y], i) => {
    corners[2 * i] = (d * (x - cx) - b * (y - cy)) / determinant + (width - 1) / 2 + margin;
    corners[2 * i + 1] = (a * (y - cy) - c * (x - cx)) / determinant + (height - 1) / 2 + margin;
  });
  return corners;
}

/** Nothing is found beyond the outer ring's bounds: a hole that reaches further would show in the next polygon. */
const latticeOf = ({ x0, x1, y0, y1 }: PixelRect) => ({ columnMin: x0, columnMax: x1, rowMin: y0, rowMax: y1 });

function boxAbout(corners: Float64Array, { w, h }: Field): PixelRect {
  let [x0, x1, y0, y1] = [Infinity, -Infinity, Infinity, -Infinity];
  for (let i = 0; i + 1 < corners.length; i += 2) {
    const [x, y] = [corners[i] as number, corners[i + 1] as number];
    x0 = Math.min(x0, x);
    x1 = Math.max(x1, x);
    y0 = Math.min(y0, y);
    y1 = Math.max(y1, y);
  }
  const from = (value: number, size: number) => clamp(Math.floor(value) - 3, 0, size);
  const to = (value: number, size: number) => clamp(Math.ceil(value) + 4, 0, size);
  return { x0: from(x0, w), x1: to(x1, w), y0: from(y0, h), y1: to(y1, h) };
}

/** A byte for each pixel of some rows, without a margin: not 0 in cleared areas. Null where there are none. */
export function clearedRowsMask(frame: ChartFrame, row0: number, row1: number): Uint8Array<ArrayBuffer> | null {
  const { clears } = frame.data;
  if (clears.length === 0) return null;
  const part = subFrame(frame, 0, frame.geo.width, row0, row1);
  const margin = marginOf(part.frame.geo);
  const across = part.frame.geo.width + 2 * margin;
  const mask = areaMask({ official: [], clears }, part.frame.geo);
  const { width } = frame.geo;
  const rows = new Uint8Array(width * (row1 - row0));
  for (let row = row0; row < row1; row += 1) {
    const from = (row - part.y + margin) * across + margin;
    rows.set(mask.subarray(from, from + width), (row - row0) * width);
  }
  return rows;
}
