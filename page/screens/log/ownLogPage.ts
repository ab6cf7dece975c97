// The user's own log: what waits on the device, and what the backend has.
import { html, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { readLine } from "../../elements/readLine.ts";
import { logLikes } from "../../model/likes.ts";
import { logReads } from "../../model/social/logReads.ts";
import { logWrites } from "../../model/social/logWrites.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { logRow, unsentLogRow } from "./logRows.ts";

/** Shown at once, and with each "More". */
const STEP = 10;

/**
 * `account` answers null when there is nobody whose log could be read; the page then reads nothing
 * and its button for writing is disabled.
 */
export interface OwnLogHost {
  readonly account: () => string | null;
  readonly write: () => void;
  readonly openEntry: (id: string) => void;
}

/**
 * Draws two lists, first what waits on the device and then the log as far as `shown`. It reads
 * when the page opens and again when the queue gets shorter. The entries stay in their stores;
 * only the state of the page is held here.
 */
export class OwnLogPage {
  private readonly host: OwnLogHost;
  /**
   * Tells of changes in `shown` and `hasFailed`, which none of the stores know of.
   */
  private readonly changes = new Listeners<void>();
  private shown = STEP;
  private hasFailed = false;
  /**
   * The length of the queue at the last look, to notice when it shrinks.
   */
  private waiting = 0;
  /**
   * Does nothing until the page is first opened, so it can be called without a check.
   */
  private endSending = () => {};

  constructor(host: OwnLogHost) {
    this.host = host;
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "log", under: "profile", icon: "pencil", titleKey: "posts.person.yourLog" },
      summary: () => "",
      template: () => this.template(),
      follows: [
        (changed) => logReads.onChange(changed),
        (changed) => logWrites.onChange(changed),
        (changed) => logLikes.onChange(changed),
        (changed) => this.changes.add(changed),
      ],
      // Each opening starts with the first step again. The queue's length is noted before
      // listening, or the first change would be compared with that of an earlier visit.
      opened: () => {
        this.shown = STEP;
        this.waiting = logWrites.unsent.length;
        // Ends a subscription that may still run if the page is opened twice without being left;
        // otherwise each change would be handled twice.
        this.endSending();
        this.endSending = logWrites.onChange(() => this.sendingChanged());
        void this.read();
      },
      left: () => this.endSending(),
    };
  }

  private async read(): Promise<void> {
    const person = this.host.account();
    if (person === null) return;
    // An earlier failure is forgotten while the new reading runs, so the next drawing says that it
    // is reading.
    this.hasFailed = false;
    this.hasFailed = !(await logReads.readLog({ person }));
    // Told after success too, so that the page is drawn with the new `hasFailed`.
    this.changes.tell();
  }

  /** Of what has gone the backend tells now. */
  private sendingChanged(): void {
    const { length } = logWrites.unsent;
    // Going from 2 to 1 starts a reading, from 1 to 2 doesn't. Only the number is compared: if one
    // goes and one comes between two calls, nothing is read.
    const hasArrived = length < this.waiting;
    this.waiting = length;
    if (hasArrived) void this.read();
  }

  private template(): TemplateResult {
    const { host, shown } = this;
    const { write, openEntry } = host;
    const person = host.account();
    const { unsent } = logWrites;
    const log = person === null ? null : logReads.log({ person });
    const words = {
      reading: t("boatPage.log.reading"),
      failed: t("posts.boatPostsLoadFailed"),
      none: t("posts.person.logEmpty"),
    };
    // A log that is there already wins over a failed reading: the failure is told only when there
    // is nothing to show.
    const state = log ? "ready" : this.hasFailed ? "failed" : "reading";
    const more = () => {
      // Shows more of what has been read, 10 and then 20; nothing is fetched. `shown` counts only
      // the entries of the log, not those that wait above them.
      this.shown += STEP;
      this.changes.tell();
    };
    return html`
      <div class="qm-actions">
        <button type="button" class="qm-button primary" ?disabled=${person === null} @click=${write}>
          ${t("posts.person.write")}
        </button>
      </div>
      <ul class="qm-rows" ?hidden=${!log?.length && unsent.length === 0}>
        ${repeat(
          unsent,
          ({ id }) => id,
          (entry) => unsentLogRow(entry, () => openEntry(entry.id)),
        )}
        ${repeat(
          (log ?? []).slice(0, shown),
          ({ id }) => id,
          (entry) => logRow(entry, { boat: true, open: () => openEntry(entry.id) }),
        )}
      </ul>
      ${readLine(state, (log?.length ?? 0) + unsent.length, words, () => void this.read())}
      <div class="qm-actions" ?hidden=${(log?.length ?? 0) <= shown}>
        <button type="button" class="qm-button" @click=${more}>${t("posts.person.more")}</button>
      </div>
    `;
  }
}
