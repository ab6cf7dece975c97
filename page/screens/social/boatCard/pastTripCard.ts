// The card of a past voyage: whose boat, when, and who was aboard. Its way shows on the chart.
import { html, nothing } from "lit-html";
import { dayRange } from "../../../../src/i18n/dateWords.ts";
import { t } from "../../../../src/i18n/index.ts";
import type { PastTrip } from "../../../../src/social/pastTrip.ts";
import { photosFace } from "../../../elements/photos/face.ts";
import { openPhotoViewer } from "../../../elements/photos/photoViewer.ts";
import { runAction, StatusLine } from "../../../elements/statusLine.ts";
import { View } from "../../../elements/view.ts";
import type { TaskOptions, TaskPanel } from "../../../layout/tasks.ts";
import type { Outcome } from "../../../model/outcome.ts";
import { timeHere } from "../../../model/timeHere.ts";
import { type PeopleAboard, peopleAboard } from "./peopleAboard.ts";
import "./boatCard.css";

/**
 * Shows one past trip as a card in a task panel while the host draws its way on the chart. Opening
 * sets the current trip, draws the card and hands the trip to the host; closing the task forgets
 * it and has the host draw null. Somebody who was in the crew also gets a link that hides the trip
 * or shows it again, which runs through the status line. The current trip is replaced as a whole
 * and not changed in place, so comparing references tells whether the same one is still open.
 */
export interface PastTripHost extends Pick<PeopleAboard, "markOf"> {
  readonly tasks: TaskPanel;
  readonly account: () => string | null;
  readonly openPerson: PeopleAboard["open"];
  /** Null: none any more. */
  readonly draw: (trip: PastTrip | null) => void;
  /** On or off the user's own profile. */
  readonly hide: (id: string, isHidden: boolean) => Promise<Outcome>;
}

const TASK = "trip";

export class PastTripCard {
  private readonly host: PastTripHost;
  private readonly view = new View(() => this.template());
  /**
   * One status line serves every trip that this card shows. That is why open() clears it: a
   * failure left from the trip before would otherwise stand under the next one.
   */
  private readonly status = new StatusLine(() => this.view.draw());
  private shown: { readonly id: string; readonly trip: PastTrip } | null = null;

  constructor(host: PastTripHost) {
    this.host = host;
    this.view.root.className = "qm-boat-card";
    this.view.close();
    host.tasks.onClose(TASK, () => {
      this.shown = null;
      this.view.close();
      host.draw(null);
    });
  }

  open(id: string, trip: PastTrip, options: TaskOptions = {}): void {
    this.shown = { id, trip };
    this.status.clear();
    this.view.open();
    this.view.drawNow();
    // Handed to the task panel as the way to open this same trip once more, with the same options.
    const again = () => this.open(id, trip, options);
    this.host.tasks.open(TASK, () => trip.name ?? t("posts.person.boat"), [this.view.root], { ...options, again });
    this.host.draw(trip);
  }

  private template(): unknown {
    const { shown, host, status } = this;
    if (!shown) return nothing;
    const { cover, crew, start, end } = shown.trip;
    const name = shown.trip.name ?? t("posts.person.boat");
    const when = dayRange(timeHere(start), timeHere(end), timeHere(Date.now()));
    // Without a cover the handler does nothing; with one, the viewer gets a list of just that
    // photo.
    const view = () => cover !== null && openPhotoViewer({ title: name, photos: () => [cover] });
    return html`
      <div class="qm-boat-head" data-least>
        ${photosFace(cover, name, t("boatPage.photos", { name }), view)}
        <p>${t("boatPage.card.trip", { when })}</p>
      </div>
      ${peopleAboard({ label: t("boatPage.crew"), people: crew, markOf: host.markOf, open: host.openPerson })}
      ${crew.some(({ id }) => id === host.account()) ? this.hideLink(shown.trip.hidden) : nothing} ${status.line()}
    `;
  }

  /**
   * The link offers the opposite of the present state: with hidden false it reads as hiding and
   * calls hide(true). It is disabled while the status line is busy, so a second request can't
   * start from it meanwhile.
   */
  private hideLink(hidden: boolean): unknown {
    return html`<p>
      <button type="button" class="qm-link" ?disabled=${this.status.busy} @click=${() => this.hide(!hidden)}>
        ${t(hidden ? "boatPage.card.showTrip" : "boatPage.card.hideTrip")}
      </button>
    </p>`;
  }

  private async hide(hidden: boolean): Promise<void> {
    const { shown } = this;
    if (!shown) return;
    const { id, trip } = shown;
    const isDone = await runAction(this.status, { failed: t("account.failed") }, () => this.host.hide(id, hidden));
    // Another trip may have been opened, or the card closed, while the host was working. The new
    // flag is written only if the same record is still current, or else the old trip would come
    // back onto the card.
    if (isDone && this.shown === shown) this.shown = { id, trip: { ...trip, hidden } };
    this.view.draw();
  }
}
