// What the user and another sailor are to each other, on that sailor's card: the buttons that change it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { Release } from "../../../storage/listeners.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { FollowsService } from "../../model/friends/followsService.ts";
import type { FriendResult, FriendsService, Relation } from "../../model/friends/friendsService.ts";
import type { Outcome } from "../../model/outcome.ts";
import "./friends.css";

/** Null: not offered. */
export interface RelationServices {
  readonly friends: FriendsService | null;
  readonly follows: FollowsService | null;
  /** Whether this device may tell when that person answers; nothing where that is settled. */
  readonly askToNotify: (name: string) => unknown;
}

/**
 * The type asks for words for each relation, so a new one without its own does not compile.
 */
const WORDS = {
  friend: "social.friends.isFriend",
  asked: "social.friends.sent",
  asking: "social.friends.acceptRequest",
  none: "social.friends.addFriend",
} as const satisfies Record<Relation, string>;

/**
 * Keeps no copy of the relation: each draw asks the services, and a change in either of them calls
 * `changed`. The owner must call `close` when the card goes, or the services keep calling it.
 */
export class RelationControls {
  private readonly services: RelationServices;
  private readonly id: string;
  private readonly name: () => string;
  private readonly changed: () => void;
  private readonly status: StatusLine;
  private readonly releases: readonly Release[];
  /** The request went out from this card. */
  private hasAsked = false;

  /** `changed` draws the card. */
  constructor(services: RelationServices, id: string, name: () => string, changed: () => void) {
    const { friends, follows } = services;
    this.services = services;
    this.id = id;
    this.name = name;
    this.changed = changed;
    this.status = new StatusLine(changed);
    // A service that is null yields undefined here, which becomes an empty list and vanishes, so
    // `close` can call each entry without a check.
    this.releases = [friends?.subscribe(changed), follows?.subscribe(changed)].flatMap((release) => release ?? []);
  }

  /** The other one may have answered meanwhile. */
  read(): void {
    void this.services.friends?.refresh();
  }

  /** The other one waits for an answer, which goes before everything else. */
  get isAsked(): boolean {
    // With no friends service this is false, as undefined is not "asking".
    return this.services.friends?.relation(this.id) === "asking";
  }

  close(): void {
    for (const release of this.releases) release();
  }

  template(): unknown {
    const { friends, follows } = this.services;
    // Without a friends service the relation counts as "none", which leaves the follow button in
    // place. The friend button is tied to the service itself and is not drawn.
    const relation = friends?.relation(this.id) ?? "none";
    const isFollowing = follows?.following(this.id) ?? false;
    // Friends are not offered to follow each other. The question about notifying needs both that
    // the request went out from this card and that it still waits: a request sent earlier does not
    // bring it up, and an answer takes it away.
    return html`<div class="qm-buttons">
        ${
          follows && relation !== "friend"
            ? html`<button
                type="button"
                class="qm-button"
                aria-pressed=${isFollowing}
                ?disabled=${this.status.busy}
                @click=${() => this.toggleFollow(follows, isFollowing)}
              >
                ${isFollowing ? `${t("social.follow.following")} ✓` : t("social.follow.follow")}
              </button>`
            : nothing
        }
        ${
          friends
            ? html`<button
                type="button"
                class=${relation === "asking" ? "qm-button primary" : "qm-button"}
                ?disabled=${this.status.busy}
                @click=${() => this.press(friends, relation)}
              >
                ${t(WORDS[relation])}${relation === "friend" ? " ✓" : ""}
              </button>`
            : nothing
        }
      </div>
      ${this.status.line()}
      ${this.hasAsked && relation === "asked" ? this.services.askToNotify(this.name()) : nothing}`;
  }

  /** Where a tap would end something, the user is asked first. */
  private async toggleFollow(follows: FollowsService, isFollowing: boolean): Promise<void> {
    const name = this.name();
    const yes = t("social.follow.unfollowNamed", { name });
    // Declining leaves everything as it was. Starting to follow needs no question.
    if (isFollowing && !(await confirmDialog({ title: t("social.follow.following"), yes }))) return;
    const failed = t(isFollowing ? "social.follow.unfollowFailed" : "social.follow.failed");
    // Sets the opposite of what the button showed when tapped, not of what holds after the dialog,
    // so a change meanwhile cannot turn an unfollow into a follow.
    await this.run(failed, () => follows.set(this.id, !isFollowing, name));
  }

  /**
   * Acts on the relation that was drawn on the button, so a tap does what its words said even if
   * the relation has changed since.
   */
  private async press(friends: FriendsService, relation: Relation): Promise<void> {
    const { id } = this;
    const name = this.name();
    // Both a request and an answer can end with the two being friends. Then the success message
    // names the new friend; any other outcome passes unchanged.
    const said = async (result: Promise<FriendResult>): Promise<Outcome> => {
      const outcome = await result;
      return outcome.ok && outcome.friends ? { ok: true, message: t("social.friends.nowFriends", { name }) } : outcome;
    };
    if (relation === "none") {
      // The flag is set after the action has ended, so draws during it could not know of it. The
      // call to `changed` below is what brings up the question about notifying. If the request
      // made them friends at once, `template` still leaves the question out.
      this.hasAsked = await this.run(t("social.friends.requestFailed"), () => said(friends.request(id, name)));
      this.changed();
    } else if (relation === "asking") {
      // This button can just accept, hence the fixed true.
      await this.run(t("social.friends.answerFailed"), () => said(friends.answer(id, true)));
    } else if (relation === "asked") {
      const question = { title: t("social.friends.sent"), yes: t("social.friends.cancelRequest") };
      // Closing the dialog leaves the request standing.
      if (!(await confirmDialog({ ...question, no: t("chrome.close") }))) return;
      await this.run(t("social.friends.cancelFailed"), () => friends.cancelRequest(id));
    } else {
      // What remains is "friend": the tap ends the friendship, and the dialog marks that as
      // dangerous.
      const isSure = await confirmDialog({
        title: t("social.friends.removeTitle", { name }),
        lead: t("social.friends.removeLead", { name }),
        yes: t("social.friends.remove"),
        danger: true,
      });
      if (isSure) await this.run(t("social.friends.removeFailed"), () => friends.removeFriend(id));
    }
  }

  /**
   * Shows progress and failure in the card's status line; the result tells `press` whether the
   * request went out.
   */
  private run(failed: string, act: () => Promise<Outcome>): Promise<boolean> {
    return runAction(this.status, { failed }, act);
  }
}
