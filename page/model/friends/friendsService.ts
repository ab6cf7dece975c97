// The account's friends, who asked whom to become one, and every change of that.
import { AccountList } from "../../../src/accountList.ts";
import { t } from "../../../src/i18n/index.ts";
import { isRecord } from "../../../src/json.ts";
import type { ReadState } from "../../../src/latestRead.ts";
import { isUuid } from "../../../src/watch/chat/chatThreads.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { answeredRows } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";
import type { Outcome } from "../outcome.ts";
import { type Friend, type FriendRequest, parseFriends, parseRequests } from "./friend.ts";
import { type FriendLinkCheck, FriendLinks } from "./friendLinks.ts";
import { answerOf, type FriendsClient, refusedOutcome } from "./friendsClient.ts";

/** "asking": they asked this account. "asked": this account asked them. */
export type Relation = "friend" | "asking" | "asked" | "none";

/** `friends`: the two are friends now. */
export type FriendResult = Outcome & { readonly friends?: boolean };

type Requests = readonly FriendRequest[];

/**
 * Holds the friends and the open requests as two lists bound to one account, with the friend links
 * beside them. Requests, answers, cancellations and removals run inside `change`, which turns what
 * they throw into a worded outcome. Those that alter requests end in `settled`, which reads the
 * lists again. Until `start` has named an account, `change` refuses with the text about signing
 * in.
 */
export class FriendsService {
  private readonly client: FriendsClient;
  private readonly changed = new Listeners<void>();
  private readonly related = new Listeners<void>();
  private readonly friends: AccountList<Friend>;
  private readonly requests: AccountList<FriendRequest>;
  readonly links: FriendLinks;
  private account: string | null = null;

  constructor(client: FriendsClient) {
    this.client = client;
    // Both lists and the links get this same callback, so one `subscribe` covers the three.
    const tell = () => this.changed.tell();
    this.friends = new AccountList(() => this.askFriends(), tell);
    this.requests = new AccountList(() => this.askRequests(), tell);
    this.links = new FriendLinks(client, tell);
  }

  /** Begins for another account; null: nobody is signed in. */
  start(account: string | null): void {
    // Set before the lists hear of it, because `askFriends` compares rows with this field and must
    // find the new account there.
    this.account = account;
    this.friends.setAccount(account);
    this.requests.setAccount(account);
    this.links.setAccount(account);
  }

  subscribe(hear: () => void): Release {
    return this.changed.add(hear);
  }

  /** Hears when somebody became a friend or is none any more: other boats are seen then. */
  onRelationshipChange(hear: () => void): Release {
    return this.related.add(hear);
  }

  async refresh(): Promise<void> {
    await Promise.all([this.friends.read(), this.requests.read(), this.links.refresh()]);
  }

  get isSignedIn(): boolean {
    return this.account !== null;
  }

  /** Of the list of friends. */
  get state(): ReadState {
    return this.friends.state;
  }

  get failure(): unknown {
    return this.friends.failure;
  }

  /** By name. */
  get list(): readonly Friend[] {
    return this.friends.rows;
  }

  get requestsIn(): Requests {
    return this.requests.rows.filter(({ isOwn }) => !isOwn);
  }

  get requestsOut(): Requests {
    return this.requests.rows.filter(({ isOwn }) => isOwn);
  }

  /**
   * Friendship is looked up first: `settled` does not wait for the requests to be read, so a
   * request that was just accepted can still be listed beside the new friend.
   */
  relation(person: string): Relation {
    if (this.list.some(({ userId }) => userId === person)) return "friend";
    if (this.requestsIn.some(({ userId }) => userId === person)) return "asking";
    return this.requestsOut.some(({ userId }) => userId === person) ? "asked" : "none";
  }

  async request(person: string, name: string): Promise<FriendResult> {
    const own = { userId: person, name, photo: null, atMs: Date.now(), isOwn: true };
    // Shows the request before the backend has answered. Asking twice adds no second row, while a
    // request from that same person does not count, since its `isOwn` is false.
    const withIt = (rows: Requests) =>
      rows.some(({ userId, isOwn }) => isOwn && userId === person) ? rows : [own, ...rows];
    return this.change(name, t("social.friends.requestFailed"), async () => {
      const answer = await this.requests.change(withIt, () => this.call("friend_request", { p_user: person }));
      // The answer "friends" means that the request made the two friends at once, so the friends
      // are read again too. After any other answer just the requests are.
      return this.settled(answer === "friends");
    });
  }

