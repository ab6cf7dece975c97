// Keeps hachures off roads and towns.
import type { Plate } from "../../../src/chart/hachure/plate.ts";
import type { Bbox } from "../../../src/geo.ts";
import { LAND_STROKE } from "./landStroke.ts";

/** Part of a line, 0 to 1 along it. */
export type PartOfLine = readonly [from: number, to: number];

/** One point after the other: x, y, x, y. */
export type Path = ArrayLike<number>;

/**
 * A ray that moves across a slab more slowly than this counts as parallel to it, which spares
 * `slab` a division by nearly zero.
 */
const PARALLEL = 1e-12;

/** Where a ray from a point lies within a radius of a segment; its direction is one long. */
export function capsuleSpan(
  x: number,
  y: number,
  dx: number,
  dy: number,
  length: number,
  ax: number,
  ay: number,
  bx: number,
  by: number,
  radius: number,
): PartOfLine | undefined {
  // Starts as an empty span, with enter beyond exit. A segment with round ends is convex, so a ray
  // meets it in one stretch, and the lowest and highest hits of its parts are enough.
  let enter = Number.POSITIVE_INFINITY;
  let exit = Number.NEGATIVE_INFINITY;
  const widen = (from: number, to: number) => {
    enter = Math.min(enter, from);
    exit = Math.max(exit, to);
  };
  for (const end of [0, 1]) {
    const toX = (end === 0 ? ax : bx) - x;
    const toY = (end === 0 ? ay : by) - y;
    // How far along the ray it passes closest to this end. `off` is the square of half the chord:
    // an end 10 ahead and 3 aside with radius 5 gives 25 - 9 = 16, so the ray is inside from 6 to
    // 14. Below zero it misses the circle.
    const nearest = toX * dx + toY * dy;
    const off = radius * radius - (toX * toX + toY * toY - nearest * nearest);
    if (off >= 0) widen(nearest - Math.sqrt(off), nearest + Math.sqrt(off));
  }
  const size = Math.hypot(bx - ax, by - ay);
  // A segment without length is already covered by its two circles, and has no direction to divide
  // by.
  if (size > 0) {
    const [ux, uy] = [(bx - ax) / size, (by - ay) / size];
    // The start of the ray as seen from the segment: how far along it, and how far to its side.
    // The body between the round ends is where two slabs meet, one for the length and one for the
    // width.
    const [along, across] = [(x - ax) * ux + (y - ay) * uy, (y - ay) * ux - (x - ax) * uy];
    const first = slab(along, dx * ux + dy * uy, 0, size);
    const second = slab(across, dy * ux - dx * uy, -radius, radius);
    if (first && second) {
      const [from, to] = [Math.max(first[0], second[0]), Math.min(first[1], second[1])];
      if (from < to) widen(from, to);
    }
  }
  // Cut to the ray's own length. A mere touch, or no hit at all, leaves `from` not below `to` and
  // gives undefined.
  const [from, to] = [Math.max(0, enter), Math.min(length, exit)];
  return from < to ? [from, to] : undefined;
}

/**
 * The distances at which a value that starts at `at` and changes by `speed` lies between the
 * bounds. From -5 at speed 1, the bounds 0 and 10 give 5 to 15. A negative speed meets the high
 * bound first, hence the swap.
 */
function slab(at: number, speed: number, low: number, high: number): PartOfLine | undefined {
  if (Math.abs(speed) < PARALLEL) {
    return at >= low && at <= high ? [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY] : undefined;
  }
  const [a, b] = [(low - at) / speed, (high - at) / speed];
  return a < b ? [a, b] : [b, a];
}

interface Town {
  readonly rings: readonly Path[];
  readonly box: Bbox;
}

/** Pixels of a cell in which roads are looked up. */
const CELL = 16;
/** A small whole number: cells that share one lie far apart. */
const cellKey = (x: number, y: number): number => ((x & 0x7fff) << 15) | (y & 0x7fff);

/**
 * Roads are found through a grid of cells, towns by going through the list of their boxes.
 * Everything added and everything asked must be in the same pixels.
 */
export class LandClearer {
  /** Five numbers to a piece of road: both ends and the half width. */
  private readonly roads: number[] = [];
  /**
   * From a cell to the places in `roads` where its pieces start.
   */
  private readonly cells = new Map<number, number[]>();
  private readonly towns: Town[] = [];

