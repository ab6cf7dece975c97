// Land and water around one label: where the name of an island or of a bay may stand.
import type { GroundRule } from "../markTiles/labelCandidate.ts";
import type { PixelBox } from "../shapes/worldPixels.ts";
import { MOST_MOVED_PX, WIDEST_PX } from "./labelRoom.ts";

export const GROUND_CELL_PX = 4;
/** Classes of cells; 0 where nobody knows. */
export const WATER_GROUND = 1;
export const LAND_GROUND = 2;

/** Around land: so far off its name may be given. */
const LAND_SEARCH_PX = 24;
const WATER_REACH = 60;

/** How much longer than wide water must be for its name to follow it: 0 for round, 1 for a line. */
const LONG_WATER = 0.45;

/**
 * An island's name stands on it, or beside it where it has no room. Other names of the shore stand near their place,
 * on land or on water: none runs over a coast.
 */
export type LabelGround = "island" | "shore" | "water" | "harbour";

/** A harbour is no larger than its name until one comes close, and the town beside it has a name, too. */
const OTHERWISE = { island: "keep", shore: "none", water: "behind", harbour: "none" } as const;

const GROUNDS: ReadonlyMap<string, LabelGround> = new Map([
  ["island", "island"] as const,
  ...["island_group", "peninsula", "cape", "beach", "town", "settlement", "marina"].map(
    (cls) => [cls, "shore"] as const,
  ),
  ...["ocean", "sea", "gulf", "strait", "channel", "sound", "fjord", "bay", "anchorage", "lagoon", "reef", "shoal"].map(
    (cls) => [cls, "water"] as const,
  ),
  ["harbour", "harbour"],
]);

const isAshore = (ground: LabelGround): boolean => ground === "island" || ground === "shore";

/** Classes of names that stand ashore. */
export const LAND_NAMES: readonly string[] = [...GROUNDS].flatMap(([cls, ground]) => (isAshore(ground) ? [cls] : []));

export const groundOf = (cls: string): LabelGround | undefined => GROUNDS.get(cls);

/** Cells of a window of the world, row by row; its first cell by its column and row in the whole world. */
export interface CellWindow {
  readonly column: number;
  readonly row: number;
  readonly columns: number;
  readonly rows: number;
}

/** All that a label of this size can come to cover. The same label has the same window in every tile. */
export function groundWindow({ x, y, hw, hh }: PixelBox, reachPx = WIDEST_PX): CellWindow {
  const cell = (px: number) => Math.floor(px / GROUND_CELL_PX);
  const [column, row] = [cell(x - hw - reachPx), cell(y - hh - reachPx)];
  const columns = cell(x + hw + reachPx) - column + 1;
  return { column, row, columns, rows: cell(y + hh + reachPx) - row + 1 };
}

export class GroundGrid {
  private readonly window: CellWindow;
  private readonly classes: Uint8Array;

  constructor(window: CellWindow, classes: Uint8Array) {
    this.window = window;
    this.classes = classes;
  }

  /** Where the label may stand, or nothing where the ground has no say. */
  rule(ground: LabelGround, label: PixelBox): GroundRule | undefined {
    const start = this.indexAt(label.x, label.y);
    if (this.classes[start] === 0) return undefined;
    const isLand = isAshore(ground);
    const cls = isLand ? LAND_GROUND : WATER_GROUND;
    const reachPx = isLand ? LAND_SEARCH_PX : MOST_MOVED_PX;
    const nearest = this.nearest(cls, start, Math.ceil(reachPx / GROUND_CELL_PX));
    if (nearest === undefined) return isLand ? undefined : { stands: () => false, otherwise: "none" };
    // Most labels never ask: nothing is in their way.
    let test: ((box: PixelBox) => boolean) | undefined;
    const make = isLand ? () => this.onLand(nearest, ground === "island" ? label : null) : () => this.onWater(nearest);
    return {
      stands: (box) => {
        test ??= make();
        return test(box);
      },
      otherwise: OTHERWISE[ground],
      // Names of the shore look on either side of it already.
      ...(ground !== "shore" && { offCoast: (box) => this.under(box) !== null }),
    };
  }

  /** What a whole box lies on; null for both, or for what nobody knows. */
  under(box: PixelBox): "land" | "water" | null {
    if (this.every(box, (i) => this.classes[i] === LAND_GROUND)) return "land";
    return this.every(box, (i) => this.classes[i] === WATER_GROUND) ? "water" : null;
  }

  /** On the same piece of land, or beside it: for an island's name only where it has no room. */
  private onLand(start: number, label: PixelBox | null): (box: PixelBox) => boolean {
    const land = this.reach(start, Number.POSITIVE_INFINITY, false);
    const onIt = (box: PixelBox) => this.every(box, (i) => land[i] === 1);
    const beside = (box: PixelBox) => this.every(box, (i) => this.classes[i] === WATER_GROUND);
    if (!label) return (box) => onIt(box) || beside(box);
    const steps = [-4, -3, -2, -1, 0, 1, 2, 3, 4].map((step) => step * 2 * GROUND_CELL_PX);
    const hasRoom = steps.some((dy) => steps.some((dx) => onIt({ ...label, x: label.x + dx, y: label.y + dy })));
    return hasRoom ? onIt : beside;
  }

