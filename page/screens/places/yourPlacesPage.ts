// The page of what the user told about places: her places, changes, reviews and lists, and what became of each.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { AccountList } from "../../../src/accountList.ts";
import type { LatLon } from "../../../src/geo.ts";
import { type MessageKey, t, wordsOf } from "../../../src/i18n/index.ts";
import type { Contribution, OwnPlaceRow } from "../../../src/places/placeDetail.ts";
import { kindLabel, placeKindOf } from "../../../src/places/placeKinds.ts";
import { refusedWords } from "../../../src/places/placeLines.ts";
import { isUnsentAdd, type ShownPlace } from "../../../src/places/shownPlace.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import type { ChartPlaces } from "../../model/places/chartPlaces.ts";
import {
  type OwnReview,
  readClaims,
  readContributions,
  readOwnPlaces,
  readOwnReviews,
} from "../../model/places/placeCalls.ts";
import type { PlaceList, PlaceLists } from "../../model/places/placeLists.ts";
import { dateHere } from "../../model/timeHere.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { answerSuggestion } from "./placeSuggestions.ts";
import { stars } from "./reviewRows.ts";
import "./places.css";

/**
 * Every field may be missing: the button at the top of the page starts from nothing, while a place
 * that was not added passes on all it had.
 */
interface NewPlaceStart extends Partial<LatLon> {
  readonly kind?: string;
  readonly name?: string;
  readonly words?: string;
}

export interface YourPlacesHost {
  readonly places: ChartPlaces;
  readonly lists: PlaceLists;
  /** `at`: where it is, for one that this device has not read yet. */
  readonly openPlace: (id: string, at?: LatLon | null) => void;
  readonly openList: (id: string) => void;
  readonly suggest: (start: NewPlaceStart) => void;
  /** Sends a refused write again. */
  readonly sendAgain: (item: string) => void;
  /**
   * Answers true when the place was withdrawn. Only then does the page read its rows again.
   */
  readonly withdraw: (place: ShownPlace) => Promise<boolean>;
  /** What was read of the place no longer holds. */
  readonly changed: (placeId: string) => void;
}

/**
 * "declined" is not in here. stateWords falls back to the declined words for it, and for a status
 * that this table does not know.
 */
const STATES: Readonly<Record<string, MessageKey>> = {
  open: "placeEdits.state.open",
  accepted: "placeEdits.state.accepted",
  withdrawn: "placeEdits.state.withdrawn",
  stale: "placeEdits.state.stale",
};

/**
 * Holds five readings that belong to the account, next to the places and lists of the host. A
 * change in any of them goes through the one set of listeners, which the menu page follows to draw
 * again. The rows are built from the current readings at each draw, so nothing has to be kept in
 * step by hand.
 */
export class YourPlacesPage {
  private readonly host: YourPlacesHost;
  private readonly listeners = new Listeners<void>();
  private readonly own: AccountList<OwnPlaceRow>;
  private readonly made: AccountList<Contribution>;
  private readonly received: AccountList<Contribution>;
  private readonly claims: AccountList<Contribution>;
  private readonly reviews: AccountList<OwnReview>;
  private readonly status = new StatusLine(() => this.listeners.tell());
  /**
   * Set by opened and left. News leads to a reading only while it is true.
   */
  private isOpen = false;
  /** The suggestion whose answer met no answer itself: it may have arrived all the same. */
  private unsure: string | null = null;

  constructor(host: YourPlacesHost) {
    this.host = host;
    const changed = () => this.listeners.tell();
    this.own = new AccountList(readOwnPlaces, changed);
    this.made = new AccountList(() => readContributions(false), changed);
    // This one has a callback of its own, because an answer in doubt has to be looked up in the
    // new rows before the page is drawn.
    this.received = new AccountList(
      () => readContributions(true),
      () => this.receivedChanged(),
    );
    this.claims = new AccountList(readClaims, changed);
    this.reviews = new AccountList(readOwnReviews, changed);
    // Rows are built from these two as well: the unsent places and the withdraw button come from
    // the chart's places, the last section from the lists.
    host.places.onChange(changed);
    host.lists.onChange(changed);
  }

