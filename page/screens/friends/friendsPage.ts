// The page of the account's friends: where each is, who was asked, and how to invite more.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import type { LiveBoat } from "../../../src/social/liveBoat.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { BackendError } from "../../backend/backendError.ts";
import { problemKind } from "../../backend/backendProblem.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import { readLine } from "../../elements/readLine.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { Follow } from "../../elements/view.ts";
import type { Friend, FriendRequest } from "../../model/friends/friend.ts";
import type { FriendsService } from "../../model/friends/friendsService.ts";
import { dateHere } from "../../model/timeHere.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { friendLine } from "./aboardLine.ts";
import { FriendInvites } from "./friendInvites.ts";
import "./friends.css";

/**
 * What the page needs from outside: the friends and boats it draws, and where to go when a tap
 * leads off the page.
 */
export interface FriendsPageHost {
  readonly friends: FriendsService;
  /** Those that the account sees now. */
  readonly boats: () => readonly LiveBoat[];
  /**
   * Handed on among the page's follows, so that the lines telling who is aboard what are drawn
   * again when the boats change.
   */
  readonly onBoats: Follow;
  readonly openPerson: (id: string, name: string) => void;
  readonly openNews: () => void;
  readonly signIn: () => void;
  readonly onFriendLink: (token: string) => void;
}

/** Four questions each time. Whoever asks or answers is in the news before. */
const READ_MS = 300_000;

/**
 * Draws from the friends service and keeps no copy of its lists. The status line and the invites
 * both tell `changed`, and the first follow of `menuPage` carries that to whoever shows the page.
 */
export class FriendsPage {
  private readonly host: FriendsPageHost;
  private readonly changed = new Listeners<void>();
  private readonly status = new StatusLine(() => this.changed.tell());
  private readonly invites: FriendInvites;

  constructor(host: FriendsPageHost) {
    this.host = host;
    const { friends, onFriendLink } = host;
    // The invites share the page's status line. While one of their actions keeps it busy, the
    // buttons that cancel a sent request are disabled too.
    this.invites = new FriendInvites({
      ...{ links: friends.links, status: this.status, onFriendLink },
      changed: () => this.changed.tell(),
    });
  }

  get menuPage(): MenuPage {
    const { friends, onBoats } = this.host;
    // Each read of the getter makes a new object, but all of them work on the same status, invites
    // and listeners.
    return {
      ...{ name: "friends", under: "profile", icon: "people", titleKey: "social.friends.heading" },
      summary: () => summaryOf(friends),
      template: () => this.template(),
      follows: [
        (changed) => this.changed.add(changed),
        (changed) => friends.subscribe(changed),
        onBoats,
        () => this.readOn(),
      ],
      // Reads at once, because the timer in `readOn` first fires after a whole interval.
      opened: () => void friends.refresh(),
      // A camera scan must not go on behind another page, and an old message must not greet the
      // next visit.
      left: () => {
        this.invites.stopScan();
        this.status.clear();
      },
    };
  }

  /** Nobody is told when a friendship ends. */
  private readOn(): () => void {
    // A hidden page skips its turn and does not make up for it: after it is shown again, the next
    // read by this timer may be up to five minutes away.
    const read = () => document.visibilityState === "visible" && void this.host.friends.refresh();
    const timer = setInterval(read, READ_MS);
    // Whoever follows must call this on leaving, or the reads go on without a page.
    return () => clearInterval(timer);
  }

