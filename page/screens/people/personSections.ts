// What somebody shows of their sailing: trips on a map, boats, log and photos. The user's own can be hidden from others.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { durationText, monthRange } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import type { PersonVoyages, SailedBoat } from "../../../src/social/personVoyages.ts";

import { featureOn } from "../../backend/buildSettings.ts";
import { boatFace } from "../../elements/photos/boatFace.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { Follow } from "../../elements/view.ts";
import { logLikes } from "../../model/likes.ts";
import type { Outcome } from "../../model/outcome.ts";
import { logReads } from "../../model/social/logReads.ts";
import { logWrites } from "../../model/social/logWrites.ts";
import { photoTags } from "../../model/social/photoTags.ts";
import { voyageReads } from "../../model/social/voyageReads.ts";
import { timeHere } from "../../model/timeHere.ts";
import { logRow, unsentLogRow } from "../log/logRows.ts";
import { logSection } from "../log/logSection.ts";
import { photosOfSection } from "../photoTags/taggedPhotos.ts";
import { tripsMap } from "./tripsMap.ts";

/**
 * What the sections need from the page round them. They open nothing themselves, but hand over an
 * id and leave the rest to the host.
 */
export interface SectionsHost {
  readonly openTrip: (id: string) => void;
  /**
   * The last way from a row of boats: taken when showBoat answers false and no trip of that boat
   * is in the list.
   */
  readonly openBoat: (id: string, name: string) => void;
  /** Opens one that is on the chart; answers whether she is. */
  readonly showBoat: (id: string, name: string) => boolean;
  readonly openEntry: (id: string) => void;
  /**
   * Only an outcome that is ok makes the sections read the voyages again.
   */
  readonly hideBoat: (vessel: string, isHidden: boolean) => Promise<Outcome>;
  /** Null: there is no chart to write about. */
  readonly write: (() => void) | null;
}

export interface SectionsPerson {
  readonly id: string;
  readonly name: string;
  /**
   * Decides nearly every case below: one's own sections show hidden boats, the buttons to hide
   * them, unsent entries and words for what is still empty.
   */
  readonly isOwn: boolean;
}

/** Shown of the log at once, and with each "More". */
const ENTRIES = 10;

/**
 * The stores from which the sections draw. PersonSections subscribes to none of them itself, so a
 * view that shows it has to follow these, or what arrives after read() stays unseen.
 */
export const followSections: readonly Follow[] = [
  (changed) => voyageReads.onChange(changed),
  (changed) => logReads.onChange(changed),
  (changed) => logWrites.onChange(changed),
  (changed) => logLikes.onChange(changed),
  (changed) => photoTags.onChange(changed),
];

/**
 * Keeps only how far the log is unfolded and what was said of the last action. All else is taken
 * from the shared stores at each draw, so map() and template() can be called at any time: read()
 * fills the stores, and both draw what is there so far.
 */
export class PersonSections {
  private readonly host: SectionsHost;
  private readonly changed: () => void;
  private readonly status: StatusLine;
  /**
   * Counts sent entries only. Unsent ones stand above them and are not held back.
   */
  private entriesShown = ENTRIES;

  constructor(host: SectionsHost, changed: () => void) {
    this.host = host;
    this.changed = changed;
    this.status = new StatusLine(changed);
  }

  /**
   * Starts the reads without waiting for them; what they bring reaches the page through the
   * stores. It also folds the log back to its first ten and clears the last message, and so does
   * "Retry", which comes through here too. A feature that is off is not asked for.
   */
  read(person: string): void {
    this.entriesShown = ENTRIES;
    this.status.clear();
    if (featureOn("personPages")) void voyageReads.read(person);
    if (featureOn("logEntries")) void logReads.readLog({ person });
    if (featureOn("photoTags")) void photoTags.readPhotosOf({ person });
  }

