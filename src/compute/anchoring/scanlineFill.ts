// Which samples of a lattice lie inside a ring, by the even-odd rule.

/** The sample of column `i` lies at `originX + i * stepX`; likewise for rows. Ends are not included. */
export interface Lattice {
  readonly originX: number;
  readonly originY: number;
  readonly stepX: number;
  readonly stepY: number;
  readonly columnMin: number;
  readonly columnMax: number;
  readonly rowMin: number;
  readonly rowMax: number;
}

/** The columns from `start` to before `end` of a row. */
export type TakeSpan = (row: number, start: number, end: number) => void;

/** The first sample at or beyond a place. */
function indexAt(place: number, origin: number, step: number, from: number, to: number): number {
  let index = Math.min(to, Math.max(from, Math.ceil((place - origin) / step)));
  // The division may round to the sample beside.
  while (index > from && origin + (index - 1) * step >= place) index -= 1;
  while (index < to && origin + index * step < place) index += 1;
  return index;
}

/** `ring`: x and y of each corner in turn. It need not be closed. */
export function scanlineFill(ring: Float64Array, lattice: Lattice, span: TakeSpan): void {
  const { originX, originY, stepX, stepY, columnMin, columnMax, rowMin, rowMax } = lattice;
  const rows = Math.max(0, rowMax - rowMin);
  const corners = ring.length >> 1;
  if (rows === 0 || corners === 0) return;

  // Each edge's rows, counted first, so that all crossings fit one array.
  const edgeRows = new Int32Array(2 * corners);
  const starts = new Int32Array(rows + 1);
  for (let i = 0, last = corners - 1; i < corners; last = i, i += 1) {
    const y0 = ring[2 * last + 1] as number;
    const y1 = ring[2 * i + 1] as number;
    if (y0 === y1) continue;
    const first = indexAt(Math.min(y0, y1), originY, stepY, rowMin, rowMax) - rowMin;
    const end = indexAt(Math.max(y0, y1), originY, stepY, rowMin, rowMax) - rowMin;
    edgeRows[2 * i] = first;
    edgeRows[2 * i + 1] = end;
    for (let row = first; row < end; row += 1) starts[row + 1] = (starts[row + 1] as number) + 1;
  }
  for (let row = 0; row < rows; row += 1) starts[row + 1] = (starts[row + 1] as number) + (starts[row] as number);

  const crossings = new Float64Array(starts[rows] as number);
  const next = starts.slice(0, rows);
  for (let i = 0, last = corners - 1; i < corners; last = i, i += 1) {
    const x0 = ring[2 * last] as number;
    const y0 = ring[2 * last + 1] as number;
    const slope = ((ring[2 * i] as number) - x0) / ((ring[2 * i + 1] as number) - y0);
    const end = edgeRows[2 * i + 1] as number;
    for (let row = edgeRows[2 * i] as number; row < end; row += 1) {
      const slot = next[row] as number;
      crossings[slot] = x0 + (originY + (row + rowMin) * stepY - y0) * slope;
      next[row] = slot + 1;
    }
  }

  const column = (x: number) => indexAt(x, originX, stepX, columnMin, columnMax);
  for (let row = 0; row < rows; row += 1) {
    const from = starts[row] as number;
    const to = starts[row + 1] as number;
    if (from === to) continue;
    if (to - from > 1) crossings.subarray(from, to).sort();
    // An odd count comes of a ring that is broken off: it reaches beyond both ends of the row.
    const isOdd = (to - from) % 2 === 1;
    const fill = (start: number, end: number) => {
      if (end > start) span(row + rowMin, start, end);
    };
    if (isOdd) fill(columnMin, column(crossings[from] as number));
    for (let at = isOdd ? from + 1 : from; at + 1 < to; at += 2) {
      fill(column(crossings[at] as number), column(crossings[at + 1] as number));
    }
    if (isOdd) fill(column(crossings[to - 1] as number), columnMax);
  }
}
