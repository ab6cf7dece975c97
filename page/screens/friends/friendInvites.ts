// The links that the account makes for new friends, and the camera that reads those of others.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { until } from "lit-html/directives/until.js";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { joinLink, readProductLink } from "../../elements/productLinks.ts";
import { qrImage } from "../../elements/qrImage.ts";
import { runAction, type StatusLine } from "../../elements/statusLine.ts";
import type { FriendInvite } from "../../model/friends/friend.ts";
import type { FriendLinks } from "../../model/friends/friendLinks.ts";
import type { Outcome } from "../../model/outcome.ts";
import { dateHere } from "../../model/timeHere.ts";
import { hasShareSheet, shareLink } from "../../platform/linkShare.ts";
import { CodeScannerView } from "../crew/joining/codeScannerView.ts";

/**
 * The status line comes from outside, so its messages and its `busy` are shared with whoever else
 * uses it.
 */
export interface FriendInvitesParts {
  readonly links: FriendLinks;
  readonly status: StatusLine;
  /**
   * Must lead to a new drawing: the codes and the scanner live in this class, and nothing else
   * tells that they changed.
   */
  readonly changed: () => void;
  /** Takes a friend link that the camera read. */
  readonly onFriendLink: (token: string) => void;
}

/**
 * Keeps two things of its own, the codes that are unfolded and the open scanner, and takes the
 * links from `links`. After changing either, a method calls `changed`; sending, sharing and
 * cancelling run through the shared status line.
 */
export class FriendInvites {
  private readonly parts: FriendInvitesParts;
  /** The codes that show, by their links. */
  private readonly codes = new Map<string, Promise<unknown>>();
  /**
   * Not null exactly while the camera view is open.
   */
  private scanner: CodeScannerView | null = null;

  constructor(parts: FriendInvitesParts) {
    this.parts = parts;
  }

  /**
   * While the status is busy, the buttons that send, share or cancel are disabled. Those for the
   * camera and the codes stay usable, as they ask nothing of the backend.
   */
  template(): unknown {
    const { links, status } = this.parts;
    const { list } = links;
    return html`
      <h3>${t("social.friends.inviteHeading")}</h3>
      <p class="qm-hint">${t("social.friends.inviteLead")}</p>
      <div class="qm-buttons">
        <button type="button" class="qm-button primary" ?disabled=${status.busy} @click=${() => this.send()}>
          ${t("social.friends.sendLink")}
        </button>
        <button type="button" class="qm-button" @click=${() => (this.scanner ? this.stopScan() : this.scan())}>
          ${icon("code")} ${this.scanner ? t("social.scan.stop") : t("social.friends.scan")}
        </button>
      </div>
      ${status.line()} ${this.scanner?.root ?? nothing}
      ${list.length === 0 ? nothing : html`<h4>${t("social.link.open", { n: list.length })}</h4>`}
      <ul class="qm-rows">
        ${repeat(
          list,
          ({ token }) => token,
          (invite) => this.row(invite),
        )}
      </ul>
    `;
  }

  /**
   * Open to the owner of this part, who has to call it when the page is left, or the camera would
   * run on. Does nothing without a scan.
   */
  stopScan(): void {
    if (!this.scanner) return;
    this.scanner.close();
    this.scanner = null;
    this.parts.changed();
  }

