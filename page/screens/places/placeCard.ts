// The card of a place: what is there, who says so and since when.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { PlaceDetail } from "../../../src/places/placeDetail.ts";
import { kindLabel } from "../../../src/places/placeKinds.ts";
import { placeCreditLine, placeNoticeLines } from "../../../src/places/placeLines.ts";
import { PLACE_SERVICES, type PlaceExcerpt, type PlacePhoto } from "../../../src/places/placeRecord.ts";
import type { PlaceReview } from "../../../src/places/placeReview.ts";
import { isUnsentAdd, type ShownPlace } from "../../../src/places/shownPlace.ts";
import { icon } from "../../elements/icon.ts";
import { outsideLink } from "../../elements/richText.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import type { ChartPlaces } from "../../model/places/chartPlaces.ts";
import type { DetailAnswer, PlaceDetails } from "../../model/places/placeDetails.ts";
import { excerptRow, ratingWords, reviewRow, type ShownReview } from "./reviewRows.ts";
import "./places.css";

/** Something that the card offers to do. */
export interface PlaceAction {
  readonly label: string;
  readonly run: () => void;
}

/**
 * What the card needs from the page around it. The functions that give actions, reviews and photos
 * are called while the card draws, so they must answer at once.
 */
export interface PlaceCardHost {
  readonly tasks: TaskPanel;
  readonly places: ChartPlaces;
  readonly details: PlaceDetails;
  readonly follows: readonly Follow[];
  /** What the waters around a place are called; null when nobody can tell. */
  readonly nearestName: (place: ShownPlace) => Promise<string | null>;
  readonly account: () => string | null;
  /** Marks the place on the chart; null: none. */
  readonly shown: (place: ShownPlace | null) => void;
  /**
   * Asked at each draw, with a null detail until one was read, so the answer has to make sense
   * both before and after.
   */
  readonly ownActions: (place: ShownPlace, detail: PlaceDetail | null) => readonly PlaceAction[];
  readonly moreActions: (place: ShownPlace, detail: PlaceDetail | null) => readonly PlaceAction[];
  readonly reviewActions: (place: ShownPlace, detail: PlaceDetail | null) => readonly PlaceAction[];
  /** Those that the backend tells, with what the user wrote or deleted since. */
  readonly reviewsNow: (place: ShownPlace, told: readonly PlaceReview[]) => readonly ShownReview[];
  readonly openReviews: (place: ShownPlace, detail: PlaceDetail | null) => void;
  /** A strip of photos, of the place or of one review, with what it needs to open them. */
  readonly photos: (place: ShownPlace, photos: readonly PlacePhoto[], review?: string) => unknown;
}

/**
 * The name under which the card stands in the task panel. Opening, the close handler and the check
 * in close() must all use the same one.
 */
const TASK = "place";
/**
 * Limits both the reviews told by the backend and the excerpts shown when offline.
 */
const SHOWN_REVIEWS = 3;
/**
 * Gives the order of the rows. `as const` keeps the literal names, from which both the fact and
 * its translation key are formed.
 */
const FACTS = ["order", "access", "open"] as const;
/** A telephone number as one dials it. */
const DIALLED = /^\+?\d{3,15}$/;

/**
 * Holds one place at a time and draws everything from its fields. open() shows what the device
 * knows at once, then read() fetches the detail and draws again. placesChanged() follows the
 * model, and left() clears up when the panel closes the task, whoever closed it. An answer that
 * arrives late is dropped if the card has moved on to another place.
 */
export class PlaceCard {
  private readonly host: PlaceCardHost;
  private readonly view: View;
  private place: ShownPlace | null = null;
  /**
   * Null until something was read. Otherwise it is the detail itself or a word such as "gone" or
   * "offline", and the template treats these differently.
   */
  private answer: DetailAnswer | null = null;
  private isMoreOpen = false;
  private near: string | null = null;
  /**
   * Kept so that reopen() can use the same options and a new title the same way back.
   */
  private options: TaskOptions = {};
  /** The place is not there yet; a search or a notice may name one that the device has still to read. */
  private awaited: { readonly id: string; readonly options: TaskOptions; readonly task: string | null } | null = null;

