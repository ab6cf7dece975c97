// Rows of news as the page and the card show them, with the buttons that answer one.
import { html, nothing } from "lit-html";
import { durationText } from "../../src/i18n/dateWords.ts";
import { t } from "../../src/i18n/index.ts";
import { face } from "../elements/photos/face.ts";
import type { Follow } from "../elements/view.ts";
import type { NoticeItem, NoticeKind } from "../model/notices/notice.ts";
import type { NoticesReader } from "../model/notices/noticesReader.ts";
import type { Outcome } from "../model/outcome.ts";
import { answeredWords, boatName, type NewsPicture, type NewsTargets, newsRow, openNews } from "./newsRows.ts";
import "./news.css";

/** Sends the answer to what a notice is about. A refusal carries its words. */
export type NoticeAnswer = (item: NoticeItem, yes: boolean) => Promise<Outcome>;

/**
 * What the rows are drawn from and act on; the page and the card pass the same parts on to their
 * own NewsList.
 */
export interface NewsParts {
  readonly reader: NoticesReader;
  /**
   * A kind without an entry here cannot be answered: a press on its buttons does nothing.
   */
  readonly answers: ReadonlyMap<NoticeKind, NoticeAnswer>;
  readonly targets: NewsTargets;
  /** What else the rows depend on. */
  readonly follows: readonly Follow[];
}

/**
 * The state given to the reader after an answer; answeredWords counts "accepted" as a yes.
 */
const YES = "accepted";
const NO = "declined";

/**
 * Draws single rows and sends their answers. It keeps no items of its own: the owner passes each
 * one in, and `changed` asks the owner to draw again when an answer starts and when it ends.
 */
export class NewsList {
  private readonly parts: NewsParts;
  private readonly changed: () => void;
  /**
   * Ids whose answer is on its way: their buttons are disabled and a second press is dropped.
   */
  private readonly sending = new Set<string>();
  /**
   * The words of the last refusal by id, kept until that notice is answered again.
   */
  private readonly problems = new Map<string, string>();

  constructor(parts: NewsParts, changed: () => void) {
    this.parts = parts;
    this.changed = changed;
  }

  /**
   * The whole row becomes a button if openNews finds a way. The answer buttons stand beside it in
   * the list item and not inside, since HTML allows no button within a button.
   */
  row(item: NoticeItem, isBold: boolean): unknown {
    const { text, sub, note, picture } = newsRow(item);
    const open = openNews(item, this.parts.targets);
    const words = html`
      ${pictureNode(picture)}
      <span class="qm-news-words">
        <span>${text}</span>
        ${sub ? html`<small>${sub}</small>` : nothing}
        ${note ? html`<q>${note}</q>` : nothing}
        ${item.at > 0 ? html`<small>${ageText(item.at)}</small>` : nothing}
      </span>
    `;
    return html`<li class="qm-news" ?data-new=${isBold}>
      ${open ? html`<button type="button" class="qm-row" @click=${open}>${words}</button>` : html`<div class="qm-row">${words}</div>`}
      ${this.answerLine(item)}
    </li>`;
  }

  /**
   * What stands below the row: the use button of a transferred boat, the words of an answer
   * already given, or two buttons while the reader says that the item waits.
   */
  private answerLine(item: NoticeItem): unknown {
    const { id, kind, boat } = item;
    if (kind === "boat_transferred") return this.useLine(item);
    if (!this.parts.reader.isWaiting(item)) {
      const words = answeredWords(item);
      return words === null ? nothing : html`<p class="qm-hint">${words}</p>`;
    }
    // Yes to a photo tag means showing the photo with the boat or on the profile, so its buttons
    // say that; other kinds get accept and decline.
    const isTag = kind === "photo_tag";
    const yes = isTag
      ? boat
        ? t("social.news.showBoat", { boat: boatName(item) })
        : t("social.news.showProfile")
      : t("social.news.accept");
    const no = isTag ? t("social.news.dontShow") : t("social.news.decline");
    const isBusy = this.sending.has(id);
    const button = (words: string, answer: boolean) => html`<button type="button"
      class=${answer ? "qm-button primary" : "qm-button"} ?disabled=${isBusy} @click=${() => this.answer(item, answer)}
    >${words}</button>`;
    // Undefined without a refusal, which lit-html draws as nothing. The status line itself stays
    // in the page, so that a screen reader announces words that appear in it.
    const problem = this.problems.get(id);
    return html`
      <div class="qm-actions">${button(no, false)}${button(yes, true)}</div>
      <p class="qm-status" role="status" data-error>${problem}</p>
    `;
  }

  /** Nobody uses a boat that they did not choose. Of one that came more than once the latest news has the button. */
  private useLine({ id, boat }: NoticeItem): unknown {
    const { reader, targets } = this.parts;
    // find takes the first match, so this relies on the reader's list being newest first.
    const latest = reader.list().find((item) => item.kind === "boat_transferred" && item.boat?.id === boat?.id);
    const use = latest?.id === id ? targets.useBoat?.(boat?.id ?? "") : null;
    if (!use) return nothing;
    return html`<div class="qm-actions">
      <button type="button" class="qm-button primary" @click=${use}>${t("social.news.useBoat")}</button>
    </div>`;
  }

  /**
   * Sends one answer and settles its row: drawn busy at once, then drawn again with the outcome. A
   * rejected send is turned into a refusal, so the id leaves `sending` either way and the buttons
   * work again.
   */
  private async answer(item: NoticeItem, yes: boolean): Promise<void> {
    const send = this.parts.answers.get(item.kind);
    if (!send || this.sending.has(item.id)) return;
    this.sending.add(item.id);
    this.problems.delete(item.id);
    this.changed();
    const outcome = await send(item, yes).catch((error): Outcome => {
      console.warn("news: not answered", error);
      return { ok: false };
    });
    this.sending.delete(item.id);
    if (outcome.ok) {
      this.parts.reader.answered(item.id, yes ? YES : NO);
      // Whoever answered has seen it. Not awaited, so the redraw below does not wait for it.
      void this.parts.reader.markSeen([item.id]);
    } else {
      // A refusal may bring its own words; a send that was rejected has none and gets the general
      // ones.
      this.problems.set(item.id, outcome.message ?? t("social.news.notAnswered"));
      // It may have been answered on another device, or taken back.
      void this.parts.reader.refresh();
    }
    this.changed();
  }
}

/**
 * 59 s is still "just now" and 60 s goes to durationText. A time ahead of this device's clock
 * gives negative seconds, which also read as "just now".
 */
function ageText(at: number): string {
  const seconds = (Date.now() - at) / 1000;
  return seconds < 60 ? t("format.justNow") : t("format.ago", { time: durationText(seconds) });
}

/**
 * A place gets an empty box that is hidden from screen readers. Of the other two a person alone
 * has a name to pass to face.
 */
const pictureNode = (picture: NewsPicture): unknown =>
  picture.is === "place"
    ? html`<span class="qm-news-picture" aria-hidden="true"></span>`
    : face(picture.photo, picture.is === "person" ? picture.name : "", { large: true });