  /**
   * Each call makes a new object, but what it does and remembers lives in this class, so it does
   * not matter which copy is used.
   */
  get menuPage(): MenuPage {
    return {
      ...{ name: "your-places", icon: "star", titleKey: "placeEdits.yours.title", isOwn: true },
      summary: () => this.summary(),
      template: () => this.template(),
      follows: [(changed) => this.listeners.add(changed)],
      // isOpen is set before the reading, and each opening reads anew, which is why news can be
      // ignored while the page is closed.
      opened: () => {
        this.isOpen = true;
        this.read();
      },
      // Forgets the answer in doubt together with its words. A later reading then no longer puts a
      // message on the page for it.
      left: () => {
        this.isOpen = false;
        this.unsure = null;
        this.status.clear();
      },
    };
  }

  /**
   * Each of the five readings gets the account, or null for none. The host's lists are not among
   * them.
   */
  setAccount(account: string | null): void {
    for (const list of this.readLists) list.setAccount(account);
  }

  /** There are news or a connection: something that the page shows may have been answered. */
  newsCame(): void {
    if (this.isOpen) this.read();
  }

  /**
   * Settles an answer whose sending failed. Say suggestion "s" is in doubt and the new rows have
   * it as accepted: the failure gives way to the accepted words, the host hears that the place
   * changed, and the doubt is cleared so that this happens once. If "s" is still open, the failure
   * stays. With nothing in doubt, unsure is null and no row matches.
   */
  private receivedChanged(): void {
    const answered = this.received.rows.find(({ id, status }) => id === this.unsure && status !== "open");
    if (answered) {
      this.unsure = null;
      this.status.say(stateWords(answered));
      this.host.changed(answered.placeId);
    }
    this.listeners.tell();
  }

  /** What the user wrote has arrived, or was answered. */
  private read(): void {
    // Nothing is waited for. Each reading tells of its own end through its callback, so a slow one
    // does not hold up the others.
    for (const list of this.readLists) void list.read();
    void this.host.lists.refresh();
  }

  /**
   * A new reading must be added here too, or it gets neither the account nor a refresh.
   */
  private get readLists() {
    return [this.own, this.made, this.received, this.claims, this.reviews];
  }

  /**
   * Stays empty until the places are read, so that "none" is not said too early. With two pending
   * and one live it joins two parts. With only hidden or removed ones both counts are 0, and the
   * words for none appear.
   */
  private summary(): string {
    if (this.own.state !== "ready") return "";
    const count = (status: OwnPlaceRow["status"]) => this.own.rows.filter((row) => row.status === status).length;
    const [waiting, live] = [count("pending"), count("live")];
    const parts = [
      ...(waiting > 0 ? [t("posts.person.placesWaiting", { n: waiting })] : []),
      ...(live > 0 ? [t("posts.person.placesLive", { n: live })] : []),
    ];
    return parts.join(" · ") || t("posts.person.placesNone");
  }

  private template(): TemplateResult {
    const { host, own, made, received, claims, reviews } = this;
    // These come from the chart's places and not from the reading, so they show even when the
    // reading failed.
    const unsent = host.places.visible.filter(isUnsentAdd);
    // The sections split the rows by status: pending ones wait, live and hidden ones are on the
    // chart, and removed ones were not added.
    const ofStatus = (...status: readonly OwnPlaceRow["status"][]) =>
      own.rows.filter((row) => status.includes(row.status));
    // Only open ones ask for an answer, so a row leaves this section with the first reading that
    // has it answered.
    const asked = received.rows.filter(({ status }) => status === "open");
    // Asks for a finished reading, or the page would call itself empty beside the words for
    // reading or failure. Changes, claims, reviews and lists do not count here.
    const isEmpty = own.state === "ready" && own.rows.length === 0 && unsent.length === 0;
    return html`
      <p class="qm-hint">${t("placeEdits.yours.lead")}</p>
      <div>
        <div class="qm-actions">
          <button type="button" class="qm-button primary" @click=${() => host.suggest({})}>
            ${t("placeEdits.yours.suggest")}
          </button>
        </div>
        ${this.status.line()}
      </div>
      ${this.readState()}
      ${isEmpty ? html`<p class="qm-line">${t("placeEdits.yours.empty")}</p>` : nothing}
      ${rowsOf("placeEdits.yours.unsent", unsent, (place) => this.unsentRow(place))}
      ${rowsOf("placeEdits.yours.waiting", ofStatus("pending"), (row) => this.waitingRow(row))}
      ${rowsOf("placeEdits.state.open", asked, (row) => this.askedRow(row))}
      ${rowsOf("placeEdits.yours.onChart", ofStatus("live", "hidden"), (row) => this.liveRow(row))}
      ${rowsOf("placeEdits.yours.notAdded", ofStatus("removed"), (row) => this.removedRow(row))}
      ${rowsOf("placeEdits.yours.changes", made.rows, (row) => this.changeRow(row))}
      ${rowsOf("placeEdits.yours.claims", claims.rows, (row) => this.changeRow(row))}
      ${rowsOf("placeEdits.yourReviews", reviews.rows, (row) => this.reviewRow(row))} ${this.listRows()}
    `;
  }

