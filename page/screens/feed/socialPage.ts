// The page that gathers what goes on among sailors: the own boat, the crew, messages, news, and what is nearby.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { boatShareLine, boatWords } from "../../../src/social/sharingWords.ts";
import { icon } from "../../elements/icon.ts";
import { boatFace } from "../../elements/photos/boatFace.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import type { Follow } from "../../elements/view.ts";
import type { ownBoatShare } from "../../model/boats/ownBoatShare.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { type FeedHost, FeedList } from "./feedList.ts";
import "./feed.css";

/**
 * Puts together the Social page from what its host supplies. Signed out, it offers the sign-in and
 * the crew; signed in, it adds the person, the boat, messages, news and the feed. menuPage hands
 * the menu a template, the sources that make it redraw, and a callback for leaving. News and feed
 * are made at the first signed-in drawing: leaving closes the news but keeps the feed, with its
 * mode and number of rows.
 */
export interface SocialPageHost extends Omit<FeedHost, "ownBoat"> {
  /** Null: nobody is signed in. */
  readonly you: () => { readonly name: string; readonly photo: string | null } | null;
  readonly ownBoat: () => ReturnType<typeof ownBoatShare>;
  readonly crewLine: () => string;
  /** The newest conversations; null while there are none. */
  readonly messages: () => unknown | null;
  readonly unreadMessages: () => number;
  /** Ask something under the boat; nothing while there is nothing to ask. */
  readonly questions: () => unknown;
  /** A short list of news, for as long as the page is open. */
  readonly openNews: () => { readonly root: HTMLElement; close(): void };
  readonly follows: readonly Follow[];
  /** Null where nothing can be written. */
  readonly write: (() => void) | null;
  readonly signIn: () => void;
  readonly openYou: () => void;
  readonly openSharing: () => void;
  readonly retryBoat: () => void;
  readonly addBoat: () => void;
  readonly openCrew: () => void;
  readonly openMessages: () => void;
}

export const SOCIAL_PAGE = "social";

export class SocialPage {
  private readonly host: SocialPageHost;
  /**
   * Does nothing until the menu hands over the real callback. The feed is given a function that
   * reads this field, so it reaches the newest one although it was made only once.
   */
  private changed = () => {};
  /**
   * Open from the first signed-in drawing until the page is left.
   */
  private news: ReturnType<SocialPageHost["openNews"]> | null = null;
  /** Who comes back from one of its rows finds it as it was. */
  private feed: FeedList | null = null;

  constructor(host: SocialPageHost) {
    this.host = host;
  }

  /**
   * Each read builds a new description, but what the page remembers lies in this object, so all
   * descriptions share it.
   */
  get menuPage(): MenuPage {
    const { follows } = this.host;
    return {
      ...{ name: SOCIAL_PAGE, icon: "people", titleKey: "anchorConsole.social", hasOwnButton: true },
      summary: () => "",
      template: () => html`${this.host.you() ? this.signedIn() : this.signedOut()}`,
      follows: [
        (changed) => {
          // The feed changes through its own buttons and through scrolling, and this is its way to
          // ask for a drawing. There is nothing to stop afterwards, so the returned function is
          // empty and the callback stays in the field.
          this.changed = changed;
          return () => {};
        },
        ...follows,
      ],
      // The news is held only for the visit and must be closed here. Setting it to null makes the
      // next signed-in drawing open it again; without that the closed one would be shown.
      left: () => {
        this.news?.close();
        this.news = null;
      },
    };
  }

  /**
   * The crew row stays here too, since it is reached without signing in. Neither news nor feed is
   * made on this path.
   */
  private signedOut(): unknown {
    const { openCrew, crewLine, signIn } = this.host;
    return html`
      <p>${t("social.page.signedOut")}</p>
      <div class="qm-actions">
        <button type="button" class="qm-button primary" @click=${signIn}>${t("social.page.signIn")}</button>
      </div>
      <ul class="qm-rows"><li>${crewRow(crewLine(), openCrew)}</li></ul>
    `;
  }

  private signedIn(): unknown {
    const { host } = this;
    // Both are made once and then reused. A new FeedList at each drawing would fall back to
    // "nearby" and its first 20 rows, and a new list of news would leave the former one open.
    this.feed ??= new FeedList(host, () => this.changed());
    this.news ??= host.openNews();
    const you = host.you();
    // The host is asked anew, so the answer may be null as far as the types know; then no row of
    // the person is drawn.
    const row = you && personRow({ ...you, sub: t("social.page.you.sub"), open: host.openYou });
    return html`
      <div>
        <div class="qm-social-you">
          ${row}
          ${
            host.write
              ? html`<button type="button" class="qm-button primary" @click=${host.write}>${t("social.page.post")}</button>`
              : nothing
          }
        </div>
        <ul class="qm-rows">
          <li>${this.boatRow()}</li>
          <li>${crewRow(host.crewLine(), host.openCrew)}</li>
        </ul>
      </div>
      ${this.messages()} ${this.news.root} ${this.feed.template()}
    `;
  }

  private boatRow(): unknown {
    const { ownBoat, openSharing, addBoat, retryBoat, questions } = this.host;
    const boat = ownBoat();
    // Without a boat the row offers to add one and ends here, so the questions about a boat are
    // not asked.
    if (!boat) {
      return html`<button type="button" class="qm-row" @click=${addBoat}>
        ${boatFace(null)}
        <span class="qm-person"
          ><strong>${t("social.page.addBoat")}</strong><span class="qm-hint">${t("social.page.addBoat.sub")}</span></span
        >${icon("next")}
      </button>`;
    }
    const { name, cover, state } = boat;
    // The state's kind goes into data-share for the styles. The link to try again stands after the
    // button and not in it, because a button may not hold another one. The age in the line is
    // reckoned at each drawing.
    return html`<button type="button" class="qm-row" data-share=${state.k} @click=${openSharing}>
        ${boatFace(cover)}
        <span class="qm-person"
          ><strong>${boatWords(name).first}</strong
          ><span class="qm-hint">${boatShareLine(state, name, Date.now())}</span></span
        >${icon("next")}
      </button>
      ${
        state.k === "failed"
          ? html`<p class="qm-line">
              <button type="button" class="qm-link" @click=${retryBoat}>${t("social.page.retry")}</button>
            </p>`
          : nothing
      }
      ${questions()}`;
  }

  /**
   * The line about having no messages appears only when the host gives null or nothing. The number
   * of unread ones is left out at zero.
   */
  private messages(): unknown {
    const { messages, openMessages, unreadMessages } = this.host;
    const unread = unreadMessages();
    return html`<section class="qm-social-messages">
      <h3>${t("social.page.messages")}</h3>
      ${messages() ?? html`<p class="qm-line">${t("social.page.noMessages")}</p>`}
      <p>
        <button type="button" class="qm-link" @click=${openMessages}>${t("social.page.allMessages")}</button>
        ${unread > 0 ? html`<b class="qm-count">${unread}</b>` : nothing}
      </p>
    </section>`;
  }
}

/**
 * Used by both the signed-in and the signed-out page. As a constant it must be set before it is
 * called, which holds because the page is drawn after the module has loaded.
 */
const crewRow = (line: string, open: () => void): unknown => html`<button type="button" class="qm-row" @click=${open}>
  <span class="qm-face" data-large aria-hidden="true">${icon("people")}</span>
  <span class="qm-person"><strong>${t("social.page.crew")}</strong><span class="qm-hint">${line}</span></span>${icon("next")}
</button>`;