  /** How far a name is turned to follow a strait, in degrees clockwise: 0 on open water. */
  axisDeg(label: PixelBox): number {
    const { x, y, hw } = label;
    const start = this.nearest(WATER_GROUND, this.indexAt(x, y), Math.ceil(MOST_MOVED_PX / GROUND_CELL_PX));
    if (start === undefined) return 0;
    const { columns } = this.window;
    const reached = this.reach(start, Math.ceil(hw / GROUND_CELL_PX), true);
    const [column, row] = [start % columns, Math.floor(start / columns)];
    let [xx, yy, xy] = [0, 0, 0];
    for (let i = 0; i < reached.length; i += 1) {
      const [dx, dy] = [(i % columns) - column, Math.floor(i / columns) - row];
      if (reached[i] !== 1 || Math.hypot(dx, dy) * GROUND_CELL_PX > hw) continue;
      xx += dx * dx;
      yy += dy * dy;
      xy += dx * dy;
    }
    const spread = Math.hypot(xx - yy, 2 * xy) / (xx + yy || 1);
    const angle = Math.round((Math.atan2(2 * xy, xx - yy) / 2) * (180 / Math.PI));
    const fitsOnlyAlong = () => this.isWaterAlong(label, angle) && !this.hasLevelRoom(label);
    return spread >= LONG_WATER || fitsOnlyAlong() ? angle : 0;
  }

  private hasLevelRoom(label: PixelBox): boolean {
    const steps = [-4, -3, -2, -1, 0, 1, 2, 3, 4].map((step) => (step * WIDEST_PX) / 4);
    return steps.some((dy) => steps.some((dx) => this.isWaterAlong({ ...label, x: label.x + dx, y: label.y + dy }, 0)));
  }

  /** Whether a turned label lies on water all along. */
  isWaterAlong({ x, y, hw, hh }: PixelBox, angleDeg: number): boolean {
    const [cos, sin] = [Math.cos((angleDeg * Math.PI) / 180), Math.sin((angleDeg * Math.PI) / 180)];
    for (let across = -hw; across <= hw; across += GROUND_CELL_PX) {
      for (const down of [-hh, 0, hh]) {
        const at = { x: x + across * cos - down * sin, y: y + across * sin + down * cos, hw: 0, hh: 0 };
        if (!this.every(at, (i) => this.classes[i] === WATER_GROUND)) return false;
      }
    }
    return true;
  }

  private onWater(start: number): (box: PixelBox) => boolean {
    const water = this.reach(start, WATER_REACH, true);
    return (box) => {
      let isReached = false;
      const isWater = this.every(box, (i) => {
        isReached ||= water[i] === 1;
        return this.classes[i] === WATER_GROUND;
      });
      return isWater && isReached;
    };
  }

  private indexAt(x: number, y: number): number {
    const { column, row, columns } = this.window;
    return (Math.floor(y / GROUND_CELL_PX) - row) * columns + Math.floor(x / GROUND_CELL_PX) - column;
  }

  private every({ x, y, hw, hh }: PixelBox, test: (i: number) => boolean): boolean {
    const { column, row, columns, rows } = this.window;
    const cell = (px: number) => Math.floor(px / GROUND_CELL_PX);
    const [left, right] = [cell(x - hw) - column, cell(x + hw) - column];
    const [top, bottom] = [cell(y - hh) - row, cell(y + hh) - row];
    if (left < 0 || top < 0 || right >= columns || bottom >= rows) return false;
    for (let r = top; r <= bottom; r += 1) {
      for (let c = left; c <= right; c += 1) if (!test(r * columns + c)) return false;
    }
    return true;
  }

  /** In growing rings about the start; of one ring the truly nearest. */
  private nearest(cls: number, start: number, radius: number): number | undefined {
    const { columns, rows } = this.window;
    const [column, row] = [start % columns, Math.floor(start / columns)];
    for (let ring = 0; ring <= radius; ring += 1) {
      let best: number | undefined;
      let least = Number.POSITIVE_INFINITY;
      for (let dy = -ring; dy <= ring; dy += 1) {
        const step = Math.abs(dy) === ring || ring === 0 ? 1 : 2 * ring;
        for (let dx = -ring; dx <= ring; dx += step) {
          const [c, r] = [column + dx, row + dy];
          if (c < 0 || r < 0 || c >= columns || r >= rows || this.classes[r * columns + c] !== cls) continue;
          const apart = dx * dx + dy * dy;
          if (apart >= least) continue;
          best = r * columns + c;
          least = apart;
        }
      }
      if (best !== undefined) return best;
    }
    return undefined;
  }

  /** 1 for each cell of the same class that is reached over others of it. */
  private reach(start: number, steps: number, diagonal: boolean): Uint8Array {
    const { columns, rows } = this.window;
    const cls = this.classes[start];
    const { classes } = this;
    const visited = new Uint8Array(classes.length);
    const queue = new Int32Array(classes.length);
    visited[start] = 1;
    queue[0] = start;
    let end = 1;
    let at = 0;
    for (let step = 0; step < steps && at < end; step += 1) {
      for (const edge = end; at < edge; at += 1) {
        const i = queue[at] as number;
        const row = (i / columns) | 0;
        const column = i - row * columns;
        const lastRow = Math.min(rows - 1, row + 1);
        const lastColumn = Math.min(columns - 1, column + 1);
        for (let r = Math.max(0, row - 1); r <= lastRow; r += 1) {
          for (let c = Math.max(0, column - 1); c <= lastColumn; c += 1) {
            const next = r * columns + c;
            if (visited[next] === 1 || classes[next] !== cls || (!diagonal && r !== row && c !== column)) continue;
            visited[next] = 1;
            queue[end] = next;
            end += 1;
          }
        }
      }
    }
    return visited;
  }
}