  private template(): TemplateResult {
    const { friends, openNews } = this.host;
    const lead = html`<p class="qm-hint">${t("social.friends.lead")}</p>`;
    // Without an account neither the lists nor the invites are drawn, just the lead and the way to
    // sign in.
    if (!friends.isSignedIn) return html`${lead} ${this.signInLine(t("social.signInFirst"))}`;
    const { requestsIn, requestsOut, state } = friends;
    // Sent requests are shown once the read is complete. With one request sent and no friends, the
    // friends part is left out, so "No friends yet" does not stand above the name of somebody just
    // asked.
    const isAsking = state === "ready" && requestsOut.length > 0;
    return html`
      ${lead}
      ${
        requestsIn.length > 0
          ? html`<p class="qm-line">
              ${t("social.friends.waiting", { n: requestsIn.length })}
              <button type="button" class="qm-link" @click=${openNews}>${t("social.friends.openNews")}</button>
            </p>`
          : nothing
      }
      ${isAsking && friends.list.length === 0 ? nothing : this.friends()}
      ${
        isAsking
          ? html`<h3>${t("social.friends.sentHeading")}</h3>
              <ul class="qm-rows">
                ${repeat(
                  requestsOut,
                  ({ userId }) => userId,
                  (request) => this.sentRow(request),
                )}
              </ul>`
          : nothing
      }
      ${this.invites.template()}
    `;
  }

  private friends(): unknown {
    const { friends } = this.host;
    // One moment for the whole list, so that the ages in its rows agree with each other.
    const now = Date.now();
    return html`<ul class="qm-rows">
        ${repeat(
          friends.list,
          ({ userId }) => userId,
          (friend) => this.friendRow(friend, now),
        )}
      </ul>
      ${this.readNote()}`;
  }

  private readNote(): unknown {
    const { friends } = this.host;
    const { state, failure, list } = friends;
    const failed = t("social.friends.readFailed");
    // Retrying cannot help a session that is no longer accepted, so this failure offers signing in
    // where the others offer a retry.
    if (state === "failed" && failure instanceof BackendError && problemKind(failure) === "auth") {
      return this.signInLine(failed);
    }
    const words = { reading: t("social.friends.reading"), failed, none: t("social.friends.none") };
    // The length goes along because an empty list and a filled one need different words in the
    // same state.
    return readLine(state, list.length, words, () => void friends.refresh());
  }

  private signInLine(words: string): unknown {
    return html`<p class="qm-line">
      ${words} <button type="button" class="qm-link" @click=${this.host.signIn}>${t("social.signIn")}</button>
    </p>`;
  }

  private friendRow({ userId, name }: Friend, now: number): unknown {
    const { boats, openPerson } = this.host;
    // The boats are asked for at each draw, not kept, so the line fits what the account sees now.
    const sub = friendLine(userId, boats(), now);
    return html`<li>${personRow({ name, photo: null, sub, open: () => openPerson(userId, name) })}</li>`;
  }

  private sentRow({ userId, name, photo, atMs }: FriendRequest): unknown {
    const { friends, openPerson } = this.host;
    const sub = t("social.friends.sentOn", { date: dateHere(atMs) });
    // A failure is told in the shared status line, which also blocks a second cancel while this
    // one runs.
    const cancel = () =>
      runAction(this.status, { failed: t("social.friends.cancelFailed") }, () => friends.cancelRequest(userId));
    // The visible word on the button is the same in each row, so its label adds the name for those
    // who hear the page.
    return html`<li class="qm-friend-sent">
      ${personRow({ name, photo, sub, open: () => openPerson(userId, name) })}
      <button
        type="button"
        class="qm-button"
        aria-label=${`${t("social.friends.cancelRequest")}: ${name}`}
        ?disabled=${this.status.busy}
        @click=${cancel}
      >
        ${t("social.friends.cancel")}
      </button>
    </li>`;
  }
}

/** Friends that were not read yet are not told as none. */
function summaryOf({ list, requestsIn, state }: FriendsService): string {
  // Friends already in the list are counted in any state. An empty list gives "None" after a
  // complete read and no words while reading or after a failure.
  const n = list.length;
  const none = state === "ready" ? t("posts.person.friendsNone") : "";
  const count = n > 0 ? t("posts.person.friendsCount", { n }) : none;
  const requests = requestsIn.length > 0 ? t("posts.person.requests", { n: requestsIn.length }) : "";
  // Empty parts are dropped, so the separator stands just between two that say something: one
  // friend and no requests gives "1 friend".
  return [count, requests].filter(Boolean).join(" · ");
}
