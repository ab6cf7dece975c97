// Particles that drift with the wind, age, and stay evenly spread over the screen.
import { isSameView, screenX, screenY, type WindView, worldAt } from "./windView.ts";

/**
 * Slots in the arrays below, and so the upper limit of particles however large the screen is.
 */
const CAPACITY = 1200;
const LIFE_S = [2.5, 5] as const;
const FADE_IN_S = 0.5;
const FADE_OUT_S = 0.8;
/** One that is too many fades out within this time. */
const RETIRE_S = 0.6;
/** Of the last places of each. */
const TRAIL_LENGTH = 20;
/**
 * Screen distance between recorded places: 20 of them reach about 57 pixels back.
 */
const TRAIL_PX = 3;
const CELL_PX = 46;
/**
 * Must not exceed CELL_PX, because isCrowded looks no further than the neighbouring cells.
 */
const CROWDED_PX = 24;
/** A jump that leaves fewer than this part of them begins anew. */
const LEAST_LEFT = 0.2;
/**
 * So many failed tries in a row end the filling; a success starts the count again.
 */
const FAILED_ROUNDS = 4;

/**
 * Each particle is a slot, the same index in all the arrays. Places are kept in world coordinates
 * and turned into screen ones by the view of the moment, so moving the chart needs no rewriting.
 */
export class Particles {
  private readonly random: () => number;
  private readonly alive = new Uint8Array(CAPACITY);
  /**
   * Retiring ones are still drawn and still keep others at a distance, but fill does not count
   * them, so successors may be born while they fade.
   */
  private readonly retiring = new Uint8Array(CAPACITY);
  private readonly age = new Float32Array(CAPACITY);
  private readonly life = new Float32Array(CAPACITY);
  private readonly x = new Float64Array(CAPACITY);
  private readonly y = new Float64Array(CAPACITY);
  /** Rings, one after the other. */
  private readonly trailX = new Float64Array(CAPACITY * TRAIL_LENGTH);
  private readonly trailY = new Float64Array(CAPACITY * TRAIL_LENGTH);
  private readonly newest = new Uint16Array(CAPACITY);
  private readonly held = new Uint16Array(CAPACITY);
  /**
   * The class stands further down; that works because this runs only when a Particles is made,
   * after the module has loaded.
   */
  private readonly grid = new CrowdingGrid();
  private previous: WindView | null = null;

  constructor(random: () => number = Math.random) {
    this.random = random;
  }

  get count(): number {
    let count = 0;
    for (let i = 0; i < CAPACITY; i++) count += this.alive[i] ?? 0;
    return count;
  }

  /** Begins anew with the next step. */
  forget(): void {
    this.previous = null;
  }

  step(view: WindView, seconds: number): void {
    const { previous } = this;
    this.previous = view;
    // The order matters: isCarriedInto removes and retires particles, so it runs only when there
    // is an earlier view and it differs.
    if (!previous || (!isSameView(previous, view) && !this.isCarriedInto(view, previous))) {
      this.seed(view);
      return;
    }
    if (seconds > 0) this.drift(view, seconds);
    else this.leave(view);
    this.fill(view, false);
  }

  /** Of those that crowd after zooming out some retire. Answers whether enough are left to go on with. */
  private isCarriedInto(view: WindView, previous: WindView): boolean {
    // Counted before those out of view go, so that the share left can be judged at the end.
    const before = this.count;
    this.leave(view);
    // If det falls to a quarter, each particle not yet retiring stays with a chance of 0.25. From
    // 1 upwards the loop does nothing.
    const share = Math.abs(view.det / previous.det);
    for (let i = 0; i < CAPACITY && share < 1; i++) {
      if (!this.alive[i] || this.retiring[i] || this.random() < share) continue;
      this.retiring[i] = 1;
      // Brings the end forward, never back. At age 1 and full opacity the life becomes at most 1.6
      // s; a fainter one gets less time.
      this.life[i] = Math.min(this.life[i] ?? 0, (this.age[i] ?? 0) + RETIRE_S * this.opacity(i));
    }
    return this.count >= LEAST_LEFT * before;
  }