  /**
   * Speaks for the user's own places alone. If another reading fails, no line here tells of it,
   * though the retry button reads all five again.
   */
  private readState(): unknown {
    const { state } = this.own;
    if (state === "ready") return nothing;
    if (state === "reading") return html`<p class="qm-line" role="status">${t("placeEdits.yours.reading")}</p>`;
    return html`<p class="qm-line" role="status">
      ${t("placeEdits.yours.failed")}
      <button type="button" class="qm-link" @click=${() => this.read()}>${t("placeEdits.yours.retry")}</button>
    </p>`;
  }

  /**
   * Only a failed item can be sent again, and only if its outbox item is known. One that just
   * waits for a connection gets the plain unsent words and no button.
   */
  private unsentRow(place: ShownPlace): unknown {
    const { id, name, own } = place;
    const item = own?.item;
    const isFailed = own?.why === "failed";
    const why = isFailed ? t("places.notSentWhy", { why: refusedWords(place) }) : t("places.own.unsent");
    const again = isFailed && item !== undefined ? () => this.host.sendAgain(item) : null;
    return yourPlacesRow(name, why, () => this.host.openPlace(id), [
      again && action("placeEdits.yours.sendAgain", again),
    ]);
  }

  private waitingRow(row: OwnPlaceRow): unknown {
    // The host can withdraw only a place that the chart's places hold. For a row that is not found
    // there the button is left out.
    const place = this.host.places.find(row.id);
    // A withdrawal that the host answers with false leaves the rows as they are, without a new
    // reading.
    const withdraw = place && (async () => (await this.host.withdraw(place)) && this.read());
    const date = t("placeEdits.yours.suggestedOn", { date: dateHere(row.at) });
    return yourPlacesRow(row.name, `${kindWords(row.kind)} · ${date}`, () => this.host.openPlace(row.id), [
      withdraw && action("placeEdits.withdraw", () => void withdraw()),
    ]);
  }

  /**
   * The kind is always said, the rest only where it applies. A live place with 2 reviews and no
   * waiting change reads as its kind and the count. A hidden one gets the words about reports at
   * the end.
   */
  private liveRow({ id, name, kind, status, changeWaiting, review_n }: OwnPlaceRow): unknown {
    const said = [
      kindWords(kind),
      ...(review_n > 0 ? [t("places.reviewCount", { n: review_n })] : []),
      ...(changeWaiting ? [t("placeEdits.changeWaiting")] : []),
      ...(status === "hidden" ? [t("placeEdits.hiddenAfterReports")] : []),
    ];
    return yourPlacesRow(name, said.join(" · "), () => this.host.openPlace(id), []);
  }

  private removedRow({ name, declined, kind, lat, lon, description }: OwnPlaceRow): unknown {
    const why =
      declined === null ? t("placeEdits.yours.notAdded") : t("placeEdits.yours.notAddedWhy", { why: declined });
    // Starts a new suggestion from the old fields. The id is not passed on, so it counts as
    // another place, and the description goes in as words.
    const again = () => this.host.suggest({ kind, name, lat, lon, words: description });
    return yourPlacesRow(name, why, null, [action("placeEdits.yours.again", again)]);
  }

  private askedRow({ id, placeId, placeName, spot, fields, note, by }: Contribution): unknown {
    // Returns the handler for one of the two answers. The status is shared by the whole page, so
    // while one answer is on its way, presses on other suggestions do nothing either.
    const answer = (accept: boolean) => async () => {
      if (this.status.busy) return;
      this.status.busy = true;
      const { ok, message = "" } = await answerSuggestion(id, accept, by);
      this.status.busy = false;
      // Without words it was the user who thought better of it.
      this.unsure = ok || message === "" ? null : id;
      // Only a successful answer makes the host drop what it read of the place. After a failed one
      // that waits until receivedChanged finds out that it arrived.
      if (ok) {
        this.status.say(message);
        this.host.changed(placeId);
      } else this.status.fail(message);
      // Read again in every case. After a failure this is what shows whether the answer arrived,
      // so unsure has to be set before it.
      this.read();
    };
    const said = [by ?? t("places.aSailor"), changedWords(fields), ...(note ? [note] : [])].join(" · ");
    return yourPlacesRow(placeName, said, () => this.host.openPlace(placeId, spot), [
      action("placeEdits.decline", () => void answer(false)()),
      action("social.news.accept", () => void answer(true)()),
    ]);
  }

