// Whoever reads a long panel goes on reading: what comes or goes above does not push the rows out of sight.

interface ReadRow {
  readonly row: Element;
  /** From the upper edge of what is seen. */
  readonly below: number;
}

const upperEdge = (scroller: Element): number => scroller.getBoundingClientRect().top + scroller.clientTop;

function rowsInSight(scroller: Element, rows: readonly Element[]): readonly ReadRow[] {
  const edge = upperEdge(scroller);
  return rows.flatMap((row) => {
    const { top, bottom, height } = row.getBoundingClientRect();
    return height > 0 && bottom > edge && top < edge + scroller.clientHeight ? [{ row, below: top - edge }] : [];
  });
}

/** `draw` changes the panel; its first row in sight that is still there stays where it was. */
export function keepScrollAnchors(panel: Element, rows: Iterable<Element>, draw: () => void): void {
  const scrolled: { readonly scroller: Element; readonly offset: number; readonly read: readonly ReadRow[] }[] = [];
  for (let scroller: Element | null = panel; scroller; scroller = scroller.parentElement) {
    const offset = scroller.scrollTop;
    if (offset !== 0) scrolled.push({ scroller, offset, read: rowsInSight(scroller, [...rows]) });
  }
  draw();
  for (const { scroller, offset, read } of scrolled) {
    const anchor = read.find(({ row }) => panel.contains(row) && row.getClientRects().length > 0);
    const moved = anchor && anchor.row.getBoundingClientRect().top - upperEdge(scroller) - anchor.below;
    const wanted = moved === undefined ? offset : scroller.scrollTop + moved;
    if (scroller.scrollTop !== wanted) scroller.scrollTop = wanted;
  }
}