  private leave(view: WindView): void {
    for (let i = 0; i < CAPACITY; i++) if (this.alive[i] && !this.isIn(view, i)) this.alive[i] = 0;
  }

  private isIn(view: WindView, i: number): boolean {
    const sx = screenX(view, this.x[i] ?? 0, this.y[i] ?? 0);
    const sy = screenY(view, this.x[i] ?? 0, this.y[i] ?? 0);
    return sx >= view.x0 && sx <= view.x1 && sy >= view.y0 && sy <= view.y1;
  }

  private drift(view: WindView, seconds: number): void {
    const spacing = TRAIL_PX / view.scale;
    for (let i = 0; i < CAPACITY; i++) {
      if (!this.alive[i]) continue;
      this.age[i] = (this.age[i] ?? 0) + seconds;
      if ((this.age[i] ?? 0) >= (this.life[i] ?? 0)) {
        this.alive[i] = 0;
        continue;
      }
      this.x[i] = (this.x[i] ?? 0) + view.vx * seconds;
      this.y[i] = (this.y[i] ?? 0) + view.vy * seconds;
      // Where the newest place lies in the flat arrays: slot 2 with newest 5 is at 45.
      const last = i * TRAIL_LENGTH + (this.newest[i] ?? 0);
      // Measured from the last recorded place, not the last frame, so slow drift adds up over
      // several frames until it is worth a point.
      const gone = lengthOf((this.x[i] ?? 0) - (this.trailX[last] ?? 0), (this.y[i] ?? 0) - (this.trailY[last] ?? 0));
      if (gone >= spacing) this.record(i, this.x[i] ?? 0, this.y[i] ?? 0);
      if (!this.isIn(view, i)) this.alive[i] = 0;
    }
  }

  /**
   * Overwrites the oldest place once the ring is full.
   */
  private record(i: number, x: number, y: number): void {
    const newest = ((this.newest[i] ?? 0) + 1) % TRAIL_LENGTH;
    this.newest[i] = newest;
    this.held[i] = Math.min(TRAIL_LENGTH, (this.held[i] ?? 0) + 1);
    this.trailX[i * TRAIL_LENGTH + newest] = x;
    this.trailY[i * TRAIL_LENGTH + newest] = y;
  }

  private seed(view: WindView): void {
    this.alive.fill(0);
    this.fill(view, true);
  }

  /** `isGrown`: they look as if they had been there for a while. */
  private fill(view: WindView, isGrown: boolean): void {
    const { grid } = this;
    grid.clear(view);
    let count = 0;
    for (let i = 0; i < CAPACITY; i++) {
      if (!this.alive[i]) continue;
      const [x, y] = [this.x[i] ?? 0, this.y[i] ?? 0];
      // Retiring ones take up their place in the grid without adding to the cell's count.
      grid.add(screenX(view, x, y), screenY(view, x, y), !this.retiring[i]);
      if (!this.retiring[i]) count++;
    }
    // One particle for each cell: a view of 1920 by 1080 has 42 by 23 cells and wants 966.
    const wanted = Math.min(CAPACITY, grid.cells);
    let free = 0;
    for (let failed = 0; count < wanted && failed < FAILED_ROUNDS; ) {
      // Slots below free are taken, as none is released during the filling, so the search need not
      // start over.
      while (free < CAPACITY && this.alive[free]) free++;
      if (free >= CAPACITY) return;
      // The emptiest cell may have no room near its neighbours' particles; then a random cell gets
      // a try.
      const at =
        grid.spotIn(grid.emptiest(this.random), this.random) ?? grid.spotIn(grid.any(this.random), this.random);
      if (!at) {
        failed++;
        continue;
      }
      failed = 0;
      // Entered at once, so that the next births keep clear of this one.
      grid.add(at[0], at[1], true);
      this.bear(view, free, at, isGrown);
      count++;
    }
  }

