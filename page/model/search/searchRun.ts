// Asks all sources of the search at once, and puts together what they answered last.
import { kindWord } from "../../../src/search/nameItem.ts";
import type { SearchHere, SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { rankSearchItems } from "../../../src/search/searchMatch.ts";
import { searchWords } from "../../../src/search/searchWords.ts";
import { parsePosition } from "../../../src/search/typedPosition.ts";

export interface SearchResults {
  readonly rows: readonly SearchItem[];
  /** Meant as a position, but none that can be read. */
  readonly looksLikePosition: boolean;
  /** Some source has not answered yet. */
  readonly isWaiting: boolean;
  readonly isOffline: boolean;
}

const NONE: SearchResults = { rows: [], looksLikePosition: false, isWaiting: false, isOffline: false };

export class SearchRun {
  private readonly sources: readonly SearchSource[];
  private readonly here: () => SearchHere;
  private readonly changed: () => void;
  private readonly got = new Map<string, readonly SearchItem[]>();
  /** Of things that were picked before. */
  private readonly owners = new WeakMap<SearchItem, SearchSource>();
  private ends: readonly (() => void)[] = [];
  private seq = 0;
  private waiting = 0;
  private text = "";
  results = NONE;

  constructor(sources: readonly SearchSource[], here: () => SearchHere, changed: () => void) {
    this.sources = sources;
    this.here = here;
    this.changed = changed;
  }

  open(): void {
    this.close();
    for (const source of this.sources) source.opened?.();
    this.ends = this.sources.flatMap((source) => source.onChange?.(() => this.run(this.text)) ?? []);
  }

  /** What arrives from now on changes nothing. */
  close(): void {
    this.seq += 1;
    for (const end of this.ends) end();
    this.ends = [];
  }

  run(text: string): void {
    this.text = text;
    this.seq += 1;
    this.waiting = 0;
    const looksLikePosition = parsePosition(text) === "looks-like";
    if (text.trim() === "" || looksLikePosition) {
      this.results = { ...NONE, looksLikePosition };
      this.changed();
      return;
    }
    const query = this.query();
    for (const source of this.sources) this.ask(source, query, this.seq);
    this.show();
  }

  /** Whose answer the item is. A row that is pressed may be older than the last answer. */
  sourceOf(item: SearchItem): SearchSource | undefined {
    const isIt = ({ key }: SearchItem) => key === item.key;
    return this.owners.get(item) ?? this.sources.find(({ id }) => this.got.get(id)?.some(isIt));
  }

  /** What was picked before, as it is now: things that are gone are left out. */
  present(picks: readonly SearchItem[]): readonly SearchItem[] {
    const query = { ...this.query(), text: "", words: [] };
    return picks.flatMap((pick) => {
      // A charted name stands for itself, and may have been picked in another language.
      if (pick.kind === "name") return { ...pick, line: [kindWord(pick.cls ?? "")] };
      for (const source of this.sources) {
        const now = source.resolve ? source.resolve(pick, query) : listed(source, pick, query);
        if (!now) continue;
        this.owners.set(now, source);
        return now;
      }
      return [];
    });
  }

  private ask(source: SearchSource, query: SearchQuery, seq: number): void {
    const take = (items: readonly SearchItem[]) => this.got.set(source.id, items);
    let answer: ReturnType<SearchSource["items"]>;
    try {
      answer = source.items(query);
    } catch (error) {
      // The others are searched all the same.
      console.warn(`search of ${source.id}:`, error);
      return;
    }
    if (!(answer instanceof Promise)) {
      take(answer);
      return;
    }
    this.waiting += 1;
    const settled = (items?: readonly SearchItem[]) => {
      // An answer for other words than those in the field now shows nothing.
      if (seq !== this.seq) return;
      if (items) take(items);
      this.waiting -= 1;
      this.show();
    };
    answer.then(settled, () => settled());
  }

  private show(): void {
    const rows = rankSearchItems([...this.got.values()], this.query());
    const isOffline = this.sources.some((source) => source.offline?.() ?? false);
    this.results = { rows, looksLikePosition: false, isWaiting: this.waiting > 0, isOffline };
    this.changed();
  }

  private query(): SearchQuery {
    const { text } = this;
    const common = new Set(this.sources.flatMap((source) => [...(source.common?.() ?? [])]));
    return { text, words: searchWords(text), common, here: this.here() };
  }
}

/** Among the things that have a place of their own. */
function listed(source: SearchSource, { key }: SearchItem, query: SearchQuery): SearchItem | undefined {
  const items = source.open ? source.items(query) : [];
  return items instanceof Promise ? undefined : items.find((item) => item.key === key);
}