  addRoad(path: Path, halfWidth: number): void {
    for (let i = 0; i + 3 < path.length; i += 2) {
      const [ax, ay, bx, by] = [path[i], path[i + 1], path[i + 2], path[i + 3]] as [number, number, number, number];
      const road = this.roads.length;
      this.roads.push(ax, ay, bx, by, halfWidth);
      const box = [
        Math.min(ax, bx) - halfWidth,
        Math.min(ay, by) - halfWidth,
        Math.max(ax, bx) + halfWidth,
        Math.max(ay, by) + halfWidth,
      ] as const;
      // The box includes the half width, so a segment that touches the road shares a cell with it.
      // A piece from (10, 5) to (20, 5) with half width 2 spans x 8 to 22 and is entered in the
      // cells 0 and 1.
      forEachCell(box, (key) => {
        const held = this.cells.get(key);
        if (held) held.push(road);
        else this.cells.set(key, [road]);
      });
    }
  }

  /**
   * Each ring must end with its first point: `insideSpans` walks from point to point and does not
   * close a ring itself.
   */
  addTown(rings: readonly Path[]): void {
    this.towns.push({ rings, box: boxOf(rings) });
  }

  /**
   * A quick test by boxes and cells alone. It may say yes where `keep` then cuts nothing, but
   * after a no there is nothing to cut.
   */
  meets(west: number, north: number, east: number, south: number): boolean {
    for (const { box } of this.towns) {
      if (box[0] <= east && west <= box[2] && box[1] <= south && north <= box[3]) return true;
    }
    const [right, bottom] = [Math.floor(east / CELL), Math.floor(south / CELL)];
    for (let x = Math.floor(west / CELL); x <= right; x += 1) {
      for (let y = Math.floor(north / CELL); y <= bottom; y += 1) if (this.cells.has(cellKey(x, y))) return true;
    }
    return false;
  }

  /** The parts of a segment that lie outside every road and town. */
  keep(x0: number, y0: number, x1: number, y1: number): PartOfLine[] {
    const length = Math.hypot(x1 - x0, y1 - y0);
    // Without length there is no direction to work out, so it counts as kept whole.
    if (length === 0) return [[0, 1]];
    const [dx, dy] = [(x1 - x0) / length, (y1 - y0) / length];
    const box = [Math.min(x0, x1), Math.min(y0, y1), Math.max(x0, x1), Math.max(y0, y1)] as const;
    const covered: PartOfLine[] = [];
    const seen = new Set<number>();
    forEachCell(box, (key) => {
      for (const road of this.cells.get(key) ?? []) {
        // A long piece of road is listed in several cells but is measured once.
        if (seen.has(road)) continue;
        seen.add(road);
        const [ax, ay, bx, by, radius] = this.roads.slice(road, road + 5) as [number, number, number, number, number];
        const span = capsuleSpan(x0, y0, dx, dy, length, ax, ay, bx, by, radius);
        // Spans come in pixels along the ray; from here on they are shares of the segment, as
        // those of towns are.
        if (span) covered.push([span[0] / length, span[1] / length]);
      }
    });
    for (const town of this.towns)
      if (overlaps(town.box, box)) covered.push(...insideSpans(town.rings, x0, y0, x1, y1));
    return uncovered(covered);
  }

  /** The same parts as pairs of points. */
  cut(x0: number, y0: number, x1: number, y1: number): (readonly [number, number, number, number])[] {
    const at = (share: number) => [x0 + (x1 - x0) * share, y0 + (y1 - y0) * share] as const;
    return this.keep(x0, y0, x1, y1).map(([from, to]) => [...at(from), ...at(to)] as const);
  }
}

function forEachCell([west, north, east, south]: Bbox, visit: (key: number) => void): void {
  for (let x = Math.floor(west / CELL); x <= Math.floor(east / CELL); x += 1) {
    for (let y = Math.floor(north / CELL); y <= Math.floor(south / CELL); y += 1) visit(cellKey(x, y));
  }
}

const overlaps = (a: Bbox, b: Bbox): boolean => a[0] <= b[2] && b[0] <= a[2] && a[1] <= b[3] && b[1] <= a[3];

