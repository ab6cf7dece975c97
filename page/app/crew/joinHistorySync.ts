// Joins the exchange of position histories with the crew's other devices.
import { SourceHistorySync } from "../../model/historySync/sourceHistorySync.ts";
import type { PageParts } from "../pageParts.ts";

export function joinHistorySync({ crew, records: { history, work } }: PageParts): void {
  const sync = new SourceHistorySync({ store: history, work, send: (command) => crew.send(command) });
  crew.subscribe((view) => {
    if (crew.isKnown) sync.take(view);
  });
}
