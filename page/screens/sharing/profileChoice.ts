// Who sees the user's profile, with the link by which anybody reads it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { LatestRead, type ReadState } from "../../../src/latestRead.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { icon } from "../../elements/icon.ts";
import { profileLinkAddress } from "../../elements/productLinks.ts";
import { segments } from "../../elements/segments.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { ProfileHandle } from "../../model/account/profileHandle.ts";
import { linkRow } from "./linkRow.ts";

export interface ProfileChoiceHost {
  readonly call: CallBackend;
  readonly account: () => string | null;
  readonly name: () => string;
  readonly handle: ProfileHandle;
  readonly inFlotilla: () => boolean;
  readonly blockedCount: () => Promise<number>;
  readonly openProfile: () => void;
  readonly editProfile: () => void;
  readonly openBlocked: () => void;
}

/**
 * shown() starts the reads, template() and link() draw whatever has arrived, and choose() sends a
 * new choice. The values belong to the account in `account`, and shown() drops them when it finds
 * another one.
 */
export class ProfileChoice {
  private readonly host: ProfileChoiceHost;
  private readonly status: StatusLine;
  /**
   * Separate from `status`, so that a message about the link appears under the link and does not
   * lock the choice.
   */
  private readonly linkStatus: StatusLine;
  private readonly isShown: LatestRead<boolean>;
  private readonly blocked: LatestRead<number>;
  /**
   * Whose values the two reads hold; null before the first shown() and after one without an
   * account.
   */
  private account: string | null = null;

  constructor(host: ProfileChoiceHost, changed: () => void) {
    this.host = host;
    this.status = new StatusLine(changed);
    this.linkStatus = new StatusLine(changed);
    this.isShown = new LatestRead(changed);
    this.blocked = new LatestRead(changed);
  }

  get state(): ReadState {
    return this.isShown.state;
  }

  shown(): void {
    const { host, isShown, blocked } = this;
    const account = host.account();
    // Forgetting comes before the early return below, so that one account's answer is not drawn
    // for the next, even when nobody is signed in now or a save is still running.
    if (account !== this.account) for (const read of [isShown, blocked]) read.forget();
    this.account = account;
    // A read begun during a save could answer with the value from before it. If the account is
    // unchanged, the answer of a successful save fills `isShown`; if it has changed, choose()
    // calls shown() again at its end.
    if (account === null || this.status.busy) return;
    void isShown.read(async () => {
      const { data, problem } = await host.call("profile_shown", {});
      if (problem) throw problem;
      // An answer that is neither true nor false counts as a failed read, just like a problem,
      // instead of being drawn as a choice.
      if (typeof data !== "boolean") throw new Error("The answer makes no sense");
      return data;
    });
    void blocked.read(host.blockedCount);
    void host.handle.read();
  }

  left(): void {
    this.status.clear();
    this.linkStatus.clear();
  }

  template(): unknown {
    const { host, blocked } = this;
    const all = this.isShown.value;
    const choices = [
      { value: true, words: t("sharing.you.all") },
      { value: false, words: t("sharing.you.friendsCrew") },
    ];
    const label = t("sharing.you.label");
    const friends = host.inFlotilla() ? "sharing.you.friendsLineFlotilla" : "sharing.you.friendsLine";
    const count = blocked.value;
    // Empty while the count is unknown, separate words for 0, and for 3 the counting text with n =
    // 3.
    const blockedLine =
      count === undefined ? "" : count === 0 ? t("sharing.you.blockedNone") : t("sharing.you.blockedN", { n: count });
    const choose = (value: boolean) => void this.choose(value);
    // Until the value is known no segment is marked and the segments are locked, because marking
    // one would claim a choice that was not read. A save locks them as well.
    return html`
      <h3>${host.name() || t("sharing.you.heading")}</h3>
      <h4>${label}</h4>
      ${segments(label, choices, all ?? null, choose, this.status.busy || all === undefined)}
      ${all === undefined ? nothing : html`<p class="qm-hint">${t(all ? "sharing.you.allLine" : friends)}</p>`}
      ${
        this.state === "failed"
          ? html`<p class="qm-line" role="status">
              ${t("sharing.page.failed")}
              <button type="button" class="qm-link" @click=${() => this.shown()}>${t("sharing.retry")}</button>
            </p>`
          : nothing
      }
      ${this.status.line()}
      <ul class="qm-rows">
        ${row(t("sharing.you.profile"), t("sharing.you.profileSub"), host.openProfile)}
        ${row(t("sharing.you.blocked"), blockedLine, host.openBlocked)}
      </ul>
    `;
  }

  link(): unknown {
    const all = this.isShown.value;
    const { handle, name: nameOf, editProfile } = this.host;
    // The order matters: a hidden profile is told of even while the handle is unread. Undefined
    // means not read yet and draws nothing, whereas null was read and means that there is no
    // handle, which leads to the editor.
    if (all === false) return html`<p class="qm-hint">${t("sharing.links.profileOff")}</p>`;
    if (all === undefined || handle.value === undefined) return nothing;
    // It is chosen there.
    if (handle.value === null) {
      return html`<p>
        <button type="button" class="qm-link" @click=${editProfile}>${t("posts.person.edit")}</button>
      </p>`;
    }
    const name = nameOf();
    const text = t("sharing.links.profileShareText", { name });
    return html`
      ${linkRow(this.linkStatus, t("sharing.links.profile"), { url: profileLinkAddress(handle.value), title: name, text })}
      <p class="qm-hint">${t("sharing.links.profileHint")}</p>
      ${this.linkStatus.line()}
    `;
  }

  /**
   * shown() starts no read while the status is busy, so the reading for a new account waits until
   * runAction() is over.
   */
  private async choose(all: boolean): Promise<void> {
    // Taken before the call, to compare with the account afterwards: an answer for ann must not be
    // set once ben is signed in.
    const { account, isShown } = this;
    await runAction(this.status, { failed: t("sharing.who.saveFailed") }, async () => {
      const { data, problem } = await this.host.call("profile_shown", { p_all: all });
      if (problem) return { ok: false, message: problemWords(problem) };
      if (typeof data !== "boolean") return { ok: false };
      // Sets what the backend answered, not the value that was sent.
      if (account === this.host.account()) isShown.set(data);
      return undefined;
    });
    // Whoever signed in meanwhile was not asked about while this one's choice was sent.
    if (account !== this.host.account()) this.shown();
  }
}

const row = (title: string, line: string, open: () => void) => html`<li>
  <button type="button" class="qm-row qm-menu-row" @click=${open}>
    <span><strong>${title}</strong><span>${line}</span></span>${icon("next")}
  </button>
</li>`;