  constructor(host: PlaceCardHost) {
    this.host = host;
    this.view = new View(() => this.template(), { follows: host.follows });
    this.view.root.className = "qm-places-card";
    // The view rests until the first open().
    this.view.close();
    host.places.onChange(() => this.placesChanged());
    host.tasks.onClose(TASK, () => this.left());
  }

  get openId(): string | null {
    return this.place?.id ?? null;
  }

  /** Answers whether there is such a place. */
  open(id: string, options: TaskOptions = {}): boolean {
    // A place that is not found leaves the card as it is and is remembered with the task that was
    // current. A place that is found clears any id awaited from before, so an old request can't
    // take over the card later.
    const place = this.host.places.find(id);
    this.awaited = place ? null : { id, options, task: this.host.tasks.current };
    if (!place) return false;
    this.place = place;
    this.options = options;
    // An answer kept from earlier is drawn straight away; read() below may replace it.
    this.answer = this.host.details.kept(id);
    this.near = null;
    this.isMoreOpen = false;
    this.view.open();
    // Drawn before the panel receives the root, so that it is handed this place and not the one
    // shown last.
    this.view.drawNow();
    this.host.tasks.open(TASK, place.name, [this.view.root], options);
    this.host.shown(place);
    void this.read();
    // With an area of its own the place needs no neighbour's name, as kindLine prefers the area.
    if (place.area === null) void this.readNear(place);
    return true;
  }

  private async readNear(place: ShownPlace): Promise<void> {
    // Nobody awaits readNear, so a rejection is turned into null here and the line simply goes
    // without a name.
    const near = await this.host.nearestName(place).catch(() => null);
    // Another place may have opened during the wait. Ids are compared, not objects, because
    // placesChanged() swaps the object of the same place. A place is also not described as near
    // itself.
    if (this.place?.id !== place.id || near === null || near === place.name) return;
    this.near = near;
    this.view.draw();
  }

  /** To the card again, from what was opened from it. */
  reopen(id: string): void {
    this.open(id, this.options);
  }

  close(): void {
    // The panel may be showing another task by now, and tasks.close() would then close that one.
    if (this.place && this.host.tasks.current === TASK) this.host.tasks.close();
  }

  /** Reads anew what was forgotten of the place. */
  async read(): Promise<void> {
    const { place, host } = this;
    // What only this device has, the backend can't tell of.
    if (!place || isUnsentAdd(place)) return;
    const answer = await host.details.read(place.id);
    // Also drops the answer when the card was closed meanwhile, as the place is null then.
    if (this.place?.id !== place.id) return;
    this.answer = answer;
    this.view.draw();
  }

  private placesChanged(): void {
    const { place, host, awaited } = this;
    // Whoever went on to something else meanwhile is left there.
    if (awaited && host.tasks.current === awaited.task && host.places.find(awaited.id)) {
      // This clears `awaited` as well, so the next change of the places does not open the card a
      // second time.
      this.open(awaited.id, awaited.options);
      return;
    }
    if (!place) return;
    // The model may hold a new object for the same id, with another name or other unsent changes.
    // The card goes on with that one.
    const now = host.places.find(place.id);
    if (!now) {
      // Closing the task leads to left(), which clears the place and its mark on the chart.
      this.close();
      return;
    }
    this.place = now;
    if (now.name !== place.name) host.tasks.retitle(now.name, this.options.backFrom);
    this.view.draw();
    // Nothing kept means that the detail was never read or was forgotten. The old answer stays on
    // the card until the new one comes, so the card does not flicker empty in between.
    if (host.details.kept(now.id) === null) void this.read();
  }

  /**
   * Answer, options and the neighbour's name may stay, since open() sets them anew before the next
   * draw.
   */
  private left(): void {
    this.place = null;
    this.view.close();
    this.host.shown(null);
  }

  private get detail(): PlaceDetail | null {
    // typeof null is "object" too, so an unread answer passes this test and comes out as null,
    // which is what the getter promises.
    return typeof this.answer === "object" ? this.answer : null;
  }

