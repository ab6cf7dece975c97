// The room on the screen that is taken: a name goes where nothing lies yet.

export interface NameBox {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Boxes are looked for by the cells of a grid: not each is compared with each other one. */
const CELL_PX = 64;

export class TakenRoom {
  private readonly cells = new Map<number, NameBox[]>();

  private *cellsOf({ left, top, right, bottom }: NameBox): Generator<number> {
    for (let x = Math.floor(left / CELL_PX); x <= Math.floor(right / CELL_PX); x++) {
      for (let y = Math.floor(top / CELL_PX); y <= Math.floor(bottom / CELL_PX); y++) yield x * 65_536 + y;
    }
  }

  add(box: NameBox): void {
    for (const cell of this.cellsOf(box)) {
      const held = this.cells.get(cell);
      if (held) held.push(box);
      else this.cells.set(cell, [box]);
    }
  }

  meets(box: NameBox): boolean {
    for (const cell of this.cellsOf(box)) {
      for (const other of this.cells.get(cell) ?? []) {
        const isApart =
          other.left >= box.right || other.right <= box.left || other.top >= box.bottom || other.bottom <= box.top;
        if (!isApart) return true;
      }
    }
    return false;
  }
}