export function boxOf(paths: readonly Path[]): Bbox {
  // Without points the box stays inside out and overlaps nothing.
  const box: [number, number, number, number] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const path of paths) {
    for (let i = 0; i < path.length; i += 2) {
      const [x, y] = [path[i] as number, path[i + 1] as number];
      box[0] = Math.min(box[0], x);
      box[1] = Math.min(box[1], y);
      box[2] = Math.max(box[2], x);
      box[3] = Math.max(box[3], y);
    }
  }
  return box;
}

/** Between every first and second crossing of the area's edges. */
function insideSpans(rings: readonly Path[], x0: number, y0: number, x1: number, y1: number): PartOfLine[] {
  const [dx, dy] = [x1 - x0, y1 - y0];
  const crossings: number[] = [];
  for (const ring of rings) {
    for (let i = 0; i + 3 < ring.length; i += 2) {
      const [ax, ay, bx, by] = [ring[i], ring[i + 1], ring[i + 2], ring[i + 3]] as [number, number, number, number];
      // The sign tells on which side of the segment's line an end of the edge lies.
      const a = (ax - x0) * dy - (ay - y0) * dx;
      const b = (bx - x0) * dy - (by - y0) * dx;
      // An end exactly on the line counts with the negative side. A closed ring thus changes sides
      // an even number of times, and the crossings pair up. Differing sides also keep `a - b` from
      // being zero.
      if (a > 0 === b > 0) continue;
      const share = a / (a - b);
      const [x, y] = [ax + (bx - ax) * share, ay + (by - ay) * share];
      // Where the crossing lies as a share of the segment. Values outside 0 to 1 must stay in the
      // list, or the pairs would shift: for an area from 100 to 140 and a segment from 120 to 150
      // they are -0.67 and 0.67, cut below to 0 and 0.67.
      crossings.push(((x - x0) * dx + (y - y0) * dy) / (dx * dx + dy * dy));
    }
  }
  // Crossings of all rings are sorted together, so a hole inside the outer ring is left out of the
  // spans.
  crossings.sort((a, b) => a - b);
  const spans: PartOfLine[] = [];
  for (let i = 0; i + 1 < crossings.length; i += 2) {
    const [from, to] = [Math.max(0, crossings[i] as number), Math.min(1, crossings[i + 1] as number)];
    if (from < to) spans.push([from, to]);
  }
  return spans;
}

/**
 * The gaps between spans, which may overlap: [0.2, 0.5] and [0.4, 0.6] leave [0, 0.2] and [0.6,
 * 1]. Sorts the given array in place.
 */
function uncovered(covered: PartOfLine[]): PartOfLine[] {
  covered.sort(([a], [b]) => a - b);
  const left: PartOfLine[] = [];
  let at = 0;
  for (const [from, to] of covered) {
    if (from > at) left.push([at, from]);
    // A span may end inside an earlier one, so the position must not move back.
    at = Math.max(at, to);
  }
  if (at < 1) left.push([at, 1]);
  return left;
}

class Numbers {
  private held = new Float32Array(256);
  length = 0;

  add(more: Path): void {
    const length = this.length + more.length;
    if (length > this.held.length) {
      const { held } = this;
      // Twice what is needed, so that many small additions seldom copy the array.
      this.held = new Float32Array(2 * length);
      this.held.set(held);
    }
    this.held.set(more, this.length);
    this.length = length;
  }

  taken(): Float32Array<ArrayBuffer> {
    return this.held.slice(0, this.length);
  }
}

/** Collects lines of one plate. */
export class PlateLines {
  private readonly points = new Numbers();
  /**
   * Counted in points, with a leading 0: line i runs from entry i to entry i + 1, so there is one
   * entry more than lines.
   */
  private readonly ends: number[] = [0];
  private readonly widths = new Numbers();
  private readonly inks = new Numbers();

  add(path: Path, width: number, ink: number): void {
    this.points.add(path);
    this.ends.push(this.points.length / 2);
    this.widths.add([width]);
    this.inks.add([ink]);
  }

