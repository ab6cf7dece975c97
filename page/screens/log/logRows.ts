// Log entries in lists: those of others and of the user, and those that the backend does not have yet.
import { html, nothing } from "lit-html";
import { num, t } from "../../../src/i18n/index.ts";
import { type LogEntry, logEntryTitle, type UnsentLogEntry } from "../../../src/social/logbookEntry.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { logLikes } from "../../model/likes.ts";
import { logWrites } from "../../model/social/logWrites.ts";
import { dateHere } from "../../model/timeHere.ts";
import "./log.css";

/** A row shows so many. */
export const ROW_PHOTOS = 4;

export interface LogRowOptions {
  /** Tells who wrote it. */
  readonly author?: boolean;
  /** Tells aboard which boat. */
  readonly boat?: boolean;
  readonly open: () => void;
}

export function logRow(entry: LogEntry, { author = false, boat = false, open }: LogRowOptions): unknown {
  const { title, body, photos, postedAt, comments } = entry;
  const { likes } = logLikes.of(entry);
  const meta = [
    dateHere(postedAt),
    author && entry.author.name,
    boat && entry.boat && t("boatPage.log.aboardBoat", { boat: entry.boat }),
    likes > 0 && `♥ ${num(likes)}`,
    comments > 0 && t("posts.comments", { n: comments }),
  ].filter(Boolean);
  // The photos are buttons too, and none stands within another.
  return html`<li class="qm-log-row">
    <button type="button" class="qm-plain qm-log-open" @click=${open}>
      <strong>${logEntryTitle(entry)}</strong>
      ${title?.trim() && body?.trim() ? html`<span class="qm-log-excerpt">${body}</span>` : nothing}
      <span class="qm-hint">${meta.join(" · ")}</span>
    </button>
    ${photoStrip(photos.slice(0, ROW_PHOTOS), open)}
  </li>`;
}

/** How far it is on its way, in words. */
export function sendingWords({ state, message, isChange }: UnsentLogEntry): string {
  if (state === "failed") return t(isChange ? "boatPage.log.editFailed" : "boatPage.log.notSent", { why: message });
  if (isChange) return t(state === "sending" ? "boatPage.log.editSending" : "boatPage.log.editWaiting");
  return t(state === "sending" ? "boatPage.posting" : "boatPage.log.waiting");
}

/** What it says, and what can be done about it. */
export function sendingLine(entry: UnsentLogEntry, drop: () => void): unknown {
  const { state, isChange } = entry;
  const link = (words: string, run: () => void) =>
    state === "sending" ? nothing : html` <button type="button" class="qm-link" @click=${run}>${words}</button>`;
  return html`<p class="qm-status" role="status" ?data-error=${state === "failed"}>
    ${sendingWords(entry)}
    ${state === "failed" ? link(t("boatPage.log.sendAgain"), () => void logWrites.retry(entry)) : nothing}
    ${link(t(isChange ? "boatPage.log.editDrop" : "boatPage.delete"), drop)}
  </p>`;
}

export const unsentLogRow = (entry: UnsentLogEntry, open: () => void): unknown => {
  const { args, photoIds } = entry;
  return html`<li class="qm-log-row" data-state=${entry.state}>
    <button type="button" class="qm-plain qm-log-open" @click=${open}>
      <strong>${logEntryTitle({ title: args.p_title, body: args.p_body })}</strong>
    </button>
    ${photoStrip(photoIds.slice(0, ROW_PHOTOS), open)} ${sendingLine(entry, () => void askDrop(entry))}
  </li>`;
};

/** Answers whether it is gone from the device. */
export async function askDrop(entry: UnsentLogEntry): Promise<boolean> {
  const isSure =
    entry.isChange ||
    (await confirmDialog({
      title: t("boatPage.log.deleteUnsentTitle"),
      lead: t("boatPage.log.deleteUnsentLead"),
      yes: t("boatPage.delete"),
      danger: true,
    }));
  if (!isSure) return false;
  const isDropped = await logWrites.drop(entry);
  // It is on its way, and may be there.
  if (!isDropped) await confirmDialog({ title: t("boatPage.log.notDeleted"), yes: t("boatPage.ok"), no: null });
  return isDropped;
}
