// One entry of a sailor's log: from when it waits on the device until it is deleted.
import { html, nothing } from "lit-html";
import type { LatLon } from "../../../src/geo.ts";
import { num, t } from "../../../src/i18n/index.ts";
import { type LogEntry, logEntryTitle, type UnsentLogEntry } from "../../../src/social/logbookEntry.ts";
import type { TagChoices } from "../../../src/social/tagChoices.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../elements/photos/photoViewer.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { logLikes } from "../../model/likes.ts";
import { logReads } from "../../model/social/logReads.ts";
import { logWrites } from "../../model/social/logWrites.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import { dateTimeHere } from "../../model/timeHere.ts";
import { TagStrip } from "../photoTags/tagStrip.ts";
import { reportContent } from "../social/reportContent.ts";
import { askDrop, sendingLine } from "./logRows.ts";

/**
 * What the card can't do by itself. The stores for reading, writing and likes are imported
 * directly instead.
 */
export interface LogEntryCardHost {
  readonly tasks: TaskPanel;
  readonly openPerson: (id: string, name: string) => void;
  readonly openBoat: (id: string, name: string, way: WayBack) => void;
  readonly edit: (entry: LogEntry) => void;
  readonly openComments: (id: string, way: WayBack) => void;
  /** Comments that were not read yet. */
  readonly unread: (id: string) => number;
  /**
   * Further sources whose changes redraw the card, such as the one behind `unread`.
   */
  readonly follows: readonly Follow[];
  /** Whom the user may tag in the photos of an own entry; null where nobody is tagged. */
  readonly tagChoices: ((entry: LogEntry) => Promise<TagChoices>) | null;
  /** Shows where it was written; null: nowhere. */
  readonly showSpot: (at: LatLon | null) => void;
}

/**
 * The same key opens the task and hears of its closing.
 */
const TASK = "log-entry";
const NO_CHOICES = Promise.resolve<TagChoices>({ people: [], boats: [] });

/**
 * Shows one entry at a time, named by `id`. The content comes from `sent` while the entry is on
 * its way, and from `logReads` afterwards; the card keeps no copy of what was read. Work that
 * waits compares its id with `this.id` when it comes back, because another entry may have been
 * opened meanwhile.
 */
export class LogEntryCard {
  private readonly host: LogEntryCardHost;
  private readonly view: View;
  private readonly status = new StatusLine(() => this.view.draw());
  /**
   * Null while the card is closed; late answers then find no match and are dropped.
   */
  private id: string | null = null;
  /**
   * Kept to reopen the entry in the same way, and to know where closing leads.
   */
  private options: TaskOptions = {};
  /**
   * How the last reading went, not whether there is something to show: an entry that `logReads`
   * has already is drawn in each of these states.
   */
  private state: "reading" | "ready" | "failed" = "reading";
  /** As it was on its way: it stands until the backend's own answer has come. */
  private sent: UnsentLogEntry | null = null;
  /**
   * Whether a change of this entry was waiting at the last look. Going from true to false is the
   * sign to read again.
   */
  private hadChange = false;
  /** Takes back the question whether to delete the entry that was shown before. */
  private question = new AbortController();

  constructor(host: LogEntryCardHost) {
    this.host = host;
    // The writes don't pass `changed` on like the others: `sendingChanged` has to update `sent`
    // and `hadChange` before it draws.
    this.view = new View(() => this.template(), {
      follows: [
        (changed) => logReads.onChange(changed),
        (changed) => logLikes.onChange(changed),
        (changed) => profileCards.onChange(changed),
        () => logWrites.onChange(() => this.sendingChanged()),
        ...host.follows,
      ],
    });
    this.view.root.className = "qm-log-card";
    this.view.close();
    // Runs however the panel closes the task. Clearing `id` makes readings that are under way drop
    // their result, and the spot goes from the chart.
    host.tasks.onClose(TASK, () => {
      this.question.abort();
      this.id = null;
      this.view.close();
      host.showSpot(null);
    });
  }