  private bear(view: WindView, i: number, [sx, sy]: readonly [number, number], isGrown: boolean): void {
    const [x, y] = worldAt(view, sx, sy);
    const [shortest, longest] = LIFE_S;
    this.alive[i] = 1;
    this.retiring[i] = 0;
    this.life[i] = shortest + this.random() * (longest - shortest);
    this.age[i] = isGrown ? this.random() * (this.life[i] ?? 0) : 0;
    this.x[i] = x;
    this.y[i] = y;
    // Hides the places left by the slot's former particle: streaks reads no more than held.
    this.held[i] = 0;
    const speed = Math.hypot(view.vx, view.vy);
    const spacing = TRAIL_PX / view.scale;
    // How many points the particle would have left by its age: 2 s at 12 pixels a second make 24
    // pixels, so 8 points behind it.
    const behind = speed > 0 ? Math.min(TRAIL_LENGTH - 1, Math.floor(((this.age[i] ?? 0) * speed) / spacing)) : 0;
    // From the oldest to its own place, so the newest entry is right for drift. Even at age 0 or
    // in a calm one place is recorded.
    for (let n = behind; n >= 0; n--) {
      const back = speed > 0 ? (n * spacing) / speed : 0;
      this.record(i, x - view.vx * back, y - view.vy * back);
    }
  }

  private opacity(i: number): number {
    const [age, life] = [this.age[i] ?? 0, this.life[i] ?? 0];
    // The smallest of fade-in, fade-out and 1 holds: at age 0.25 of a life of 4 s that is 0.5.
    return Math.max(0, Math.min(1, age / FADE_IN_S, (life - age) / FADE_OUT_S));
  }

  /** Hands over each particle that shows: its points from the head back, as x and y by turns, and how many there are. */
  streaks(view: WindView, tailPx: number, take: (points: Float32Array, count: number, opacity: number) => void): void {
    // One buffer serves all particles and is overwritten by the next, so take must use or copy the
    // points before it returns.
    const points = this.points;
    for (let i = 0; i < CAPACITY; i++) {
      const opacity = this.alive[i] ? this.opacity(i) : 0;
      if (opacity <= 0) continue;
      let x = screenX(view, this.x[i] ?? 0, this.y[i] ?? 0);
      let y = screenY(view, this.x[i] ?? 0, this.y[i] ?? 0);
      points[0] = x;
      points[1] = y;
      let count = 1;
      let left = tailPx;
      for (let n = 0; n < (this.held[i] ?? 0) && left > 0; n++) {
        // Adding the length keeps the remainder from going negative: newest 2 and n 5 give 17.
        const at = i * TRAIL_LENGTH + (((this.newest[i] ?? 0) - n + TRAIL_LENGTH) % TRAIL_LENGTH);
        let px = screenX(view, this.trailX[at] ?? 0, this.trailY[at] ?? 0);
        let py = screenY(view, this.trailX[at] ?? 0, this.trailY[at] ?? 0);
        const length = lengthOf(px - x, py - y);
        // A place just recorded coincides with the head; skipping it also avoids dividing by zero
        // below.
        if (length < SAME_PX) continue;
        // The last piece is cut to what is left of the tail: with 4 pixels left of a piece of 10,
        // the point lies 40% along it.
        if (length > left) {
          px = x + ((px - x) * left) / length;
          py = y + ((py - y) * left) / length;
        }
        left -= length;
        points[2 * count] = px;
        points[2 * count + 1] = py;
        count++;
        [x, y] = [px, py];
      }
      if (count > 1) take(points, count, opacity);
    }
  }

  private readonly points = new Float32Array(2 * (TRAIL_LENGTH + 1));
}

const SAME_PX = 1e-3;

/** Thousands are asked for in each frame, and `Math.hypot` takes several times as long. */
const lengthOf = (x: number, y: number): number => Math.sqrt(x * x + y * y);

