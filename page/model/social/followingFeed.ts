// What friends, crew and followed people wrote, and where their boats are: the newest first, page by page.
import { asText, listOf, recordOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { type LogEntry, parseLogEntry } from "../../../src/social/logbookEntry.ts";
import { type MapPost, postFromRow } from "../../../src/social/mapPost.ts";
import type { AccountCopy } from "../../platform/accountCopy.ts";
import type { AboardBoat } from "./feedItem.ts";

export type FollowingRow =
  | { readonly kind: "post"; readonly post: MapPost }
  | { readonly kind: "entry"; readonly entry: LogEntry }
  | { readonly kind: "aboard"; readonly boat: AboardBoat };

/** Where the next older page begins. */
export interface OlderPage {
  readonly before: string | null;
  readonly beforeId: string | null;
}

export interface FollowingPage extends OlderPage {
  readonly rows: readonly FollowingRow[];
  readonly more: boolean;
  /** The account follows somebody, or has friends or crew. */
  readonly anyone: boolean;
}

const OLD_MS = 300_000;
/** Somebody rests at the list's end: an older page that did not come is asked for again so much later. */
const OLDER_AGAIN_MS = 30_000;
const KEPT_ROWS = 50;
/**
 * Any clock reading minus this is infinite, so a read counts as due at once. Zero would not do,
 * because `performance.now()` starts near zero when the page opens.
 */
const NEVER = Number.NEGATIVE_INFINITY;
const FIRST_PAGE: OlderPage = { before: null, beforeId: null };
/**
 * `more` is false, so no older page can be asked for before a first one came. `anyone` is true
 * until an answer says otherwise.
 */
const START: FollowingPage = { ...FIRST_PAGE, rows: [], more: false, anyone: true };

export interface FollowingFeedParts {
  /** The page as the backend answers it. Fails when no answer came. */
  readonly ask: (cursor: OlderPage) => Promise<unknown>;
  readonly copy: AccountCopy;
  readonly changed: () => void;
  readonly monotonicMs?: () => number;
}

export class FollowingFeed {
  private readonly parts: FollowingFeedParts;
  private readonly monotonicMs: () => number;
  private page = START;
  /**
   * Set once an older page was added; only then must a new first page be joined to what is held.
   */
  private hasOlder = false;
  private isLoaded = false;
  private readMs = NEVER;
  private olderFailedMs = NEVER;
  /**
   * Marks the read under way by identity. One slot serves first and older pages alike, and
   * `forget` empties it to disown an answer still to come.
   */
  private reading: object | null = null;
  answered = false;
  failed = false;

  constructor(parts: FollowingFeedParts) {
    this.parts = parts;
    this.monotonicMs = parts.monotonicMs ?? (() => performance.now());
  }

  get rows(): readonly FollowingRow[] {
    return this.page.rows;
  }

  get anyone(): boolean {
    return this.page.anyone;
  }

  /** To be called while somebody looks at it. */
  shown(): void {
    this.loadCopy();
    if (this.monotonicMs() - this.readMs >= OLD_MS) void this.first();
  }

  stale(): void {
    this.readMs = NEVER;
    this.olderFailedMs = NEVER;
  }

  retry(): void {
    this.failed = false;
    this.stale();
    this.parts.changed();
    void this.first();
  }

  async first(): Promise<void> {
    if (this.reading) return;
    // Set before the answer, so after a failed read `shown` also waits five minutes unless `stale`
    // or `retry` is called.
    this.readMs = this.monotonicMs();
    const answer = await this.read(FIRST_PAGE);
    if (answer === undefined) return;
    this.failed = answer === null;
    if (answer) {
      const page = parseFollowingPage(answer);
      this.page = this.hasOlder ? this.joined(page) : page;
      this.answered = true;
      // The raw items are saved, not the rows, because `loadCopy` sends them through the same
      // parser as an answer.
      this.parts.copy.save(listOf(recordOf(answer).items).slice(0, KEPT_ROWS));
    }
    this.parts.changed();
  }

  /** A failure changes nothing. */
  async loadMore(): Promise<void> {
    if (this.reading || !this.page.more || this.monotonicMs() - this.olderFailedMs < OLDER_AGAIN_MS) return;
    const answer = await this.read(this.page);
    // Only null starts the wait of 30 seconds. Undefined means that the account was forgotten
    // meanwhile, and its wait must not carry over.
    if (answer === null) this.olderFailedMs = this.monotonicMs();
    if (!answer) return;
    const { rows, ...next } = parseFollowingPage(answer);
    this.page = { ...next, rows: [...this.rows, ...without(rows, this.rows)] };
    this.hasOlder = true;
    this.parts.changed();
  }

  /** It was another account's to see. */
  forget(): void {
    this.page = START;
    this.hasOlder = false;
    this.isLoaded = false;
    this.reading = null;
    this.answered = false;
    this.failed = false;
    this.stale();
  }

  /** Null: none came. Undefined: nobody waits for it any more. */
  private async read(cursor: OlderPage): Promise<unknown> {
    const run = {};
    this.reading = run;
    const answer = await this.parts.ask(cursor).catch(() => null);
    // `forget` has emptied the slot, or a later read has taken it. This answer must neither touch
    // the state nor clear the slot of the other.
    if (run !== this.reading) return undefined;
    this.reading = null;
    // An answer without a list of items counts as a failure, so it cannot empty what is shown.
    return Array.isArray(recordOf(answer).items) ? answer : null;
  }

  /** A new first page before the older ones, unless something may be missing between them. */
  private joined(page: FollowingPage): FollowingPage {
    const older = without(this.rows, page.rows);
    // Boats stand on every first page: they tell nothing.
    const isWritten = ({ kind }: FollowingRow) => kind !== "aboard";
    // Written rows fall out of `older` only if the new page has them too. With e, d, c, b held, a
    // new page f, e leaves three of four, so the pages meet. A page j, i leaves all four, and if
    // more follows it, rows between could be missed.
    const meets = older.filter(isWritten).length < this.rows.filter(isWritten).length;
    if (page.more && !meets) {
      this.hasOlder = false;
      return page;
    }
    // The cursor of the oldest page held stays. That of the new page would fetch again what is
    // already here.
    const { before, beforeId, more } = this.page;
    return { ...{ before, beforeId, more }, anyone: page.anyone, rows: [...page.rows, ...older.filter(isWritten)] };
  }

  private loadCopy(): void {
    if (this.isLoaded) return;
    // Set even if the copy turns out empty, so it is tried once per account.
    this.isLoaded = true;
    const { rows } = parseFollowingPage({ items: this.parts.copy.load() });
    // An answer that came first is newer than the copy and must not be overwritten.
    if (this.answered || rows.length === 0) return;
    this.page = { ...START, rows };
    this.answered = true;
    this.parts.changed();
  }
}

/**
 * The kind is part of the key, so a post and an entry with the same id stay apart.
 */
const keyOf = (row: FollowingRow): string => {
  if (row.kind === "post") return `post ${row.post.id}`;
  return row.kind === "entry" ? `entry ${row.entry.id}` : `aboard ${row.boat.id}`;
};

function without(rows: readonly FollowingRow[], others: readonly FollowingRow[]): readonly FollowingRow[] {
  const known = new Set(others.map(keyOf));
  return rows.filter((row) => !known.has(keyOf(row)));
}

export function parseFollowingPage(answer: unknown): FollowingPage {
  const { items, before, before_id: beforeId, more, anyone } = recordOf(answer);
  return {
    rows: listOf(items).flatMap((item) => parseRow(item) ?? []),
    ...{ before: asText(before), beforeId: asText(beforeId) },
    ...{ more: more === true, anyone: anyone === true },
  };
}

function parseRow(item: unknown): FollowingRow | null {
  const kind = recordOf(item).post_kind;
  if (kind === "map") {
    const post = postFromRow(item);
    return post && { kind: "post", post };
  }
  if (kind === "log") {
    const entry = parseLogEntry(item);
    return entry && { kind: "entry", entry };
  }
  const boat = kind === "boat" ? parseAboardBoat(item) : null;
  return boat && { kind: "aboard", boat };
}

export function parseAboardBoat(row: unknown): AboardBoat | null {
  const { vessel_id: id, name, people, lon, lat, fixed_at: fixedAt, live, cover } = recordOf(row);
  // A boat needs an id, a place and a time; without one of them the whole row is dropped. Name,
  // people and cover may be missing.
  if (typeof id !== "string" || !isFiniteNumber(lon) || !isFiniteNumber(lat) || !isFiniteNumber(fixedAt)) return null;
  return {
    ...{ id, lon, lat, fixedAt, live: live === true },
    name: asText(name)?.trim() || null,
    people: listOf(people).flatMap((person) => {
      const { id: personId, name: personName } = recordOf(person);
      return typeof personId === "string" ? [{ id: personId, name: asText(personName)?.trim() || null }] : [];
    }),
    cover: asText(cover),
  };
}