  private row(invite: FriendInvite): unknown {
    const { links, status } = this.parts;
    const { token, createdMs, expiresMs } = invite;
    // A promise, perhaps still open, and so truthy as soon as the code is asked for: the link in
    // text shows at once, and `until` adds the picture when it is there.
    const code = this.codes.get(token);
    const toggle = () => {
      // `delete` answers whether there was an entry, so the one call both hides a code that shows
      // and tells that a hidden one is to be made.
      if (!this.codes.delete(token)) this.showCode(token);
      this.parts.changed();
    };
    // Shares a link that exists already; `send` makes a new one first.
    const share = () => runAction(status, { failed: t("social.link.shareFailed") }, () => shareInvite(invite));
    const cancel = () => runAction(status, { failed: t("social.link.revokeFailed") }, () => links.revoke(token));
    return html`<li class="qm-row qm-friend-link">
      <span class="qm-person">
        <strong>${t("social.link.title")}</strong>
        <span class="qm-hint">${t("social.link.made", { made: dateHere(createdMs), expires: dateHere(expiresMs) })}</span>
      </span>
      <div class="qm-buttons">
        <button type="button" class="qm-button" ?disabled=${status.busy} @click=${share}>
          ${t(hasShareSheet() ? "social.link.share" : "social.link.copy")}
        </button>
        <button type="button" class="qm-button" aria-expanded=${code !== undefined} @click=${toggle}>
          ${code ? t("social.link.hideQr") : t("social.link.showQr")}
        </button>
        <button type="button" class="qm-button" ?disabled=${status.busy} @click=${cancel}>
          ${t("social.link.cancel")}
        </button>
      </div>
      ${
        code
          ? html`<div class="qm-friend-code">
              ${until(code, nothing)}<code>${joinLink("friend", token)}</code>
              <p class="qm-hint">${t("social.link.qrCaption")}</p>
            </div>`
          : nothing
      }
    </li>`;
  }

  /**
   * Keeps the promise and not the picture, so that later drawings give `until` the same one and no
   * second image is made. It does not call `changed`; the callers do.
   */
  private showCode(token: string): void {
    // Both outcomes become a template, so a failed image shows as a message in its place and the
    // link beside it can still be used.
    const image = qrImage(joinLink("friend", token)).then(
      (src) => html`<img src=${src} alt=${t("social.link.qrAlt")} />`,
      () => html`<p class="qm-status" data-error>${t("social.link.qrFailed")}</p>`,
    );
    this.codes.set(token, image);
  }

  private send(): Promise<boolean> {
    const { links, status } = this.parts;
    const words = { doing: t("social.link.making"), failed: t("social.link.makeFailed") };
    return runAction(status, words, async () => {
      // Takes `invite` out and leaves the rest as the outcome. Without an invite that rest is the
      // answer, and nothing is shown or shared.
      const { invite, ...outcome } = await links.create();
      if (!invite) return outcome;
      // Whoever stands beside the user reads it there, whatever becomes of the sharing.
      this.showCode(invite.token);
      // Draws the code now and not after the sharing, which may wait long for the user.
      this.parts.changed();
      // If this fails, the action counts as failed although the link was made; it stays in the
      // list and can be shared from its row.
      return shareInvite(invite);
    });
  }

  /**
   * Only a friend's code ends the scan. Another link of the product and a foreign code get
   * different words, and the camera stays on for the next try.
   */
  private scan(): void {
    const scanner = new CodeScannerView((text) => {
      const link = readProductLink(text);
      if (link?.kind === "friend") {
        // Before the link is passed on, so the camera is off when whatever it opens appears.
        this.stopScan();
        this.parts.onFriendLink(link.code);
      } else scanner.say(link ? t("social.scan.notFriend") : t("social.scan.notQuillomarn"), true);
    });
    // Kept before `start`, since `stopScan` in the callback finds the scanner through this field.
    this.scanner = scanner;
    scanner.say(t("social.friends.scanHint"));
    scanner.start();
    this.parts.changed();
  }
}

/**
 * Turns the ways in which sharing can end into an outcome for the status line.
 */
async function shareInvite({ token }: FriendInvite): Promise<Outcome> {
  const words = { title: t("social.link.shareTitle"), text: t("social.link.shareText") };
  const how = await shareLink({ url: joinLink("friend", token), ...words });
  // Only "refused" is a failure.
  if (how === "refused") return { ok: false, message: t("social.link.shareFailed") };
  // Copying leaves nothing to see, so it is confirmed in words; any other end gets an empty
  // message.
  return { ok: true, message: how === "copied" ? t("social.link.copied") : "" };
}
