// The card of a post: what somebody wrote at that spot, and what others can do about it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { MapPost } from "../../../src/social/mapPost.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { openPhotoViewer } from "../../elements/photos/photoViewer.ts";
import { readLine } from "../../elements/readLine.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import type { MapPosts } from "../../model/social/mapPosts.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import { dateHere } from "../../model/timeHere.ts";
import { reportContent } from "../social/reportContent.ts";
import { endLine, eventDay, kindLine, pendingWords, postStanding } from "./postWords.ts";
import "./posts.css";

/**
 * Shows one post in a task panel and carries out what its buttons ask. The card keeps the id, not
 * the post: template() looks the post up at each drawing, so changes reported by the posts or the
 * host's follows appear without opening it again. open() shows what is known at once and read()
 * then fetches the post, unless it is still unsent. Closing goes through the panel, whose close
 * callback clears the card. Liking, removing and discarding share one status line, which also
 * disables their buttons while busy.
 */
export interface PostCardHost {
  readonly tasks: TaskPanel;
  readonly posts: MapPosts;
  /** Comments to the post that were not read yet. */
  readonly unread: (id: string) => number;
  readonly follows: readonly Follow[];
  /** It is looked at now, and lies there. */
  readonly shown: (post: MapPost) => void;
  readonly openPerson: (id: string, name: string) => void;
  readonly message: (person: string) => void;
  readonly openComments: (post: MapPost, way: WayBack) => void;
  /** Opens the form for one that was refused. */
  readonly mend: (post: MapPost) => void;
}

/**
 * Compared with the panel's current task, to tell whether the panel is this card's to rename or
 * close.
 */
const TASK = "post";

export class PostCard {
  private readonly host: PostCardHost;
  private readonly view: View;
  private readonly status: StatusLine;
  /**
   * Null while no post is open. Answers that arrive late are checked against it.
   */
  private id: string | null = null;
  private options: TaskOptions = {};
  /**
   * Matters only while the post can't be found; a post that is found is drawn whatever this says.
   */
  private state: "reading" | "ready" | "failed" = "reading";
  /**
   * The title the panel was last given, so that it is renamed only when the title differs.
   */
  private title = "";

  constructor(host: PostCardHost) {
    this.host = host;
    this.view = new View(() => this.template(), {
      follows: [(changed) => host.posts.onChange(changed), ...host.follows],
    });
    this.view.root.className = "qm-post-card";
    this.view.close();
    this.status = new StatusLine(() => this.view.draw());
    // close() only asks the panel to close; the clearing happens here.
    host.tasks.onClose(TASK, () => this.left());
  }

  get openId(): string | null {
    return this.id;
  }

  open(id: string, options: TaskOptions = {}): void {
    const post = this.host.posts.find(id);
    this.id = id;
    this.options = options;
    this.state = post ? "ready" : "reading";
    // Set before drawing. template() compares against it and would otherwise rename a panel that
    // may still show the previous post.
    this.title = titleOf(post);
    this.status.clear();
    this.view.open();
    this.view.drawNow();
    // Repeats this very call, with the same id and options.
    const again = () => this.open(id, options);
    this.host.tasks.open(TASK, this.title, [this.view.root], { ...options, again });
    if (post) this.host.shown(post);
    // An unsent post is not read. For a post already found the argument is false, since shown()
    // was told of it just above and must not hear of it twice.
    if (!post?.pending) void this.read(post === null);
  }

  close(): void {
    // Leaves the panel alone when another task has taken it over.
    if (this.id !== null && this.host.tasks.current === TASK) this.host.tasks.close();
  }

  private async read(isFirst: boolean): Promise<void> {
    const { id, host } = this;
    if (id === null) return;
    // Only without a post to show: a known one stays on the card while it is read afresh.
    if (!host.posts.find(id)) this.state = "reading";
    this.view.draw();
    const post = await host.posts.readOne(id);
    // Another post was opened, or the card closed, during the wait: this answer belongs to
    // neither.
    if (id !== this.id) return;
    // Null is not a failure. The state becomes ready, and without a post template() goes to the
    // branch that holds the words for a post that is gone.
    this.state = post === "failed" ? "failed" : "ready";
    this.view.draw();
    if (isFirst && post !== null && post !== "failed") host.shown(post);
  }

  private left(): void {
    this.id = null;
    this.view.close();
  }

  private template(): unknown {
    const post = this.id === null ? null : this.host.posts.find(this.id);
    const title = titleOf(post);
    // A post opened before it was read starts under the general title; its own one replaces that
    // once it is found.
    if (title !== this.title && this.host.tasks.current === TASK) this.host.tasks.panel.show(title);
    this.title = title;
    if (!post) {
      const words = {
        reading: t("social.following.reading"),
        failed: t("posts.readOneFailed"),
        none: t("posts.gone"),
      };
      // Trying again passes true, because shown() has not been told of this post yet.
      return readLine(this.state, 0, words, () => void this.read(true));
    }
    // One moment for all dates of a drawing, so they can't disagree around midnight.
    const now = Date.now();
    const { body, photo, eventAt, pending, mine, kind } = post;
    const isLive = postStanding(post) === "live";
    const view = () => openPhotoViewer({ title: post.title, start: 0, photos: () => (photo ? [photo] : []) });
    return html`
      <p class="qm-line" data-least>${kindLine(post)}</p>
      ${eventAt === null ? nothing : html`<p><b>${t("posts.eventOn", { date: eventDay(eventAt, now) })}</b></p>`}
      ${body ? html`<p class="qm-post-words">${body}</p>` : nothing} ${photoStrip(photo ? [photo] : [], view)}
      ${this.authorRow(post, now)} ${mine && isLive ? html`<p class="qm-hint">${endLine(post, now)}</p>` : nothing}
      ${pending ? html`<p class="qm-line" role="status">${pendingWords(pending)}</p>` : nothing}
      ${pending ? this.unsentActions(post) : this.actions(post)} ${this.status.line()}
      ${kind === "warning" && !mine ? html`<p class="qm-hint">${t("posts.warningFoot")}</p>` : nothing}
    `;
  }

