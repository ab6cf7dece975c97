// Points of lines in small cells, to tell whether a place has another line close by.
import { FIELD_SIDE } from "./plateGrid.ts";

const CELL_PX = 2;
const SIDE = Math.ceil(FIELD_SIDE / CELL_PX) + 1;
const FIRST_ROOM = 65_536;
/** The end of a cell's chain. */
const NONE = -1;

export class PointGrid {
  /** The newest point of each cell; of each point, the one before it. */
  private readonly newest = new Int32Array(SIDE * SIDE).fill(NONE);
  private before = new Int32Array(FIRST_ROOM);
  private places = new Float32Array(2 * FIRST_ROOM);
  private owners = new Int32Array(FIRST_ROOM);
  private count = 0;

  /** Points outside the field are not kept. */
  add(x: number, y: number, owner: number): void {
    const col = Math.floor(x / CELL_PX);
    const row = Math.floor(y / CELL_PX);
    if (!(col >= 0 && row >= 0 && col < SIDE && row < SIDE)) return;
    if (this.count === this.before.length) this.grow();
    const at = this.count;
    this.count += 1;
    const cell = row * SIDE + col;
    this.before[at] = this.newest[cell] as number;
    this.newest[cell] = at;
    this.places[2 * at] = x;
    this.places[2 * at + 1] = y;
    this.owners[at] = owner;
  }

  private grow(): void {
    const room = 2 * this.before.length;
    const grown = <Kind extends Int32Array | Float32Array>(to: Kind, from: Kind): Kind => {
      to.set(from);
      return to;
    };
    this.before = grown(new Int32Array(room), this.before);
    this.places = grown(new Float32Array(2 * room), this.places);
    this.owners = grown(new Int32Array(room), this.owners);
  }

  /** Whether a point of another owner lies nearer than that. */
  near(x: number, y: number, radius: number, owner = NONE): boolean {
    const { newest, before, places, owners } = this;
    const limit = radius * radius;
    const west = Math.max(0, Math.floor((x - radius) / CELL_PX));
    const east = Math.min(SIDE - 1, Math.floor((x + radius) / CELL_PX));
    const south = Math.min(SIDE - 1, Math.floor((y + radius) / CELL_PX));
    for (let row = Math.max(0, Math.floor((y - radius) / CELL_PX)); row <= south; row += 1) {
      for (let col = west; col <= east; col += 1) {
        for (let at = newest[row * SIDE + col] as number; at !== NONE; at = before[at] as number) {
          const dx = (places[2 * at] as number) - x;
          const dy = (places[2 * at + 1] as number) - y;
          if (dx * dx + dy * dy < limit && owners[at] !== owner) return true;
        }
      }
    }
    return false;
  }
}