  private template(): unknown {
    const { place, detail, host, answer } = this;
    if (!place) return nothing;
    const notices = placeNoticeLines(place);
    const isMine = place.author_id !== null && place.author_id === host.account();
    // Someone with a change of her own on this device is not told that the place is gone; the
    // notices speak of her change instead.
    const isGone = answer === "gone" && !place.own;
    // The element with role="status" is there even while it has nothing to say, because screen
    // readers announce text that enters a live region already on the page.
    return html`
      <div class="qm-places-head" data-least>
        <p class="qm-line">${kindLine(place, this.near)}</p>
        ${this.ratingLine(place, detail)}
      </div>
      <div role="status">
        ${notices.map((notice) => html`<p class="qm-places-notice">${notice}</p>`)}
        ${isGone ? html`<p class="qm-places-notice">${t("places.refusal.gone")}</p>` : nothing}
      </div>
      ${chips(place)} ${host.photos(place, detail?.photos ?? place.photos)}
      ${place.description ? html`<p class="qm-places-words">${place.description}</p>` : nothing}
      ${section(t("places.tip"), place.tip)} ${section(t("places.clearance"), place.clearance, t("places.clearanceLine"))}
      ${factRows(place)} ${this.actions(place)} ${this.reviews(place)}
      <p class="qm-hint">
        ${placeCreditLine(place, { author: detail?.name ?? null, isMine })}<br />${t("places.foot")}
      </p>
    `;
  }

  private ratingLine(place: ShownPlace, detail: PlaceDetail | null): unknown {
    // Both numbers come from the same source. Mixing the average of one with the count of the
    // other could give a pair that never existed.
    const { rating_avg, review_n } = detail ?? place;
    return rating_avg === null ? nothing : html`<p class="qm-line">${ratingWords(rating_avg, review_n)}</p>`;
  }

  private actions(place: ShownPlace): unknown {
    const { host, detail, isMoreOpen } = this;
    const more = host.moreActions(place, detail);
    // Both closures belong to one draw: `isMoreOpen` is its value at that time, and drawing again
    // makes new ones.
    const toggle = () => {
      this.isMoreOpen = !isMoreOpen;
      this.view.draw();
    };
    // The menu is folded before the action runs, so it is not still open when the user comes back
    // to the card.
    const pressed = (action: PlaceAction) => () => {
      this.isMoreOpen = false;
      this.view.draw();
      action.run();
    };
    return html`
      <div class="qm-places-actions">
        ${host.ownActions(place, detail).map((action) => button(action))}
        ${
          more.length > 0
            ? html`<button
                type="button"
                class="qm-button icon"
                aria-expanded=${isMoreOpen}
                aria-label=${t("places.moreFor")}
                title=${t("places.more")}
                @click=${toggle}
              >
                ${icon("more")}
              </button>`
            : nothing
        }
      </div>
      ${
        isMoreOpen
          ? html`<ul class="qm-rows">
              ${more.map(
                (action) => html`<li>
                  <button type="button" class="qm-row" @click=${pressed(action)}>${action.label}</button>
                </li>`,
              )}
            </ul>`
          : nothing
      }
    `;
  }

  private reviews(place: ShownPlace): unknown {
    const { host, detail, answer } = this;
    // A place that the user added herself shows no review section.
    if (place.own?.added) return nothing;
    // Called even without a detail, with an empty list, so that a review written on this device
    // can show before the backend has answered.
    const reviews = host.reviewsNow(place, detail?.reviews ?? []);
    const count = detail?.review_n ?? place.review_n;
    // The excerpts are part of the place record, so they can be shown when the detail can't be
    // read.
    const offline = answer === "offline" ? this.offlineReviews(place.excerpts) : nothing;
    const actions = host.reviewActions(place, detail);
    // That there are no reviews is said only once a detail was read. Before that, or offline, an
    // empty list means that nobody knows.
    const isEmpty = detail !== null && reviews.length === 0;
    // The author is not invited to review her own place. A place without an author can be reviewed
    // by anyone signed in.
    const mayReview = host.account() !== null && place.author_id !== host.account();
    const none = mayReview ? t("places.beFirst", { name: place.name }) : t("places.noReviews");
    return html`
      <section class="qm-places-reviews">
        <h3>${t("places.reviews")}</h3>
        ${reviews.slice(0, SHOWN_REVIEWS).map((review) => reviewRow(review, { photos: this.ownPhotos(place, review) }))}
        ${offline}
        ${isEmpty ? html`<p class="qm-line">${none}</p>` : nothing}
        <div class="qm-places-actions">
          ${actions.map((action) => button(action))}
          ${
            reviews.length > 0 && count > 0
              ? html`<button type="button" class="qm-link" @click=${() => host.openReviews(place, detail)}>
                  ${t("places.allReviewsN", { n: count })}
                </button>`
              : nothing
          }
        </div>
      </section>
    `;
  }