/** How many particles stand where on the screen. */
class CrowdingGrid {
  private view: WindView | null = null;
  private columns = 1;
  private rows = 1;
  private counts = new Int32Array(1);
  /** The first particle of each cell, and after each the next one; -1 ends. */
  private first = new Int32Array(1);
  private readonly next = new Int32Array(CAPACITY + 1);
  private readonly px = new Float32Array(CAPACITY + 1);
  private readonly py = new Float32Array(CAPACITY + 1);
  private size = 0;

  get cells(): number {
    return this.columns * this.rows;
  }

  clear(view: WindView): void {
    this.view = view;
    this.columns = Math.max(1, Math.round((view.x1 - view.x0) / CELL_PX));
    this.rows = Math.max(1, Math.round((view.y1 - view.y0) / CELL_PX));
    // The arrays are kept from frame to frame while the number of cells stays the same.
    if (this.counts.length !== this.cells) {
      this.counts = new Int32Array(this.cells);
      this.first = new Int32Array(this.cells);
    }
    this.counts.fill(0);
    // Resetting the heads empties the lists; old entries in next can no longer be reached.
    this.first.fill(-1);
    this.size = 0;
  }

  private cellAt(x: number, y: number): [column: number, row: number] {
    const { x0 = 0, y0 = 0 } = this.view ?? {};
    // Places on or past the edge belong to the outermost cell, so the index stays within the
    // arrays.
    const within = (cell: number, count: number) => Math.max(0, Math.min(count - 1, Math.floor(cell)));
    return [within((x - x0) / CELL_PX, this.columns), within((y - y0) / CELL_PX, this.rows)];
  }

  add(x: number, y: number, counts: boolean): void {
    if (this.size > CAPACITY) return;
    const [column, row] = this.cellAt(x, y);
    const cell = row * this.columns + column;
    const i = this.size++;
    this.px[i] = x;
    this.py[i] = y;
    // Put at the head of the cell's list, the former head following it.
    this.next[i] = this.first[cell] ?? -1;
    this.first[cell] = i;
    if (counts) this.counts[cell] = (this.counts[cell] ?? 0) + 1;
  }

  any(random: () => number): number {
    return Math.floor(random() * this.cells);
  }

  /** Of several the first after a random one: no corner fills before the others. */
  emptiest(random: () => number): number {
    const start = this.any(random);
    let best = start;
    for (let n = 0; n < this.cells; n++) {
      const cell = (start + n) % this.cells;
      // Strictly less, so among equals the first one met is kept; an empty cell ends the search
      // early.
      if ((this.counts[cell] ?? 0) < (this.counts[best] ?? 0)) best = cell;
      if (this.counts[best] === 0) break;
    }
    return best;
  }

  /** A place in a cell; null where another particle is too near. */
  spotIn(cell: number, random: () => number): [x: number, y: number] | null {
    const { x0 = 0, y0 = 0 } = this.view ?? {};
    const x = x0 + ((cell % this.columns) + random()) * CELL_PX;
    const y = y0 + (Math.floor(cell / this.columns) + random()) * CELL_PX;
    return this.isCrowded(x, y) ? null : [x, y];
  }

  private isCrowded(x: number, y: number): boolean {
    const [column, row] = this.cellAt(x, y);
    // The cell and its neighbours are enough: anything nearer than 24 pixels is at most one cell
    // of 46 away.
    for (let r = Math.max(0, row - 1); r <= Math.min(this.rows - 1, row + 1); r++) {
      for (let c = Math.max(0, column - 1); c <= Math.min(this.columns - 1, column + 1); c++) {
        for (let i = this.first[r * this.columns + c] ?? -1; i >= 0; i = this.next[i] ?? -1) {
          if (lengthOf((this.px[i] ?? 0) - x, (this.py[i] ?? 0) - y) < CROWDED_PX) return true;
        }
      }
    }
    return false;
  }
}