  /** One that still waits on this device, or one that the backend has. */
  open(id: string, options: TaskOptions = {}): void {
    const { tasks, showSpot } = this.host;
    // Opening any entry, also the same one again, takes back an open question. A controller that
    // was aborted stays so, hence the new one.
    this.question.abort();
    this.question = new AbortController();
    this.id = id;
    this.options = options;
    this.state = "reading";
    this.sent = unsentOf(id);
    this.hadChange = logWrites.changeOf(id) !== null;
    this.status.clear();
    this.view.open();
    // Drawn before the panel gets the root, so it doesn't receive the content of the previous
    // entry.
    this.view.drawNow();
    const again = () => this.open(id, options);
    tasks.open(TASK, () => t("boatPage.log.entry"), [this.view.root], { ...options, again });
    // From the waiting entry, else from what was read before. When neither has a position this
    // clears the old spot, and `read` shows the right one later.
    showSpot(this.sent ? spotOf(this.sent) : (logReads.entry(id)?.at ?? null));
    // One that waits here has nothing to be read yet; `sendingChanged` starts the reading once it
    // has left the queue.
    if (!this.sent) void this.read();
  }

  /** From what is opened from this entry. */
  private get wayBack(): WayBack {
    // Holds the id and options of this moment, so the way back leads to this entry even if the
    // card shows another by then.
    const { id, options } = this;
    return { back: () => id !== null && this.open(id, options), backFrom: () => t("boatPage.log.entry") };
  }

  private async read(): Promise<void> {
    const { id } = this;
    if (id === null) return;
    // Asked before the reading, which may change what `logReads` has. If a spot was known, `open`
    // has shown it, and showing it again is skipped. An entry that was on its way counts as known
    // too.
    const hadSpot = logReads.entry(id)?.at != null || this.sent !== null;
    this.state = "reading";
    this.view.draw();
    try {
      const entry = await logReads.readEntry(id);
      // Another entry was opened, or the card was closed, while this one was being read: its
      // answer must not touch the state of the current one.
      if (id !== this.id) return;
      this.state = "ready";
      // From here the drawing uses the entry of `logReads`. If that has none although the reading
      // went well, the template says that it is gone.
      this.sent = null;
      if (entry?.at && !hadSpot) this.host.showSpot(entry.at);
    } catch {
      if (id !== this.id) return;
      // `sent` stays, so the words and photos remain in view next to the offer to try again.
      this.state = "failed";
    }
    this.view.draw();
  }

  /**
   * Compares the queue with the last look. If a new entry waited and now doesn't, or a change did
   * and now doesn't, it is read anew. Only the absence counts, not why it left.
   */
  private sendingChanged(): void {
    const { id } = this;
    if (id === null) return;
    const unsent = unsentOf(id);
    const hasChange = logWrites.changeOf(id) !== null;
    const hasArrived = (this.sent !== null && !unsent) || (this.hadChange && !hasChange);
    // The last copy is kept when the entry leaves the queue: with `sent` X and nothing found, X
    // stays and `hasArrived` is true. Otherwise the card would have nothing to show until the
    // answer comes.
    this.sent = unsent ?? this.sent;
    this.hadChange = hasChange;
    this.view.draw();
    if (hasArrived) void this.read();
  }

  /**
   * The order decides: the copy on its way comes before a read entry, and the lines for gone,
   * reading and failed appear only when there is neither.
   */
  private template(): unknown {
    const { id, state, sent } = this;
    if (id === null) return nothing;
    if (sent) return this.unsent(sent);
    const entry = logReads.entry(id);
    if (entry) return this.entry(entry);
    if (state === "ready") return html`<p class="qm-line" role="status">${t("boatPage.log.gone")}</p>`;
    if (state === "reading") return html`<p class="qm-line" role="status">${t("boatPage.log.reading")}</p>`;
    return this.failedLine();
  }

  private failedLine(): unknown {
    return html`<p class="qm-line" role="status">
      ${t("boatPage.log.readFailed")}
      <button type="button" class="qm-link" @click=${() => this.read()}>${t("boatPage.retry")}</button>
    </p>`;
  }