  /** Stands above the person: one's own always does, others' once there is something on it. */
  map({ id, name, isOwn }: SectionsPerson): unknown {
    // Null both while nothing is read and when the answer was null, so the count is 0 in either
    // case.
    const voyages = this.voyages(id);
    const n = voyages?.trips.length ?? 0;
    if (!featureOn("personPages") || (n === 0 && !isOwn)) return nothing;
    // While one's own voyages are still unread this is null, which lit-html draws as nothing. So
    // the caption says that there are no trips only once that is known.
    const words = isOwn
      ? n > 0
        ? t("posts.person.tripsMine", { n })
        : voyages && t("posts.person.noTripsMine")
      : t("posts.person.trips", { n });
    return html`<figure class="qm-trips">
      ${tripsMap({ voyages, name, open: this.host.openTrip })}
      <figcaption class="qm-hint">${words}</figcaption>
    </figure>`;
  }

  /**
   * The value read has three states: undefined is not read yet, null is an answer without voyages,
   * and an object holds them. For somebody else null ends the page with one line, while undefined
   * goes on and may show a failed read.
   */
  template(person: SectionsPerson): unknown {
    const { id, name, isOwn } = person;
    const hasPages = featureOn("personPages");
    const read = voyageReads.of(id);
    // Compared with null strictly. A looser test would show the line for friends during the first
    // read as well. Returning here also keeps the log and the photos away.
    if (hasPages && !isOwn && read.value === null) {
      return html`<p class="qm-line">${t("posts.person.friendsOnly", { name })}</p>`;
    }
    // One's own log and photos need no voyages and stand at once. Those of others wait until the
    // voyages have been answered, and stay away when personPages is off.
    const isShown = isOwn || (hasPages && read.value !== undefined);
    return html`
      ${hasPages ? this.readLine(person) : nothing} ${hasPages && read.value ? this.boats(person, read.value) : nothing}
      ${isShown && featureOn("logEntries") ? this.log(person) : nothing}
      ${isShown && featureOn("photoTags") ? this.photos(person) : nothing}
    `;
  }

  /**
   * For callers to whom "not read" and "nothing to see" are the same.
   */
  private voyages(id: string): PersonVoyages | null {
    return voyageReads.of(id).value ?? null;
  }

  private readLine({ id, name }: SectionsPerson): unknown {
    // Silent during a read too, so the line with the button goes away once a retry is under way.
    const { failure, busy, value } = voyageReads.of(id);
    if (failure === undefined || busy) return nothing;
    // Offline with an older answer, that answer stays on the page and only its age is told. Read
    // 7,200,000 ms ago, it gives durationText 7200 seconds. Online, or with nothing read before,
    // the failure is named and can be retried.
    if (value && !navigator.onLine) {
      const age = t("format.ago", { time: durationText((Date.now() - value.readAtMs) / 1000) });
      return html`<p class="qm-line">${t("posts.person.lastRead", { age })}</p>`;
    }
    return html`<p class="qm-line" role="status">
      ${t("posts.person.tripsFailed", { name })}
      <button type="button" class="qm-link" @click=${() => this.read(id)}>${t("posts.person.retry")}</button>
    </p>`;
  }

  private boats({ id, isOwn }: SectionsPerson, { boats, trips }: PersonVoyages): unknown {
    // Hidden boats stay in one's own list, since the button to show them again stands in their
    // row.
    const shown = isOwn ? boats : boats.filter(({ hidden }) => !hidden);
    if (shown.length === 0) return nothing;
    // Tries three ways in order. showBoat both opens the boat and answers whether it could, so on
    // true nothing more may be opened. The name handed on is the stored one, even if it is empty
    // and the row shows a general word instead.
    const open = ({ vessel, name }: SailedBoat) => {
      if (this.host.showBoat(vessel, name)) return;
      // The first in the order of the list, if the boat was sailed on several trips.
      const trip = trips.find((one) => one.vessel === vessel);
      if (trip) this.host.openTrip(trip.id);
      else this.host.openBoat(vessel, name);
    };
    // Rows are keyed by vessel, so each keeps its elements when the list changes. A hidden boat
    // says so in place of its months, and an end of null is passed on as null to monthRange.
    return html`<section>
      <h3>${t("posts.person.boatsSailed")}</h3>
      <ul class="qm-rows">
        ${repeat(
          shown,
          ({ vessel }) => vessel,
          (boat) => {
            const { cover, fromMs, toMs, hidden } = boat;
            const name = boat.name || t("posts.person.boat");
            const when = monthRange(timeHere(fromMs), toMs === null ? null : timeHere(toMs));
            return html`<li class="qm-sailed">
              <button type="button" class="qm-row" @click=${() => open(boat)}>
                ${boatFace(cover)}
                <span class="qm-person"><strong>${name}</strong>
                  <span class="qm-hint">${hidden ? t("posts.person.hidden") : when}</span></span>
              </button>
              ${isOwn ? this.hideButton(id, boat, name) : nothing}
            </li>`;
          },
        )}
      </ul>
      ${isOwn ? this.status.line() : nothing}
    </section>`;
  }

