// Whom the account follows, and where they are. Nobody is asked or told.
import { AccountList } from "../../../src/accountList.ts";
import { t } from "../../../src/i18n/index.ts";
import type { ReadState } from "../../../src/latestRead.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { answeredRows } from "../../backend/backendCall.ts";
import type { SocialCache } from "../boats/socialCache.ts";
import type { Outcome } from "../outcome.ts";
import { type FollowedPerson, parseFollowed } from "./friend.ts";
import { answerOf, type FriendsClient, refusedOutcome } from "./friendsClient.ts";

export type FollowsCache = Pick<SocialCache, "follows" | "subscribe" | "invalidate" | "tick">;

/**
 * Lays the choices under way over two sources: the ids in the social cache, which decide who is
 * followed, and the list of people with their names and boats.
 */
export class FollowsService {
  private readonly client: Pick<FriendsClient, "rpc">;
  private readonly social: FollowsCache;
  private readonly changed = new Listeners<void>();
  /** Choices under way: true to follow. */
  private readonly pending = new Map<string, boolean>();
  private readonly followed: AccountList<FollowedPerson>;
  private account: string | null = null;

  constructor(client: Pick<FriendsClient, "rpc">, social: FollowsCache) {
    this.client = client;
    this.social = social;
    const tell = () => this.changed.tell();
    // Shared by both sources. It carries no data, so whoever hears it reads the getters again.
    this.followed = new AccountList(
      async () => parseFollowed(answeredRows(await this.call("followed_people", {}))),
      tell,
    );
    social.subscribe(tell);
  }

  /** Begins for another account; null: nobody is signed in. */
  start(account: string | null): void {
    // A repeated start for the same account must not drop its pending choices.
    if (account === this.account) return;
    this.account = account;
    this.pending.clear();
    this.followed.setAccount(account);
  }

  subscribe(hear: () => void): Release {
    return this.changed.add(hear);
  }

  following(person: string): boolean {
    // A pending false has to win over the cache, which `??` allows and `||` would not.
    return this.account !== null && (this.pending.get(person) ?? this.social.follows.includes(person));
  }

  get count(): number {
    // A set, since a person can be in both. With follows a and b, and pending a: false and c:
    // true, three are known and two are counted.
    const known = new Set([...this.social.follows, ...this.pending.keys()]);
    return [...known].filter((person) => this.following(person)).length;
  }

  /** Without those whom the account is leaving. */
  get people(): readonly FollowedPerson[] {
    // Only leaving shows here at once; someone newly followed appears when the list has been read.
    return this.followed.rows.filter(({ id }) => this.pending.get(id) !== false);
  }

  get peopleState(): ReadState {
    return this.followed.state;
  }

  async readPeople(): Promise<void> {
    await this.followed.read();
  }

  /** It shows at once, and is taken back when it is refused. */
  async set(person: string, follow: boolean, name = ""): Promise<Outcome> {
    // Kept to notice, after each wait, that another account has signed in.
    const { account } = this;
    if (account === null) return { ok: false, message: t("social.signInFirst") };
    this.pending.set(person, follow);
    this.changed.tell();
    try {
      await this.call(follow ? "follow_person" : "unfollow_person", { p_user: person });
      if (account !== this.account) return { ok: true };
      // Not waited for: the names may arrive after the outcome.
      void this.followed.read();
      // The pending choice must stay until the cache agrees, or the old state would show for a
      // moment.
      await this.hearOf(person, follow);
      return { ok: true };
    } catch (error) {
      return refusedOutcome(error, name, t(follow ? "social.follow.failed" : "social.follow.unfollowFailed"));
    } finally {
      // Runs after success and failure alike; after a failure, removing the choice is what takes
      // it back. For another account the map was already cleared, and an entry in it now would be
      // that account's.
      if (account === this.account) {
        this.pending.delete(person);
        this.changed.tell();
      }
    }
  }

  /** An answer that was under way already knows nothing of the change: the next one does. */
  private async hearOf(person: string, follow: boolean): Promise<void> {
    // Two rounds at most. If the cache still disagrees, this ends without an error and `set`
    // answers ok, as the backend did take the change.
    for (let tries = 0; tries < 2; tries++) {
      this.social.invalidate();
      await this.social.tick(true);
      if (this.social.follows.includes(person) === follow) return;
    }
  }

  private call(name: string, args: object): Promise<unknown> {
    return answerOf(name, (signal) => this.client.rpc(name, args, signal));
  }
}
