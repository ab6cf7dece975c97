// Rows of data documents that this build cannot use. The rest of the document is read; whoever keeps a log hears of them.

type Listener = (line: string) => void;

let listener: Listener | undefined;

/** Who is told of skipped rows in this thread from now on. */
export function onSkippedRow(next: Listener | undefined): void {
  listener = next;
}

export function skipRow(document: string, row: string, problems: readonly string[]): void {
  listener?.(`${document}: row ${row} skipped — ${problems.join("; ")}`);
}