  /**
   * The words of these buttons are alike in many rows, so the label for screen readers adds the
   * name of the boat. One status serves all rows: while it is busy all the buttons are disabled.
   */
  private hideButton(own: string, { vessel, hidden }: SailedBoat, name: string): unknown {
    // Names what a press will do, not how things are: a hidden boat offers "show", and the press
    // then sends false.
    const words = t(hidden ? "posts.person.show" : "posts.person.hide");
    return html`<button
      type="button"
      class="qm-link"
      aria-label=${`${words}: ${name}`}
      ?disabled=${this.status.busy}
      @click=${() => this.hide(own, vessel, !hidden)}
    >
      ${words}
    </button>`;
  }

  /**
   * The list is not changed here by hand. After a success the voyages are read again within the
   * same action, and the new list brings the row's new state; after a failure the row stays as it
   * was.
   */
  private async hide(own: string, vessel: string, isHidden: boolean): Promise<void> {
    await runAction(this.status, { failed: t("account.failed") }, async () => {
      const outcome = await this.host.hideBoat(vessel, isHidden);
      if (outcome.ok) await voyageReads.read(own);
      return outcome;
    });
  }

  private log({ id, isOwn }: SectionsPerson): unknown {
    const { host, entriesShown: shown } = this;
    const entries = logReads.log({ person: id });
    // entriesShown is a plain field that nobody watches, so the redraw must be asked for. The
    // steps are 10, 20, 30, until read() sets it back.
    const more = () => {
      this.entriesShown += ENTRIES;
      this.changed();
    };
    // Others' entries go through the shared section, which gets an empty list while nothing is
    // read.
    if (!isOwn) {
      return logSection({
        ...{ entries: entries ?? [], of: "person", shown, more },
        open: (entry) => host.openEntry(entry.id),
      });
    }
    const { unsent } = logWrites;
    const { write } = host;
    // An unread log has no length and so does not count as empty. Entries that wait to be sent
    // also keep the line away.
    const isEmpty = entries?.length === 0 && unsent.length === 0;
    // All unsent entries come first, then the sent ones up to the limit. With 23 sent, "More"
    // stands at 10 and at 20 and is gone at 30; with exactly 10 it never appears.
    return html`<section>
      <h3>${t("posts.person.yourLog")}</h3>
      ${write ? html`<button type="button" class="qm-button" @click=${write}>${t("posts.person.write")}</button>` : nothing}
      <ul class="qm-rows">
        ${repeat(
          unsent,
          (entry) => entry.id,
          (entry) => unsentLogRow(entry, () => host.openEntry(entry.id)),
        )}
        ${repeat(
          (entries ?? []).slice(0, shown),
          (entry) => entry.id,
          (entry) => logRow(entry, { boat: true, open: () => host.openEntry(entry.id) }),
        )}
      </ul>
      ${isEmpty ? html`<p class="qm-line">${t("posts.person.logEmpty")}</p>` : nothing}
      ${
        (entries?.length ?? 0) > shown
          ? html`<button type="button" class="qm-link" @click=${more}>${t("posts.person.more")}</button>`
          : nothing
      }
    </section>`;
  }

  private photos({ id, name, isOwn }: SectionsPerson): unknown {
    const tagged = photoTags.photosOf({ person: id });
    // Undefined for others, which lets photosOfSection use its default heading with the name in
    // it.
    const heading = isOwn ? t("posts.person.photosOfYou") : undefined;
    if (tagged?.length) return photosOfSection(tagged, name, this.host.openEntry, heading);
    // Without photos only one's own section remains: the heading alone while they are unread, and
    // the line for "none" once an empty list has come.
    return isOwn
      ? html`<section>
          <h3>${heading}</h3>
          ${tagged ? html`<p class="qm-line">${t("posts.person.photosOfYouEmpty")}</p>` : nothing}
        </section>`
      : nothing;
  }
}
