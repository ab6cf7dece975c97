// The account's news: all of them on a page, the newest on a card.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../src/i18n/index.ts";
import { View } from "../elements/view.ts";
import type { NoticeItem } from "../model/notices/notice.ts";
import { NewsList, type NewsParts } from "./newsList.ts";

const CARD_ROWS = 3;
/**
 * Handed to refresh as the least gap, since scrolling can bring the card on and off the screen
 * many times.
 */
const CARD_GAP_MS = 30_000;

/**
 * Shows the whole list in two sections, the waiting ones first, and marks what it shows as seen.
 * take() runs whenever the reader tells of a change and once more after the opening refresh. It
 * must note what is new before marking it seen, or the rows would lose their bold.
 */
export class NewsPage {
  private readonly parts: NewsParts;
  private readonly view: View;
  readonly root: HTMLElement;
  private readonly list: NewsList;
  /** Those that waited when the page was drawn stay where they are, though they were answered. */
  private readonly pinned = new Set<string>();
  /**
   * Ids that were unread when the page met them. Rows are bold by this set and not by `read`,
   * because the page marks them seen at once.
   */
  private readonly bold = new Set<string>();
  /**
   * Until the first refresh is done nothing is pinned: the list read before may still show as
   * waiting what was since answered on another device.
   */
  private isOpening = true;

  constructor(parts: NewsParts) {
    this.parts = parts;
    const { reader } = parts;
    this.view = new View(() => this.template(), {
      follows: [
        (changed) =>
          reader.subscribe(() => {
            // Before the redraw, so that the drawing already finds the new ids in `bold` and
            // `pinned`.
            this.take();
            changed();
          }),
        ...parts.follows,
      ],
    });
    this.root = this.view.root;
    this.list = new NewsList(parts, () => this.view.draw());
    // Takes once more by itself, because the runs of take() during the opening pinned nothing.
    void reader.refresh().then(() => {
      this.isOpening = false;
      this.take();
      this.view.draw();
    });
  }

  close(): void {
    this.view.close();
  }

  /** What shows is seen. While the page opens it still shows what was read before. */
  private take(): void {
    const { reader } = this.parts;
    const unread = reader.list().filter(({ read }) => !read);
    for (const { id } of unread) this.bold.add(id);
    if (!this.isOpening) {
      for (const item of reader.list()) if (reader.isWaiting(item)) this.pinned.add(item.id);
    }
    void reader.markSeen(unread.map(({ id }) => id));
  }

  private template(): unknown {
    const items = this.parts.reader.list();
    if (items.length === 0) return newsStatusLine(this.parts.reader);
    // An item that was just answered no longer waits but is pinned, so it stays in the first
    // section instead of jumping away from under the finger.
    const isFirst = (item: NoticeItem) => this.pinned.has(item.id) || this.parts.reader.isWaiting(item);
    return html`
      ${this.section(t("social.news.waiting"), items.filter(isFirst))}
      ${this.section(
        t("social.news.earlier"),
        items.filter((item) => !isFirst(item)),
      )}
    `;
  }

  /**
   * Rows are keyed by id, so a row's elements go with its notice when the order changes. A section
   * without items leaves out its heading too.
   */
  private section(title: string, items: readonly NoticeItem[]): unknown {
    if (items.length === 0) return nothing;
    return html`<section>
      <h3>${title}</h3>
      <ul class="qm-rows">
        ${repeat(
          items,
          ({ id }) => id,
          (item) => this.list.row(item, this.bold.has(item.id)),
        )}
      </ul>
    </section>`;
  }
}

/** A short list that stays as it was first drawn while it is on the screen. */
export class NewsCard {
  private readonly parts: NewsParts;
  private readonly view: View;
  readonly root: HTMLElement;
  private readonly list: NewsList;
  private readonly openAll: () => void;
  private readonly watcher: IntersectionObserver;
  /**
   * The ids held since the card came on the screen; null until it is drawn there with news. The
   * items themselves are looked up at each draw, so a changed state still shows.
   */
  private order: readonly string[] | null = null;
  private isOnScreen = false;

  constructor(parts: NewsParts, openAll: () => void) {
    this.parts = parts;
    this.openAll = openAll;
    this.view = new View(() => this.template(), {
      follows: [(changed) => parts.reader.subscribe(changed), ...parts.follows],
    });
    this.root = this.view.root;
    this.list = new NewsList(parts, () => this.view.draw());
    // One call may carry several changes; the last entry is the latest.
    this.watcher = new IntersectionObserver((entries) => this.seen(entries.at(-1)?.isIntersecting ?? false));
    this.watcher.observe(this.root);
  }

  /**
   * The observer goes first, so that it cannot ask a closed view to draw.
   */
  close(): void {
    this.watcher.disconnect();
    this.view.close();
  }

  /**
   * Coming on or going off the screen drops the held order, so the next draw takes the newest
   * again. A report that changes nothing is ignored, such as the observer's first one for a card
   * that is out of view.
   */
  private seen(isOnScreen: boolean): void {
    if (isOnScreen === this.isOnScreen) return;
    this.isOnScreen = isOnScreen;
    this.order = null;
    if (isOnScreen) void this.parts.reader.refresh({ minGapMs: CARD_GAP_MS });
    this.view.draw();
  }

  private template(): unknown {
    const items = this.parts.reader.list();
    const newest = items.slice(0, CARD_ROWS).map(({ id }) => id);
    // An empty list is not held: with [] as the order, news that arrive a moment later would not
    // show.
    if (this.isOnScreen && this.order === null && newest.length > 0) this.order = newest;
    // With a, b and c held, a new d on top and b gone from the list, the card shows a and c. d
    // waits until the card next comes on the screen.
    const shown = (this.order ?? newest).flatMap((id) => items.find((item) => item.id === id) ?? []);
    const unseen = this.parts.reader.unseen();
    return html`<section class="qm-news-card">
      <h3>${t("social.news.title")}</h3>
      ${shown.length === 0 ? newsStatusLine(this.parts.reader) : nothing}
      <ul class="qm-rows">
        ${repeat(
          shown,
          ({ id }) => id,
          (item) => this.list.row(item, !item.read),
        )}
      </ul>
      <button type="button" class="qm-link" @click=${this.openAll}>
        ${t("social.news.all")} ${unseen > 0 ? html`<b>${unseen}</b>` : nothing}
      </button>
    </section>`;
  }
}

/** In place of news: they are being read, could not be read, or there are none. */
function newsStatusLine(reader: NewsParts["reader"]): unknown {
  // A state other than "read" and "failed" counts as still reading. The button to try again comes
  // with a failure alone.
  const { state } = reader;
  if (state === "read") return html`<p class="qm-line">${t("social.news.empty")}</p>`;
  if (state !== "failed") return html`<p class="qm-line" role="status">${t("social.news.reading")}</p>`;
  return html`<p class="qm-line" role="status">
    ${t("social.news.failed")}
    <button type="button" class="qm-link" @click=${() => reader.refresh()}>${t("social.news.retry")}</button>
  </p>`;
}