  private unsent(entry: UnsentLogEntry): unknown {
    const { args, photoIds } = entry;
    // Looked up anew, as the given entry may be the copy that was kept after it left the queue.
    // Its own state would then be out of date.
    const isWaiting = unsentOf(entry.id) !== null;
    // It has gone, and the backend's own answer is awaited.
    const arrived = () => (this.state === "failed" ? this.failedLine() : postingLine());
    const words = { title: args.p_title, body: args.p_body };
    const drop = async () => {
      // The question takes time; the card closes only if it still shows the entry that was
      // dropped.
      if ((await askDrop(entry)) && this.id === entry.id) this.close();
    };
    return html`
      <div data-least>${ownRow()}${isWaiting ? sendingLine(entry, () => void drop()) : arrived()}</div>
      ${wordsOfEntry(words)} ${photoStrip(photoIds, (start) => viewPhotos(words, photoIds, start))}
    `;
  }

  private entry(entry: LogEntry): unknown {
    const { author, boat, vessel, photos, postedAt, mine, hidden, deletable } = entry;
    const { host, status } = this;
    const name = author.name?.trim() || t("social.news.aSailor");
    // While a change waits, its sending line is shown and the edit button is left out, so no
    // second change can be started from here.
    const change = logWrites.changeOf(entry.id);
    const button = (words: string, run: () => void, className = "qm-button") =>
      html`<button type="button" class=${className} ?disabled=${status.busy} @click=${run}>${words}</button>`;
    const person = { userId: author.id, name };
    const report = () =>
      void reportContent("log", entry.id, t("boatPage.thisEntry"), { person, photo: photos.length > 0 });
    // Report buttons stand under the photos of others only. The tag strip appears where the host
    // has tagging, and gets choices only for an own entry, so with those of others it is built
    // without them.
    const viewEntryPhotos = (start: number) => {
      const choices = host.tagChoices && mine ? { choices: () => host.tagChoices?.(entry) ?? NO_CHOICES } : {};
      const strip = host.tagChoices && new TagStrip(choices);
      viewPhotos(entry, photos, start, (photo) => {
        // Only a photo given as a string is an id that can be tagged or reported; other kinds get
        // no foot.
        if (typeof photo !== "string") return nothing;
        const reportPhoto = () => void reportContent("photo", photo, t("boatPage.thisPhoto"), { person });
        return html`${strip?.of(photo) ?? nothing} ${mine ? nothing : button(t("posts.photos.report"), reportPhoto)}`;
      });
    };
    return html`
      <div data-least>
        ${personRow({
          ...{ name, photo: profileCards.card(author.id)?.photos[0] ?? null, sub: dateTimeHere(postedAt) },
          open: () => host.openPerson(author.id, name),
        })}
        ${hidden ? html`<p class="qm-line">${t("boatPage.log.kindRemoved")}</p>` : nothing}
      </div>
      ${wordsOfEntry(entry)} ${photoStrip(photos, viewEntryPhotos)}
      ${
        boat && vessel
          ? html`<p>
              <button type="button" class="qm-link" @click=${() => host.openBoat(vessel, boat, this.wayBack)}>
                ${t("boatPage.log.aboardBoat", { boat })}
              </button>
            </p>`
          : nothing
      }
      ${mine ? spotLine(entry) : nothing} ${change ? sendingLine(change, () => void askDrop(change)) : nothing}
      <div class="qm-buttons">
        ${this.likeButton(entry)} ${this.commentsButton(entry)}
        ${mine && !change ? button(t("boatPage.log.edit"), () => host.edit(entry)) : nothing}
        ${deletable ? button(t("boatPage.delete"), () => void this.remove(entry), "qm-button danger") : nothing}
        ${mine ? nothing : button(t("boatPage.log.report"), report)}
      </div>
      ${status.line()} ${this.state === "failed" ? this.failedLine() : nothing}
    `;
  }

  private likeButton(entry: LogEntry): unknown {
    // Taken from the likes store rather than the entry, so the card is redrawn with the current
    // number when that store changes.
    const { likes, liked } = logLikes.of(entry);
    const words = t(liked ? "posts.unlike" : "posts.like");
    const like = async () => {
      // Sets the opposite of what was drawn. A failure goes to the status line.
      const { ok, message } = await logLikes.set(entry.id, !liked);
      if (!ok) this.status.fail(message ?? "");
    };
    return html`<button
      type="button"
      class="qm-button"
      aria-pressed=${liked}
      aria-label=${likes > 0 ? `${words} (${num(likes)})` : words}
      title=${words}
      @click=${like}
    >
      ${liked ? "♥" : "♡"} ${likes > 0 ? num(likes) : ""}
    </button>`;
  }