  private authorRow({ author, createdAt, mine, pending }: MapPost, now: number): unknown {
    const posted = t("posts.posted", { date: dateHere(createdAt, now) });
    // Own posts and those without an author get a plain line with the date, or nothing while
    // unsent. Others get a row that opens the person.
    if (mine || !author) return pending ? nothing : html`<p class="qm-line">${posted}</p>`;
    const { id, name, photo } = author;
    return personRow({ name, photo, sub: posted, open: () => this.host.openPerson(id, name) });
  }

  /**
   * Deleting is offered in every pending state, sending again only after a failure. That goes
   * through the form, not straight from here.
   */
  private unsentActions(post: MapPost): unknown {
    const mend = () => this.host.mend(post);
    return html`<div class="qm-buttons">
      ${
        post.pending?.state === "failed"
          ? html`<button type="button" class="qm-button primary" @click=${mend}>${t("posts.sendAgain")}</button>`
          : nothing
      }
      <button type="button" class="qm-button" ?disabled=${this.status.busy} @click=${() => this.deleteUnsent(post)}>
        ${t("posts.delete")}
      </button>
    </div>`;
  }

  private actions(post: MapPost): unknown {
    const { host, status } = this;
    const { id, author, mine, liked, likes, comments } = post;
    const isLive = postStanding(post) === "live";
    const unread = host.unread(id);
    const like = () =>
      runAction(status, { failed: t("posts.notDone") }, () => host.posts.like(id, !liked)).then(() => undefined);
    // Coming back from the comments opens this post anew, with the options it had.
    const way = { back: () => this.open(id, this.options), backFrom: () => t("socialCore.post") };
    return html`<div class="qm-buttons">
      <button type="button" class="qm-button" aria-pressed=${liked} ?disabled=${status.busy} @click=${like}>
        ${t(liked ? "posts.unlike" : "posts.like")}${likes > 0 ? html` ♥ ${likes}` : nothing}
      </button>
      <button type="button" class="qm-button" @click=${() => host.openComments(post, way)}>
        ${t("posts.comments", { n: comments })}${unread > 0 ? html` <b class="qm-count">${unread}</b>` : nothing}
      </button>
      ${
        mine || !author
          ? nothing
          : html`<button type="button" class="qm-button" @click=${() => host.message(author.id)}>
                ${t("posts.messageAuthor", { name: author.name })}
              </button>
              <button type="button" class="qm-button" @click=${() => this.report(post)}>${t("posts.reportPost")}</button>`
      }
      ${
        mine && isLive
          ? html`<button type="button" class="qm-button danger" ?disabled=${status.busy} @click=${() => this.remove(post)}>
              ${t("posts.remove")}
            </button>`
          : nothing
      }
    </div>`;
  }

  private report({ id, author, photo }: MapPost): void {
    void reportContent("post", id, t("posts.thisPost"), {
      ...(author && { person: { userId: author.id, name: author.name } }),
      photo: photo !== null,
    });
  }

  /**
   * The question mentions comments only when there are some. Unlike deleteUnsent(), this leaves
   * the card open afterwards.
   */
  private async remove({ id, comments }: MapPost): Promise<void> {
    const isSure = await confirmDialog({
      title: t("posts.removeTitle"),
      lead: t(comments > 0 ? "posts.removeLeadComments" : "posts.removeLead"),
      ...{ yes: t("posts.remove"), danger: true },
    });
    if (isSure) await runAction(this.status, { failed: t("posts.notRemoved") }, () => this.host.posts.close(id));
  }

  private async deleteUnsent({ id }: MapPost): Promise<void> {
    const isSure = await confirmDialog({
      ...{ title: t("posts.deleteUnsentTitle"), lead: t("posts.deleteUnsentLead") },
      ...{ yes: t("posts.delete"), danger: true },
    });
    if (!isSure) return;
    // discard() answers with the bare result, which is wrapped here in the shape runAction
    // expects.
    const isDone = await runAction(this.status, { failed: t("posts.notDone") }, async () => ({
      ok: await this.host.posts.discard(id),
    }));
    // The card may have moved on to another post during the question or the deletion, and that one
    // must stay open.
    if (isDone && this.id === id) this.close();
  }
}

/**
 * With `||` an empty title falls back to the general word too, not just a missing post.
 */
const titleOf = (post: MapPost | null): string => post?.title || t("socialCore.post");
