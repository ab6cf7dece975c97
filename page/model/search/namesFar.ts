// Place names from all over the world, looked up when the typing pauses.
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { nameItem } from "../../../src/search/nameItem.ts";
import { joinedNamesFilesFor, type NamesIndex, type NamesRow, namesFilesFor } from "../../../src/search/namesIndex.ts";
import type { SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { matchSearchItem } from "../../../src/search/searchMatch.ts";
import { searchWords } from "../../../src/search/searchWords.ts";

const PAUSE_MS = 250;

/**
 * What the source needs of the network. kept must be written into flag before the promise of
 * readIndex resolves, as it is looked at right then.
 */
export interface NamesFiles {
  readIndex(options: RequestInit, flag: { kept?: boolean }): Promise<NamesIndex>;
  readFile(name: string): Promise<readonly NamesRow[]>;
}

/**
 * One query that waits for its pause or its files. The object itself is the token: a lookup is
 * wanted as long as it is the pending one.
 */
interface Lookup {
  readonly key: string;
  readonly answer: Promise<readonly SearchItem[]>;
  readonly settle: (items: readonly SearchItem[]) => void;
  readonly timer: ReturnType<typeof setTimeout>;
}

interface Answer {
  readonly items: readonly SearchItem[];
  /** Something was not read: it may be there next time. */
  readonly isPartial: boolean;
  readonly isOffline: boolean;
}

/**
 * Given back only by a lookup that was replaced, and run throws it away, so it never stands for
 * "no such name".
 */
const NOTHING: Answer = { items: [], isPartial: false, isOffline: false };

/**
 * An error of unknown make counts as unreachable too. A service that answers with an error, such
 * as HTTP 503, does not make the search offline.
 */
const isUnreachable = (error: unknown): boolean =>
  !(error instanceof FetchFailed) || error.reason === "network" || error.reason === "timeout";

/**
 * items starts a lookup, run waits for its answer and stores it, and lookUp chooses the files that
 * readMatching reads and filters. At most one lookup is pending; a new one settles the one before.
 */
export class NamesFar implements SearchSource {
  readonly id = "names-far";
  private readonly files: NamesFiles;
  private index: Promise<NamesIndex> | null = null;
  private generic: ReadonlySet<string> = new Set();
  /**
   * Rows of the last finished lookup. A dropped lookup is settled with them too.
   */
  private last: readonly SearchItem[] = [];
  private pending: Lookup | null = null;
  /**
   * The query that last belongs to, or null if it must be looked up again.
   */
  private doneKey: string | null = null;
  private isOffline = false;
  /** Of the files' rows, so that their words are cut once. */
  private made = new WeakMap<readonly NamesRow[], readonly SearchItem[]>();

  constructor(files: NamesFiles) {
    this.files = files;
  }

  /**
   * Forgets the index, so that it is read anew, and the made items, whose first words depend on
   * its common words. A failure is left to the next lookup, which tries again.
   */
  opened(): void {
    this.index = null;
    this.doneKey = null;
    this.made = new WeakMap();
    this.readIndex().catch(() => {});
  }

  common(): ReadonlySet<string> {
    return this.generic;
  }

  offline(): boolean {
    return this.isOffline;
  }

  items(query: SearchQuery): readonly SearchItem[] | Promise<readonly SearchItem[]> {
    const words = searchWords(query.text);
    const telling = words.filter((word) => !this.generic.has(word));
    // The longest word that is not common chooses the files, and of equally long ones the first:
    // "west bay" looks up "west" if "bay" is common.
    const word = telling.reduce((longest, one) => (one.length > longest.length ? one : longest), "");
    // The word may still grow only if it is the last and nothing follows it: "west" is incomplete,
    // "west " and "west bay" have it complete.
    const isComplete = word !== words.at(-1) || /[^\p{L}\p{N}]$/u.test(query.text);
    // The whole text belongs to the key, since the rows are matched against all words and not just
    // the telling one.
    const key = `${word}\t${isComplete}\t${query.text}`;
    // Asking the same again shares the promise and does not start the pause anew.
    if (this.pending?.key === key) return this.pending.answer;
    if (this.doneKey === key) return this.last;
    this.drop();
    // Also the case when all words are common, as the longest is then empty. Nothing is asked of
    // the network, so an earlier offline state is cleared.
    if (word.length < 2) {
      this.isOffline = false;
      this.last = [];
      return this.last;
    }
    let settle: Lookup["settle"] = () => {};
    const answer = new Promise<readonly SearchItem[]>((resolve) => {
      settle = resolve;
    });
    const timer = setTimeout(() => void this.run(lookup, query, word, isComplete), PAUSE_MS);
    const lookup: Lookup = { key, answer, settle, timer };
    this.pending = lookup;
    return answer;
  }

  /** Nobody waits for ever: an answer that is not wanted any more is the last one again. */
  private drop(): void {
    // A timer that has fired cannot be cleared any more; its run finds that it is no longer
    // pending and stops.
    clearTimeout(this.pending?.timer);
    this.pending?.settle(this.last);
    this.pending = null;
  }

  private async run(lookup: Lookup, query: SearchQuery, word: string, isComplete: boolean): Promise<void> {
    const isWanted = () => this.pending === lookup;
    const { items, isPartial, isOffline } = await this.lookUp(query, word, isComplete, isWanted);
    // drop has settled this promise already, and the fields now belong to a later query.
    if (!isWanted()) return;
    this.pending = null;
    this.isOffline = isOffline;
    // The fields are set before the promise settles, so that whoever awaits the rows finds
    // offline() up to date.
    this.last = items;
    // What failed is asked for again with the next key.
    this.doneKey = isPartial ? null : lookup.key;
    lookup.settle(items);
  }

  private async lookUp(
    query: SearchQuery,
    word: string,
    isComplete: boolean,
    isWanted: () => boolean,
  ): Promise<Answer> {
    let index: NamesIndex;
    try {
      index = await this.readIndex();
    } catch (error) {
      return { items: [], isPartial: true, isOffline: isUnreachable(error) };
    }
    // While the index was on its way somebody may have typed on.
    if (!isWanted()) return NOTHING;
    // With no word before, the index falls below zero and gives "". For "l orient" it is "l", and
    // the files for both "orient" and "lorient" are read.
    const before = query.words[query.words.indexOf(word) - 1] ?? "";
    // "l'orient" may be Lorient, and other names have both an L and an Orient.
    const names = [word, ...(before.length === 1 ? [before + word] : [])].flatMap((one) =>
      namesFilesFor(index, one, isComplete),
    );
    const answer = await this.readMatching(index, names, query);
    // The words are tried joined only if every file was read and none had a match. After a partial
    // answer the query is repeated anyway.
    if (answer.items.length > 0 || answer.isPartial || !isWanted()) return answer;
    return this.readMatching(index, joinedNamesFilesFor(index, query.words), query);
  }

  private async readMatching(index: NamesIndex, names: readonly string[], query: SearchQuery): Promise<Answer> {
    // One file that fails must not cost the rows of the others.
    const read = await Promise.allSettled(names.map((name) => this.files.readFile(name)));
    // The query may have been made before the index came, with no common words yet, so those of
    // the index take their place.
    const asked = { ...query, common: index.generic };
    const items = read
      .flatMap((file) => (file.status === "fulfilled" ? this.itemsOf(file.value, index.generic) : []))
      .filter((item) => matchSearchItem(item, asked));
    const failures = read.flatMap((file) => (file.status === "rejected" ? [file.reason] : []));
    return { items, isPartial: failures.length > 0, isOffline: failures.some(isUnreachable) };
  }

  private itemsOf(rows: readonly NamesRow[], common: ReadonlySet<string>): readonly SearchItem[] {
    // Found by the identity of the array: it saves work only while readFile hands out the same
    // array for a file.
    const items = this.made.get(rows) ?? rows.map((row) => nameItem(row, common));
    this.made.set(rows, items);
    return items;
  }

  /** The kept one first: the words that many names have are needed at once. */
  private readIndex(): Promise<NamesIndex> {
    if (this.index) return this.index;
    const flag: { kept?: boolean } = {};
    const started = this.files.readIndex({ cache: "force-cache" }, flag);
    this.index = started;
    // A failed reading is forgotten, so that the next call starts another, unless opened() has
    // replaced it meanwhile.
    started.then(
      (index) => {
        this.generic = index.generic;
        if (flag.kept) void this.renew(started);
      },
      () => {
        if (this.index === started) this.index = null;
      },
    );
    return started;
  }

  private async renew(kept: Promise<NamesIndex>): Promise<void> {
    try {
      const fresh = await this.files.readIndex({}, {});
      // The search was opened again, and that reading is now the one that counts.
      if (this.index !== kept) return;
      this.generic = fresh.generic;
      // Later lookups take the fresh index; one that already holds the kept index finishes with
      // it.
      this.index = Promise.resolve(fresh);
    } catch {
      // The kept one serves.
    }
  }
}