  /** Lines of another plate as they are. */
  addPart({ off, pts, width, ink }: Plate, from: number, to: number): void {
    // What to add to the other plate's offsets. With 10 points held and a part that starts at its
    // point 4, this is 6, and a line that ended at 9 now ends at 15.
    const moved = this.points.length / 2 - (off[from] as number);
    this.points.add(pts.subarray(2 * (off[from] as number), 2 * (off[to] as number)));
    for (let line = from; line < to; line += 1) this.ends.push((off[line + 1] as number) + moved);
    this.widths.add(width.subarray(from, to));
    this.inks.add(ink.subarray(from, to));
  }

  get isEmpty(): boolean {
    return this.widths.length === 0;
  }

  plate(tx: number, ty: number): Plate {
    return {
      tx,
      ty,
      n: this.widths.length,
      off: Int32Array.from(this.ends),
      pts: this.points.taken(),
      width: this.widths.taken(),
      ink: this.inks.taken(),
    };
  }
}

const lengthOf = (path: readonly number[]): number => {
  let length = 0;
  for (let i = 2; i < path.length; i += 2) {
    length += Math.hypot(
      (path[i] as number) - (path[i - 2] as number),
      (path[i + 1] as number) - (path[i - 1] as number),
    );
  }
  return length;
};

/** The plate itself where nothing had to be cut. `left`, `top`: its corner, in the clearer's pixels. */
export function clearPlate(plate: Plate, clearer: LandClearer, left: number, top: number): Plate {
  const { n, off, pts, width, ink } = plate;
  const lines = new PlateLines();
  let isCut = false;
  // Thousands of lines, of which few come near a road.
  let taken = 0;
  for (let line = 0; line < n; line += 1) {
    const [first, end] = [2 * (off[line] as number), 2 * (off[line + 1] as number)];
    if (end - first < 4 || !isNear(pts, first, end, clearer, left, top)) continue;
    // Copies the untouched lines since the last one handled in a single go, which also keeps the
    // order of the lines.
    lines.addPart(plate, taken, line);
    taken = line + 1;
    let piece: number[] = [];
    // Ends the current piece. It is dropped when it has fewer than two points or is shorter than
    // CUT_MIN.
    const close = () => {
      if (piece.length >= 4 && lengthOf(piece) >= LAND_STROKE.CUT_MIN) {
        lines.add(piece, width[line] as number, ink[line] as number);
      }
      piece = [];
    };
    for (let i = first; i + 3 < end; i += 2) {
      const [x0, y0, x1, y1] = [pts[i], pts[i + 1], pts[i + 2], pts[i + 3]] as [number, number, number, number];
      // The corner is added only to ask the clearer. The shares it returns hold for the plate's
      // own coordinates too.
      const kept = clearer.keep(x0 + left, y0 + top, x1 + left, y1 + top);
      const isWhole = kept.length === 1 && kept[0]?.[0] === 0 && kept[0][1] === 1;
      isCut ||= !isWhole;
      // A segment that is covered throughout never enters the loop below, so the piece before it
      // must end here.
      if (kept.length === 0) close();
      for (const [from, to] of kept) {
        // A part that begins at 0 carries on the piece from the segment before, whose last point
        // is the same. One that begins later starts a new piece.
        if (from > 0 || piece.length === 0) {
          close();
          piece.push(x0 + (x1 - x0) * from, y0 + (y1 - y0) * from);
        }
        piece.push(x0 + (x1 - x0) * to, y0 + (y1 - y0) * to);
        if (to < 1) close();
      }
    }
    close();
  }
  // The lines collected so far are thrown away, and callers can tell by identity that nothing
  // changed.
  if (!isCut) return plate;
  // The lines after the last one that came near a road or town.
  lines.addPart(plate, taken, n);
  return lines.plate(plate.tx, plate.ty);
}

/**
 * Takes the box of the whole line, so a long slanting one may count as near without being cut.
 */
function isNear(pts: Path, first: number, end: number, clearer: LandClearer, left: number, top: number): boolean {
  let [west, north, east, south] = [Infinity, Infinity, -Infinity, -Infinity];
  for (let i = first; i < end; i += 2) {
    const [x, y] = [pts[i] as number, pts[i + 1] as number];
    west = Math.min(west, x);
    north = Math.min(north, y);
    east = Math.max(east, x);
    south = Math.max(south, y);
  }
  return clearer.meets(west + left, north + top, east + left, south + top);
}