  async answer(person: string, accept: boolean): Promise<FriendResult> {
    // Looked up before the change begins, since the change takes the very row away that holds the
    // name.
    const name = this.requestsIn.find(({ userId }) => userId === person)?.name ?? "";
    return this.change(name, t("social.friends.answerFailed"), async () => {
      const answer = await this.requests.change(without(person, false), () =>
        this.call("friend_request_answer", { p_user: person, p_accept: accept }).catch((error: BackendError) => {
          // Whoever took it back asks no more: it stays away.
          if (error.hint === "request_gone") return error;
          // Other errors are thrown on through the list's `change`, so that the list learns that
          // the answer failed; `refusedOutcome` words them afterwards.
          throw error;
        }),
      );
      if (answer instanceof BackendError) {
        // Another device may have said yes.
        const friends = await this.settled(true);
        // `settled` has waited for the fresh friends by now, so `relation` can tell. A yes that
        // finds the friendship in place counts as success; a no, or a yes without friendship, ends
        // in the text for a request that is gone.
        if (accept && this.relation(person) === "friend") return friends;
        throw answer;
      }
      return this.settled(answer === "accepted");
    });
  }

  async cancelRequest(person: string): Promise<FriendResult> {
    return this.change("", t("social.friends.cancelFailed"), async () => {
      await this.requests.change(without(person, true), () => this.call("friend_request_cancel", { p_user: person }));
      return this.settled(false);
    });
  }

  async removeFriend(person: string): Promise<FriendResult> {
    const failed = t("social.friends.removeFailed");
    return this.change("", failed, async () => {
      // Taken once, so that both removals name the account that began this, even if another signs
      // in meanwhile.
      const { account } = this;
      if (account === null || !isUuid(person)) return { ok: false, message: failed };
      // A friendship row has a direction. If A asked B, only the removal with A as requester
      // matches, and for whoever removes it the direction is unknown here, so both are tried. The
      // status keeps requests that are still open out of it.
      const remove = (asker: string, asked: string) =>
        answerOf("friends.removeFriend", () =>
          this.client.remove("friendships", [
            ["status", "eq", "accepted"],
            ["requester_id", "eq", asker],
            ["addressee_id", "eq", asked],
          ]),
        );
      await this.friends.change(
        (rows) => rows.filter(({ userId }) => userId !== person),
        // Whoever asked then.
        () => Promise.all([remove(account, person), remove(person, account)]),
      );
      // Reached only when both removals went through; after a failure nobody is told of a changed
      // relationship.
      this.related.tell();
      return { ok: true, friends: false };
    });
  }

  /** By a link that the account was sent. */
  async acceptLink(token: string): Promise<FriendLinkCheck> {
    // Runs outside `change`: there is no check for an account here, and what `accept` throws
    // reaches the caller unworded.
    const check = await this.links.accept(token);
    if (check.status === "accepted") await this.settled(true);
    return check;
  }

  private async change(name: string, failed: string, run: () => Promise<FriendResult>): Promise<FriendResult> {
    if (this.account === null) return { ok: false, message: t("social.signInFirst") };
    try {
      // The `await` matters: with a bare `return run()` a rejection would pass by this `catch` and
      // reach the caller as an error.
      return await run();
    } catch (error) {
      return refusedOutcome(error, name, failed);
    }
  }

  private async settled(areFriends: boolean): Promise<FriendResult> {
    void this.requests.read();
    if (areFriends) {
      // Waited for before telling, so that whoever hears of the change already finds the new list.
      // The requests above are read without holding up the result.
      await this.friends.read();
      this.related.tell();
    }
    return { ok: true, friends: areFriends };
  }

  private call(name: string, args: object): Promise<unknown> {
    return answerOf(name, (signal) => this.client.rpc(name, args, signal));
  }

  private async askRequests(): Promise<Requests> {
    const answer = await this.call("friend_requests", {});
    // An answer without a list under `in` is a failure and not an empty list, so a malformed
    // answer can't pass for "no requests".
    if (!isRecord(answer) || !Array.isArray(answer.in)) throw new BackendError("no requests");
    return parseRequests(answer);
  }

  private async askFriends(): Promise<readonly Friend[]> {
    const { account } = this;
    const rows = await answerOf("friends.refresh", (signal) =>
      this.client.select(
        "friendships",
        { columns: ["requester_id", "addressee_id"], where: [["status", "eq", "accepted"]] },
        signal,
      ),
    );
    // The friend is whichever side is not the account: for account A, the row A, B gives B and the
    // row C, A gives C.
    const people = answeredRows(rows).map((row) =>
      row.requester_id === account ? row.addressee_id : row.requester_id,
    );
    // Drops duplicates, empty ids and the account itself, so that each person is asked for once.
    const ids = [...new Set(people)].filter((id) => typeof id === "string" && id !== "" && id !== account);
    // Whose friends they are has left: nobody else asks for them.
    if (ids.length === 0 || account !== this.account) return [];
    // Friendships carry ids alone, so the names come from a second read. A friend for whom no
    // profile comes back is missing from the list.
    const profiles = await answerOf("friends.refresh profiles", (signal) =>
      this.client.select(
        "profiles",
        { columns: ["id", "display_name", "username"], where: [["id", "in", ids]] },
        signal,
      ),
    );
    return parseFriends(answeredRows(profiles));
  }
}

/**
 * Matches person and direction together: taking away the request that someone sent leaves one that
 * this account sent to them.
 */
const without =
  (person: string, own: boolean) =>
  (rows: Requests): Requests =>
    rows.filter(({ userId, isOwn }) => userId !== person || isOwn !== own);