  /** Whoever sent photos looks here whether they went. Those of others stand with all reviews. */
  private ownPhotos(place: ShownPlace, { id, photos, mine }: PlaceReview): unknown {
    // The review's id goes along, which tells these photos from the photos of the place.
    return mine ? this.host.photos(place, photos, id) : nothing;
  }

  private offlineReviews(excerpts: readonly PlaceExcerpt[]): unknown {
    return html`${excerpts.slice(0, SHOWN_REVIEWS).map(excerptRow)}
      <p class="qm-line">${t("places.reviewsOffline")}</p>`;
  }
}

const button = ({ label, run }: PlaceAction): unknown =>
  html`<button type="button" class="qm-button" @click=${run}>${label}</button>`;

function kindLine({ kind, area, own }: ShownPlace, near: string | null): string {
  const label = t(kindLabel(kind));
  // While the place waits for its check, that is said instead of where it lies.
  if (own?.why === "check") return t("places.waiting.kind", { kind: label });
  // The area wins over the neighbour. With area null and near "Cove", the kind is followed by a
  // dot and the translated words for near Cove; with neither, the kind stands alone.
  const where = area ?? (near && t("chart.tide.nearPlace", { name: near }));
  return where ? `${label} · ${where}` : label;
}

function chips({ facts }: ShownPlace): unknown {
  // Filtering the known list, not the place's own, gives a fixed order, drops repeats and leaves
  // out services that have no translation key here.
  const services = PLACE_SERVICES.filter((service) => facts.services?.includes(service));
  const words = [
    ...(facts.closed ? [t("places.closed")] : []),
    ...(facts.port_of_entry ? [t("places.portOfEntry")] : []),
    ...services.map((service) => t(`places.service.${service}`)),
  ];
  if (words.length === 0) return nothing;
  return html`<ul class="qm-places-chips">${words.map((word) => html`<li>${word}</li>`)}</ul>`;
}

/**
 * Null and empty words both leave out the whole section, heading included.
 */
const section = (title: string, words: string | null, note?: string): unknown =>
  words
    ? html`<section>
        <h3>${title}</h3>
        <p class="qm-places-words">${words}</p>
        ${note ? html`<p class="qm-hint">${note}</p>` : nothing}
      </section>`
    : nothing;

function factRows({ facts }: ShownPlace): unknown {
  const { phone, website } = facts;
  // flatMap removes one level of arrays: the double brackets leave a pair of label and value, and
  // an empty array leaves no row.
  const rows: (readonly [label: string, value: unknown])[] = FACTS.flatMap((fact) => {
    const value = facts[fact];
    return value ? [[t(`places.${fact}`), value] as const] : [];
  });
  if (phone) rows.push([t("places.phone"), phoneLink(phone)]);
  if (website) rows.push([t("places.website"), outsideLink(website, website)]);
  if (rows.length === 0) return nothing;
  return html`<dl class="qm-facts">${rows.map(([label, value]) => html`<dt>${label}</dt><dd>${value}</dd>`)}</dl>`;
}

/** Whatever else stands there is only text. */
function phoneLink(phone: string): unknown {
  // Strips what people put between digits: "(020) 7946-0000" becomes "02079460000" and is linked,
  // while the text keeps its own form. "VHF 12" becomes "VHF12", fails the test for its letters
  // and stays plain text.
  const number = phone.replace(/[\s().\-/]/g, "");
  return DIALLED.test(number) ? html`<a class="qm-link" href=${`tel:${number}`}>${phone}</a>` : phone;
}
