// What a search is asked, what it finds, and who answers: each kind of thing on the chart is a source of its own.
import type { LatLon } from "../geo.ts";

/** From where distances are told: the boat, this device, or the middle of the chart. */
export interface SearchHere extends LatLon {
  readonly kind: "boat" | "me" | "chart";
}

export interface SearchQuery {
  /** As it was typed. */
  readonly text: string;
  /** As `searchWords` cuts it. */
  readonly words: readonly string[];
  /** Words that many names have, such as "bay". */
  readonly common: ReadonlySet<string>;
  readonly here: SearchHere;
}

export type SearchKind = "route" | "track" | "place" | "position" | "person" | "boat" | "ais" | "mark" | "name";
export type SearchOrigin = "yours" | "places" | "social" | "names";

/** One row of the results. */
export interface SearchItem {
  /** No other item has it: it begins with the kind. */
  readonly key: string;
  readonly kind: SearchKind;
  readonly source: SearchOrigin;
  readonly title: string;
  /** What stands under the title. */
  readonly line: readonly string[];
  readonly at: LatLon | null;
  /** What it is found by, as `searchWords` cuts it. */
  readonly words: readonly string[];
  /** The lower, the more important. */
  readonly importance: number;
  /** Of a place or a charted name; of a mark its sign. */
  readonly cls: string | null;
  /** The first word of the title that is not a common one. */
  readonly firstWord: string | null;
  /** The chart shows it anyway. */
  readonly drawn: boolean;
}

export interface SearchSource {
  readonly id: string;
  items(query: SearchQuery): readonly SearchItem[] | Promise<readonly SearchItem[]>;
  /** A new search begins. */
  opened?(): void;
  /** Hears that the source would answer otherwise now. Answers how to end it. */
  onChange?(hear: () => void): () => void;
  /** The item as it is now; null when it is gone. */
  resolve?(item: SearchItem, query: SearchQuery): SearchItem | null;
  /** Shows the item in a place of its own, instead of a pin with a card. `back` leads to the results again. */
  open?(item: SearchItem, back: () => void): void;
  /** The words that many names have. */
  common?(): ReadonlySet<string>;
  /** Its last answer lacks what only the internet has. */
  offline?(): boolean;
}