  /**
   * Serves changes and claims alike. When the fields hold no name, kind or description, the state
   * stands alone, without a separator before it.
   */
  private changeRow(row: Contribution): unknown {
    const { placeId, placeName, spot, fields } = row;
    const state = stateWords(row);
    const changes = changedWords(fields);
    return yourPlacesRow(
      placeName,
      changes ? `${changes} · ${state}` : state,
      () => this.host.openPlace(placeId, spot),
      [],
    );
  }

  private reviewRow({ placeId, placeName, spot, rating, body }: OwnReview): unknown {
    return yourPlacesRow(placeName, html`${stars(rating)} ${body}`, () => this.host.openPlace(placeId, spot), []);
  }

  private listRows(): unknown {
    const { lists, openList } = this.host;
    // An owner of null means the list is the user's own, and then only the count is said.
    // Otherwise the owner's name comes first.
    const row = ({ id, name, owner, places }: PlaceList) => {
      const count = t("placeEdits.placeCount", { n: places.length });
      const whose = owner === null ? [] : [t("placeEdits.ownersList", { owner })];
      return yourPlacesRow(name, [...whose, count].join(" · "), () => openList(id), []);
    };
    // Unlike the other sections this one keeps its heading when there are no rows, because the
    // hint stands under it.
    return html`<section class="qm-places-section">
      <h3>${t("placeEdits.lists")}</h3>
      <ul class="qm-rows">
        ${repeat(lists.current, ({ id }) => id, row)}
      </ul>
      ${lists.current.length === 0 ? html`<p class="qm-line">${t("placeEdits.listsHint")}</p>` : nothing}
    </section>`;
  }
}

/**
 * The reason is added only when the status is declined and a reason was given. A declined one
 * without it gets the short words.
 */
const stateWords = ({ status, why }: Contribution): string =>
  status === "declined" && why
    ? t("placeEdits.state.declinedWhy", { why })
    : wordsOf(STATES[status] ?? "placeEdits.state.declined");

/**
 * A kind that is not known here is shown just as it came, so the row still says something.
 */
const kindWords = (kind: string): string => {
  const known = placeKindOf(kind);
  return known ? t(kindLabel(known)) : kind;
};

/** What a suggestion would have a place say. */
const changedWords = ({ name, kind, description }: Readonly<Record<string, unknown>>): string =>
  [
    ...(typeof name === "string" ? [name] : []),
    ...(typeof kind === "string" ? [kindWords(kind)] : []),
    ...(typeof description === "string" ? [description] : []),
  ].join(" · ");

const action = (key: MessageKey, run: () => void): unknown =>
  html`<button type="button" class="qm-button" @click=${run}>${wordsOf(key)}</button>`;

/** Without `open` the row stands still. */
function yourPlacesRow(name: string, sub: unknown, open: (() => void) | null, actions: readonly unknown[]): unknown {
  const words = html`<span class="qm-places-row"><strong>${name}</strong><span>${sub}</span></span>`;
  // Callers pass null or undefined for a button that does not apply. Dropping those first keeps an
  // empty button bar from being drawn.
  const buttons = actions.filter(Boolean);
  return html`<li>
    ${open ? html`<button type="button" class="qm-row" @click=${open}>${words}</button>` : html`<div class="qm-row">${words}</div>`}
    ${buttons.length > 0 ? html`<div class="qm-actions">${buttons}</div>` : nothing}
  </li>`;
}

/** Nothing without rows. */
const rowsOf = <Row extends { readonly id: string }>(
  titleKey: MessageKey,
  rows: readonly Row[],
  row: (row: Row) => unknown,
): unknown =>
  rows.length === 0
    ? nothing
    : html`<section class="qm-places-section">
        <h3>${wordsOf(titleKey)}</h3>
        <ul class="qm-rows">
          ${repeat(rows, ({ id }) => id, row)}
        </ul>
      </section>`;
