// The patches of land in a raster: runs along the rows, joined where they touch from row to row.
import { LAND_CLASS } from "./landRaster.ts";

export interface LandPatches {
  /** Three numbers a run: its row, its first column and the column after its last. */
  readonly runs: Int32Array;
  /** The patch of each run. */
  readonly patchOf: Int32Array;
  readonly count: number;
  /** Texels of each patch. */
  readonly sizes: Int32Array;
  /** 1 for a patch that reaches the raster's edge: how far it goes on is not known. */
  readonly onEdge: Uint8Array;
}

/** Four neighbours touch, diagonal ones do not. */
export function landPatches(classes: Uint8Array, w: number, h: number): LandPatches {
  const runs = runsOf(classes, w, h);
  const total = runs.length / 3;
  const parents = new Int32Array(total);
  for (let run = 0; run < total; run += 1) parents[run] = run;
  joinRows(runs, parents);

  const patchOf = new Int32Array(total);
  const sizes = new Int32Array(total);
  const onEdge = new Uint8Array(total);
  let count = 0;
  for (let run = 0; run < total; run += 1) {
    // A run's root lies before it or is the run itself.
    const root = rootOf(parents, run);
    const patch = root === run ? count++ : (patchOf[root] as number);
    patchOf[run] = patch;
    const [row, start, end] = [runs[3 * run] as number, runs[3 * run + 1] as number, runs[3 * run + 2] as number];
    sizes[patch] = (sizes[patch] as number) + end - start;
    if (row === 0 || row === h - 1 || start === 0 || end === w) onEdge[patch] = 1;
  }
  return { runs, patchOf, count, sizes: sizes.subarray(0, count), onEdge: onEdge.subarray(0, count) };
}

function runsOf(classes: Uint8Array, w: number, h: number): Int32Array {
  let runs = new Int32Array(3 * 1024);
  let length = 0;
  for (let row = 0; row < h; row += 1) {
    const end = (row + 1) * w;
    for (let at = row * w; at < end; ) {
      if (classes[at] !== LAND_CLASS) {
        at += 1;
        continue;
      }
      const start = at;
      while (at < end && classes[at] === LAND_CLASS) at += 1;
      if (length === runs.length) {
        const longer = new Int32Array(2 * length);
        longer.set(runs);
        runs = longer;
      }
      runs[length] = row;
      runs[length + 1] = start - row * w;
      runs[length + 2] = at - row * w;
      length += 3;
    }
  }
  return runs.subarray(0, length);
}

function rootOf(parents: Int32Array, run: number): number {
  let root = run;
  while (parents[root] !== root) root = parents[root] as number;
  for (let at = run; at !== root; ) {
    const next = parents[at] as number;
    parents[at] = root;
    at = next;
  }
  return root;
}

/** Joins each run with those that it touches in the row above. */
function joinRows(runs: Int32Array, parents: Int32Array): void {
  let above = 0;
  for (let run = 0; run < parents.length; run += 1) {
    const row = runs[3 * run] as number;
    const [start, end] = [runs[3 * run + 1] as number, runs[3 * run + 2] as number];
    while ((runs[3 * above] as number) < row - 1) above += 1;
    // Those that end before this run begins touch none of the runs that follow in its row either.
    while (runs[3 * above] === row - 1 && (runs[3 * above + 2] as number) <= start) above += 1;
    for (let other = above; runs[3 * other] === row - 1 && (runs[3 * other + 1] as number) < end; other += 1) {
      const [a, b] = [rootOf(parents, run), rootOf(parents, other)];
      if (a < b) parents[b] = a;
      else parents[a] = b;
    }
  }
}
