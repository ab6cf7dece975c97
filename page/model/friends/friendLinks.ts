// Links that make friends: those that the account made and nobody used yet, and what becomes of one that it was sent.
import { AccountList } from "../../../src/accountList.ts";
import { t } from "../../../src/i18n/index.ts";
import { asText, recordOf } from "../../../src/json.ts";
import { answeredRows } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";
import { problemKind, problemWords } from "../../backend/backendProblem.ts";
import type { Outcome } from "../outcome.ts";
import { type FriendInvite, parseInvite } from "./friend.ts";
import { answerOf, type FriendsClient } from "./friendsClient.ts";

/**
 * Exists at run time as well as giving the type, so `follow` can hold an answer against the very
 * words that the type permits.
 */
const STATUSES = [
  ...(["valid", "accepted", "friends", "own", "expired", "used", "revoked", "unavailable", "invalid"] as const),
  ...(["network", "auth", "error"] as const),
] as const;
/** "network", "auth" and "error": nobody knows yet, and the same link may do later. */
export type FriendLinkStatus = (typeof STATUSES)[number];

export interface FriendLinkCheck {
  readonly status: FriendLinkStatus;
  /** Who made the link. */
  readonly name: string | null;
}

/**
 * Holds the open links of the account in a list. Checking and accepting a link go straight to the
 * backend and leave that list alone.
 */
export class FriendLinks {
  private readonly client: FriendsClient;
  private readonly open: AccountList<FriendInvite>;

  constructor(client: FriendsClient, changed: () => void) {
    this.client = client;
    this.open = new AccountList(() => this.ask(), changed);
  }

  /** The newest first. */
  get list(): readonly FriendInvite[] {
    return this.open.rows;
  }

  setAccount(account: string | null): void {
    this.open.setAccount(account);
  }

  async refresh(): Promise<void> {
    await this.open.read();
  }

  async create(): Promise<Outcome & { readonly invite?: FriendInvite }> {
    try {
      const answer = await answerOf("friends.createLink", (signal) =>
        this.client.rpc("create_friend_invite", {}, signal),
      );
      // The answer may be the row itself or a list with the row in it.
      const invite = parseInvite(firstOf(answer));
      // Thrown inside the `try`, so it is put into words like a failed call.
      if (!invite) throw new BackendError("create_friend_invite returned no link");
      // The link exists by now, so the task beside the new rows does nothing. A read in the
      // meantime may have brought it in already; filtering by token keeps it from standing there
      // twice.
      await this.open.change(
        (rows) => [invite, ...rows.filter(({ token }) => token !== invite.token)],
        async () => {},
      );
      return { ok: true, invite };
    } catch (error) {
      const message = problemWords(BackendError.of(error), t("social.link.makeFailed"), { own: true });
      return { ok: false, message };
    }
  }

  async revoke(token: string): Promise<Outcome> {
    // By token, so it does nothing to a list from which the link has already gone.
    const without = (rows: readonly FriendInvite[]) => rows.filter((row) => row.token !== token);
    try {
      const wasOpen = await this.open.change(without, () =>
        answerOf("friends.revokeLink", (signal) =>
          this.client.rpc("revoke_friend_invite", { invite_token: token }, signal),
        ),
      );
      // Only a literal true means that this call cancelled it. Any other answer is told as a link
      // that was gone before.
      return wasOpen === true ? { ok: true } : { ok: false, message: t("social.link.alreadyGone") };
    } catch (error) {
      return { ok: false, message: problemWords(BackendError.of(error), t("social.link.revokeFailed")) };
    }
  }

  /** Whether a link that the account was sent can be accepted. */
  check(token: string): Promise<FriendLinkCheck> {
    return this.follow("preview_friend_invite", token);
  }

  accept(token: string): Promise<FriendLinkCheck> {
    return this.follow("accept_friend_invite", token);
  }

  /**
   * Shared by `check` and `accept`. A failure becomes a status instead of being thrown, so callers
   * handle one kind of result.
   */
  private async follow(name: string, token: string): Promise<FriendLinkCheck> {
    try {
      const answer = await answerOf(name, (signal) => this.client.rpc(name, { invite_token: token }, signal));
      const { status, name: maker } = recordOf(firstOf(answer));
      // A status that is absent or not in the list becomes "error", and a blank name becomes null.
      return { status: STATUSES.find((one) => one === status) ?? "error", name: asText(maker)?.trim() || null };
    } catch (error) {
      const kind = problemKind(BackendError.of(error));
      // "server" is no link status, so it is turned into "error"; the other kinds keep their name.
      return { status: kind === "server" ? "error" : kind, name: null };
    }
  }

  private async ask(): Promise<readonly FriendInvite[]> {
    const rows = await answerOf("friends.links", (signal) =>
      this.client.select(
        "friend_invites",
        {
          columns: ["token", "created_at", "expires_at", "used_at", "revoked_at"],
          where: [["expires_at", "gt", new Date().toISOString()]],
          order: [["created_at", "desc"]],
        },
        signal,
      ),
    );
    // Expiry is left to the query, by this device's clock; use and cancelling are sorted out here.
    // A row stays only if both times are null or absent: with `used_at` null and `revoked_at` set,
    // the chain yields the latter and the link is dropped.
    return answeredRows(rows).flatMap((row) =>
      (row.used_at ?? row.revoked_at ?? null) === null ? (parseInvite(row) ?? []) : [],
    );
  }
}

/**
 * An empty list gives undefined, which `parseInvite` turns into null, so `create` fails rather
 * than answering with no link.
 */
const firstOf = (answer: unknown): unknown => (Array.isArray(answer) ? answer[0] : answer);