  private commentsButton({ id, comments }: LogEntry): unknown {
    const unread = this.host.unread(id);
    return html`<button type="button" class="qm-button" @click=${() => this.host.openComments(id, this.wayBack)}>
      ${t("posts.comments", { n: comments })}${unread > 0 ? html` <b class="qm-count">${unread}</b>` : nothing}
    </button>`;
  }

  private async remove(entry: LogEntry): Promise<void> {
    // Taken before the wait, so that the question belongs to the entry it was asked for: opening
    // another one aborts this signal.
    const { signal } = this.question;
    const isSure = await confirmDialog({
      ...{ title: t("boatPage.log.deleteTitle"), lead: t("boatPage.log.deleteLead"), signal, danger: true },
      ...{ yes: t("boatPage.delete"), no: t("posts.cancel") },
    });
    if (!isSure) return;
    // Looked up before the deletion, as the waiting change has to be dropped after it. If the
    // deletion fails, both the entry and its change are kept.
    const change = logWrites.changeOf(entry.id);
    const isDeleted = await runAction(this.status, { failed: t("boatPage.log.notDeleted") }, async () => {
      const { ok } = await logReads.delete(entry.id);
      return { ok };
    });
    if (!isDeleted) return;
    // It would be refused: there is nothing left to change.
    if (change) void logWrites.drop(change);
    // Another entry may have been opened during the deletion, and that one has to stay.
    if (this.id === entry.id) this.close();
  }

  /** To where it was opened from. */
  private close(): void {
    // `back` comes from whoever opened the card. Without it the panel closes, which leads to the
    // handler set in the constructor.
    if (this.options.back) this.options.back();
    else this.host.tasks.close();
  }
}

/**
 * Null as soon as the id is no longer in the queue; callers take that as the sign that it has
 * left.
 */
const unsentOf = (id: string): UnsentLogEntry | null => logWrites.unsent.find((entry) => entry.id === id) ?? null;

/**
 * Compared with null and not by truth, because 0 is a real coordinate: lon 0 and lat 51 make a
 * spot, lon null and lat 51 make none.
 */
const spotOf = ({ args: { p_lon: lon, p_lat: lat } }: UnsentLogEntry): LatLon | null =>
  lon === null || lat === null ? null : { lon, lat };

function ownRow(): unknown {
  // An unsent entry carries no author, and can only be the user's own, so name and photo come from
  // the account here.
  const { user, profile } = accountStore.snapshot;
  const name = profile?.display_name?.trim() || t("social.news.aSailor");
  const photo = user ? (profileCards.card(user.id)?.photos[0] ?? null) : null;
  return personRow({ name, photo });
}

const postingLine = (): unknown => html`<p class="qm-status" role="status">${t("boatPage.posting")}</p>`;

function wordsOfEntry(entry: Pick<LogEntry, "title" | "body">): unknown {
  // Trimming only decides whether there is something to show. The text itself is put in as
  // written, with its line breaks.
  const { title, body } = entry;
  return html`${title?.trim() ? html`<h3>${title}</h3>` : nothing}
  ${body?.trim() ? html`<p class="qm-words">${body}</p>` : nothing}`;
}

/** To its author alone. */
function spotLine({ at, spotFrom }: LogEntry): unknown {
  if (!at) return html`<p class="qm-hint">${t("boatPage.log.noSpot")}</p>`;
  // Only a time still ahead is told. With `spotFrom` an hour from now the line appears; at that
  // very moment or later there is none.
  if (spotFrom === null || spotFrom <= Date.now()) return nothing;
  return html`<p class="qm-hint">${t("boatPage.log.spotFrom", { day: dateTimeHere(spotFrom) })}</p>`;
}

function viewPhotos(
  entry: Pick<LogEntry, "title" | "body">,
  photos: readonly string[],
  start: number,
  foot?: (photo: ViewedPhoto) => unknown,
): void {
  // `foot` is left out altogether when absent, rather than passed as undefined.
  openPhotoViewer({ title: logEntryTitle(entry), photos: () => photos, start, ...(foot && { foot }) });
}
