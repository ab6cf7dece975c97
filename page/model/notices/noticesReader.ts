// Reads the account's notices, and tells the backend which ones were seen.
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { answeredRows } from "../../backend/backendCall.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import { type NoticeItem, type NoticeKind, readNotice } from "./notice.ts";

export interface NoticesHost {
  readonly account: () => string | null;
  readonly call: (name: string, args: object) => Promise<BackendAnswer>;
  /** The kinds that this build's screens show. */
  readonly shows: readonly NoticeKind[];
  /** Whether a notice that waits can be answered here. */
  readonly canAnswer: (kind: NoticeKind) => boolean;
}

export type NoticesState = "idle" | "reading" | "read" | "failed";

/**
 * Holds the notices of one account at a time. Public reads go through checkAccount, which empties
 * everything when the host's account has changed, so the account needs no event of its own. Rows
 * from the backend are kept in items, while answers and told hold what happened here and the
 * backend may not show yet.
 */
export class NoticesReader {
  private readonly host: NoticesHost;
  private readonly listeners = new Listeners<void>();
  private account: string | null = null;
  private current: NoticesState = "idle";
  private items: readonly NoticeItem[] = [];
  /** Given here, and not yet in what is read. */
  private readonly answers = new Map<string, string>();
  /**
   * Ids already sent as seen, or being sent; they keep an id from being sent twice and keep its
   * item read when an older row comes in.
   */
  private readonly told = new Set<string>();
  private reading: Promise<void> | null = null;
  private isAskedAgain = false;
  /**
   * Minus infinity makes the time since the last read infinite, so no gap is met before the first
   * good read.
   */
  private readAtM = Number.NEGATIVE_INFINITY;

  constructor(host: NoticesHost) {
    this.host = host;
  }

  get state(): NoticesState {
    this.checkAccount();
    return this.current;
  }

  subscribe(changed: () => void): Release {
    return this.listeners.add(changed);
  }

  list(): readonly NoticeItem[] {
    this.checkAccount();
    return this.items
      .filter(({ kind }) => this.host.shows.includes(kind))
      .map((item) => {
        // The answer covers a "waiting" state just in the copy handed out; items keeps what the
        // backend said.
        const answer = item.state === "waiting" ? this.answers.get(item.id) : undefined;
        return answer === undefined ? item : { ...item, state: answer };
      });
  }

  /** How many wait for an answer that can be given here. */
  waiting(): number {
    return this.list().filter((item) => this.isWaiting(item)).length;
  }

  isWaiting({ state, kind }: NoticeItem): boolean {
    return state === "waiting" && this.host.canAnswer(kind);
  }

  unseen(): number {
    return this.list().filter(({ read }) => !read).length;
  }

  /** With a gap, a good read that is no older will do, and one under way too; without, what is read began after this. */
  refresh({ minGapMs }: { readonly minGapMs?: number } = {}): Promise<void> {
    this.checkAccount();
    if (this.account === null) return Promise.resolve();
    // With no kinds to show there is nothing to fetch, and the state becomes "read" so that nobody
    // waits for a list.
    if (this.host.shows.length === 0) {
      this.current = "read";
      this.listeners.tell();
      return Promise.resolve();
    }
    if (this.reading) {
      // The flag is raised and never lowered here: a later caller with a gap must not cancel the
      // further read that an earlier one needs.
      this.isAskedAgain ||= minGapMs === undefined;
      return this.reading;
    }
    // With a read 10 seconds old, a gap of 30,000 resolves here, and a gap of 5,000 goes on to
    // read.
    if (minGapMs !== undefined && performance.now() - this.readAtM < minGapMs) return Promise.resolve();
    this.reading = this.readAll().finally(() => {
      this.reading = null;
    });
    return this.reading;
  }

  async find(id: string): Promise<NoticeItem | null> {
    const held = () => this.list().find((item) => item.id === id) ?? null;
    // A gap of 0 joins a read under way without asking for another; with none under way it reads,
    // since no elapsed time is below 0.
    if (!held()) await this.refresh({ minGapMs: 0 });
    return held();
  }

  async markSeen(ids: readonly string[]): Promise<void> {
    this.checkAccount();
    const { account } = this;
    const news = ids.filter((id) => !this.told.has(id));
    if (account === null || news.length === 0) return;
    // Marked before the call, so that a second markSeen meanwhile does not send the same ids.
    for (const id of news) this.told.add(id);
    this.items = this.items.map((item) => (news.includes(item.id) ? { ...item, read: true } : item));
    this.listeners.tell();
    try {
      const { error } = await this.host.call("notices_read", { p_ids: news });
      if (error) throw error;
    } catch (error) {
      // After a switch the set belongs to the new account, so it is left alone; otherwise the ids
      // become free to be sent again.
      if (this.account === account) for (const id of news) this.told.delete(id);
      console.warn("news: seen not told", error);
    }
  }

  /**
   * Call it once the answer is given: it stands over a "waiting" row until a good read no longer
   * lists that id as waiting.
   */
  answered(id: string, state: string): void {
    this.answers.set(id, state);
    this.listeners.tell();
  }

  private async readAll(): Promise<void> {
    do {
      // Cleared before the read, not after it, so that a request arriving while it runs leads to
      // another round.
      this.isAskedAgain = false;
      await this.read();
    } while (this.isAskedAgain);
  }

  private async read(): Promise<void> {
    // Kept from before the call, to be compared with the account when the answer comes.
    const { account } = this;
    // A list already read stays "read" while it is renewed, so screens do not fall back to a
    // loading state.
    if (this.current !== "read") this.current = "reading";
    this.listeners.tell();
    try {
      const { data, error } = await this.host.call("notices", {});
      if (error) throw error;
      // Rows of the former account end here; checkAccount has already asked for another round if
      // someone else is signed in.
      if (this.checkAccount() !== account) return;
      this.items = answeredRows(data).flatMap((row) => {
        const item = readNotice(row);
        // An empty array leaves out an unknown row, and a told item stays read although the row
        // may say otherwise.
        return item ? [this.told.has(item.id) ? { ...item, read: true } : item] : [];
      });
      const waiting = new Set(this.items.filter(({ state }) => state === "waiting").map(({ id }) => id));
      // Answers are kept just for items that still wait. With "f" answered and its row now
      // "declined", the entry goes and the backend's state shows.
      for (const id of this.answers.keys()) if (!waiting.has(id)) this.answers.delete(id);
      this.current = "read";
      this.readAtM = performance.now();
    } catch (error) {
      if (this.checkAccount() !== account) return;
      console.warn("news: not read", error);
      if (this.current !== "read") this.current = "failed";
    } finally {
      this.listeners.tell();
    }
  }

  /** Another account's notices are never shown. */
  private checkAccount(): string | null {
    const now = this.host.account();
    if (now !== this.account) {
      // Its read under way is dropped when it comes; the new account's follows it.
      this.isAskedAgain = this.reading !== null && now !== null;
      this.account = now;
      this.current = "idle";
      this.items = [];
      this.answers.clear();
      this.told.clear();
      this.readAtM = Number.NEGATIVE_INFINITY;
    }
    return this.account;
  }
}
